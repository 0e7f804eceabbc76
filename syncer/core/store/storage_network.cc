/*
 * Merges one payload from the service into the local database while keeping local edits that were
 * not sent yet. Objects come first, then cells, then parcels, and a step that fails keeps the
 * later ones from running. Objects are grouped by root and committed one by one, cells are merged
 * row by row, and all parcels share a single batch. What was committed before a failure stays, so
 * the lists of the touched types are reloaded even when an object failed. The mutex is taken in
 * stretches, not for the whole payload, so that other writers get their turn.
 */
#include <google/protobuf/message.h>
#include <leveldb/write_batch.h>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/parcel_type.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {

bool Storage::UpdateFromNetwork(const Payload& payload, Changes* changes) {
  std::set<proto::id::Type> written_types;
  const bool objects_applied = ApplyNetworkObjects(payload, &written_types, changes);
  // Once, whatever the number of objects: some lists are built from all objects of their type.
  if (!written_types.empty()) {
    mutex_.LetWaiterIn();
    const Lock lock(&mutex_);
    ReloadIndexesForTypes(written_types, changes);
  }
  return objects_applied && ApplyNetworkCells(payload, changes) &&
         ApplyNetworkParcels(payload, changes);
}

bool Storage::ApplyNetworkObjects(const Payload& payload, std::set<proto::id::Type>* written_types,
                                  Changes* changes) {
  // Holds pointers into the payload, which must stay unchanged until the loop below is done.
  std::map<std::string, std::vector<std::pair<std::string, const Object*>>> roots;
  ForEachObject(payload, [&](const std::string& id, const Type& type, const Object& object) {
    if (FitsId(id, object)) {
      roots[type.root_id(object)].emplace_back(id, &object);
    } else {
      LOG(ERROR) << "SYNCER Received " << object.GetDescriptor()->name() << " with the ID '" << id
                 << "'";
    }
    return true;
  });
  for (const auto& [root_id, objects] : roots) {
    // Other writers come in between two roots, or typing would wait for the whole answer.
    mutex_.LetWaiterIn();
    const Lock lock(&mutex_);
    // DeleteDereferencedParcels checks that a write state exists. One serves all objects of the
    // root in turn.
    const WriteState state(this);
    for (const auto& [id, object] : objects) {
      if (!ApplyNetworkObject(id, *Type::Get(id), *object, written_types, changes)) return false;
    }
  }
  return true;
}

// In a batch of its own: the checksums are folded into what is committed.
bool Storage::ApplyNetworkObject(const std::string& id, const Type& type, const Object& object,
                                 std::set<proto::id::Type>* written_types, Changes* changes) {
  const auto has_unsent_edits = [&](const Object& stored) {
    return type.dirty(stored) || type.pending(stored);
  };
  leveldb::WriteBatch batch;
  const std::unique_ptr<Object> stored(object.New());
  bool is_stored = false;
  if (!TryRead(id, stored.get(), &is_stored)) return false;
  if (is_stored) {
    // A tie keeps what is stored: sequence 5 stays against 4, and against 5 with the same
    // modality, but gives way to 6 unless it is dirty or pending. Keeping it counts as success, so
    // the objects that follow are still applied.
    if (IsAtLeastAsNew(type, *stored, object) || has_unsent_edits(*stored)) {
      if (type.type() == proto::id::THREAD &&
          static_cast<const Thread&>(object).force_root_id_has_checksummed()) {
        checksum_->MarkRootIdChecksummed(id);
      }
      return true;
    }
    OverwriteExisting(type, object, id, *stored, &batch, changes);
  } else if (const std::string temp_id = type.temp_id(object);
             ID::IsTempId(temp_id) && FitsId(temp_id, object)) {
    // Made here: the answer to its upload will bring it under its real id, with what was edited
    // since.
    if (!TryRead(temp_id, stored.get(), &is_stored)) return false;
    if (is_stored && has_unsent_edits(*stored)) return true;
  }
  if (!WriteObject(type, object, &batch, changes)) return false;
  // Must come after the new version is written: AddParcelDownload takes a key back out of the
  // dereferenced set, so a parcel asked for again escapes deletion.
  DeleteDereferencedParcels(&batch);
  // Noted before the commit, so the lists of this type are reloaded even if the commit fails.
  written_types->insert(ID::Type(id));
  return Commit(&batch, changes);
}

