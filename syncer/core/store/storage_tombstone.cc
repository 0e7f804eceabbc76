#include <google/protobuf/message.h>
#include <leveldb/write_batch.h>

#include "id.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/field_marks.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Visits the root's stored objects of one type, each as a copy that the visitor may change. Their
// ids begin with the same three characters as the root's, also behind the prefix of the editor's
// sections. Objects with temporary ids are no business of the service's yet.
leveldb::Status ForEachObjectUnderRoot(
    leveldb::DB* db, const Type& type, const std::string& root_id,
    const std::function<void(const std::string& id, Object* object)>& visit) {
  const std::string root_prefix = root_id.substr(0, 3);
  std::vector<std::string> id_prefixes = {root_prefix};
  if (type.type() == proto::id::SECTION) id_prefixes.push_back("temp:C:" + root_prefix);
  const std::unique_ptr<Object> object = type.NewMessage();
  for (const std::string& id_prefix : id_prefixes) {
    const leveldb::Status status = ScanPrefix(
        db, ObjectKey(type.type(), id_prefix),
        [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
          const std::string id = id_prefix + rest.ToString();
          ParseRecord(id, value, object.get());
          // By a damaged id it would take another object's checksum and entries with it.
          if (type.id(*object) != id) SetId(id, object.get());
          if (type.root_id(*object) == root_id && !ID::IsTempId(id)) visit(id, object.get());
          return true;
        },
        Snapshot::Cache::kLeave);
    if (!status.ok()) return status;
  }
  return leveldb::Status::OK();
}

// Whether objects of the type have records of their own.
bool HasObjects(proto::id::Type type) { return PayloadList(type) != nullptr; }

}  // namespace

void Storage::Tombstone(
    const google::protobuf::RepeatedPtrField<proto::id::GroupTombstone>& tombstones,
    Changes* changes) {
  if (tombstones.empty()) return;
  const Lock lock(&mutex_);
  std::set<proto::id::Type> types;
  for (const proto::id::GroupTombstone& tombstone : tombstones) {
    if (tombstone.group_id_type() == proto::id::CELL_SECTION) {
      TombstoneCellSections(tombstone, changes);
    } else if (HasObjects(tombstone.group_id_type()) && TombstoneObjects(tombstone, changes)) {
      types.insert(tombstone.group_id_type());
    }
  }
  ReloadIndexesForTypes(types, changes);
}

bool Storage::TombstoneObjects(const proto::id::GroupTombstone& tombstone, Changes* changes) {
  const WriteState state(this);
  const int64_t start_usec = timestamp();
  const std::unique_ptr<Type> type = Type::Get(tombstone.group_id_type());
  std::vector<std::string> deleted_ids;
  const leveldb::Status status = ForEachObjectUnderRoot(
      db_, *type, tombstone.root_id(), [&](const std::string& id, Object* object) {
        if (tombstone.tombstone_type() != proto::id::GroupTombstone::ALL &&
            type->sequence(*object) >= tombstone.sequence()) {
          return;
        }
        if (TombstoneObject(*type, id, object, changes)) deleted_ids.push_back(id);
      });
  // What wasn't seen must be deleted when the service repeats itself.
  CheckWriteStatus(status, changes);
  if (deleted_ids.empty()) return false;
  changes->AddTombstonedRows(deleted_ids);
  LOG(DATA) << "TOMBSTONE " << deleted_ids.size() << " (" << deleted_ids.front()
            << (deleted_ids.size() > 1 ? "..." + deleted_ids.back() : "") << ") in "
            << (timestamp() - start_usec) / 1000.0 << "ms";
  return true;
}

bool Storage::TombstoneObject(const Type& type, const std::string& id, Object* object,
                              Changes* changes) {
  // Edits are kept until the service has answered them. If it then still doesn't have the object,
  // the checksums differ, and it sends the tombstone again.
  if (type.dirty(*object) || type.pending(*object)) return false;
  leveldb::WriteBatch batch;
  if (HasChecksum(type.type())) {
    const leveldb::Status status = checksum_->Tombstone(&batch, type, *object);
    if (status.IsNotFound() || !CheckWriteStatus(status, changes)) return false;
  }
  IndexStore index_store(db_);
  type.UpdateIndexes(&batch, &index_store, local_indexes_->user_id(), *object, true, changes);
  type.UpdateParcels(&batch, this, *object, true, changes);
  DeleteDereferencedParcels(&batch);
  batch.Delete(ObjectKey(type.type(), id));
  batch.Delete(DirtyKey(id));
  if (!Commit(&batch, changes)) return false;
  MarkDeleted(object);
  type.UpdateLocalIndexes(*object, this, local_indexes_, changes);
  return true;
}

