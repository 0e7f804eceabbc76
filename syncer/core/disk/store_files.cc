#include "syncer/core/disk/store_files.h"

#include <leveldb/write_batch.h>

#include <filesystem>
#include <system_error>
#include <vector>

#include "syncer/core/disk/guarded_db.h"
#include "syncer/core/disk/repair.h"

namespace syncer {
namespace {

constexpr char kSuspect[] = "/SUSPECT";
constexpr char kRepairing[] = "/REPAIRING";
// Exists for a moment, to see whether the disk has room.
constexpr char kProbe[] = "/PROBE";
// Where a repair puts what it could not read; leveldb never deletes it.
constexpr char kLost[] = "/lost";

}  // namespace

StoreFiles::StoreFiles(std::string path)
    : path_(std::move(path)), filter_policy_(leveldb::NewBloomFilterPolicy(10)), env_([this] {
        met_damage_ = true;
        Mark(kSuspect);
      }) {}

leveldb::Options StoreFiles::Options() {
  leveldb::Options options;
  options.env = &env_;
  options.max_open_files = 20;
  options.filter_policy = filter_policy_.get();
  return options;
}

leveldb::Status StoreFiles::Open(bool create_if_missing, std::unique_ptr<leveldb::DB>* db) {
  // In both cases leveldb would open a store without the tables, and delete them.
  if (env_.FileExists(path_ + kRepairing)) {
    return leveldb::Status::Corruption("unfinished repair", path_);
  }
  leveldb::Status status = CheckCurrentFile();
  if (status.ok()) status = OpenAsItIs(create_if_missing, db);
  if (status.ok() && env_.FileExists(path_ + kSuspect)) status = CheckTables(db->get());
  if (!status.ok()) db->reset();
  return status;
}

leveldb::Status StoreFiles::OpenAsItIs(bool create_if_missing, std::unique_ptr<leveldb::DB>* db) {
  leveldb::Options options = Options();
  options.create_if_missing = create_if_missing;
  leveldb::DB* opened = nullptr;
  const leveldb::Status status = leveldb::DB::Open(options, path_, &opened);
  if (!status.ok()) return status;
  *db = std::make_unique<GuardedDb>(std::unique_ptr<leveldb::DB>(opened),
                                    [this] { return CheckRoom(); });
  return status;
}

leveldb::Status StoreFiles::CheckCurrentFile() {
  if (env_.FileExists(path_ + "/CURRENT") || !env_.FileExists(path_)) return leveldb::Status::OK();
  std::vector<std::string> names;
  const leveldb::Status status = env_.GetChildren(path_, &names);
  for (const std::string& name : names) {
    if (name.ends_with(".ldb") || name.ends_with(".sst") || name.ends_with(".log")) {
      return leveldb::Status::Corruption("CURRENT is missing", path_);
    }
  }
  return status;
}

leveldb::Status StoreFiles::CheckTables(leveldb::DB* db) {
  leveldb::ReadOptions options;
  options.fill_cache = false;
  const std::unique_ptr<leveldb::Iterator> entry(db->NewIterator(options));
  entry->SeekToFirst();
  while (entry->Valid() && !met_damage_) entry->Next();
  // Not the status alone: leveldb does without a filter that it can't read.
  if (met_damage_) return leveldb::Status::Corruption("damaged table", path_);
  if (entry->status().ok()) env_.RemoveFile(path_ + kSuspect);
  return entry->status();
}

leveldb::Status StoreFiles::Repair() {
  // A repair moves live files away.
  leveldb::FileLock* lock = nullptr;
  leveldb::Status status = env_.LockFile(path_ + "/LOCK", &lock);
  if (!status.ok()) return status;
  status = Mark(kRepairing);
  if (status.ok()) status = RepairOrLeave(path_, Options());
  const leveldb::Status unlocked = env_.UnlockFile(lock);
  return status.ok() ? unlocked : status;
}

leveldb::Status StoreFiles::OpenRepaired(std::unique_ptr<leveldb::DB>* db) {
  const leveldb::Status status = OpenAsItIs(false, db);
  // The repair leaves all tables on one level, where a point read takes the value of the newest
  // file, which need not be the newest value. If this fails, so do all writes.
  if (status.ok()) (*db)->CompactRange(nullptr, nullptr);
  return status;
}

leveldb::Status StoreFiles::FinishRepair(leveldb::DB* db) {
  leveldb::WriteOptions options;
  options.sync = true;
  leveldb::WriteBatch nothing;
  const leveldb::Status status = db->Write(options, &nothing);
  if (!status.ok()) return status;
  env_.RemoveFile(path_ + kSuspect);
  return env_.RemoveFile(path_ + kRepairing);
}

leveldb::Status StoreFiles::Destroy() {
  const leveldb::Status status = leveldb::DestroyDB(path_, Options());
  if (!status.ok()) return status;
  std::error_code error;
  for (const char* const name : {kLost, kSuspect, kRepairing, kProbe}) {
    std::filesystem::remove_all(path_ + name, error);
    if (error) return leveldb::Status::IOError(path_ + name, error.message());
  }
  std::filesystem::remove(path_, error);
  return status;
}

leveldb::Status StoreFiles::CheckRoom() {
  const std::string filler(Options().write_buffer_size, 'x');
  const leveldb::Status status = leveldb::WriteStringToFile(&env_, filler, path_ + kProbe);
  env_.RemoveFile(path_ + kProbe);
  return status;
}

leveldb::Status StoreFiles::Mark(const char* marker) {
  if (env_.FileExists(path_ + marker)) return leveldb::Status::OK();
  return leveldb::WriteStringToFile(&env_, "", path_ + marker);
}

}  // namespace syncer
