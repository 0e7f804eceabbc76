#ifndef TESTING_LOOP_PEER_H_
#define TESTING_LOOP_PEER_H_

#include <optional>
#include <string>

#include "syncer/app/loops/loop.h"
#include "syncer/core/base/timestamp.h"
#include "testing/wait_until.h"

namespace syncer {

// Looks into a loop. The clock should stand still meanwhile: then a delay never runs out.
class LoopPeer {
 public:
  // Lets the passes run that are due. Returns the seconds until the next one, or nothing where none
  // is set.
  static std::optional<double> Settle(Loop* loop) {
    std::optional<double> seconds;
    testing::WaitUntil([&] {
      const Lock lock(&loop->mutex_);
      const int64_t remaining = loop->scheduled_time_ - timestamp();
      if (loop->in_pass_ || (loop->scheduled_time_ != 0 && remaining <= 0)) return false;
      if (loop->scheduled_time_ != 0) seconds = static_cast<double>(remaining) / 1e6;
      return true;
    });
    return seconds;
  }

  static std::string Name(const Loop& loop) { return loop.Name(); }

  static bool IsRunning(Loop* loop) {
    const Lock lock(&loop->mutex_);
    return loop->running();
  }

  static bool IsStopping(Loop* loop) {
    const Lock lock(&loop->mutex_);
    return loop->stopping_;
  }

  // Runs a pass at once, and whatever it wants to follow at once.
  static std::optional<double> RunPass(Loop* loop) {
    loop->ScheduleNow();
    return Settle(loop);
  }
};

}  // namespace syncer

#endif  // TESTING_LOOP_PEER_H_
