#ifndef SYNCER_CORE_DISK_GUARDED_DB_H_
#define SYNCER_CORE_DISK_GUARDED_DB_H_

#include <functional>
#include <memory>

#include "syncer/core/base/mutex.h"
#include "syncer/core/disk/forwarding_db.h"

namespace syncer {

// Confirms no write that the next start could not read. A failed write may leave a torn record in
// the log, and leveldb would go on appending behind it: writes are refused until a new log is
// begun.
class GuardedDb : public ForwardingDb {
 public:
  // check_room tells whether the disk could take what is in memory. A new log sends that to a
  // table, and if this fails leveldb refuses all writes until it is reopened.
  GuardedDb(std::unique_ptr<leveldb::DB> db, std::function<leveldb::Status()> check_room)
      : ForwardingDb(std::move(db)), check_room_(std::move(check_room)) {}

  leveldb::Status Write(const leveldb::WriteOptions& options, leveldb::WriteBatch* batch) override;

 private:
  const std::function<leveldb::Status()> check_room_;
  Mutex mutex_;  // held while writing, so that none slips in behind a failing one
  bool log_is_torn_ = false;
};

}  // namespace syncer

#endif  // SYNCER_CORE_DISK_GUARDED_DB_H_
