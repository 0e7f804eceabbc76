#ifndef SYNCER_APP_LOOPS_LOOP_H_
#define SYNCER_APP_LOOPS_LOOP_H_

#include <condition_variable>
#include <cstdint>
#include <string>

#include "syncer/core/base/mutex.h"

namespace syncer {

// Background work that repeats: a thread that sleeps until the scheduled time, runs one pass, and
// sleeps again. A pass decides when the next one runs; others may only ask for it sooner. No lock
// is held during a pass.
//
// Any thread may start and stop a loop, except its own. A subclass stops in its destructor.
class Loop {
 public:
  Loop() = default;
  virtual ~Loop();
  Loop(const Loop&) = delete;
  Loop& operator=(const Loop&) = delete;

  // Returns once the thread runs, or did.
  void Start();
  // Waits for the pass in progress.
  void Stop();
  // For a pass to give up early. The loop must be running.
  bool Stopping();

  // Asks for a pass no later than so many seconds from now. Ignored during a pass and during a
  // back-off.
  void Schedule(double seconds);
  // The same, but heard during a pass: for the pass itself, and for work that it may have missed.
  void ScheduleAgain(double seconds);
  // A back-off: the next pass runs then, neither sooner nor later, until EnableScheduling.
  void ScheduleAgainNotBefore(double seconds);
  void EnableScheduling();
  // Runs a pass at once, also during a back-off. False when one is in progress, or nothing runs.
  bool ScheduleNow();

 protected:
  virtual void ExecuteUpdate() = 0;
  // Before the first pass after each start.
  virtual void OnStart() {}
  virtual std::string Name() const = 0;

 private:
  friend class LoopPeer;  // a test's

  // These want the lock.
  bool running() const { return ended_runs_ < started_runs_; }
  bool CanSchedule() const { return running() && !stopping_; }
  void ScheduleNoLaterThan(double seconds);
  void SetScheduledTime(int64_t new_time, int64_t now);
  void WaitForPass();

  void Run();

  Mutex mutex_;
  std::condition_variable_any started_;
  std::condition_variable_any wake_;
  std::condition_variable_any stopped_;
  // Each start makes a run. Who waits for one to start or to end waits for that very run, whatever
  // other threads do with the loop meanwhile.
  int64_t started_runs_ = 0;
  int64_t ended_runs_ = 0;
  bool starting_ = false;
  bool stopping_ = false;
  bool in_pass_ = false;
  int64_t scheduled_time_ = 0;  // microseconds; 0: none
  int64_t scheduled_at_ = 0;    // when that was set
  bool scheduling_enabled_ = true;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_LOOP_H_
