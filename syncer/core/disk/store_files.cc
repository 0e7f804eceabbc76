#include "syncer/core/disk/store_files.h"

#include <leveldb/write_batch.h>

#include <algorithm>
#include <filesystem>
#include <system_error>
#include <vector>

#include "syncer/core/disk/guarded_db.h"
#include "syncer/core/disk/repair.h"

namespace syncer {
namespace {

constexpr char kSuspect[] = "SUSPECT";
constexpr char kDamaged[] = "DAMAGED";
constexpr char kRepairing[] = "REPAIRING";
// Exists for a moment, to see whether the disk has room.
constexpr char kProbe[] = "PROBE";
// Where a repair puts what it could not read; leveldb never deletes it.
constexpr char kLost[] = "lost";

bool IsTableOrLog(const std::string& name) {
  return name.ends_with(".ldb") || name.ends_with(".sst") || name.ends_with(".log");
}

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

leveldb::Status StoreFiles::Open(bool create_if_missing, const Reader& last_look,
                                 std::unique_ptr<leveldb::DB>* db) {
  const leveldb::Status status = OpenAndCheck(create_if_missing, last_look, db);
  if (!status.ok()) db->reset();
  if (!status.IsCorruption()) return status;
  // Another process may be in the middle of its repair, and need the room.
  const leveldb::Status room = WithLock([this] { return CheckRoomForRepair(); });
  return room.ok() ? status : room;
}

leveldb::Status StoreFiles::OpenAndCheck(bool create_if_missing, const Reader& last_look,
                                         std::unique_ptr<leveldb::DB>* db) {
  // Not FileExists, which says no when it fails.
  std::vector<std::string> names;
  leveldb::Status status = env_.GetChildren(path_, &names);
  if (!status.ok() && !status.IsNotFound()) return status;
  const auto has = [&](const char* name) { return std::ranges::count(names, name) > 0; };
  const bool is_new = std::ranges::none_of(names, IsTableOrLog);

  // In both cases leveldb would open a store without the tables, and delete them.
  if (has(kRepairing)) return leveldb::Status::Corruption("unfinished repair", path_);
  if (!is_new && !has("CURRENT")) return leveldb::Status::Corruption("CURRENT is missing", path_);

  status = OpenAsItIs(create_if_missing && is_new, db);
  if (status.IsCorruption()) {
    // The marker first: without its damaged log the store looks sound.
    leveldb::Status salvaged = Mark(kDamaged);
    if (salvaged.ok()) salvaged = SalvageLogs(path_, Options());
    return salvaged.ok() ? status : salvaged;
  }
  if (!status.ok()) return status;
  if (has(kDamaged)) return leveldb::Status::Corruption("repair is due", path_);
  return has(kSuspect) ? CheckTables(db->get(), last_look) : status;
}

leveldb::Status StoreFiles::OpenAsItIs(bool create_if_missing, std::unique_ptr<leveldb::DB>* db) {
  leveldb::Options options = Options();
  options.create_if_missing = create_if_missing;
  // Or leveldb would pass over a log that is damaged or can't be read, and delete it.
  options.paranoid_checks = true;
  leveldb::DB* opened = nullptr;
  const leveldb::Status status = leveldb::DB::Open(options, path_, &opened);
  if (!status.ok()) return status;
  *db = std::make_unique<GuardedDb>(std::unique_ptr<leveldb::DB>(opened),
                                    [this] { return CheckRoom(Options().write_buffer_size); });
  return status;
}

leveldb::Status StoreFiles::CheckTables(leveldb::DB* db, const Reader& last_look) {
  leveldb::ReadOptions options;
  options.fill_cache = false;
  const std::unique_ptr<leveldb::Iterator> entry(db->NewIterator(options));
  entry->SeekToFirst();
  while (entry->Valid() && !met_damage_) entry->Next();
  // Not the status alone: leveldb does without a filter that it can't read.
  if (met_damage_) {
    last_look(db);
    return leveldb::Status::Corruption("damaged table", path_);
  }
  if (entry->status().ok()) env_.RemoveFile(PathOf(kSuspect));
  return entry->status();
}

leveldb::Status StoreFiles::Repair() {
  // A repair moves live files away.
  return WithLock([this] {
    leveldb::Status status = Mark(kRepairing);
    if (status.ok()) status = RepairOrLeave(path_, Options());
    // Only an undo would read it, and the rebuild can use the room.
    std::error_code ignored;
    if (status.ok()) std::filesystem::remove_all(PathOf(kLost), ignored);
    return status;
  });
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
  env_.RemoveFile(PathOf(kSuspect));
  env_.RemoveFile(PathOf(kDamaged));
  return env_.RemoveFile(PathOf(kRepairing));
}

leveldb::Status StoreFiles::Destroy() {
  const leveldb::Status status = leveldb::DestroyDB(path_, Options());
  if (!status.ok()) return status;
  std::error_code error;
  for (const char* const name : {kLost, kSuspect, kDamaged, kRepairing, kProbe}) {
    std::filesystem::remove_all(PathOf(name), error);
    if (error) return leveldb::Status::IOError(PathOf(name), error.message());
  }
  std::filesystem::remove(path_, error);
  return status;
}

// A repair may copy each file, and its compaction does so once more. What these and the rebuild
// have written stays when they fail, so each try without room would leave the next one less.
leveldb::Status StoreFiles::CheckRoomForRepair() {
  uint64_t needed = 8 << 20;
  std::vector<std::string> names;
  leveldb::Status status = env_.GetChildren(path_, &names);
  for (const std::string& name : names) {
    uint64_t size = 0;
    if (status.ok() && IsTableOrLog(name)) status = env_.GetFileSize(PathOf(name), &size);
    needed += 2 * size;
  }
  if (!status.ok()) return status;
  status = CheckRoom(needed);
  if (status.ok()) return status;
  return leveldb::Status::IOError("a repair needs " + std::to_string(needed) + " bytes",
                                  status.ToString());
}

leveldb::Status StoreFiles::CheckRoom(uint64_t bytes) {
  leveldb::WritableFile* opened = nullptr;
  leveldb::Status status = env_.NewWritableFile(PathOf(kProbe), &opened);
  if (!status.ok()) return status;
  const std::unique_ptr<leveldb::WritableFile> probe(opened);
  // At once: then its room comes back also when the process is killed.
  status = env_.RemoveFile(PathOf(kProbe));
  const std::string filler(64 << 10, 'x');
  for (uint64_t size = 0; status.ok() && size < bytes; size += filler.size()) {
    status = probe->Append(filler);
  }
  return status.ok() ? probe->Close() : status;
}

leveldb::Status StoreFiles::WithLock(const std::function<leveldb::Status()>& work) {
  leveldb::FileLock* lock = nullptr;
  leveldb::Status status = env_.LockFile(PathOf("LOCK"), &lock);
  if (!status.ok()) return status;
  status = work();
  const leveldb::Status unlocked = env_.UnlockFile(lock);
  return status.ok() ? unlocked : status;
}

leveldb::Status StoreFiles::Mark(const char* marker) {
  if (env_.FileExists(PathOf(marker))) return leveldb::Status::OK();
  return leveldb::WriteStringToFile(&env_, "", PathOf(marker));
}

}  // namespace syncer
