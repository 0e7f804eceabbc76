#ifndef TESTING_METRIC_NAMES_H_
#define TESTING_METRIC_NAMES_H_

#include <string>
#include <vector>

#include "syncer/app/metrics.h"

namespace syncer::testing {

// Takes the names of what was recorded, oldest first.
inline std::vector<std::string> TakeMetricNames(Metrics* metrics) {
  proto::api::RecordMetricsRequest request;
  metrics->TakeRequest(&request);
  std::vector<std::string> names;
  for (const auto& metric : request.metrics()) names.push_back(metric.name());
  return names;
}

}  // namespace syncer::testing

#endif  // TESTING_METRIC_NAMES_H_
