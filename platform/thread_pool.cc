/*
 * Post queues a task and adds a thread when the idle ones are all spoken for; each thread loops in
 * Work until the destructor sets finishing_ and the queue is empty.
 */
#include "platform/thread_pool.h"

#include <system_error>
#include <utility>

namespace platform {

void ThreadPool::Post(std::function<void()> task) {
  std::unique_lock lock(mutex_);
  // A task that waits already has a claim on an idle thread.
  if (tasks_.size() >= idle_ && threads_.size() < max_threads_) {
    try {
      threads_.emplace_back(&ThreadPool::Work, this);
      // Counted before it runs, so the next Post sees this thread as claimed by the task queued
      // below.
      ++idle_;
    } catch (const std::system_error&) {
      if (threads_.empty()) {
        lock.unlock();
        task();
        return;
      }
    }
  }
  tasks_.push_back(std::move(task));
  lock.unlock();
  changed_.notify_one();
}

ThreadPool::~ThreadPool() {
  {
    const std::lock_guard lock(mutex_);
    finishing_ = true;
  }
  changed_.notify_all();
  for (std::thread& thread : threads_) thread.join();
}

void ThreadPool::Work() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this] { return !tasks_.empty() || finishing_; });
    if (tasks_.empty()) return;
    std::function<void()> task = std::move(tasks_.front());
    tasks_.pop_front();
    --idle_;
    lock.unlock();
    task();
    // Destroys what the task captured while the lock is free, as that may run code that posts.
    task = nullptr;
    lock.lock();
    ++idle_;
  }
}

}  // namespace platform