void Storage::TombstoneCellSections(const proto::id::GroupTombstone& tombstone, Changes* changes) {
  if (tombstone.tombstone_type() != proto::id::GroupTombstone::ALL) {
    LOG(ERROR) << "Received non-ALL GroupTombstone for cell sections";
    return;
  }
  const std::string& root_id = tombstone.root_id();
  int count = 0;
  for (bool more = true; more;) {
    leveldb::WriteBatch batch;
    std::set<std::string> row_ids;
    leveldb::Status status = checksum_->TombstoneCellChunks(&batch, root_id, &row_ids, &more);
    if (status.IsNotFound()) break;
    int deleted = 0;
    for (const std::string& row_id : row_ids) {
      // A row with unsent edits stays, like an object.
      std::string marker;
      const leveldb::Status marked =
          db_->Get(leveldb::ReadOptions(), DirtyChunkKey(root_id, row_id), &marker);
      if (ReadFailed(marked)) status = marked;
      if (!marked.IsNotFound()) continue;
      batch.Delete(ChunkKey(root_id, row_id));
      ++deleted;
    }
    // A failed batch leaves the same rows for the next pass: it would never end.
    if (!CheckWriteStatus(status, changes) || !Commit(&batch, changes)) break;
    count += deleted;
  }
  if (count > 0) LOG(DATA) << "TOMBSTONE " << count << " ROWS  (" << root_id << ")";
}

void Storage::RebuildChecksumsForRoot(const proto::id::RebuildChecksumsForRoot& rebuild,
                                      Changes* changes) {
  const Lock lock(&mutex_);
  const std::string& root_id = rebuild.root_id();
  std::set<proto::id::Type> types;
  std::map<std::string, uint64_t> objects;
  std::map<std::string, uint64_t> rows;
  // What has a checksum counts as confirmed, and the next tombstone may delete it: what the service
  // never saw, and so gave no sequence, is left out.
  for (const int code : rebuild.group_id_types()) {
    const auto type_code = static_cast<proto::id::Type>(code);
    if (type_code >= 62) continue;
    types.insert(type_code);
    if (!HasObjects(type_code)) continue;
    const std::unique_ptr<Type> type = Type::Get(type_code);
    const leveldb::Status status =
        ForEachObjectUnderRoot(db_, *type, root_id, [&](const std::string& id, Object* object) {
          if (type->sequence(*object) > 0) objects[id] = type->part_checksum(*object);
        });
    if (!CheckWriteStatus(status, changes)) return;
  }
  if (rebuild.cell_sections()) {
    const leveldb::Status status = ScanPrefix(
        db_, ChunkKeyPrefix(root_id),
        [&](const leveldb::Slice& row_id, const leveldb::Slice& value) {
          CellChunk chunk;
          ParseRecord(row_id, value, &chunk);
          for (const CellChunk::Row& row : chunk.rows()) {
            const RowSum sum = SumRow(row);
            if (sum.sequence > 0) rows[row.row_id()] = sum.checksum;
          }
          return true;
        },
        Snapshot::Cache::kLeave);
    if (!CheckWriteStatus(status, changes)) return;
  }
  checksum_->ApplyObjectChecksums(root_id, types, objects, rows, rebuild.clear_marker_sequences(),
                                  changes);
}

bool Storage::ForceResync(proto::id::Type type_code,
                          const std::function<bool(const Object&)>& filter) {
  if (!HasObjects(type_code)) return true;
  const Lock lock(&mutex_);
  const WriteState state(this);
  const std::unique_ptr<Type> type = Type::Get(type_code);
  const std::unique_ptr<Object> object = type->NewMessage();
  Changes unseen(Changes::Source::Source_Type_CHECKSUM);
  bool written = true;
  const leveldb::Status status = ScanPrefix(
      db_, ObjectKey(type_code, ""),
      [&](const leveldb::Slice& id, const leveldb::Slice& value) {
        // Writing a damaged one would make its damage last.
        if (!ParseRecord(id, value, object.get()) || type->id(*object) != id) return true;
        if (filter && !filter(*object)) return true;
        type->MarkForResync(object.get());
        leveldb::WriteBatch batch;
        const bool is_whole = WriteObject(*type, *object, &batch, &unseen);
        DeleteDereferencedParcels(&batch);
        if (!is_whole || !Commit(&batch, &unseen)) written = false;
        return true;
      },
      Snapshot::Cache::kLeave);
  return CheckWriteStatus(status, nullptr) && written;
}

}  // namespace syncer
