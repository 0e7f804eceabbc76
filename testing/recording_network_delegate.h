/*
 * Counts or lists the calls made to a network delegate and carries none of them out. The fields
 * are public and have no lock, so calls and reads must not overlap on different threads.
 */
#ifndef TESTING_RECORDING_NETWORK_DELEGATE_H_
#define TESTING_RECORDING_NETWORK_DELEGATE_H_

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "syncer/core/store/network_delegate.h"

namespace syncer::testing {

// Remembers what the store asked of the sync engine.
class RecordingNetworkDelegate : public NetworkDelegate {
 public:
  using Arguments = std::map<std::string, std::string>;

  void ScheduleSavePayloads(double seconds) override { save_delays.push_back(seconds); }
  void ScheduleGetParcels() override { ++get_parcels; }
  void SchedulePendingParcels() override { ++pending_parcels; }
  void RecordMetric(const std::string& name, const Arguments& arguments) override {
    metrics.emplace_back(name, arguments);
  }
  // Goes through the other overload, so a metric without arguments is listed with an empty map.
  void RecordMetric(const std::string& name) override { RecordMetric(name, {}); }

  std::vector<double> save_delays;
  int get_parcels = 0;
  int pending_parcels = 0;
  std::vector<std::pair<std::string, Arguments>> metrics;
};

}  // namespace syncer::testing

#endif  // TESTING_RECORDING_NETWORK_DELEGATE_H_
