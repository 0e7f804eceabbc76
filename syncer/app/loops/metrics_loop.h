/*
 * Declares a loop that uploads metrics through api_ on its own thread, which the destructor stops
 * first.
 */
#ifndef SYNCER_APP_LOOPS_METRICS_LOOP_H_
#define SYNCER_APP_LOOPS_METRICS_LOOP_H_

#include <string>

#include "syncer/app/loops/loop.h"

namespace syncer {

class API;
class Metrics;

// Uploads the recorded metrics, all at once.
class MetricsLoop final : public Loop {
 public:
  MetricsLoop(API* api, Metrics* metrics) : api_(api), metrics_(metrics) {}
  ~MetricsLoop() override { Stop(); }

 private:
  void ExecuteUpdate() override;
  std::string Name() const override { return "MetricsLoop"; }

  // Neither is owned: both must outlive the loop's thread.
  API* const api_;
  Metrics* const metrics_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_METRICS_LOOP_H_