bool Storage::ApplyNetworkCells(const Payload& payload, Changes* changes) {
  std::map<std::string, bool> is_stored;  // by id, the rows and columns that cells name
  for (const Payload::DocumentCellSections& cells : payload.document_cell_sections()) {
    std::map<std::string, std::vector<const Section*>> rows;
    for (const Section& cell : cells.cell_sections()) {
      if (!HasCellId(cell)) {
        LOG(ERROR) << "SYNCER Received a cell with the ID '" << cell.id() << "'";
        continue;
      }
      const auto& parents = cell.parents().ids();
      if (parents.size() < 2) continue;
      for (int i = 0; i < 2; ++i) {
        // A parent is looked up once per payload, however many cells name it. A failed read ends
        // the whole step, because taking it for a missing parent would silently drop the cell.
        const auto [parent, is_new] = is_stored.try_emplace(parents[i], false);
        Section section;
        if (is_new && !TryRead(parents[i], &section, &parent->second)) return false;
      }
      // The others come again once their row and column are there.
      if (is_stored[parents[0]] && is_stored[parents[1]]) rows[parents[0]].push_back(&cell);
    }
    mutex_.LetWaiterIn();
    const Lock lock(&mutex_);
    for (const auto& [row_id, row_cells] : rows) {
      if (!ApplyNetworkCellRow(cells.thread_id(), cells.document_id(), cells.spreadsheet_id(),
                               row_id, row_cells, changes)) {
        return false;
      }
    }
  }
  return true;
}

bool Storage::ApplyNetworkCellRow(const std::string& thread_id, const std::string& document_id,
                                  const std::string& spreadsheet_id, const std::string& row_id,
                                  const std::vector<const Section*>& cells, Changes* changes) {
  const std::unique_ptr<Type> type = Type::Get(proto::id::CELL_SECTION);
  const auto take = [](const Section& incoming, Section* stored) {
    *stored = incoming;
    return true;
  };
  // Returns whether the stored cell was replaced, which happens as a whole and not field by field.
  // The rule is the same as for other objects in ApplyNetworkObject.
  const auto take_if_newer = [&](const Section& incoming, Section* stored) {
    if (IsAtLeastAsNew(*type, *stored, incoming)) return false;
    if (type->dirty(*stored) || type->pending(*stored)) return false;
    return take(incoming, stored);
  };
  return UpdateCellRow(thread_id, document_id, spreadsheet_id, row_id, cells, take_if_newer, take,
                       changes);
}

bool Storage::ApplyNetworkParcels(const Payload& payload, Changes* changes) {
  if (payload.parcels().empty()) return true;
  const Lock lock(&mutex_);
  const WriteState state(this);
  leveldb::WriteBatch batch;
  // The newest of each key: what is in the batch can't be compared with any more.
  std::map<std::string, const Parcel*> manifests;
  for (const Parcel& parcel : payload.parcels()) {
    // Ends the requests that this version satisfies: version 5 removes those for 5 and older,
    // while version 4 leaves a request for 5 standing.
    RemoveParcelDownloads(&batch, parcel.type(), parcel.key(), parcel.version());
    // An answer without data has ended its requests above, but leaves nothing to store.
    if (parcel.data().empty()) continue;
    if (parcel.type() == Parcel::ELEMENT_RESOURCE_MANIFEST) {
      // The reference points into the map, so assigning to it replaces the entry. Versions 11, 13
      // and 12 in one payload leave 13.
      const Parcel*& newest = manifests.try_emplace(parcel.key(), &parcel).first->second;
      if (ParcelType::Get(parcel.type())->Compare(newest->version(), parcel.version())) {
        newest = &parcel;
      }
      continue;
    }
    Parcel stored = parcel;
    // Type and key are already part of the record's key. The changes get the parcel with both
    // still set.
    stored.clear_type();
    stored.clear_key();
    PutRecord(&batch, ParcelKey(parcel.type(), parcel.key()), stored);
    changes->AddParcel(parcel);
  }
  for (const auto& [key, manifest] : manifests) {
    if (!AddPendingParcel(*manifest, &batch, changes)) return false;
    // Set even if a stored version was at least as new, since AddPendingParcel returns true in
    // that case too.
    write_state_->wake_pending_parcels_loop_ = true;
  }
  return Commit(&batch, changes);
}

}  // namespace syncer
