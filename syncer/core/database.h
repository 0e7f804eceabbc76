#ifndef SYNCER_CORE_DATABASE_H_
#define SYNCER_CORE_DATABASE_H_

#include <leveldb/status.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "id.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/mutex.h"
#include "syncer/core/base/object.h"
#include "syncer/core/store/changes.h"

namespace leveldb {
class DB;
class Slice;
class WriteBatch;
}  // namespace leveldb
namespace proto::api {
class BacklogRequest;
class ChecksumRequest;
class ElementData;
class GetParcelsRequest;
class LoadObjectState;
class PartialRequest;
class RestoreVersionRequest;
class SavePayloadsRequest;
class SyncerResponse;
}  // namespace proto::api

namespace syncer {

class Autocomplete;
class Checksum;
class IndexStore;
class LocalIndexes;
class NetworkDelegate;
class Preferences;
class Presence;
class SectionsResolveDataSource;
class Storage;
class StoreFiles;

// One account's replica: owns its leveldb database and everything that works on it. Start it with
// Open, EnableThumbnailParcels, InitializeObjects and InitializeIndexes, in this order, before
// other threads use it.
class Database {
 public:
  Database();
  // With another capacity, in bytes, for local document snapshots.
  explicit Database(int64_t snapshot_capacity);
  ~Database();

  // A damaged store is repaired, but never one that another process has open; any other failure, as
  // of a full disk, leaves the store as it is. Damage that a read meets is repaired by the next
  // Open. The statuses, which may be null, get that of the first attempt and that of the repair.
  // Without room for all of a repair none is begun, and the first is an I/O error.
  bool Open(const std::string& user_id, const std::string& directory, const std::string& server_url,
            bool wipe, bool create_if_missing, leveldb::Status* open_status,
            leveldb::Status* repair_status);
  static bool WipeDatabase(const std::string& user_id, const std::string& directory,
                           const std::string& server_url);
  static bool WipeDatabase(const std::string& path);
  // A development server gets a database of its own.
  static bool IsDevelopmentServer(const std::string& server_url);

  // A test's own leveldb around the one that Open opened, for every Open from then on; null ends
  // it.
  using DbWrapper =
      std::function<std::unique_ptr<leveldb::DB>(std::unique_ptr<leveldb::DB> opened)>;
  static void SetDbWrapper(DbWrapper wrapper);

  const std::string& user_id() const { return user_id_; }
  Preferences* preferences() const { return preferences_.get(); }
  Presence* presence() const { return presence_.get(); }
  Checksum* checksum() const { return checksum_.get(); }
  Storage* storage() const { return storage_.get(); }
  IndexStore* index_store() const { return index_store_.get(); }
  LocalIndexes* local_indexes() const { return local_indexes_.get(); }
  Autocomplete* autocomplete() const;
  void SetDelegate(NetworkDelegate* delegate);

  // database_start.cc ----------------------------------------------------------------------------

  void EnableThumbnailParcels();
  // Runs the one-time upgrades, then loads the start-up types into the payload and feeds the lists
  // in memory from it. False when an upgrade failed; it runs again at the next start.
  bool InitializeObjects(Payload* primed);
  // Fills the search index.
  bool InitializeIndexes(const Payload& primed, Changes* changes);
  bool InitializeAll();
  bool InitializeThreadsAndSignals();

  bool RunUpgrades();
  bool PerformIndexUpgrade(proto::id::Type type, int version);
  static std::string IndexUpgradeKey(proto::id::Type type, int version);
  bool RebuildIndexes(Changes* changes);
  bool RebuildIndexesForType(proto::id::Type type);
  bool ForceResyncForType(proto::id::Type type,
                          const std::function<bool(const Object&)>& filter = {});

  // database_sync.cc -----------------------------------------------------------------------------

  bool ApplySyncerResponse(const proto::api::SyncerResponse& response, Changes* changes,
                           Source_Type source);
  bool ApplySavePayloadsResponse(const proto::api::SavePayloadsRequest& sent,
                                 const proto::api::SyncerResponse& response, Changes* changes);

  // True when there is something to send.
  bool FillSavePayloadsRequest(proto::api::SavePayloadsRequest* request, Changes* changes);
  void FillPartialRequest(proto::api::PartialRequest* request) const;
  void FillBacklogRequest(proto::api::BacklogRequest* request) const;
  void FillRestoreVersionRequest(proto::api::RestoreVersionRequest* request,
                                 const std::string& message_id) const;
  void FillChecksumRequest(proto::api::ChecksumRequest* request) const;
  void FillSyncRootsChecksumRequest(
      proto::api::ChecksumRequest* request, const proto::api::SyncerResponse& response,
      const google::protobuf::RepeatedPtrField<proto::api::LoadObjectState>& states) const;
  void FillInteractiveChecksumRequest(proto::api::ChecksumRequest* request,
                                      const leveldb::Slice& root_id) const;
  void FillElementData(const std::string& object_id,
                       const google::protobuf::RepeatedPtrField<std::string>& element_ids,
                       google::protobuf::RepeatedPtrField<proto::api::ElementData>* out) const;

