#ifndef SYNCER_CORE_STORE_STORAGE_H_
#define SYNCER_CORE_STORE_STORAGE_H_

#include <leveldb/slice.h>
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

namespace leveldb {
class DB;
struct ReadOptions;
class WriteBatch;
}  // namespace leveldb
namespace proto::id {
class GroupTombstone;
class RebuildChecksumsForRoot;
}  // namespace proto::id
namespace proto::rollouts {
class RolloutState;
}

namespace syncer {

class Changes;
class Checksum;
class LocalIndexes;
class NetworkDelegate;
class Presence;
class Type;

// The store of one account's objects. What belongs together is written in one batch, so a reader,
// and the next start, see all of it or nothing. Edits stay marked until the service has confirmed
// them, and nothing from the service overwrites a marked object.
//
// Every write path holds the lock from its first read to its commit; reads take no lock. A false
// result means that a write failed: what was written before stays, the rest was not done.
class Storage {
 public:
  static constexpr int64_t kDefaultSnapshotCapacity = 100 << 20;

  Storage(leveldb::DB* db, Checksum* checksum, LocalIndexes* local_indexes, Presence* presence,
          int64_t snapshot_capacity = kDefaultSnapshotCapacity);

  leveldb::DB* db() const { return db_; }
  Mutex* mutex() { return &mutex_; }
  void set_delegate(NetworkDelegate* delegate) { delegate_ = delegate; }

  // Reports a failed write to the log, the metrics and the change set; either pointer may be null.
  static bool CheckWriteStatus(const leveldb::Status& status, Changes* changes,
                               NetworkDelegate* delegate);
  bool CheckWriteStatus(const leveldb::Status& status, Changes* changes) const;

  // What the writes of one batch, or of one group of batches, share: what they owe the parcels, and
  // what they know of unsent objects. Open it after taking the lock and close it before letting go;
  // there is one at a time. Closing wakes the parcel loops.
  class WriteState {
   public:
    explicit WriteState(Storage* storage);
    ~WriteState();
    WriteState(const WriteState&) = delete;
    WriteState& operator=(const WriteState&) = delete;

   private:
    friend class Storage;

    Storage* const storage_;
    std::set<std::pair<Parcel_Type, std::string>> dereferenced_parcels_;
    // Which unsent objects name a temporary id; filled when first asked for.
    std::optional<std::multimap<std::string, std::string>> unsent_children_;
    bool wake_parcels_loop_ = false;
    bool wake_pending_parcels_loop_ = false;
  };

  // storage_read.cc ------------------------------------------------------------------------------

  // Whether a value was found. Following finds an object under the id that replaced a temporary
  // one.
  bool Read(const leveldb::Slice& id, Object* out, bool follow_temp_id) const;
  // The same, telling an absent object from one that could not be read.
  leveldb::Status ReadStatus(const leveldb::Slice& id, Object* out,
                             bool follow_temp_id = false) const;

  // Puts the id that replaced a temporary one in its place, and leaves any other. A failure is
  // logged; it doesn't mean "not replaced", so an edit that depends on the id must fail with it.
  leveldb::Status ResolveId(std::string* id) const;

  // The object lives only during the call. The status tells whether all objects were seen.
  leveldb::Status ReadType(
      proto::id::Type type,
      const std::function<void(const leveldb::Slice& id, const Object& object)>& visit) const;
  void LoadType(proto::id::Type type, Payload* payload) const;
  // Every object whose id begins with the prefix, then every cell of the threads that do.
  leveldb::Status ReadAllObjects(
      const std::function<void(const Type& type, const leveldb::Slice& id, const Object& object)>&
          visit,
      const std::string& id_prefix) const;

  bool ReadParcel(Parcel_Type type, Parcel* out, const leveldb::Slice& key) const;
  bool ReadPendingParcel(Parcel_Type type, const leveldb::Slice& key, Parcel* out) const;

  // storage_write.cc -----------------------------------------------------------------------------

  // Writes local edits in one batch and asks for their upload. Of an id's copies the last counts.
  // Where an object doesn't fit its id, none is written; a cell is only skipped.
  bool Write(const Object& object, Changes* changes);
  bool Write(const std::vector<const Object*>& objects, Changes* changes);

  // The parts of all writes, for the store's own files and the type strategies. The caller holds
  // the lock.

