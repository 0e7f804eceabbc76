// What happens between opening a database and using it.

#include <leveldb/db.h>
#include <leveldb/write_batch.h>

#include <map>
#include <set>
#include <string>

#include "syncer/core/base/log.h"
#include "syncer/core/base/stopwatch.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Names of markers for RunOnce, where an empty value means that the step is still to be done.
constexpr char kParcelsRequested[] = "parcels_initialized";
constexpr char kSnapshotsPurged[] = "local_document_snapshots_prelaunch_purge";

// Each type gets the whole payload and picks out what concerns it, so one call serves whichever
// types were loaded.
void FeedMemory(Storage* storage, LocalIndexes* local_indexes, const Payload& loaded) {
  Type::ForEach([&](const Type& type) { type.InitializeObjects(storage, local_indexes, loaded); });
}

}  // namespace

// Any record may be gone, or back at an older value. A lost marker must not cost the snapshots, and
// lost thumbnails are fetched again. Only the backlog brings back the objects without checksums.
bool Database::RebuildAfterRepair(const std::optional<std::set<std::string>>& true_markers) {
  Changes changes(Changes::kLocalStep);
  // The chain stops at the first failure, so the preferences change only after markers, checksums
  // and indexes are rebuilt. A time in the purge marker makes RunOnce skip the purge; the emptied
  // parcels marker makes it ask for the thumbnails again.
  return storage_->RebuildMarkers(true_markers) && storage_->RebuildChecksums() &&
         RebuildIndexes(&changes) &&
         preferences_->Set(kSnapshotsPurged, std::to_string(timestamp())) &&
         preferences_->Set(kParcelsRequested, "") && preferences_->Set(kBacklogUpdated, "");
}

// Upgrades come first, so that the objects loaded here are already up to date. The caller keeps
// primed and hands it to InitializeIndexes. False means that an upgrade failed, and then nothing
// was loaded.
bool Database::InitializeObjects(Payload* primed) {
  if (!RunUpgrades()) return false;
  for (const proto::id::Type type : StartupTypes()) storage_->LoadType(type, primed);
  FeedMemory(storage_.get(), local_indexes_.get(), *primed);
  checksum_->LoadChecksummedRootIds();
  return true;
}

// The smaller start: the same upgrades, but only threads and signals go to memory, and neither the
// checksummed roots nor autocomplete are filled.
bool Database::InitializeThreadsAndSignals() {
  if (!RunUpgrades()) return false;
  Payload loaded;
  storage_->LoadType(proto::id::THREAD, &loaded);
  storage_->LoadType(proto::id::SIGNAL, &loaded);
  FeedMemory(storage_.get(), local_indexes_.get(), loaded);
  return true;
}

bool Database::InitializeAll() {
  Payload primed;
  return InitializeObjects(&primed) && InitializeIndexes(primed, nullptr);
}

// Needs the payload that InitializeObjects filled, since autocomplete is built from it and not
// from a second read of storage.
bool Database::InitializeIndexes(const Payload& primed, Changes* changes) {
  const Stopwatch stopwatch;
  Autocomplete* const search = autocomplete();
  for (const Thread& thread : primed.threads()) search->UpdateThread(thread);
  for (const Folder& folder : primed.folders()) search->UpdateFolder(folder);
  // Points into primed, which must stay unchanged until the loop below is done. A user with two
  // contacts, one of them deleted, is entered through the other; with both deleted the user is
  // entered alone.
  std::map<std::string, std::vector<const Contact*>> contacts_by_user;
  for (const Contact& contact : primed.contacts()) {
    if (!contact.deleted()) contacts_by_user[contact.user_id()].push_back(&contact);
  }
  for (const User& user : primed.users()) {
    if (user.deleted()) continue;
    const auto contacts = contacts_by_user.find(user.id());
    if (contacts != contacts_by_user.end()) {
      // All of them: when the last one goes, the one before stands for the person.
      for (const Contact* contact : contacts->second) search->UpdateUserContact(user, *contact);
    } else {
      search->UpdateUser(user, 0.0);
    }
  }
  for (const CompanyMember& member : primed.company_members()) search->UpdateCompanyMember(member);
  for (const ElementConfig& config : primed.element_configs()) search->UpdateElementConfig(config);
  for (const Workgroup& workgroup : primed.workgroups()) search->UpdateWorkgroup(workgroup);
  LOG(INFO) << "Autocomplete initialized in " << stopwatch.milliseconds() << "ms.";

  Type::Get(proto::id::SERVICE_IMPORT)
      ->ReloadIndexes(storage_.get(), local_indexes_.get(), changes);
  return true;
}

