/*
 * Reads the time through a replaceable function pointer, at first the system clock; it is atomic,
 * so SetClock may swap it while other threads call timestamp().
 */
#include "syncer/core/base/timestamp.h"

#include <atomic>
#include <chrono>

namespace syncer {
namespace {

int64_t SystemClock() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::microseconds>(now).count();
}

std::atomic<int64_t (*)()> current_clock{SystemClock};

}  // namespace

int64_t timestamp() { return current_clock.load()(); }

void SetClock(int64_t (*clock)()) { current_clock = clock != nullptr ? clock : SystemClock; }

}  // namespace syncer
