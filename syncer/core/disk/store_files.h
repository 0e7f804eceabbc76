#ifndef SYNCER_CORE_DISK_STORE_FILES_H_
#define SYNCER_CORE_DISK_STORE_FILES_H_

#include <leveldb/db.h>
#include <leveldb/filter_policy.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "syncer/core/disk/checking_env.h"

namespace syncer {

// The directory of one leveldb database. Three empty files of ours in it carry what one process
// found to the next:
//
//   SUSPECT      a read of a table has failed: the next Open reads all
//   DAMAGED      a log may have been taken in without its damaged part: a repair is due
//   REPAIRING    a repair was begun and not finished: it must be done again
//
// It must outlive the database that it opens.
class StoreFiles {
 public:
  explicit StoreFiles(std::string path);

  // Corruption means that the store needs a repair, and that the disk has room for all of it; after
  // no other failure may one be begun. Where only tables are damaged, last_look gets the store
  // first: a read that succeeds there gives the newest value, as none after the repair need do.
  using Reader = std::function<void(leveldb::DB* db)>;
  leveldb::Status Open(bool create_if_missing, const Reader& last_look,
                       std::unique_ptr<leveldb::DB>* db);

  // Keeps what is sound, unless another process has the store open. Any record may be gone or back
  // at an older value then: OpenRepaired, work out anew what is derived, and FinishRepair.
  leveldb::Status Repair();
  leveldb::Status OpenRepaired(std::unique_ptr<leveldb::DB>* db);
  leveldb::Status FinishRepair(leveldb::DB* db);

  // The directory stays where it holds what isn't ours.
  leveldb::Status Destroy();

 private:
  std::string PathOf(const std::string& name) const { return path_ + "/" + name; }
  leveldb::Options Options();
  leveldb::Status OpenAndCheck(bool create_if_missing, const Reader& last_look,
                               std::unique_ptr<leveldb::DB>* db);
  leveldb::Status OpenAsItIs(bool create_if_missing, std::unique_ptr<leveldb::DB>* db);
  leveldb::Status CheckTables(leveldb::DB* db, const Reader& last_look);
  leveldb::Status CheckRoomForRepair();
  leveldb::Status CheckRoom(uint64_t bytes);
  leveldb::Status WithLock(const std::function<leveldb::Status()>& work);
  leveldb::Status Mark(const char* marker);

  const std::string path_;
  const std::unique_ptr<const leveldb::FilterPolicy> filter_policy_;
  std::atomic<bool> met_damage_{false};
  CheckingEnv env_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_DISK_STORE_FILES_H_
