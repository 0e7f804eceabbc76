#ifndef SYNCER_CORE_BASE_SATURATED_H_
#define SYNCER_CORE_BASE_SATURATED_H_

#include <algorithm>
#include <cstdint>

namespace syncer {

// Counts on from a number that came from outside, and so may be the largest there is.
inline int32_t SaturatedAdd(int32_t a, int32_t b) {
  return static_cast<int32_t>(std::clamp<int64_t>(int64_t{a} + b, INT32_MIN, INT32_MAX));
}

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_SATURATED_H_
