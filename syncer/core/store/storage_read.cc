/*
 * Reads objects and parcels out of the database. Reads by id go through ReadStatus, which sorts
 * out ids that can have no record and may follow a temporary id to its replacement; TryRead and
 * Read differ only in how much of its status they pass on. ReadType, LoadType and ReadAllObjects
 * scan key prefixes instead, and take the id from the key. Cells are the exception throughout:
 * they lie inside chunk records, so only ReadAllObjects reaches them, by unpacking the chunks.
 */
#include <google/protobuf/message.h>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// An empty object of the type. Null, and logged, where its objects have no records of their own.
std::unique_ptr<Object> NewObject(proto::id::Type type) {
  if (type == proto::id::CELL_SECTION) {
    LOG(WARN) << "Not implemented for cell sections";
    return nullptr;
  }
  std::unique_ptr<Object> object = Type::Get(type)->NewMessage();
  if (object == nullptr) LOG(ERROR) << "No objects are stored of type " << static_cast<int>(type);
  return object;
}

}  // namespace

// Absence is NotFound, also for ids that can name no record; other statuses mean that the read
// itself failed. The checks run before the database is touched.
leveldb::Status Storage::ReadStatus(const leveldb::Slice& id, Object* out,
                                    bool follow_temp_id) const {
  if (ID::IsNavigationId(id)) return leveldb::Status::NotFound(id);
  if (ID::IsCellSectionId(id)) {
    LOG(WARN) << "Cell " << id.ToString() << " should not be read directly.";
    return leveldb::Status::NotFound(id);
  }
  if (!ID::IsValidId(id)) {
    LOG(ERROR) << "Attempt to read an invalid object ID '" << id.ToString() << "'";
    return leveldb::Status::NotFound(id);
  }
  // Ids in records come from outside too, and any record would parse as nearly any class.
  if (!FitsId(id, *out)) return leveldb::Status::NotFound(id);
  const leveldb::Status status = ReadRecord(db_, ObjectKey(id), out);
  // Only a missing record leads on to the replacement. A failed read is returned as it is, or it
  // would pass for absence.
  if (!status.IsNotFound() || !follow_temp_id || !ID::IsTempId(id)) return status;
  std::string real_id = id.ToString();
  const leveldb::Status resolved = ResolveId(&real_id);
  if (!resolved.ok()) return resolved;
  // ResolveId leaves the id alone where nothing replaced it. Then the first NotFound stands, and
  // the same id is not read again. A real id goes through all the checks above, FitsId included.
  return real_id != id ? ReadStatus(real_id, out) : status;
}

// Replaces a temporary id in place. OK does not mean that it was replaced: an id that is not
// temporary, or has no replacement yet, also gives OK and stays as it was, so callers compare
// before and after. A failed read leaves the id unchanged too.
leveldb::Status Storage::ResolveId(std::string* id) const {
  if (!ID::IsTempId(*id)) return leveldb::Status::OK();
  std::string real_id;
  const leveldb::Status status = db_->Get(leveldb::ReadOptions(), TempIdKey(*id), &real_id);
  if (status.ok()) {
    *id = std::move(real_id);
  } else if (!status.IsNotFound()) {
    LOG(ERROR) << "SYNCER Cannot read what replaced " << *id << ": " << status.ToString();
    return status;
  }
  return leveldb::Status::OK();
}

// For callers that must not take a failed read for a missing object: false means failure, while
// absence is true with *is_stored false. RebuildMarkers depends on this before it deletes a copy
// as replaced.
bool Storage::TryRead(const leveldb::Slice& id, Object* out, bool* is_stored) const {
  const leveldb::Status status = ReadStatus(id, out);
  *is_stored = status.ok();
  if (status.ok() || status.IsNotFound()) return true;
  LOG(ERROR) << "SYNCER Cannot read " << id.ToString() << ": " << status.ToString();
  return false;
}

// False covers both absence and failure. Where the difference matters, use TryRead or ReadStatus.
bool Storage::Read(const leveldb::Slice& id, Object* out, bool follow_temp_id) const {
  return ReadStatus(id, out, follow_temp_id).ok();
}

