#include "syncer/core/disk/guarded_db.h"

namespace syncer {

leveldb::Status GuardedDb::Write(const leveldb::WriteOptions& options, leveldb::WriteBatch* batch) {
  const Lock lock(&mutex_);
  leveldb::Status status;
  if (log_is_torn_) {
    status = check_room_();
    // Without a batch, leveldb begins a new log.
    if (status.ok()) status = ForwardingDb::Write(options, nullptr);
  }
  if (status.ok()) status = ForwardingDb::Write(options, batch);
  log_is_torn_ = !status.ok();
  return status;
}

}  // namespace syncer
