#include <google/protobuf/message.h>
#include <leveldb/write_batch.h>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/lists/presence.h"
#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/field_marks.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/network_delegate.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Whether all unsent edits of the section are what typing changes.
bool IsTypingOnly(const Section& section) {
  return std::all_of(section.dirty().begin(), section.dirty().end(), [](int field) {
    switch (field) {
      case Section::kTypeFieldNumber:
      case Section::kContentFieldNumber:
      case Section::kStatusFieldNumber:
      case Section::kMergedStateFieldNumber:
      case Section::kModifiedFieldNumber:
      case Section::kLocalSequenceFieldNumber:
        return true;
      default:
        return false;
    }
  });
}

// How long an upload of typing waits after the last one's answer: less where others look on.
constexpr double kTypingDelaySeconds = 10;
constexpr double kSharedTypingDelaySeconds = 3;

// For an edit that was begun before the object got its real id, gives the stored object with this
// edit: under its old id it would be a second one, and of edits of both the older could win. Gives
// nothing for any other edit. False when the store can't tell.
bool FollowToRealId(const Storage& storage, const Object& object, const std::string& id,
                    std::unique_ptr<Object>* replacement) {
  std::string real_id = id;
  if (!storage.ResolveId(&real_id).ok()) return false;
  if (real_id == id) return true;
  std::unique_ptr<Object> current(object.New());
  const leveldb::Status status = storage.ReadStatus(real_id, current.get());
  if (!status.ok()) return status.IsNotFound();
  SetId(real_id, current.get());  // the record's own may be damaged
  MarkPendingFieldsDirty(current.get());
  KeepDirtyFields(object, current.get());
  *replacement = std::move(current);
  return true;
}

// An object of a local write, under the id that it is stored with.
struct Edit {
  std::unique_ptr<Type> type;
  std::string id;
  const Object* object = nullptr;
  std::unique_ptr<Object> replacement;  // owns the object where it was followed to its real id
};

// Each id once, with its last copy: the lists of an earlier one would never be taken back. False
// when one of the objects can't be written. That must be known before the first one is, as memory
// follows each at once.
bool CollectEdits(const Storage& storage, const std::vector<const Object*>& objects,
                  std::vector<Edit>* edits, Changes* changes) {
  std::map<std::string, size_t> places;  // in edits, by id
  for (const Object* const object : objects) {
    Edit edit;
    edit.type = Type::Get(*object);
    // By field number: whether the object is of the type's class isn't known yet.
    const std::string id = edit.type->Type::id(*object);
    const bool is_cell =
        ID::IsCellSectionId(id) && object->GetDescriptor() == Section::descriptor();
    // A cell is skipped later, by each step with its own message.
    if (!is_cell && !FitsId(id, *object)) {
      LOG(ERROR) << "Did not write " << object->GetDescriptor()->name() << " with the ID '" << id
                 << "'";
      return false;
    }
    if (!FollowToRealId(storage, *object, id, &edit.replacement)) return false;
    edit.object = edit.replacement != nullptr ? edit.replacement.get() : object;
    edit.id = edit.type->id(*edit.object);
    changes->AddTempId(id, edit.id);
    const auto [place, is_new] = places.try_emplace(edit.id, edits->size());
    if (is_new) edits->emplace_back();
    (*edits)[place->second] = std::move(edit);
  }
  return true;
}

}  // namespace

bool Storage::Write(const Object& object, Changes* changes) {
  return Write(std::vector<const Object*>{&object}, changes);
}

bool Storage::Write(const std::vector<const Object*>& objects, Changes* changes) {
  leveldb::WriteBatch batch;
  const Lock lock(&mutex_);
  return WriteObjects(objects, {}, &batch, changes);
}

