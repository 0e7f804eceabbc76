#ifndef SYNCER_CORE_BASE_STOPWATCH_H_
#define SYNCER_CORE_BASE_STOPWATCH_H_

#include <cstdint>

#include "syncer/core/base/timestamp.h"

namespace syncer {

// The time since it was made, for the log.
class Stopwatch {
 public:
  double milliseconds() const { return (timestamp() - start_usec_) / 1000.0; }

 private:
  const int64_t start_usec_ = timestamp();
};

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_STOPWATCH_H_