  bool ChecksumsDiffer() const;
  // Whether the root is as the service last described it, in this process. Any change ends that.
  bool RootIdIsChecksummed(const std::string& root_id) const;
  uint64_t CombinedRootChecksum() const;
  // Whether the root was ever known to be complete. That outlasts changes and restarts.
  bool IsRootIdChecksummed(const std::string& root_id) const;
  bool MarkRootIdChecksummed(const std::string& root_id);
  bool VerifyChecksums(uint64_t* combined, std::string id_prefix) const;
  // Nothing was ever synced. False also when the store can't tell.
  bool Empty() const;

  // database_read.cc -----------------------------------------------------------------------------

  bool LoadObject(const std::string& id, Object* out, bool follow_temp_id) const;
  bool HasObject(const std::string& id, bool follow_temp_id) const;
  bool LoadCellSection(const std::string& id, Section* out) const;
  bool ReadCellChunk(const std::string& thread_id, const std::string& row_id, CellChunk* out) const;
  bool ReadParcel(Parcel_Type type, const std::string& key, Parcel* out) const;
  // A list in memory replaces the output; a stored one is appended.
  void ReadIndex(const std::string& list_id, std::vector<std::string>* ids) const;
  void ReadIndexEntries(const std::string& list_id,
                        std::vector<std::pair<std::string, std::string>>* entries) const;
  bool Write(const Object& object, Changes* changes);
  bool Write(const std::vector<const Object*>& objects, Changes* changes);
  // Whether anything waits for upload. True also when the store can't tell.
  bool IsDirty() const;
  bool RestorePendingObjects();
  bool ReadParcelDownloads(proto::api::GetParcelsRequest* request);
  bool ReadPendingParcels(std::vector<Parcel>* out);
  bool ReadElementResourceManifests(std::vector<Parcel>* out);
  bool FinalizeParcels(const Parcel& parcel, Changes* changes);

  // section_resolver.cc --------------------------------------------------------------------------

  // Work out the presentation fields of sections from their neighbours.
  void ResolveSection(Section* section, const SectionsResolveDataSource& source) const;
  void ResolveSection(Section* section) const;
  void ResolveSection(Section* section, const std::vector<std::string>& ids,
                      const std::map<std::string, int>& positions) const;
  void ResolveMessageAnnotationSections(syncer::Message* message) const;

 private:
  struct RootChecksumEntry {
    uint64_t checksum;
    int64_t received_sec;
  };

  static constexpr char kBacklogUpdated[] = "backlog_updated_usec";

  void CreateParts();
  leveldb::Status Repair(const std::optional<std::set<std::string>>& true_markers);
  bool RebuildAfterRepair(const std::optional<std::set<std::string>>& true_markers);

  void RememberRootChecksums(const proto::api::SyncerResponse& response);
  void MarkChecksummedIfEqual(const std::string& root_id, uint64_t service_checksum);
  // A sync position; nothing before the first sync.
  std::optional<int64_t> Position(const std::string& preference) const;

  // Adds the type's current list entries to the batch. False when not all objects could be read.
  bool PutIndexEntries(proto::id::Type type, leveldb::WriteBatch* batch, Changes* changes) const;
  bool RunOnce(const std::string& marker, const std::function<bool()>& step);

  std::string user_id_;
  std::string path_;
  const int64_t snapshot_capacity_;
  NetworkDelegate* delegate_ = nullptr;

  // What the service last said of each root; entries last five minutes.
  mutable Mutex mutex_;
  std::map<std::string, RootChecksumEntry> root_checksums_;
  int64_t last_root_checksum_prune_ = 0;

  // Each uses those above it, so they go in the opposite order.
  std::unique_ptr<StoreFiles> files_;
  std::unique_ptr<leveldb::DB> db_;
  std::unique_ptr<Checksum> checksum_;
  std::unique_ptr<LocalIndexes> local_indexes_;
  std::unique_ptr<Preferences> preferences_;
  std::unique_ptr<Presence> presence_;
  std::unique_ptr<Storage> storage_;
  std::unique_ptr<IndexStore> index_store_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_DATABASE_H_
