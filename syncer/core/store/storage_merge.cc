/*
 * Takes in the service's answer to an upload and settles whatever was sent in it. The response is
 * walked first: an answer replaces the stored copy, also one still under a temporary id, while
 * fields edited since the claim stay dirty and are laid over it. The ids met on that walk are
 * collected in one set. A second walk, over what was sent, uses the set to find what got no
 * answer, and then lifts its pending marks, marks it for sending again or deletes it. An object is
 * committed in a batch of its own, so a failure midway leaves the earlier ones merged.
 */
#include <google/protobuf/message.h>
#include <leveldb/write_batch.h>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/field_marks.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/network_delegate.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/store/temp_ids.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using RowCells = std::map<std::string, std::vector<const Section*>>;  // by row id

// The answer with what was edited here since the upload was put together. An object that isn't
// stored is empty, and so has no edits.
std::unique_ptr<Object> WithLocalEdits(const Type& type, const Object& answer,
                                       const Object& local) {
  std::unique_ptr<Object> merged(answer.New());
  merged->CopyFrom(answer);
  const google::protobuf::FieldDescriptor* const source =
      answer.GetDescriptor()->FindFieldByNumber(Thread::kSourceFieldNumber);
  if (source != nullptr) {
    answer.GetReflection()->SetEnumValue(merged.get(), source, Source::SAVE_PAYLOADS);
  }
  // With no edits waiting or on their way the answer stands as it is, its local_sequence included.
  if (!type.dirty(local) && !type.pending(local)) return merged;
  const auto* const local_section = dynamic_cast<const Section*>(&local);
  if (local_section != nullptr && local_section->has_local_sequence()) {
    static_cast<Section*>(merged.get())->set_local_sequence(local_section->local_sequence());
  }
  // Dirty fields keep the local value, pending ones take the answer's. A thread with title
  // 'later', dirty 6 and pending 6 and 9 meets title 'answer' and inbox_position 7: the result has
  // 'later', 7 and dirty 6, with no pending left.
  if (type.dirty(local)) KeepDirtyFields(local, merged.get());
  return merged;
}

}  // namespace

bool Storage::UpdateFromSavePayloads(const Payload& sent, const Payload& response,
                                     Changes* changes) {
  const Lock lock(&mutex_);
  last_save_response_usec_ = timestamp();
  const WriteState state(this);
  std::set<std::string> answered_ids;
  std::set<proto::id::Type> types;
  // An answer that doesn't fit its id doesn't stop the merge, but makes the whole call return
  // false at the end.
  bool all_fit = true;
  const auto merge = [&](const std::string& id, const Type& type, const Object& answer) {
    // An answer that can't be used is one all the same: without any, the object that was sent would
    // be taken for refused.
    answered_ids.insert({id, type.temp_id(answer)});
    if (!FitsId(id, answer)) {
      LOG(ERROR) << "SYNCER Received " << answer.GetDescriptor()->name() << " with the ID '" << id
                 << "'";
      all_fit = false;
      return true;
    }
    types.insert(ID::Type(id));
    return MergeSavedObject(id, *Type::Get(id), answer, changes);
  };
  const auto revert = [&](const std::string& id, const Type& type, const Object&) {
    // Both the real and the temporary id of an answer are in the set, so an object sent under its
    // temporary id counts as answered although the answer is filed under a new one.
    if (answered_ids.contains(id)) return true;
    types.insert(ID::Type(id));
    return RevertObject(id, type, changes);
  };
  // The order matters: revert and RevertCells need answered_ids to be complete, and && keeps them
  // from running after a failed merge, when objects whose answers weren't reached would pass for
  // ignored.
  const bool written = ForEachObject(response, merge) &&
                       MergeSavedCells(response, &answered_ids, &all_fit, changes) &&
                       ForEachObject(sent, revert) && RevertCells(sent, answered_ids, changes);
  // Done after a failure as well, as objects merged before it are already committed.
  ReloadIndexesForTypes(types, changes);
  return written && all_fit;
}

