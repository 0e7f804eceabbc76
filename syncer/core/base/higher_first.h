#ifndef SYNCER_CORE_BASE_HIGHER_FIRST_H_
#define SYNCER_CORE_BASE_HIGHER_FIRST_H_

#include <cmath>

namespace syncer {

// The order of scores that came from outside: negative when a ranks before b, 0 when neither does.
// Higher ranks first. What is no number ranks after all numbers, else sorting would have no order
// to follow.
inline int CompareHigherFirst(double a, double b) {
  if (std::isnan(a) || std::isnan(b))
    return static_cast<int>(std::isnan(a)) - static_cast<int>(std::isnan(b));
  return static_cast<int>(a < b) - static_cast<int>(a > b);
}

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_HIGHER_FIRST_H_
