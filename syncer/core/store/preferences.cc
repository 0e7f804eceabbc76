/*
 * Stores named strings in LevelDB under a common key prefix, and keeps one of them, the rollout
 * flags, parsed in memory. Set, Read and GetAll go to the database on each call and take no lock;
 * the mutex guards only the parsed flags. These are loaded at the first request and replaced by
 * SetRolloutState, which also passes them to the change set.
 */
#include "syncer/core/store/preferences.h"

#include <leveldb/db.h>

#include "rollouts.pb.h"
#include "syncer/core/base/log.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"

namespace syncer {
namespace {

constexpr char kRolloutState[] = "rollout_state";

}  // namespace

Preferences::Preferences(leveldb::DB* db) : db_(db) {}

Preferences::~Preferences() = default;

std::string Preferences::Key(const std::string& name) { return kPreferencePrefix + name; }

bool Preferences::Set(const std::string& name, const std::string& value) {
  return db_->Put(leveldb::WriteOptions(), Key(name), value).ok();
}

std::optional<std::string> Preferences::Read(const std::string& name) const {
  std::string value;
  const leveldb::Status status = db_->Get(leveldb::ReadOptions(), Key(name), &value);
  // An absent name counts as read: value is still empty then, and only a real error goes on to the
  // log.
  if (!ReadFailed(status)) return value;
  LOG(ERROR) << "SYNCER Cannot read the preference " << name << ": " << status.ToString();
  return std::nullopt;
}

void Preferences::GetAll(std::map<std::string, std::string>* values) const {
  // Names arrive without the prefix, as Set takes them. After a failed scan the map keeps what was
  // read until then.
  const leveldb::Status status = ScanPrefix(
      db_, kPreferencePrefix, [values](const leveldb::Slice& name, const leveldb::Slice& value) {
        (*values)[name.ToString()] = value.ToString();
        return true;
      });
  if (!status.ok()) LOG(ERROR) << "SYNCER Failed to read preferences: " << status.ToString();
}

void Preferences::GetRolloutState(proto::rollouts::RolloutState* state) {
  const Lock lock(&mutex_);
  *state = LoadRolloutState() ? *rollout_state_ : proto::rollouts::RolloutState();
}

void Preferences::SetRolloutState(const proto::rollouts::RolloutState& state, Changes* changes) {
  // When the write fails, the flags hold until the next start.
  Set(kRolloutState, state.SerializePartialAsString());
  changes->SetRolloutState(state);
  const Lock lock(&mutex_);
  rollout_state_ = std::make_unique<proto::rollouts::RolloutState>(state);
}

bool Preferences::LoadRolloutState() {
  if (rollout_state_) return true;
  const std::optional<std::string> stored = Read(kRolloutState);
  // The pointer stays null, so that a failed read isn't remembered as default flags.
  if (!stored) return false;
  rollout_state_ = std::make_unique<proto::rollouts::RolloutState>();
  // Flags that were read in part would be a mix that nobody chose.
  if (!rollout_state_->ParsePartialFromString(*stored)) rollout_state_->Clear();
  return true;
}

}  // namespace syncer