  // Puts the object and all that is derived from it into the batch. False when a read
  // failed: the batch must not be written then.
  bool WriteObject(const Type& type, const Object& object, leveldb::WriteBatch* batch,
                   Changes* changes);
  // Takes out what was derived from the copy that was read under old_id, and the copy itself
  // where the id changes. Call WriteObject for the new one after it.
  void OverwriteExisting(const Type& type, const Object& object, const std::string& old_id,
                         const Object& existing, leveldb::WriteBatch* batch, Changes* changes);
  // Puts only the value: for a change that nothing is derived from.
  void UpdateDirtyObject(const leveldb::Slice& id, const Object& object,
                         leveldb::WriteBatch* batch);
  // Brings the lists in memory of the written types up to date, after the commit.
  void ReloadIndexesForTypes(const std::set<proto::id::Type>& types, Changes* changes);

  // storage_cells.cc -----------------------------------------------------------------------------

  // A row is stored under the ids that its thread and it have now, and is read with those of its
  // columns.
  leveldb::Status FindCellChunk(CellChunk* out, bool follow_temp_ids,
                                const leveldb::Slice& thread_id,
                                const leveldb::Slice& row_id) const;
  bool ReadCellChunk(CellChunk* out, bool follow_temp_ids, const leveldb::Slice& thread_id,
                     const leveldb::Slice& row_id) const;
  // False as for WriteObject.
  bool WriteCellChunk(const std::string& thread_id, const std::string& row_id,
                      const CellChunk& chunk, leveldb::WriteBatch* batch, Changes* changes);

  using CellCallback = std::function<void(const Section& incoming, Section* stored)>;
  using ChunkCallback = std::function<void(CellChunk* chunk)>;
  // Matches cells with those of a stored row, by column and in order, across temporary and real
  // ids. The callbacks decide what becomes of each cell and whether the row is written: under the
  // ids that the chunk names. False, without any call, when the stored row could not be read: to
  // take it for empty would lose its other cells. A new cell that is left empty isn't added.
  bool ApplyCellSectionsToRow(std::string thread_id, const std::string& document_id,
                              const std::string& container_id, std::string row_id,
                              const std::vector<const Section*>& cells,
                              const CellCallback& existing_cell, const CellCallback& new_cell,
                              const ChunkCallback& chunk);

  // storage_dirty.cc -----------------------------------------------------------------------------

  // Both are false when some could not be read.
  bool ForEachDirtyId(const std::function<void(const leveldb::Slice& id)>& visit) const;
  bool ForEachDirtyChunk(const std::function<void(const leveldb::Slice& thread_id,
                                                  const leveldb::Slice& row_id)>& visit) const;
  // In an open write scope: puts a parent's real id wherever an object with unsent edits names its
  // temporary one. False when some could not be read: they would be left behind under the old id.
  bool RepointDirtyChildren(leveldb::WriteBatch* batch, const std::string& old_id,
                            const std::string& new_id);

  // storage_network.cc ---------------------------------------------------------------------------

  // Applies objects, cells and parcels from the service. Other writers have their turn between two
  // roots or spreadsheets, so the caller must not hold the lock.
  bool UpdateFromNetwork(const Payload& payload, Changes* changes);

  // storage_tombstone.cc -------------------------------------------------------------------------

  // Both report a failure in the change set.

  // Deletes the groups of objects that a response names. What has unsent edits stays.
  void Tombstone(const google::protobuf::RepeatedPtrField<proto::id::GroupTombstone>& tombstones,
                 Changes* changes);
  void RebuildChecksumsForRoot(const proto::id::RebuildChecksumsForRoot& rebuild, Changes* changes);
  // Makes the service send the objects of a type again; an empty filter takes all.
  bool ForceResync(proto::id::Type type, const std::function<bool(const Object&)>& filter = {});

  // storage_rebuild.cc ---------------------------------------------------------------------------

  // The keys of all markers of unsent edits in a damaged store; nothing unless all could be read.
  static std::optional<std::set<std::string>> ReadMarkers(leveldb::DB* db);
  // For a repaired store, from the objects and rows that are left: what waits for upload, and the
  // checksums, which then tell the service what is missing. Where the markers from before the
  // repair are known, a record with marks that had none is an old copy, and is deleted.
  bool RebuildMarkers(const std::optional<std::set<std::string>>& true_markers);
  bool RebuildChecksums();

  // storage_parcels.cc ---------------------------------------------------------------------------

