#include "syncer/core/database.h"

#include <leveldb/db.h>
#include <leveldb/env.h>
#include <leveldb/filter_policy.h>
#include <re2/re2.h>

#include <filesystem>
#include <optional>
#include <system_error>
#include <utility>

#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/lists/presence.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/store/store_env.h"

namespace syncer {
namespace {

// Part of the host name of every development server that has a name.
constexpr char kDevelopmentHostMarker[] = ".dev.workspace.example";
// The site of servers whose URL doesn't tell it.
constexpr char kDefaultSiteHost[] = "workspace.example";

Database::DbWrapper& CurrentDbWrapper() {
  static auto* const wrapper = new Database::DbWrapper;
  return *wrapper;
}

// The id becomes part of a path.
bool IsSafeUserId(const std::string& user_id) {
  return !user_id.empty() &&
         user_id.find_first_of(std::string_view("/\\\0", 3)) == std::string::npos;
}

std::string DatabasePath(const std::string& user_id, const std::string& directory,
                         const std::string& server_url) {
  return directory + "/" + user_id + "." +
         (Database::IsDevelopmentServer(server_url) ? "local." : "") + "2.0";
}

std::string SiteHost(const std::string& server_url) {
  static const RE2 kPattern("https?://(?:api\\.)?([a-z0-9-\\.]+)/?");
  std::string host;
  if (!Database::IsDevelopmentServer(server_url) && RE2::FullMatch(server_url, kPattern, &host)) {
    return host;
  }
  return kDefaultSiteHost;
}

// Repairing moves live files away, so it must not happen to a database that is open elsewhere:
// that gives nothing.
std::optional<leveldb::Status> RepairUnlessInUse(const std::string& path,
                                                 const leveldb::Options& options) {
  leveldb::Env* const env = options.env;
  leveldb::FileLock* lock = nullptr;
  if (!env->LockFile(path + "/LOCK", &lock).ok()) return std::nullopt;
  const leveldb::Status status = leveldb::RepairDB(path, options);
  const leveldb::Status unlocked = env->UnlockFile(lock);
  return status.ok() ? unlocked : status;
}

leveldb::Status OpenDb(const leveldb::Options& options, const std::string& path,
                       std::unique_ptr<leveldb::DB>* db) {
  leveldb::DB* opened = nullptr;
  leveldb::Status status = leveldb::DB::Open(options, path, &opened);
  db->reset(opened);
  return status;
}

}  // namespace

Database::Database() : Database(Storage::kDefaultSnapshotCapacity) {}

Database::Database(int64_t snapshot_capacity) : snapshot_capacity_(snapshot_capacity) {}

Database::~Database() = default;

void Database::SetDbWrapper(DbWrapper wrapper) { CurrentDbWrapper() = std::move(wrapper); }

bool Database::IsDevelopmentServer(const std::string& server_url) {
  static const RE2 kAddress("https?://\\d+\\.\\d+\\.\\d+\\.\\d+(?::\\d+)?/?");
  return server_url.find("localhost") != std::string::npos ||
         server_url.find(kDevelopmentHostMarker) != std::string::npos ||
         RE2::FullMatch(server_url, kAddress);
}

bool Database::Open(const std::string& user_id, const std::string& directory,
                    const std::string& server_url, bool wipe, bool create_if_missing,
                    leveldb::Status* open_status, leveldb::Status* repair_status) {
  CHECK(!db_);
  if (!IsSafeUserId(user_id)) {
    LOG(ERROR) << "SYNCER No database can belong to this user id";
    if (open_status != nullptr) *open_status = leveldb::Status::InvalidArgument("user id");
    return false;
  }
  user_id_ = user_id;
  path_ = DatabasePath(user_id, directory, server_url);
  filter_policy_.reset(leveldb::NewBloomFilterPolicy(10));
  leveldb::Options options;
  options.env = StoreEnv();
  options.create_if_missing = create_if_missing;
  options.max_open_files = 20;
  options.filter_policy = filter_policy_.get();

  if (wipe) WipeDatabase(path_);
  leveldb::Status status = OpenDb(options, path_, &db_);
  if (open_status != nullptr) *open_status = status;
  if (!status.ok()) {
    // An invalid argument is leveldb's word for a database that isn't there and isn't to be made:
    // the repair would make one.
    std::optional<leveldb::Status> repaired;
    if (!status.IsInvalidArgument()) repaired = RepairUnlessInUse(path_, options);
    if (!repaired) {
      LOG(ERROR) << "Could not open " << path_ << ": " << status.ToString();
      return false;
    }
    if (repair_status != nullptr) *repair_status = *repaired;
    if (!repaired->ok()) {
      LOG(ERROR) << "SYNCER Unable to repair LevelDB at " << path_;
      return false;
    }
    LOG(INFO) << "SYNCER Repaired LevellDB at " << path_;
    status = OpenDb(options, path_, &db_);
    if (!status.ok()) {
      LOG(ERROR) << "Could not open " << path_ << ": " << status.ToString();
      return false;
    }
  }
  CHECK(db_);
  LOG(INFO) << "SYNCER Opened LevelDB at " << path_;
  if (CurrentDbWrapper()) db_ = CurrentDbWrapper()(std::move(db_));

  preferences_ = std::make_unique<Preferences>(db_.get());
  local_indexes_ = std::make_unique<LocalIndexes>(user_id_);
  presence_ = std::make_unique<Presence>(user_id_);
  checksum_ = std::make_unique<Checksum>(db_.get());
  storage_ = std::make_unique<Storage>(db_.get(), checksum_.get(), local_indexes_.get(),
                                       presence_.get(), snapshot_capacity_);
  index_store_ = std::make_unique<IndexStore>(db_.get());
  autocomplete()->set_site_host(SiteHost(server_url));
  return true;
}

bool Database::WipeDatabase(const std::string& user_id, const std::string& directory,
                            const std::string& server_url) {
  if (!IsSafeUserId(user_id)) {
    LOG(ERROR) << "SYNCER No database can belong to this user id";
    return false;
  }
  return WipeDatabase(DatabasePath(user_id, directory, server_url));
}

bool Database::WipeDatabase(const std::string& path) {
  LOG(INFO) << "Destroying old database files at: " << path;
  leveldb::Options options;
  options.env = StoreEnv();
  const leveldb::Status status = leveldb::DestroyDB(path, options);
  if (!status.ok()) {
    LOG(ERROR) << "Failed to destroy the database: " << status.ToString();
    return false;
  }
  // A repair puts what it could not read aside, and leveldb then leaves it there.
  std::error_code error;
  std::filesystem::remove_all(path + "/lost", error);
  if (error) {
    LOG(ERROR) << "Failed to destroy the database: " << error.message();
    return false;
  }
  // The directory stays where it holds what isn't ours.
  std::filesystem::remove(path, error);
  return true;
}

Autocomplete* Database::autocomplete() const { return local_indexes_->autocomplete(); }

void Database::SetDelegate(NetworkDelegate* delegate) {
  delegate_ = delegate;
  storage_->set_delegate(delegate);
  checksum_->set_delegate(delegate);
}

}  // namespace syncer
