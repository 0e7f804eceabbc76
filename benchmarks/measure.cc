/*
 * Gives the benchmarks two clocks, a gauge of peak memory and a quieter log. Each clock returns
 * seconds from a start of its own, so callers subtract two readings of the same clock. The gauge
 * resets the kernel's mark for the process, notes it, and later subtracts that from the mark as it
 * then stands.
 */
#include "benchmarks/measure.h"

#include <malloc.h>
#include <time.h>

#include <chrono>
#include <fstream>
#include <string>

#include "syncer.pb.h"
#include "syncer/core/base/log.h"

namespace syncer::testing {
namespace {

size_t HighestKb() {
  std::ifstream status("/proc/self/status");
  std::string word;
  while (status >> word && word != "VmHWM:") continue;
  // Stays 0 if the label isn't found, and then the CHECK fails.
  size_t kb = 0;
  status >> kb;
  CHECK(kb > 0);
  return kb;
}

class ErrorChannel : public StderrLogChannel {
 public:
  void AddMessage(const LogMessage& message) override {
    if (message.level() == LogMessage::ERROR) StderrLogChannel::AddMessage(message);
  }
};

}  // namespace

double ThreadSeconds() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

double WallSeconds() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

PeakMemory::PeakMemory() {
  malloc_trim(0);                               // what is free would be used again unseen
  std::ofstream("/proc/self/clear_refs") << 5;  // the highest point is now
  before_kb_ = HighestKb();
}

double PeakMemory::megabytes() const {
  return static_cast<double>(HighestKb() - before_kb_) / 1024;
}

void LogErrorsOnly() { Log::instance()->AddChannel(std::make_shared<ErrorChannel>()); }

}  // namespace syncer::testing