  void EnableThumbnailParcels() { thumbnail_parcels_ = true; }
  bool thumbnail_parcels_enabled() const { return thumbnail_parcels_; }

  // In an open write scope: asks for a parcel unless this version is stored; lets go of one.
  void AddParcelDownload(leveldb::WriteBatch* batch, Parcel_Type type, const std::string& key,
                         const std::string& version);
  void DereferenceParcel(leveldb::WriteBatch* batch, Parcel_Type type, const std::string& key);

  bool RequestParcelDownloads(const std::set<std::pair<Parcel_Type, std::string>>& parcels,
                              const std::string& version);
  bool RequestDocumentParcels(Changes* changes);
  // The pending loop has processed a manifest.
  bool FinalizeParcels(const Parcel& parcel, Changes* changes);
  // True when there is at least one. All append but ReadParcelDownloads. Unless all could be
  // read they give none: the files of a manifest that is left out would be deleted.
  bool ReadParcels(const std::string& key_prefix, std::vector<Parcel>* out);
  bool ReadParcelDownloads(google::protobuf::RepeatedPtrField<Parcel>* out);
  bool ReadPendingParcels(std::vector<Parcel>* out);
  bool ReadDataParcels(Parcel_Type type, std::vector<Parcel>* out);
  bool MigrateResourceParcels();

  // storage_claim.cc -----------------------------------------------------------------------------

  // Collects all unsent edits and marks them as on their way. True when there is something to send.
  bool ClaimDirtyObjects(Payload* payload, std::string* client_id, int64_t* sequence,
                         Changes* changes);
  // The request failed: the next one carries the same edits.
  bool RestorePendingObjects();

  // storage_merge.cc -----------------------------------------------------------------------------

  // Merges the service's answer to an upload; keeps what was edited meanwhile. False also when an
  // answer could not be used: what it was for must be sent again.
  bool UpdateFromSavePayloads(const Payload& sent, const Payload& response, Changes* changes);

  // storage_editor.cc ----------------------------------------------------------------------------

  // Applies one edit of the document editor. section_ids are the document's, in order; empty where
  // the position paths need no update.
  bool UpdateFromEditor(std::string thread_id, std::string document_id, const DocumentData& edit,
                        Changes* changes, const std::vector<std::string>& section_ids,
                        const proto::rollouts::RolloutState& rollouts);

  // storage_snapshots.cc -------------------------------------------------------------------------

  // Keeps a local snapshot of a document; the oldest of all documents make room for it.
  bool SaveLocalDocumentSnapshot(const std::string& document_id,
                                 const LocalDocumentSnapshot& snapshot, std::string snapshot_ms,
                                 Changes* changes);
  // False when some could not be read.
  [[nodiscard]] bool LoadLocalDocumentSnapshots(const std::string& document_id,
                                                LocalDocumentSnapshots* out) const;
  bool PurgeLocalDocumentSnapshots();

 private:
  // Whether the stored copy wins over one that the service sent: it is newer, or the same.
  static bool IsAtLeastAsNew(const Type& type, const Object& stored, const Object& incoming);

  // False when the store can't tell whether it has the object: to take it for absent would let the
  // service's copy replace unsent edits.
  bool TryRead(const leveldb::Slice& id, Object* out, bool* is_stored) const;

  // From the temporary ids that unsent objects name to these objects.
  bool FindUnsentChildren(std::multimap<std::string, std::string>* children) const;

  // Writes the batch and checks the status.
  bool Commit(leveldb::WriteBatch* batch, Changes* changes);

  // Put rows under the real id of their thread, or their own. It must be in the batch that replaces
  // the id: under the old one nobody would find them.
  leveldb::Status MoveRows(const std::string& temp_thread_id, const Thread& thread,
                           leveldb::WriteBatch* batch) const;
  leveldb::Status MoveRow(std::string thread_id, const std::string& temp_row_id,
                          const std::string& row_id, leveldb::WriteBatch* batch) const;

  // Returns whether it changed the stored cell.
  using CellUpdate = std::function<bool(const Section& incoming, Section* stored)>;
  // As ApplyCellSectionsToRow, and where a cell changed, writes the row in a batch of its own.
  bool UpdateCellRow(const std::string& thread_id, const std::string& document_id,
                     const std::string& container_id, const std::string& row_id,
                     const std::vector<const Section*>& cells, const CellUpdate& existing_cell,
                     const CellUpdate& new_cell, Changes* changes);

