/*
 * Runs ExecuteUpdate on a detached thread whenever the scheduled time comes. One mutex guards the
 * schedule and the state of the run, and is released during a pass, so a pass can schedule its
 * successor and others can call in. Start waits until the thread has reported in or could not be
 * created; Stop waits until the run has ended.
 */
#include "syncer/app/loops/loop.h"

#include <chrono>
#include <system_error>
#include <thread>

#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"

namespace syncer {
namespace {

int64_t TimeAfter(int64_t now, double seconds) {
  CHECK(seconds >= 0);
  const int64_t new_time = static_cast<int64_t>(static_cast<double>(now) + seconds * 1e6);
  // Zero stands for nothing scheduled, so a real time has to be above it.
  CHECK(new_time > 0);
  return new_time;
}

}  // namespace

Loop::~Loop() { Stop(); }

void Loop::Start() {
  const Lock lock(&mutex_);
  if (running()) return;
  const int64_t run = started_runs_ + 1;
  if (!starting_) {
    starting_ = true;
    try {
      std::thread([this] { Run(); }).detach();
    } catch (const std::system_error& error) {
      LOG(ERROR) << "SYNCER Could not start " << Name() << ": " << error.what();
      starting_ = false;
      started_.notify_all();
    }
  }
  // Also waits for a thread that another caller is just starting. A failed start ends the wait
  // too, with the loop not running.
  started_.wait(mutex_, [&] { return started_runs_ >= run || !starting_; });
}

void Loop::Stop() {
  const Lock lock(&mutex_);
  started_.wait(mutex_, [this] { return !starting_; });
  if (!running()) return;
  // Waiting for this run by number works even if another Start begins a new run before this thread
  // wakes.
  const int64_t run = started_runs_;
  stopping_ = true;
  wake_.notify_all();
  stopped_.wait(mutex_, [&] { return ended_runs_ >= run; });
}

bool Loop::Stopping() {
  const Lock lock(&mutex_);
  CHECK(running());
  return stopping_;
}

void Loop::Schedule(double seconds) {
  const Lock lock(&mutex_);
  if (!in_pass_) ScheduleNoLaterThan(seconds);
}

void Loop::ScheduleAgain(double seconds) {
  const Lock lock(&mutex_);
  ScheduleNoLaterThan(seconds);
}

void Loop::ScheduleNoLaterThan(double seconds) {
  const int64_t now = timestamp();
  const int64_t new_time = TimeAfter(now, seconds);
  if (!CanSchedule() || !scheduling_enabled_) return;
  // The earlier time wins: a pass due in 5 seconds is not put off by a request for 20.
  if (scheduled_time_ != 0 && scheduled_time_ <= new_time) return;
  SetScheduledTime(new_time, now);
}

void Loop::ScheduleAgainNotBefore(double seconds) {
  const Lock lock(&mutex_);
  const int64_t now = timestamp();
  const int64_t new_time = TimeAfter(now, seconds);
  if (!CanSchedule()) return;
  // Until EnableScheduling, Schedule and ScheduleAgain change nothing, so neither can bring the
  // pass forward; ScheduleNow still can.
  scheduling_enabled_ = false;
  SetScheduledTime(new_time, now);
}

void Loop::EnableScheduling() {
  const Lock lock(&mutex_);
  scheduling_enabled_ = true;
}

bool Loop::ScheduleNow() {
  const Lock lock(&mutex_);
  if (!CanSchedule() || in_pass_) return false;
  const int64_t now = timestamp();
  SetScheduledTime(now, now);
  return true;
}

void Loop::SetScheduledTime(int64_t new_time, int64_t now) {
  scheduled_time_ = new_time;
  scheduled_at_ = now;
  wake_.notify_all();
}

void Loop::WaitForPass() {
  while (!stopping_) {
    if (scheduled_time_ == 0) {
      wake_.wait(mutex_);
      continue;
    }
    const int64_t now = timestamp();
    // Set at 100 for 160, a clock that now reads 40 moves the pass to 100, again 60 ahead.
    if (now < scheduled_at_) {
      // The clock was set back: the delay stays what it was.
      scheduled_time_ -= scheduled_at_ - now;
      scheduled_at_ = now;
    }
    const int64_t remaining = scheduled_time_ - now;
    if (remaining <= 0) return;
    wake_.wait_for(mutex_, std::chrono::microseconds(remaining));
  }
}

void Loop::Run() {
  const Lock lock(&mutex_);
  CHECK(!running());
  ++started_runs_;
  starting_ = false;
  started_.notify_all();
  for (bool first = true;; first = false) {
    WaitForPass();
    if (stopping_) break;
    // Cleared before the pass, not after it, so that a ScheduleAgain from within or from another
    // thread meanwhile leads to a further pass.
    scheduled_time_ = 0;
    in_pass_ = true;
    mutex_.Unlock();
    // Runs on the loop's own thread just before the first pass of a run, not when Start is called.
    if (first) OnStart();
    ExecuteUpdate();
    mutex_.Lock();
    in_pass_ = false;
  }
  stopping_ = false;
  ++ended_runs_;
  stopped_.notify_all();
}

}  // namespace syncer
