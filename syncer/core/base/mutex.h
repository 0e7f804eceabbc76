#ifndef SYNCER_CORE_BASE_MUTEX_H_
#define SYNCER_CORE_BASE_MUTEX_H_

#include <mutex>

namespace syncer {

// The engine's lock. The thread that holds it may take it again.
class Mutex {
 public:
  Mutex() = default;
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;

  void Lock() {
    if (mutex_.try_lock()) return;
    const std::lock_guard waiting(door_);
    mutex_.lock();
  }
  void Unlock() { mutex_.unlock(); }

  // For a loop that lets go of the lock and takes it again, which it would do long before a waiter
  // has woken up. Returns once the first waiter has the lock; at once where there is none. The
  // caller must not hold the lock.
  void LetWaiterIn() { const std::lock_guard behind_the_waiter(door_); }

  // The names that std::condition_variable_any calls.
  void lock() { Lock(); }
  void unlock() { Unlock(); }

 private:
  std::recursive_mutex mutex_;
  std::mutex door_;  // held by the first in line, until it has the lock
};

// Holds a mutex for as long as it lives.
class Lock {
 public:
  explicit Lock(Mutex* mutex) : mutex_(mutex) { mutex_->Lock(); }
  ~Lock() { mutex_->Unlock(); }
  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;

 private:
  Mutex* const mutex_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_MUTEX_H_