// Enabling happens at each call, but the request for documents that are already stored is made
// once per database. If that request fails, its marker stays empty and a later call tries again.
void Database::EnableThumbnailParcels() {
  storage_->EnableThumbnailParcels();
  RunOnce(kParcelsRequested, [this] {
    LOG(INFO) << "Downloading parcels for the first time";
    Changes changes(Changes::kServiceAnswer);
    return storage_->RequestDocumentParcels(&changes);
  });
}

// Returns false only when the step itself fails. True may also mean that the step was done before
// or that its marker couldn't be read, so it doesn't prove that the step ran now.
bool Database::RunOnce(const std::string& marker, const std::function<bool()>& step) {
  // Where the marker can't be read the step waits for the next start: some destroy if run twice.
  const std::optional<std::string> done = preferences_->Read(marker);
  // No value at all is a failed read; an empty string is a marker that was never set or was
  // emptied on purpose.
  if (!done || !done->empty()) return true;
  if (!step()) return false;
  // Written after the step, so that one that fails or is cut short has no marker and runs again.
  preferences_->Set(marker, std::to_string(timestamp()));
  return true;
}

// THREAD and 9 give "perform_index_upgrade_THREAD_9". The names are stored in existing databases:
// another format would make the index upgrades run again there.
std::string Database::IndexUpgradeKey(proto::id::Type type, int version) {
  return "perform_index_upgrade_" + proto::id::Type_Name(type) + "_" + std::to_string(version);
}

bool Database::PerformIndexUpgrade(proto::id::Type type, int version) {
  return RunOnce(IndexUpgradeKey(type, version), [&] { return RebuildIndexesForType(type); });
}

// Brings a database that an earlier version wrote up to date, step by step. A step that fails stops
// there and is tried again at the next start.
bool Database::RunUpgrades() {
  struct IndexUpgrade {
    proto::id::Type type;
    int version;
  };
  // To have a type's lists rebuilt in existing databases, raise its version. FOLDER at 9 would
  // look for a marker ending in FOLDER_9, find it empty and rebuild once.
  static constexpr IndexUpgrade kIndexUpgrades[] = {
      {proto::id::THREAD, 9},
      {proto::id::FOLDER, 8},
      {proto::id::FOLDER_OBJECT, 7},
      {proto::id::CONTACT, 6},
      {proto::id::COMPANY, 3},
      {proto::id::WORKGROUP, 7},
      {proto::id::COMPANY_MEMBER, 2},
      {proto::id::WORKGROUP_MEMBER, 8},
      {proto::id::INVITED_COMPANY_MEMBER, 2},
      {proto::id::FOLDER_WORKGROUP, 3},
  };
  for (const IndexUpgrade& upgrade : kIndexUpgrades) {
    if (!PerformIndexUpgrade(upgrade.type, upgrade.version)) return false;
  }
  // Version 1 of these lists was never everywhere; where it wasn't, they need no upgrade.
  if (!preferences_->Get(IndexUpgradeKey(proto::id::THREAD_MEMBER, 1)).empty() &&
      !PerformIndexUpgrade(proto::id::THREAD_MEMBER, 2)) {
    return false;
  }

  // The inner function runs after this one has returned, so it holds its own copy of type.
  const auto resync = [this](proto::id::Type type) {
    return [this, type] { return ForceResyncForType(type); };
  };
  constexpr char kRobotMembers[] = "resync_robot_thread_members";
  // Run in this order, each under its own marker. A new step needs a name that was not used
  // before, or databases that hold the old marker will skip it.
  const std::pair<const char*, std::function<bool()>> steps[] = {
      {"upgrade_folders_resync", resync(proto::id::FOLDER)},
      {"upgrade_companies_intercept_public_sharing2", resync(proto::id::COMPANY)},
      {"user_requests", resync(proto::id::USER_REQUEST)},
      {"resync_folder_members", resync(proto::id::FOLDER_MEMBER)},
      {"resync_wg_members", resync(proto::id::WORKGROUP_MEMBER)},
      {"resync_threads_2", resync(proto::id::THREAD)},
      // All members include the robots.
      {"resync_thread_members3",
       [&] {
         // The empty step only sets the robots' marker, and only once the resync has succeeded.
         // The entry after this one then finds its work done, so this one must stay ahead of it.
         return ForceResyncForType(proto::id::THREAD_MEMBER) &&
                RunOnce(kRobotMembers, [] { return true; });
       }},
      {kRobotMembers,
       [this] {
         // The cast relies on the filter being given THREAD_MEMBER objects only.
         return ForceResyncForType(proto::id::THREAD_MEMBER, [](const Object& object) {
           return static_cast<const ThreadMember&>(object).robot();
         });
       }},
      {kSnapshotsPurged, [this] { return storage_->PurgeLocalDocumentSnapshots(); }},
      {"resource_manifest_parcels", [this] { return storage_->MigrateResourceParcels(); }},
  };
  for (const auto& [marker, step] : steps) {
    if (!RunOnce(marker, step)) return false;
  }
  return true;
}

