#ifndef PLATFORM_THREAD_POOL_H_
#define PLATFORM_THREAD_POOL_H_

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace platform {

// Runs each task once, on an idle thread or else on a new one: a task waits for another only where
// all the threads that are allowed are busy. Tasks start in the order in which they came, so a pool
// of one thread runs them one after another.
class ThreadPool {
 public:
  explicit ThreadPool(size_t max_threads) : max_threads_(max_threads) {}
  // Waits for every task, also those that haven't started, and for the threads to end. Nobody may
  // post meanwhile.
  ~ThreadPool();
  ThreadPool(const ThreadPool&) = delete;
  ThreadPool& operator=(const ThreadPool&) = delete;

  // From any thread. Where the system grants the pool no thread at all, the task runs right here.
  void Post(std::function<void()> task);

 private:
  void Work();

  const size_t max_threads_;

  // Guards what follows.
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::function<void()>> tasks_;
  std::vector<std::thread> threads_;
  size_t idle_ = 0;
  bool finishing_ = false;
};

}  // namespace platform

#endif  // PLATFORM_THREAD_POOL_H_
