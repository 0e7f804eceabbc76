/*
 * Holds what the store's write paths share: the commit of a batch, the report of a failed write,
 * the rule for which copy of an object wins, and the scope of a group of writes. A WriteState
 * registers itself in its Storage when made and signs off when destroyed; what was flagged on it
 * in between then wakes the parcel loops through the delegate.
 */
#include "syncer/core/store/storage.h"

#include <leveldb/db.h>
#include <leveldb/write_batch.h>

#include "syncer/core/base/log.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/network_delegate.h"
#include "syncer/core/types/type.h"

namespace syncer {

Storage::Storage(leveldb::DB* db, Checksum* checksum, LocalIndexes* local_indexes,
                 Presence* presence, int64_t snapshot_capacity)
    : db_(db),
      checksum_(checksum),
      local_indexes_(local_indexes),
      presence_(presence),
      snapshot_capacity_(snapshot_capacity) {}

bool Storage::CheckWriteStatus(const leveldb::Status& status, Changes* changes,
                               NetworkDelegate* delegate) {
  if (status.ok()) return true;
  const std::string message = status.ToString();
  LOG(ERROR) << "LevelDB write error: " << message;
  if (delegate != nullptr) {
    delegate->RecordMetric("leveldb_write_error", {{"error_message", message}});
  }
  if (changes != nullptr) changes->set_leveldb_write_error();
  return false;
}

bool Storage::CheckWriteStatus(const leveldb::Status& status, Changes* changes) const {
  return CheckWriteStatus(status, changes, delegate_);
}

bool Storage::Commit(leveldb::WriteBatch* batch, Changes* changes) {
  return CheckWriteStatus(db_->Write(leveldb::WriteOptions(), batch), changes);
}

bool Storage::IsAtLeastAsNew(const Type& type, const Object& stored, const Object& incoming) {
  const int64_t stored_sequence = type.sequence(stored);
  const int64_t sequence = type.sequence(incoming);
  // With equal sequences a different modality lets the incoming copy through: stored 7 beats
  // incoming 5, but 7 beats 7 only when the modality is the same too.
  return stored_sequence > sequence ||
         (stored_sequence == sequence && type.modality(stored) == type.modality(incoming));
}

Storage::WriteState::WriteState(Storage* storage) : storage_(storage) {
  CHECK(storage_->write_state_ == NULL);
  storage_->write_state_ = this;
}

Storage::WriteState::~WriteState() {
  CHECK(storage_->write_state_ == this);
  // There is no batch here to delete them with, so leftovers are only logged.
  if (!dereferenced_parcels_.empty()) {
    LOG(ERROR) << dereferenced_parcels_.size()
               << " dereferenced parcels remaining in WriteState object when deleted.";
  }
  NetworkDelegate* const delegate = storage_->delegate_;
  if (wake_parcels_loop_ && delegate != nullptr) delegate->ScheduleGetParcels();
  if (wake_pending_parcels_loop_ && delegate != nullptr) delegate->SchedulePendingParcels();
  // Until this is cleared, the check in the constructor stops the program at a second scope.
  storage_->write_state_ = nullptr;
}

}  // namespace syncer
