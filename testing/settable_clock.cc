/*
 * Keeps the time in one file-wide atomic, so the function given to syncer needs no object and
 * threads may read while a test moves it.
 */
#include "testing/settable_clock.h"

#include <atomic>

#include "syncer/core/base/timestamp.h"

namespace {

std::atomic<int64_t> current_time;

}  // namespace

SettableClock::SettableClock(int64_t now) {
  Set(now);
  syncer::SetClock([] { return current_time.load(); });
}

SettableClock::~SettableClock() { syncer::SetClock(nullptr); }

void SettableClock::Set(int64_t now) { current_time = now; }

void SettableClock::Advance(int64_t by) { current_time += by; }
