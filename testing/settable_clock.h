#ifndef TESTING_SETTABLE_CLOCK_H_
#define TESTING_SETTABLE_CLOCK_H_

#include <cstdint>

// Stands behind syncer::timestamp() while it lives, and moves only when told to. There may be one
// at a time. All times are microseconds.
class SettableClock {
 public:
  explicit SettableClock(int64_t now = 1500000000000000);
  ~SettableClock();
  SettableClock(const SettableClock&) = delete;
  SettableClock& operator=(const SettableClock&) = delete;

  void Set(int64_t now);
  void Advance(int64_t by);
};

#endif  // TESTING_SETTABLE_CLOCK_H_
