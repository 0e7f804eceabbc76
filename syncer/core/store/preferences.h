#ifndef SYNCER_CORE_STORE_PREFERENCES_H_
#define SYNCER_CORE_STORE_PREFERENCES_H_

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "syncer/core/base/mutex.h"

namespace leveldb {
class DB;
}
namespace proto::rollouts {
class RolloutState;
}

namespace syncer {

class Changes;

// The small lasting settings of one account, and its rollout flags.
//
//   min_updated_usec             position of the inbox; absent: nothing was synced yet
//   backlog_updated_usec         position of the backlog
//   compound_recipe3_checksum    the service's checksum of all roots
//   rollout_state                a RolloutState
//   client_id                    names this replica to the service
//   max_client_sequence          no upload had a sequence above it
//   parcels_initialized, perform_index_upgrade_TYPE_VERSION and the steps of RunUpgrades
//                                when a one-time step was done
class Preferences {
 public:
  explicit Preferences(leveldb::DB* db);
  ~Preferences();

  static std::string Key(const std::string& name);

  bool Set(const std::string& name, const std::string& value);
  // Empty where there is none; nothing, and logged, when the store can't tell.
  std::optional<std::string> Read(const std::string& name) const;
  // Empty in both cases: not for what decides a write.
  std::string Get(const std::string& name) const { return Read(name).value_or(""); }
  void GetAll(std::map<std::string, std::string>* values) const;

  void GetRolloutState(proto::rollouts::RolloutState* state);
  void SetRolloutState(const proto::rollouts::RolloutState& state, Changes* changes);

 private:
  // Under the lock. False when they could not be read: the next call tries again.
  bool LoadRolloutState();

  leveldb::DB* const db_;
  Mutex mutex_;
  std::unique_ptr<proto::rollouts::RolloutState> rollout_state_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_PREFERENCES_H_
