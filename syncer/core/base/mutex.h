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

  void Lock() { mutex_.lock(); }
  void Unlock() { mutex_.unlock(); }

  // The names that std::condition_variable_any calls.
  void lock() { Lock(); }
  void unlock() { Unlock(); }

 private:
  std::recursive_mutex mutex_;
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