// Adds to the batch and writes nothing itself. After false the batch may hold the entries of just
// some objects, and the caller must drop it.
bool Database::PutIndexEntries(proto::id::Type code, leveldb::WriteBatch* batch,
                               Changes* changes) const {
  const std::unique_ptr<Type> type = Type::Get(code);
  return storage_
      ->ReadType(code,
                 [&](const leveldb::Slice&, const Object& object) {
                   type->UpdateIndexes(batch, index_store_.get(), user_id_, object, false, changes);
                 })
      .ok();
}

// Deletions and new entries share one batch, which LevelDB applies in order and as a whole: the
// old lists stay until the new ones replace them. The deletions must go in first, or they would
// remove the new entries.
bool Database::RebuildIndexesForType(proto::id::Type type) {
  const Stopwatch stopwatch;
  const std::string& name = proto::id::Type_Name(type);
  LOG(INFO) << "Upgrading indexes for " << name;
  leveldb::WriteBatch batch;
  Changes changes(Changes::kLocalStep);
  // Lists are named after the message type, as in "Thread/all". The slash matters: without it the
  // prefix "Thread" would also take in the lists of ThreadMember.
  const std::string family = Type::Get(type)->NewMessage()->GetDescriptor()->name();
  bool complete =
      index_store_->DeletePrefix(&batch, family + "/") && PutIndexEntries(type, &batch, &changes);
  // The list of joined workgroups goes by the workgroups' name, but their members' records make it.
  if (type == proto::id::WORKGROUP) {
    complete = PutIndexEntries(proto::id::WORKGROUP_MEMBER, &batch, &changes) && complete;
  }
  // A partial batch would delete entries without putting all of them back. Giving up keeps the old
  // lists, and without a marker the upgrade is tried again.
  if (!complete) {
    LOG(ERROR) << "SYNCER Could not read all objects to upgrade the indexes for " << name;
    return false;
  }
  const leveldb::Status status = db_->Write(leveldb::WriteOptions(), &batch);
  const bool written = Storage::CheckWriteStatus(status, nullptr, delegate_);
  LOG(INFO) << "Upgraded indexes for " << name << " in " << stopwatch.milliseconds() << "ms";
  return written;
}

// Does for all types at once what RebuildIndexesForType does for one, again in a single batch.
// Joined workgroups need no special case here, because the member records are read along with the
// rest. It keeps no marker, so each call rebuilds.
bool Database::RebuildIndexes(Changes* changes) {
  const Stopwatch stopwatch;
  LOG(INFO) << "Upgrading indexes for all types.";
  leveldb::WriteBatch batch;
  if (!index_store_->DeleteAll(&batch)) return false;
  const leveldb::Status read = storage_->ReadAllObjects(
      [&](const Type& type, const leveldb::Slice&, const Object& object) {
        type.UpdateIndexes(&batch, index_store_.get(), user_id_, object, false, changes);
      },
      "");
  if (!read.ok()) {
    LOG(ERROR) << "SYNCER Could not read all objects to upgrade the indexes: " << read.ToString();
    return false;
  }
  const leveldb::Status status = db_->Write(leveldb::WriteOptions(), &batch);
  const bool written = Storage::CheckWriteStatus(status, changes, delegate_);
  LOG(INFO) << "Upgraded indexes for all types"
            << " in " << stopwatch.milliseconds() << "ms";
  return written;
}

// Only marks the stored objects; nothing is fetched here. With a filter, just the objects for
// which it returns true are marked, as for the robots in RunUpgrades.
bool Database::ForceResyncForType(proto::id::Type type,
                                  const std::function<bool(const Object&)>& filter) {
  const Stopwatch stopwatch;
  const std::string& name = proto::id::Type_Name(type);
  LOG(INFO) << "Forcing resync for " << name;
  const bool marked = storage_->ForceResync(type, filter);
  LOG(INFO) << "Forced resync for " << name << " in " << stopwatch.milliseconds() << "ms";
  return marked;
}

}  // namespace syncer