  // The core of all local edits. The caller holds the lock, without a write scope.
  bool WriteObjects(const std::vector<const Object*>& objects,
                    const std::vector<const CellChunk*>& chunks, leveldb::WriteBatch* batch,
                    Changes* changes);

  bool ApplyNetworkObjects(const Payload& payload, std::set<proto::id::Type>* written_types,
                           Changes* changes);
  bool ApplyNetworkCells(const Payload& payload, Changes* changes);
  bool ApplyNetworkParcels(const Payload& payload, Changes* changes);
  bool ApplyNetworkObject(const std::string& id, const Type& type, const Object& object,
                          std::set<proto::id::Type>* written_types, Changes* changes);
  bool ApplyNetworkCellRow(const std::string& thread_id, const std::string& document_id,
                           const std::string& spreadsheet_id, const std::string& row_id,
                           const std::vector<const Section*>& cells, Changes* changes);

  bool AddPositionUpdates(const std::vector<std::string>& section_ids,
                          std::vector<Section>* edits) const;
  bool UpdateEditorCellRow(const std::string& thread_id, const std::string& document_id,
                           const std::string& row_id, const std::vector<const Section*>& cells,
                           std::vector<std::unique_ptr<CellChunk>>* changed_chunks);

  // Whether it deleted any.
  bool TombstoneObjects(const proto::id::GroupTombstone& tombstone, Changes* changes);
  bool TombstoneObject(const Type& type, const std::string& id, Object* object, Changes* changes);
  void TombstoneCellSections(const proto::id::GroupTombstone& tombstone, Changes* changes);

  // Identifies an upload to the service: sequences rise, also across restarts. What must be
  // remembered for that goes into the batch. Pass what was reserved before.
  bool NextClientSequence(const leveldb::ReadOptions& options, leveldb::WriteBatch* batch,
                          std::string* client_id, int64_t* sequence, int64_t* reserved) const;

  bool MergeSavedObject(const std::string& id, const Type& type, const Object& answer,
                        Changes* changes);
  // A new workgroup may name a folder that the service is to make: what was put into that follows.
  bool FollowWorkgroupFolder(const Workgroup& created, const Workgroup& answer, Changes* changes);
  // The record that replaces a stored one; null when that is to stay as it is.
  std::unique_ptr<Object> MergeSavePayloadsObjects(const std::string& id, const Type& type,
                                                   const Object& answer,
                                                   const Object& stored) const;
  bool MergeSavedCells(const Payload& response, std::set<std::string>* answered_ids, bool* all_fit,
                       Changes* changes);
  bool SaveCellRow(const std::string& thread_id, const std::string& document_id,
                   const std::string& container_id, const std::string& row_id,
                   const std::vector<const Section*>& cells, Changes* changes);
  // For what was sent but not answered.
  static void RevertSavePayloadsObject(const std::string& id, Object* object);
  bool RevertObject(const std::string& id, const Type& type, Changes* changes);
  bool RevertCells(const Payload& sent, const std::set<std::string>& answered_ids,
                   Changes* changes);

  void RemoveParcelDownloads(leveldb::WriteBatch* batch, Parcel_Type type, const std::string& key,
                             const std::string& version);
  // Moves what the open scope let go of into the batch.
  void DeleteDereferencedParcels(leveldb::WriteBatch* batch);
  // False when the versions that are stored could not be read.
  bool AddPendingParcel(const Parcel& parcel, leveldb::WriteBatch* batch, Changes* changes);

  // Deletes the oldest snapshots until the rest takes no more than the room. Takes and returns the
  // bytes of all.
  uint64_t EvictLocalDocumentSnapshots(leveldb::WriteBatch* batch, uint64_t total, uint64_t room);
  // For a store that doesn't know how much its snapshots take.
  bool RebuildLocalDocumentSnapshotMetadata(uint64_t* total, Changes* changes);

  leveldb::DB* const db_;
  Checksum* const checksum_;
  LocalIndexes* const local_indexes_;
  Presence* const presence_;
  int64_t last_save_response_usec_ = 0;
  bool thumbnail_parcels_ = false;
  NetworkDelegate* delegate_ = nullptr;
  mutable Mutex mutex_;
  WriteState* write_state_ = nullptr;
  std::string client_id_;
  int64_t last_client_sequence_ = 0;
  int64_t max_client_sequence_ = 0;
  const int64_t snapshot_capacity_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_STORAGE_H_