bool Storage::MergeSavedObject(const std::string& id, const Type& type, const Object& answer,
                               Changes* changes) {
  // The local copy may lie under the real id, under the temporary one, under both (when a push
  // brought the object before this answer) or under neither. Both places are read before anything
  // is written.
  const std::unique_ptr<Object> stored(answer.New());
  const std::unique_ptr<Object> created(answer.New());  // still under its temporary id
  const std::string temp_id = type.temp_id(answer);
  bool is_stored = false;
  bool is_created = false;
  if (!TryRead(id, stored.get(), &is_stored)) return false;
  if (ID::IsValidTempId(temp_id) && temp_id != id && FitsId(temp_id, answer) &&
      !TryRead(temp_id, created.get(), &is_created)) {
    return false;
  }
  // A copy under the temporary id has to be moved even if the stored one is as new as the answer.
  // So the comparison of sequences, which may say to leave everything as it is, is made just when
  // there is no such copy.
  std::unique_ptr<Object> merged = is_stored && !is_created
                                       ? MergeSavePayloadsObjects(id, type, answer, *stored)
                                       : WithLocalEdits(type, answer, *stored);
  if (merged == nullptr) return true;
  if (is_created && type.type() == proto::id::WORKGROUP &&
      !FollowWorkgroupFolder(static_cast<const Workgroup&>(*created),
                             static_cast<const Workgroup&>(answer), changes)) {
    return false;
  }

  leveldb::WriteBatch batch;
  if (is_stored) OverwriteExisting(type, answer, id, *stored, &batch, changes);
  if (is_created) {
    // The second layer: merged already carries the edits of the record under the real id, if there
    // was one, and now gets those made under the temporary id.
    merged = WithLocalEdits(type, *merged, *created);
    // Kept fields may name the object by its old id, as a thread's snippet_message can with its
    // thread_id.
    if (type.dirty(*merged)) ReplaceNamedId(temp_id, id, merged.get());
    changes->AddTempId(temp_id, id);
    OverwriteExisting(type, answer, temp_id, *created, &batch, changes);
    local_indexes_->SetStringValue(temp_id, id);
    // Goes through the same batch as the move, so both take effect together or not at all.
    if (!type.UpdateChildren(&batch, this, *created, temp_id, id, changes)) return false;
    if (type.root_id(answer) == id) checksum_->MarkRootIdChecksummed(id, &batch);
    // Stays OK for types other than threads and sections, for which no rows are moved.
    leveldb::Status moved;
    if (type.type() == proto::id::THREAD) {
      moved = MoveRows(temp_id, static_cast<const Thread&>(answer), &batch);
    } else if (type.type() == proto::id::SECTION) {
      moved = MoveRow(static_cast<const Section&>(*created).thread_id(), temp_id, id, &batch);
    }
    if (!CheckWriteStatus(moved, changes)) return false;
  }
  if (!WriteObject(type, *merged, &batch, changes)) return false;
  DeleteDereferencedParcels(&batch);
  return Commit(&batch, changes);
}

// In a batch of its own, as a child may name both the folder and the workgroup.
bool Storage::FollowWorkgroupFolder(const Workgroup& created, const Workgroup& answer,
                                    Changes* changes) {
  // A folder that the service makes along with a workgroup has no answer of its own. Its real id
  // is learnt by comparing the two folder_id values: a temporary one in created, a folder's real
  // one in answer.
  const std::string& temp_id = created.folder_id();
  const std::string& id = answer.folder_id();
  if (!ID::IsTempId(temp_id) || ID::IsTempId(id) || ID::Type(id) != proto::id::FOLDER) return true;
  Folder folder;
  bool is_stored = false;
  if (!TryRead(temp_id, &folder, &is_stored)) return false;
  if (is_stored) return true;  // it has an answer of its own
  leveldb::WriteBatch batch;
  // Lets the old id be followed later on. The folder passed on below is still empty, as nothing
  // was stored under that id.
  batch.Put(TempIdKey(temp_id), id);
  changes->AddTempId(temp_id, id);
  return Type::Get(id)->UpdateChildren(&batch, this, folder, temp_id, id, changes) &&
         Commit(&batch, changes);
}

std::unique_ptr<Object> Storage::MergeSavePayloadsObjects(const std::string& id, const Type& type,
                                                          const Object& answer,
                                                          const Object& stored) const {
  // Without pending fields nothing of the object was on its way, and nullptr tells the callers to
  // leave the stored copy. With them the answer wins even at an equal or lower sequence: stored 6
  // against answer 5 ends up at 5, with an error logged.
  if (IsAtLeastAsNew(type, stored, answer)) {
    if (!type.pending(stored)) return nullptr;
    const std::string local_sequence = std::to_string(type.sequence(stored));
    const std::string response_sequence = std::to_string(type.sequence(answer));
    if (type.sequence(stored) > type.sequence(answer)) {
      if (delegate_ != nullptr) {
        delegate_->RecordMetric("save_payloads_older_sequence_number_error",
                                {{"object_id", id},
                                 {"local_seq", local_sequence},
                                 {"response_seq", response_sequence}});
      }
      LOG(ERROR) << "Save payloads response contained an older "
                 << "sequence number than our local object (back-in-time "
                 << "error) for id " << id << ". This should never occur "
                 << "except in forced-failover scenarios. Local seq: " << local_sequence
                 << ", response seq: " << response_sequence;
    }
  }
  return WithLocalEdits(type, answer, stored);
}

