#ifndef WHOLE_SYSTEM_ERRANDS_H_
#define WHOLE_SYSTEM_ERRANDS_H_

#include <functional>
#include <future>
#include <mutex>
#include <utility>
#include <vector>

#include "desktop/win/application/application_bridge.h"

namespace syncer::testing {

// What other threads need the main thread to do.
class Errands {
 public:
  // Returns once the main thread has run it. Any thread.
  void OnMainThread(const std::function<void()>& errand) {
    if (ApplicationBridge::IsMainThread()) return errand();
    std::unique_lock lock(mutex_);
    const std::future<void> done = waiting_.emplace_back(errand).get_future();
    lock.unlock();
    done.wait();
  }

  // The main thread calls it now and then.
  void RunWaiting() {
    std::unique_lock lock(mutex_);
    std::vector<std::packaged_task<void()>> errands = std::exchange(waiting_, {});
    lock.unlock();
    for (auto& errand : errands) errand();
  }

 private:
  std::mutex mutex_;
  std::vector<std::packaged_task<void()>> waiting_;
};

}  // namespace syncer::testing

#endif  // WHOLE_SYSTEM_ERRANDS_H_
