/*
 * Serves the database's reads and writes from three places: storage_ for objects, parcels and cell
 * chunks, local_indexes_ and index_store_ for lists, and db_ itself for the dirty scan. Much of it
 * hands the call on unchanged. The exceptions are LoadCellSection, which digs a cell out of its
 * row's chunk, HasObject, which limits the kinds it looks up, ReadIndex, which picks a source, and
 * IsDirty. Failure comes back as false, but the list reads return nothing.
 */
#include <memory>

#include "api.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {

bool Database::LoadObject(const std::string& id, Object* out, bool follow_temp_id) const {
  return storage_->Read(id, out, follow_temp_id);
}

// Reads the whole object into a scratch message and drops it. False doesn't prove absence: a
// stored object of a kind outside the list gives false too.
bool Database::HasObject(const std::string& id, bool follow_temp_id) const {
  switch (ID::Type(id)) {
    case proto::id::THREAD:
    case proto::id::FOLDER:
    case proto::id::USER:
    case proto::id::MESSAGE:
    case proto::id::SECTION:
    case proto::id::CONTACT:
      // The temporary message lives until the end of this statement, so its raw pointer holds for
      // the whole Read.
      return storage_->Read(id, Type::Get(id)->NewMessage().get(), follow_temp_id);
    default:
      LOG(ERROR) << "Type is not included.";
      return false;
  }
}

// A cell has no record of its own: its id names a row and a column, the row gives the thread, and
// both together give the chunk to search. out is written only on a match.
bool Database::LoadCellSection(const std::string& id, Section* out) const {
  if (ID::Type(id) != proto::id::CELL_SECTION) {
    LOG(WARN) << "Invalid cell section id: " << id;
    return false;
  }
  const std::string row_id = ID::GetRowId(id);
  std::string col_id = ID::GetColId(id);
  Section row_section;
  CellChunk chunk;
  // The column must be resolved before the loop, which compares it with the ids in the chunk; a
  // temporary id would match nothing there.
  if (!storage_->ResolveId(&col_id).ok() || !storage_->Read(row_id, &row_section, true) ||
      !storage_->ReadCellChunk(&chunk, true, row_section.thread_id(), row_id)) {
    return false;
  }
  for (const CellChunk_Row& row : chunk.rows()) {
    for (const CellChunk_Cell& cell : row.cells()) {
      if (cell.col_id() != col_id) continue;
      *out = cell.cell_section();
      return true;
    }
  }
  return false;
}

bool Database::ReadCellChunk(const std::string& thread_id, const std::string& row_id,
                             CellChunk* out) const {
  return storage_->ReadCellChunk(out, true, thread_id, row_id);
}

bool Database::ReadParcel(Parcel_Type type, const std::string& key, Parcel* out) const {
  return storage_->ReadParcel(type, out, key);
}

// A list in memory hides the stored one. It also replaces what ids held, while stored ids are
// added at the end.
void Database::ReadIndex(const std::string& list_id, std::vector<std::string>* ids) const {
  if (!local_indexes_->GetIndex(list_id, ids)) index_store_->ReadIds(list_id, ids);
}

void Database::ReadIndexEntries(const std::string& list_id,
                                std::vector<std::pair<std::string, std::string>>* entries) const {
  index_store_->ReadEntries(list_id, entries);
}

bool Database::Write(const Object& object, Changes* changes) {
  return storage_->Write(object, changes);
}

bool Database::Write(const std::vector<const Object*>& objects, Changes* changes) {
  return storage_->Write(objects, changes);
}

bool Database::IsDirty() const {
  for (const char* const prefix : {kDirtyPrefix, kDirtyChunkPrefix}) {
    bool found = false;
    const leveldb::Status status =
        ScanPrefix(db_.get(), prefix, [&](const leveldb::Slice& rest, const leveldb::Slice&) {
          // A key that is just the prefix names no object and doesn't count.
          found = !rest.empty();
          return !found;
        });
    // To say no in doubt would let the user quit, or sign out, over unsent edits.
    if (found || !status.ok()) return true;
  }
  return false;
}

bool Database::RestorePendingObjects() { return storage_->RestorePendingObjects(); }

bool Database::ReadParcelDownloads(proto::api::GetParcelsRequest* request) {
  return storage_->ReadParcelDownloads(request->mutable_parcels());
}

bool Database::ReadPendingParcels(std::vector<Parcel>* out) {
  return storage_->ReadPendingParcels(out);
}

bool Database::ReadElementResourceManifests(std::vector<Parcel>* out) {
  return storage_->ReadDataParcels(Parcel::ELEMENT_RESOURCE_MANIFEST, out);
}

bool Database::FinalizeParcels(const Parcel& parcel, Changes* changes) {
  return storage_->FinalizeParcels(parcel, changes);
}

}  // namespace syncer