bool Storage::WriteObjects(const std::vector<const Object*>& objects,
                           const std::vector<const CellChunk*>& chunks, leveldb::WriteBatch* batch,
                           Changes* changes) {
  std::vector<Edit> edits;
  if (!CollectEdits(*this, objects, &edits, changes)) return false;
  const WriteState state(this);
  bool wrote_dirty = false;
  bool typing_only = true;
  std::set<std::string> root_ids;
  std::set<proto::id::Type> written_types;

  for (const auto& [type, id, object, replacement] : edits) {
    written_types.insert(ID::Type(id));
    const std::unique_ptr<Object> existing(object->New());
    bool is_stored = false;
    if (!TryRead(id, existing.get(), &is_stored)) return false;
    if (is_stored) OverwriteExisting(*type, *object, id, *existing, batch, changes);
    if (!WriteObject(*type, *object, batch, changes)) return false;

    if (!type->dirty(*object)) continue;
    wrote_dirty = true;
    if (type->type() == proto::id::SECTION) {
      const Section& section = static_cast<const Section&>(*object);
      typing_only = typing_only && IsTypingOnly(section);
      root_ids.insert(section.root_id());
    } else {
      typing_only = false;
    }
  }

  for (const CellChunk* chunk : chunks) {
    if (!WriteCellChunk(chunk->thread_id(), chunk->rows(0).row_id(), *chunk, batch, changes)) {
      return false;
    }
    if (!CellChunkIsDirty(*chunk)) continue;
    wrote_dirty = true;
    root_ids.insert(chunk->thread_id());
    typing_only = typing_only && !AnyCellSection(*chunk, [](const Section& section) {
                    return !IsTypingOnly(section);
                  });
  }

  DeleteDereferencedParcels(batch);
  if (!Commit(batch, changes)) return false;
  ReloadIndexesForTypes(written_types, changes);

  if (wrote_dirty && delegate_ != nullptr) {
    double delay = 0;
    if (typing_only) {
      // The clock may have gone back.
      const double elapsed =
          std::max<int64_t>(0, timestamp() - last_save_response_usec_) / 1000000.0;
      const bool shared = std::any_of(root_ids.begin(), root_ids.end(), [&](const auto& root_id) {
        return presence_->HasOtherActiveSessions(root_id);
      });
      delay = (shared ? kSharedTypingDelaySeconds : kTypingDelaySeconds) - elapsed;
    }
    delegate_->ScheduleSavePayloads(std::max(0.0, delay));
  }
  return true;
}

bool Storage::WriteObject(const Type& type, const Object& object, leveldb::WriteBatch* batch,
                          Changes* changes) {
  const std::string id = type.id(object);
  if (ID::IsCellSectionId(id)) {
    LOG(WARN) << "Did not save write to cell: " << id;
    return true;
  }
  PutRecord(batch, ObjectKey(id), object);
  IndexStore index_store(db_);
  type.UpdateIndexes(batch, &index_store, local_indexes_->user_id(), object, false, changes);
  type.UpdateParcels(batch, this, object, false, changes);
  if (type.dirty(object) || type.pending(object)) {
    batch->Put(DirtyKey(id), "");
  } else {
    batch->Delete(DirtyKey(id));
    // The service's checksums know neither unsent edits nor objects that it never saw.
    if (!ID::IsTempId(id) && !type.UpdateChecksums(batch, object, checksum_)) return false;
  }
  type.UpdateLocalIndexes(object, this, local_indexes_, changes);
  changes->AddObject(type, object, false);
  return true;
}

void Storage::OverwriteExisting(const Type& type, const Object& object, const std::string& old_id,
                                const Object& existing, leveldb::WriteBatch* batch,
                                Changes* changes) {
  const std::string new_id = type.id(object);
  if (ID::IsCellSectionId(new_id)) {
    LOG(WARN) << "Did not overwrite cell: " << old_id;
    return;
  }
  if (type.id(existing) != old_id) {
    // A damaged record: by its own id it would take another object's entries with it.
    const std::unique_ptr<Object> mended(existing.New());
    mended->CopyFrom(existing);
    SetId(old_id, mended.get());
    OverwriteExisting(type, object, old_id, *mended, batch, changes);
    return;
  }
  IndexStore index_store(db_);
  type.UpdateIndexes(batch, &index_store, local_indexes_->user_id(), existing, true, changes);
  type.UpdateParcels(batch, this, existing, true, changes);
  if (new_id == old_id) return;
  batch->Delete(ObjectKey(old_id));
  batch->Delete(DirtyKey(old_id));
  if (ID::IsTempId(old_id)) batch->Put(TempIdKey(old_id), new_id);
}

void Storage::UpdateDirtyObject(const leveldb::Slice& id, const Object& object,
                                leveldb::WriteBatch* batch) {
  if (ID::IsCellSectionId(id)) {
    LOG(WARN) << "Did not save write to cell: " << id.ToString();
    return;
  }
  PutRecord(batch, ObjectKey(id), object);
}

void Storage::ReloadIndexesForTypes(const std::set<proto::id::Type>& types, Changes* changes) {
  for (const proto::id::Type type : types) {
    Type::Get(type)->ReloadIndexes(this, local_indexes_, changes);
  }
  std::set<std::string> replaced_ids;
  for (const auto& [temp_id, real_id] : changes->temp_ids()) replaced_ids.insert(temp_id);
  local_indexes_->autocomplete()->RemoveIds(replaced_ids);
}

}  // namespace syncer