leveldb::Status Storage::ReadType(
    proto::id::Type type,
    const std::function<void(const leveldb::Slice& id, const Object& object)>& visit) const {
  // One object serves for all records and the next one overwrites it, so a visitor that keeps
  // anything must copy it.
  const std::unique_ptr<Object> object = NewObject(type);
  if (object == nullptr) return leveldb::Status::NotFound("no objects of this type");
  return ScanPrefix(
      db_, ObjectKey(type, ""),
      [&](const leveldb::Slice& id, const leveldb::Slice& value) {
        ParseRecord(id, value, object.get());
        visit(id, *object);
        return true;
      },
      Snapshot::Cache::kLeave);
}

void Storage::LoadType(proto::id::Type type, Payload* payload) const {
  // The object is made only to find out whether the type has records; those that are filled belong
  // to the payload.
  if (NewObject(type) == nullptr) return;
  ScanPrefix(
      db_, ObjectKey(type, ""),
      [&](const leveldb::Slice& id, const leveldb::Slice& value) {
        Object* const object = AddObjectForId(payload, id);
        if (object != nullptr) ParseRecord(id, value, object);
        return true;
      },
      Snapshot::Cache::kLeave);
}

leveldb::Status Storage::ReadAllObjects(
    const std::function<void(const Type& type, const leveldb::Slice& id, const Object& object)>&
        visit,
    const std::string& id_prefix) const {
  // All the scans below share this snapshot, so objects and cells come from one state even if the
  // visitor writes.
  const Snapshot snapshot(db_, Snapshot::Cache::kLeave);
  leveldb::Status status;
  Type::ForEach([&](const Type& type) {
    const std::unique_ptr<Object> object = type.NewMessage();
    // ForEach goes on after a failure, so the status check turns the remaining types into no-ops
    // and keeps the first error.
    if (!status.ok() || object == nullptr || type.type() == proto::id::CELL_SECTION) return;
    status = ScanPrefix(db_, snapshot.options(), ObjectKey(type.type(), id_prefix),
                        [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
                          // The scan hands over what follows its prefix. With id_prefix "AAA" that
                          // lacks the first three characters of the id, so they are put back; the
                          // chunk keys below need the same.
                          const std::string id = id_prefix + rest.ToString();
                          if (ParseRecord(id, value, object.get())) visit(type, id, *object);
                          return true;
                        });
  });
  if (!status.ok()) return status;

  const std::unique_ptr<Type> cell_type = Type::Get(proto::id::CELL_SECTION);
  CellChunk chunk;
  return ScanPrefix(db_, snapshot.options(), kChunkPrefix + id_prefix,
                    [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
                      const std::string thread_id =
                          id_prefix + SplitChunkKey(rest).thread_id.ToString();
                      ParseRecord(thread_id, value, &chunk);
                      for (CellChunk::Row& row : *chunk.mutable_rows()) {
                        for (CellChunk::Cell& cell : *row.mutable_cells()) {
                          Section* const section = cell.mutable_cell_section();
                          // The thread is known from the key; the cell need not carry it. Without
                          // this a visitor could not tell apart equal cells of two threads.
                          section->set_thread_id(thread_id);
                          visit(*cell_type, section->id(), *section);
                        }
                      }
                      return true;
                    });
}

bool Storage::ReadParcel(Parcel_Type type, Parcel* out, const leveldb::Slice& key) const {
  // The user interface passes its own numbers, of which most have no key.
  if (!Parcel_Type_IsValid(type) || !ReadRecord(db_, ParcelKey(type, key), out).ok()) return false;
  // The request decides type and key, whatever the record holds: a thumbnail stored with an empty
  // key comes back with the key asked for. ReadPendingParcel leaves both as they were stored.
  out->set_type(type);
  out->set_key(key.data(), key.size());
  return true;
}

bool Storage::ReadPendingParcel(Parcel_Type type, const leveldb::Slice& key, Parcel* out) const {
  return Parcel_Type_IsValid(type) && ReadRecord(db_, ParcelPendingKey(type, key), out).ok();
}

}  // namespace syncer
