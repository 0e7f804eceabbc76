#ifndef PLATFORM_CALL_GATE_H_
#define PLATFORM_CALL_GATE_H_

#include <condition_variable>
#include <mutex>

namespace platform {

// Counts the calls that are inside an object, so that it can refuse new ones and wait for the rest.
class CallGate {
 public:
  // Counts one call for as long as it lives, unless the gate was closed.
  class Pass {
   public:
    explicit Pass(CallGate* gate) {
      const std::lock_guard lock(gate->mutex_);
      if (gate->closed_) return;
      ++gate->inside_;
      gate_ = gate;
    }
    ~Pass() {
      if (gate_ == nullptr) return;
      const std::lock_guard lock(gate_->mutex_);
      if (--gate_->inside_ == 0) gate_->emptied_.notify_all();
    }
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;

    bool admitted() const { return gate_ != nullptr; }

   private:
    CallGate* gate_ = nullptr;
  };

  void CloseAndWait() {
    std::unique_lock lock(mutex_);
    closed_ = true;
    emptied_.wait(lock, [this] { return inside_ == 0; });
  }

 private:
  std::mutex mutex_;
  std::condition_variable emptied_;
  bool closed_ = false;
  int inside_ = 0;
};

}  // namespace platform

#endif  // PLATFORM_CALL_GATE_H_
