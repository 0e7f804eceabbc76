/*
 * Gathers metrics from several threads into one pending request, which is taken whole and can be
 * handed back. Record and Restore both go through AddMetric, so each metric gets the same name
 * check, time stamp and thread's navigation id, while clientperf entries are stored as they come.
 * AddMetric takes navigation_mutex_ while holding mutex_, so code that holds navigation_mutex_
 * must not take mutex_.
 */
#include "syncer/app/metrics.h"

#include <re2/re2.h>

#include <algorithm>

#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"

namespace syncer {
namespace {

constexpr char kSourceNavActionId[] = "source_nav_action_id";

}  // namespace

// An empty name passes, as the pattern also matches no characters at all.
bool IsValidName(const std::string& name) {
  // Bytes that are no UTF-8 match nothing, so a search for illegal characters would miss them.
  static const RE2 kLegal("[a-zA-Z0-9_]*");
  if (RE2::FullMatch(name, kLegal)) return true;
  LOG(ERROR) << "Illegal character in metric name: " << name;
  return false;
}

void Metrics::Record(const std::string& name, const std::map<std::string, std::string>& arguments) {
  proto::metrics::Metric metric;
  metric.set_name(name);
  for (const auto& [key, value] : arguments) {
    auto* argument = metric.add_arguments();
    argument->set_name(key);
    argument->set_value(value);
  }
  AddMetric(metric);
}

void Metrics::AddMetric(const proto::metrics::Metric& metric) {
  if (!IsValidName(metric.name())) return;
  const Lock lock(&mutex_);
  proto::metrics::Metric* const added = request_.add_metrics();
  *added = metric;
  // Replaces a time that the metric came with, so a restored one carries the time of its return.
  added->set_client_usec(timestamp());
  const std::string id = GetSourceNavActionId();
  // An id that the metric brings wins, which also keeps a restored metric from getting a second
  // one.
  const bool has_id =
      std::any_of(metric.arguments().begin(), metric.arguments().end(),
                  [](const auto& argument) { return argument.name() == kSourceNavActionId; });
  if (id.empty() || has_id) return;
  auto* argument = added->add_arguments();
  argument->set_name(kSourceNavActionId);
  argument->set_value(id);
}

void Metrics::RecordClientperf(const proto::metrics::ClientperfMetric& entry) {
  const Lock lock(&mutex_);
  *request_.add_clientperf_metrics() = entry;
}

void Metrics::RecordClientperf(proto::clientperf::Metric metric, double time) {
  proto::metrics::ClientperfMetric entry;
  entry.set_metric(metric);
  entry.set_time(time);
  RecordClientperf(entry);
}

bool Metrics::TakeRequest(proto::api::RecordMetricsRequest* request) {
  // Without this the swap would leave the caller's old content in request_, where the next take
  // would find it.
  request->Clear();
  const Lock lock(&mutex_);
  request->Swap(&request_);
  return !request->metrics().empty() || !request->clientperf_metrics().empty();
}

void Metrics::Restore(const proto::api::RecordMetricsRequest& request) {
  for (const auto& metric : request.metrics()) AddMetric(metric);
  for (const auto& entry : request.clientperf_metrics()) RecordClientperf(entry);
}

void Metrics::SetSourceNavActionId(const std::string& id) {
  const Lock lock(&navigation_mutex_);
  // Thread ids can be reused, so a thread must clear its entry before it ends, or a later thread
  // may inherit it.
  source_nav_action_ids_[std::this_thread::get_id()] = id;
}

std::string Metrics::GetSourceNavActionId() const {
  const Lock lock(&navigation_mutex_);
  const auto id = source_nav_action_ids_.find(std::this_thread::get_id());
  return id == source_nav_action_ids_.end() ? "" : id->second;
}

void Metrics::ClearSourceNavActionId() {
  const Lock lock(&navigation_mutex_);
  source_nav_action_ids_.erase(std::this_thread::get_id());
}

}  // namespace syncer
