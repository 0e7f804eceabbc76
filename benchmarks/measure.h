#ifndef BENCHMARKS_MEASURE_H_
#define BENCHMARKS_MEASURE_H_

#include <cstddef>

// What benchmarks share.
namespace syncer::testing {

// The time that the calling thread has worked so far: what else the machine does doesn't count. To
// ask for it takes microseconds.
double ThreadSeconds();
double WallSeconds();

// How much memory the process took at its highest point, on top of what it had when this object was
// made. There is one at a time.
class PeakMemory {
 public:
  PeakMemory();
  double megabytes() const;

 private:
  size_t before_kb_;
};

// From now on, only errors reach standard error.
void LogErrorsOnly();

}  // namespace syncer::testing

#endif  // BENCHMARKS_MEASURE_H_
