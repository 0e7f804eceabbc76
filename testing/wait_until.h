#ifndef TESTING_WAIT_UNTIL_H_
#define TESTING_WAIT_UNTIL_H_

#include <chrono>
#include <functional>
#include <thread>

namespace syncer::testing {

// Asks again and again until the condition holds. False when it doesn't within a time that even the
// busiest machine doesn't need.
inline bool WaitUntil(const std::function<bool()>& condition) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(3);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace syncer::testing

#endif  // TESTING_WAIT_UNTIL_H_
