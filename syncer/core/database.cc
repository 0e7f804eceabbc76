/*
 * Opens the leveldb store of one user, repairs it when leveldb reports corruption, and builds the
 * objects that work on it. Open derives the path from the user id and the kind of server, and both
 * the normal and the repair path go through CreateParts. Those parts hold plain pointers to the
 * database and to each other, so the accessors and SetDelegate are of use only after that. Wiping
 * derives the same path without needing an open database.
 */
#include "syncer/core/database.h"

#include <leveldb/db.h>
#include <re2/re2.h>

#include <utility>

#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/disk/store_files.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/lists/presence.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/storage.h"

namespace syncer {
namespace {

// Part of the host name of every development server that has a name.
constexpr char kDevelopmentHostMarker[] = ".dev.workspace.example";
// The site of servers whose URL doesn't tell it.
constexpr char kDefaultSiteHost[] = "workspace.example";

// One wrapper for the whole process, made at first use and never destroyed, so it can't go away
// before a database that is opened late.
Database::DbWrapper& CurrentDbWrapper() {
  static auto* const wrapper = new Database::DbWrapper;
  return *wrapper;
}

// The id becomes part of a path.
bool IsSafeUserId(const std::string& user_id) {
  // The length 3 is given because the last of the refused characters is a NUL, at which a plain
  // literal would end.
  return !user_id.empty() &&
         user_id.find_first_of(std::string_view("/\\\0", 3)) == std::string::npos;
}

// User "7" in "/data" gets "/data/7.2.0", or "/data/7.local.2.0" for a development server. Any
// change here makes existing databases impossible to find.
std::string DatabasePath(const std::string& user_id, const std::string& directory,
                         const std::string& server_url) {
  return directory + "/" + user_id + "." +
         (Database::IsDevelopmentServer(server_url) ? "local." : "") + "2.0";
}

// Drops the scheme and a leading "api.", so api.workspace.example gives workspace.example. A URL
// with a port, a path or capital letters in the host doesn't match and gets the default.
std::string SiteHost(const std::string& server_url) {
  static const RE2 kPattern("https?://(?:api\\.)?([a-z0-9-\\.]+)/?");
  std::string host;
  if (!Database::IsDevelopmentServer(server_url) && RE2::FullMatch(server_url, kPattern, &host)) {
    return host;
  }
  return kDefaultSiteHost;
}

}  // namespace

Database::Database() : Database(Storage::kDefaultSnapshotCapacity) {}

Database::Database(int64_t snapshot_capacity) : snapshot_capacity_(snapshot_capacity) {}

// Defined here because the header only declares the types that the unique_ptr members own.
Database::~Database() = default;

void Database::SetDbWrapper(DbWrapper wrapper) { CurrentDbWrapper() = std::move(wrapper); }

// The two names may be anywhere in the URL, but a numeric address has to be all of it, apart from
// scheme, port and a final slash. The answer goes into the database's path, so judging a URL
// differently opens a different store.
bool Database::IsDevelopmentServer(const std::string& server_url) {
  static const RE2 kAddress("https?://\\d+\\.\\d+\\.\\d+\\.\\d+(?::\\d+)?/?");
  return server_url.find("localhost") != std::string::npos ||
         server_url.find(kDevelopmentHostMarker) != std::string::npos ||
         RE2::FullMatch(server_url, kAddress);
}

bool Database::Open(const std::string& user_id, const std::string& directory,
                    const std::string& server_url, bool wipe, bool create_if_missing,
                    leveldb::Status* open_status, leveldb::Status* repair_status) {
  // One instance serves one database; it can't be opened again while db_ is set.
  CHECK(!db_);
  if (!IsSafeUserId(user_id)) {
    LOG(ERROR) << "SYNCER No database can belong to this user id";
    if (open_status != nullptr) *open_status = leveldb::Status::InvalidArgument("user id");
    return false;
  }
  user_id_ = user_id;
  path_ = DatabasePath(user_id, directory, server_url);
  files_ = std::make_unique<StoreFiles>(path_);

  if (wipe) WipeDatabase(path_);
  // Filled only if StoreFiles calls the reader while opening. Otherwise it stays without a value,
  // and the repair is told so.
  std::optional<std::set<std::string>> true_markers;
  const auto read_markers = [&](leveldb::DB* db) { true_markers = Storage::ReadMarkers(db); };
  leveldb::Status status = files_->Open(create_if_missing, read_markers, &db_);
  // Keeps the first result even when the repair succeeds, so Open can return true with a
  // corruption status here.
  if (open_status != nullptr) *open_status = status;
  if (status.ok()) {
    CreateParts();
  } else if (status.IsCorruption()) {
    // Replaces the status, so the check below covers both ways of opening.
    status = Repair(true_markers);
    if (repair_status != nullptr) *repair_status = status;
    if (status.ok()) {
      LOG(INFO) << "SYNCER Repaired LevellDB at " << path_;
    } else {
      LOG(ERROR) << "SYNCER Unable to repair LevelDB at " << path_;
    }
  }
  if (!status.ok()) {
    LOG(ERROR) << "Could not open " << path_ << ": " << status.ToString();
    return false;
  }
  LOG(INFO) << "SYNCER Opened LevelDB at " << path_;
  // Needs local_indexes_, which both successful ways have created by now.
  autocomplete()->set_site_host(SiteHost(server_url));
  return true;
}

// The order matters: the files are repaired before they are opened, the rebuild needs the parts,
// and FinishRepair comes last so that a repair whose rebuild failed isn't finished.
leveldb::Status Database::Repair(const std::optional<std::set<std::string>>& true_markers) {
  leveldb::Status status = files_->Repair();
  if (status.ok()) status = files_->OpenRepaired(&db_);
  if (!status.ok()) return status;
  CreateParts();
  if (!RebuildAfterRepair(true_markers)) {
    return leveldb::Status::IOError("could not rebuild", path_);
  }
  return files_->FinishRepair(db_.get());
}

void Database::CreateParts() {
  CHECK(db_);
  // Has to come before the parts, which take the raw pointer and would otherwise go around the
  // wrapper.
  if (CurrentDbWrapper()) db_ = CurrentDbWrapper()(std::move(db_));

  preferences_ = std::make_unique<Preferences>(db_.get());
  local_indexes_ = std::make_unique<LocalIndexes>(user_id_);
  presence_ = std::make_unique<Presence>(user_id_);
  checksum_ = std::make_unique<Checksum>(db_.get());
  // Takes pointers to the three parts made above, so they must exist first.
  storage_ = std::make_unique<Storage>(db_.get(), checksum_.get(), local_indexes_.get(),
                                       presence_.get(), snapshot_capacity_);
  index_store_ = std::make_unique<IndexStore>(db_.get());
}

// Finds the store only with the same directory and kind of server that Open was given.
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
  const leveldb::Status status = StoreFiles(path).Destroy();
  if (!status.ok()) {
    LOG(ERROR) << "Failed to destroy the database: " << status.ToString();
    return false;
  }
  return true;
}

Autocomplete* Database::autocomplete() const { return local_indexes_->autocomplete(); }

// Stored as a plain pointer and not owned. Needs the parts, so it can't be called before Open has
// succeeded.
void Database::SetDelegate(NetworkDelegate* delegate) {
  delegate_ = delegate;
  storage_->set_delegate(delegate);
  checksum_->set_delegate(delegate);
}

}  // namespace syncer
