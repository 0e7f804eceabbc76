#ifndef SYNCER_APP_METRICS_H_
#define SYNCER_APP_METRICS_H_

#include <map>
#include <string>
#include <thread>

#include "api.pb.h"
#include "syncer/core/base/mutex.h"

namespace syncer {

// Letters, digits and underscores only. Anything else is logged.
bool IsValidName(const std::string& name);

// What happened in the engine and the user interface, until the metrics loop has uploaded it.
class Metrics {
 public:
  void Record(const std::string& name, const std::map<std::string, std::string>& arguments);
  void Record(const std::string& name) { Record(name, {}); }
  // A copy, with the time of now. One with an invalid name is dropped.
  void AddMetric(const proto::metrics::Metric& metric);
  void RecordClientperf(const proto::metrics::ClientperfMetric& entry);
  void RecordClientperf(proto::clientperf::Metric metric, double time);

  // Moves all of it into the request. True when there was anything.
  bool TakeRequest(proto::api::RecordMetricsRequest* request);
  // Puts back what could not be uploaded.
  void Restore(const proto::api::RecordMetricsRequest& request);

  // The navigation that the calling thread works for: it goes with every metric of the thread.
  void SetSourceNavActionId(const std::string& id);
  std::string GetSourceNavActionId() const;
  void ClearSourceNavActionId();

 private:
  Mutex mutex_;
  proto::api::RecordMetricsRequest request_;
  mutable Mutex navigation_mutex_;  // may be taken under the other
  std::map<std::thread::id, std::string> source_nav_action_ids_;
};

}  // namespace syncer

#endif  // SYNCER_APP_METRICS_H_