bool Storage::MergeSavedCells(const Payload& response, std::set<std::string>* answered_ids,
                              bool* all_fit, Changes* changes) {
  for (const Payload::DocumentCellSections& cells : response.document_cell_sections()) {
    // Grouped by row, so that UpdateCellRow gets the cells of a row in one call. The pointers
    // refer into response and are good as long as it is.
    RowCells rows;
    for (const Section& cell : cells.cell_sections()) {
      answered_ids->insert({cell.id(), cell.temp_id()});
      if (!HasCellId(cell)) {
        LOG(ERROR) << "SYNCER Received a cell with the ID '" << cell.id() << "'";
        // The cell that it was meant for is neither answered nor refused.
        if (!cell.temp_id().empty()) *all_fit = false;
        continue;
      }
      rows[CellRowId(cell)].push_back(&cell);
      if (!cell.temp_id().empty()) changes->AddTempId(cell.temp_id(), cell.id());
    }
    for (const auto& [row_id, row_cells] : rows) {
      if (!SaveCellRow(cells.thread_id(), cells.document_id(), cells.spreadsheet_id(), row_id,
                       row_cells, changes)) {
        return false;
      }
    }
  }
  return true;
}

bool Storage::SaveCellRow(const std::string& thread_id, const std::string& document_id,
                          const std::string& container_id, const std::string& row_id,
                          const std::vector<const Section*>& cells, Changes* changes) {
  const std::unique_ptr<Type> type = Type::Get(proto::id::CELL_SECTION);
  const auto merge = [&](const Section& answer, Section* stored) {
    const std::unique_ptr<Object> merged =
        MergeSavePayloadsObjects(answer.id(), *type, answer, *stored);
    if (merged != nullptr) stored->CopyFrom(*merged);
    return merged != nullptr;
  };
  // Unlike merge it compares no sequences, but edits already in *stored are still kept.
  const auto add = [&](const Section& answer, Section* stored) {
    stored->CopyFrom(*WithLocalEdits(*type, answer, *stored));
    return true;
  };
  return UpdateCellRow(thread_id, document_id, container_id, row_id, cells, merge, add, changes);
}

void Storage::RevertSavePayloadsObject(const std::string& id, Object* object) {
  if (ID::IsTempId(id) && Type::Get(id)->dirty(*object)) {
    // What was edited since the claim has not been refused: the service has yet to see it.
    LOG(ERROR) << "Save payloads did not send back a response for " << id
               << ". It was edited since, and will be sent again.";
    // Has to return before ClearPendingFields: pending 1 and 8 with dirty 48 go out next time as
    // dirty 1, 8 and 48.
    MarkUnsent(object);
    return;
  }
  // Dirty fields are left alone, so for an object with a real id what was edited since the claim
  // still goes out.
  ClearPendingFields(object);
  if (ID::IsTempId(id)) {
    LOG(ERROR) << "Save payloads did not send back a response for " << id
               << ". This is a bad bug - the network ignored our "
               << "object and we have to delete the local copy.";
    MarkDeleted(object);
  } else {
    LOG(ERROR) << "Save payloads did not send back a response for " << id
               << ". We are clearing pending bits on our local copy "
               << "in hopes the server will eventually send us the update.";
  }
}

bool Storage::RevertObject(const std::string& id, const Type& type, Changes* changes) {
  const std::unique_ptr<Object> object = type.NewMessage();
  bool is_stored = false;
  if (!TryRead(id, object.get(), &is_stored)) return false;
  if (!is_stored) return true;
  leveldb::WriteBatch batch;
  SetId(id, object.get());  // the record's own may be damaged
  // Needs the record as it was stored, so it runs before RevertSavePayloadsObject changes the same
  // object.
  OverwriteExisting(type, *object, id, *object, &batch, changes);
  RevertSavePayloadsObject(id, object.get());
  if (!WriteObject(type, *object, &batch, changes)) return false;
  DeleteDereferencedParcels(&batch);
  return Commit(&batch, changes);
}

bool Storage::RevertCells(const Payload& sent, const std::set<std::string>& answered_ids,
                          Changes* changes) {
  const auto revert = [](const Section&, Section* stored) {
    RevertSavePayloadsObject(stored->id(), stored);
    return true;
  };
  // A sent cell that is no longer stored is not brought back.
  const auto skip = [](const Section&, Section*) { return false; };
  for (const Payload::DocumentCellSections& cells : sent.document_cell_sections()) {
    RowCells rows;
    for (const Section& cell : cells.cell_sections()) {
      if (!answered_ids.contains(cell.id())) rows[CellRowId(cell)].push_back(&cell);
    }
    for (const auto& [row_id, row_cells] : rows) {
      if (!UpdateCellRow(cells.thread_id(), cells.document_id(), "", row_id, row_cells, revert,
                         skip, changes)) {
        return false;
      }
    }
  }
  return true;
}

}  // namespace syncer
