#ifndef SYNCER_CORE_STORE_NETWORK_DELEGATE_H_
#define SYNCER_CORE_STORE_NETWORK_DELEGATE_H_

#include <map>
#include <string>

namespace syncer {

// How the store reaches the sync engine. Every call returns at once and only takes a loop's or the
// metrics buffer's lock: it may come from under the store's write lock.
class NetworkDelegate {
 public:
  // The next upload of local edits starts no later than so many seconds from now.
  virtual void ScheduleSavePayloads(double seconds) = 0;
  virtual void ScheduleGetParcels() = 0;
  virtual void SchedulePendingParcels() = 0;
  virtual void RecordMetric(const std::string& name,
                            const std::map<std::string, std::string>& arguments) = 0;
  virtual void RecordMetric(const std::string& name) = 0;

 protected:
  ~NetworkDelegate() = default;
};

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_NETWORK_DELEGATE_H_
