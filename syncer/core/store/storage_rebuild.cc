#include <google/protobuf/message.h>
#include <leveldb/write_batch.h>

#include "syncer/core/base/id.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Both end the work at the first false from the visitor, and tell whether all went well. They leave
// out damaged records.

bool ForEachRecord(const Storage& storage,
                   const std::function<bool(const Type& type, const std::string& id,
                                            const Object& object)>& visit) {
  bool ok = true;
  const leveldb::Status status = storage.ReadAllObjects(
      [&](const Type& type, const leveldb::Slice& id, const Object& object) {
        if (!ok || type.type() == proto::id::CELL_SECTION || type.id(object) != id) return;
        ok = visit(type, id.ToString(), object);
      },
      "");
  return ok && status.ok();
}

bool ForEachRow(leveldb::DB* db,
                const std::function<bool(const ChunkIds& ids, const CellChunk& chunk)>& visit) {
  bool ok = true;
  const leveldb::Status status =
      ScanPrefix(db, kChunkPrefix, [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
        CellChunk chunk;
        if (ParseRecord(rest, value, &chunk)) ok = visit(SplitChunkKey(rest), chunk);
        return ok;
      });
  return ok && status.ok();
}

}  // namespace

std::optional<std::set<std::string>> Storage::ReadMarkers(leveldb::DB* db) {
  std::set<std::string> keys;
  for (const char* const prefix : {kDirtyPrefix, kDirtyChunkPrefix}) {
    const auto add = [&](const leveldb::Slice& rest, const leveldb::Slice&) {
      keys.insert(prefix + rest.ToString());
      return true;
    };
    if (!ScanPrefix(db, prefix, add).ok()) return std::nullopt;
  }
  return keys;
}

bool Storage::RebuildMarkers(const std::optional<std::set<std::string>>& true_markers) {
  const Lock lock(&mutex_);
  leveldb::WriteBatch batch;
  // An old copy is back where a newer one, or its own deletion, was lost. To send it again would
  // undo what was edited since. In doubt it is sent: it may be an edit that only lost its marker.
  const auto mark = [&](const std::string& key, const std::string& marker, bool has_marks,
                        bool is_replaced) {
    if (is_replaced || (has_marks && true_markers && !true_markers->contains(marker))) {
      batch.Delete(key);
    } else if (has_marks) {
      batch.Put(marker, "");
    }
  };
  const auto mark_object = [&](const Type& type, const std::string& id, const Object& object) {
    std::string real_id = id;
    bool is_replaced = false;
    if (!ResolveId(&real_id).ok() ||
        (real_id != id && !TryRead(real_id, type.NewMessage().get(), &is_replaced))) {
      return false;
    }
    mark(ObjectKey(type.type(), id), DirtyKey(id), type.dirty(object) || type.pending(object),
         is_replaced);
    return true;
  };
  const auto mark_row = [&](const ChunkIds& ids, const CellChunk& chunk) {
    std::string thread_id = ids.thread_id.ToString();
    std::string row_id = ids.row_id.ToString();
    if (!ResolveId(&thread_id).ok() || !ResolveId(&row_id).ok()) return false;
    const std::string key = ChunkKey(ids.thread_id, ids.row_id);
    const std::string real_key = ChunkKey(thread_id, row_id);
    CellChunk real;
    if (real_key != key && !ReadRecordIfAny(db_, real_key, &real)) return false;
    mark(key, DirtyChunkKey(ids.thread_id, ids.row_id), CellChunkIsDirty(chunk),
         !real.rows().empty());
    return true;
  };
  // The next save of a snapshot counts them anew.
  batch.Delete(kSnapshotStorageSizeKey);
  return DeleteRecords(db_, kDirtyPrefix, &batch).ok() &&
         DeleteRecords(db_, kDirtyChunkPrefix, &batch).ok() && ForEachRecord(*this, mark_object) &&
         ForEachRow(db_, mark_row) && Commit(&batch, nullptr);
}

bool Storage::RebuildChecksums() {
  const Lock lock(&mutex_);
  leveldb::WriteBatch old_values;
  for (const char* const level : kChecksumValuePrefixes) {
    if (!DeleteRecords(db_, level, &old_values).ok()) return false;
  }
  // What the service never saw has no sequence, and no part in the checksums.
  const auto fold_row = [&](const ChunkIds& ids, const CellChunk& chunk) {
    if (ID::IsTempId(ids.row_id) || chunk.rows().empty() || SumRow(chunk.rows(0)).sequence == 0) {
      return true;
    }
    leveldb::WriteBatch batch;
    return checksum_->UpdateCellChunk(&batch, chunk) && Commit(&batch, nullptr);
  };
  const auto fold_objects = [&](bool roots) {
    return ForEachRecord(*this, [&](const Type& type, const std::string& id, const Object& object) {
      if (ID::IsTempId(id) || type.sequence(object) == 0 || (type.root_id(object) == id) != roots) {
        return true;
      }
      leveldb::WriteBatch batch;
      return type.UpdateChecksums(&batch, object, checksum_) && Commit(&batch, nullptr);
    });
  };
  // The roots' own objects last: they set the flags.
  return Commit(&old_values, nullptr) && ForEachRow(db_, fold_row) && fold_objects(false) &&
         fold_objects(true);
}

}  // namespace syncer
