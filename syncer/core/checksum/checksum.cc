/*
 * Keeps XOR checksums on three levels: the single object or cell row, the group of one type under
 * a root, and the root. An update XORs the difference between old and new checksum into group and
 * root, and a tombstone XORs the stored one out, so the other objects needn't be read. Both read
 * the database but write to the caller's batch, which must therefore be written before the next
 * change under the same root. Markers in the database, mirrored in checksummed_root_ids_, tell
 * which roots are checksummed.
 */
#include "syncer/core/checksum/checksum.h"

#include <leveldb/db.h>
#include <leveldb/write_batch.h>

#include <algorithm>
#include <string>

#include "syncer.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum_groups.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Hands the condition back, so checks joined by "or" stop at the first that fails, and only that
// one is logged.
bool Holds(bool condition, const char* text) {
  if (!condition) LOG(ERROR) << "CHECK failed: " << text;
  return condition;
}

// Like CHECK, but what comes from the service must not end the process: the object is left out.
#define HOLDS(condition) Holds(condition, #condition)

bool MayLackChecksum(const Type& type, const Object& object) {
  const auto* section = dynamic_cast<const Section*>(&object);
  return type.type() == proto::id::SECTION && section != nullptr &&
         section->is_antimatter_section();
}

}  // namespace

bool HasChecksum(proto::id::Type type) {
  return type != proto::id::FOLDER_WORKGROUP && type != proto::id::INVITED_COMPANY_MEMBER &&
         type != proto::id::ELEMENT_CONFIG;
}

// XOR makes the checksum independent of the order of the cells. Cells with a temporary id add to
// neither the checksum nor the sequence.
RowSum SumRow(const CellChunk_Row& row) {
  RowSum sum;
  for (const CellChunk_Cell& cell : row.cells()) {
    if (ID::IsTempId(cell.cell_section().id())) continue;
    sum.checksum ^= cell.cell_section().part_checksum();
    sum.sequence = std::max<int64_t>(sum.sequence, cell.cell_section().sequence());
  }
  return sum;
}

Checksum::Checksum(leveldb::DB* db) : db_(db) {}

// True also where the object is left out for a broken condition; false means that a stored record
// couldn't be read. The batch may by then hold part of the change, so it must not be written after
// false.
bool Checksum::Update(leveldb::WriteBatch* batch, const Type& type, const Object& object) {
  const std::string id = type.id(object);
  const std::string root_id = type.root_id(object);
  const int64_t sequence = type.sequence(object);
  const uint64_t part_checksum = type.part_checksum(object);
  if (!HOLDS(!ID::IsTempId(id)) || !HOLDS(!id.empty()) || !HOLDS(!root_id.empty()) ||
      !HOLDS(sequence != 0)) {
    return true;
  }
  if (part_checksum == 0 && !MayLackChecksum(type, object)) {
    LOG(ERROR) << "part_checksum for " << id << " is zero";
  }

  ChecksumValue stored;
  ChecksumValue stored_root;
  if (!ReadRecordIfAny(db_, ObjectChecksumKey(id), &stored) ||
      !ReadRecordIfAny(db_, RootChecksumKey(root_id), &stored_root)) {
    return false;
  }
  // The bits in which the new checksum differs from the old. If this object goes from 6 to 5
  // beside another with 9, delta is 3 and the sum goes from 15 to 12, which is 5 XOR 9. Where
  // nothing was stored, the old hash reads as 0 and delta is the whole checksum.
  const uint64_t delta = part_checksum ^ stored.hash();
  ChecksumValue value;
  value.set_hash(part_checksum);
  PutRecord(batch, ObjectChecksumKey(id), value);

  if (!UpdateGroupChecksum(batch, root_id, ID::Type(id), delta, sequence,
                           part_checksum == kResyncChecksum)) {
    return false;
  }

  const bool is_root = id == root_id;
  ChecksumValue root;
  root.set_hash(stored_root.has_hash() ? stored_root.hash() ^ delta : part_checksum);
  // Only the root object itself decides whether the root is deleted. For other objects the stored
  // flag is carried over, since this value replaces the whole record.
  if (is_root ? type.deleted(object) : stored_root.deleted()) root.set_deleted(true);
  if (is_root && type.is_guest(object)) root.set_is_guest(true);
  PutRecord(batch, RootChecksumKey(root_id), root);
  // PromoteFreshRootIds later turns this marker into the one for a checksummed root.
  batch->Put(FreshMarkerKey(root_id), "");
  return true;
}

bool Checksum::UpdateGroupChecksum(leveldb::WriteBatch* batch, const std::string& root_id,
                                   proto::id::Type group, uint64_t delta, int64_t sequence,
                                   bool mark_for_resync) {
  const std::string key = GroupChecksumKey(root_id, group);
  ChecksumValue value;
  if (!ReadRecordIfAny(db_, key, &value)) return false;
  if (mark_for_resync) ClearGroupMarkers(&value);
  value.set_hash(value.hash() ^ delta);
  // The sequence only rises: with 40 stored, a late object with 25 leaves it at 40.
  value.set_sequence(std::max<int64_t>(value.sequence(), sequence));
  PutRecord(batch, key, value);
  return true;
}

bool Checksum::UpdateCellChunk(leveldb::WriteBatch* batch, const CellChunk& chunk) {
  const std::string& thread_id = chunk.thread_id();
  // The first row's id stands for the whole chunk: the checksums of all its rows are combined and
  // stored under it.
  const std::string row_id = chunk.rows_size() > 0 ? chunk.rows(0).row_id() : "";
  if (!HOLDS(!thread_id.empty()) || !HOLDS(!row_id.empty())) return true;
  uint64_t row_checksum = 0;
  int64_t sequence = 0;
  for (const CellChunk_Row& row : chunk.rows()) {
    const RowSum sum = SumRow(row);
    row_checksum ^= sum.checksum;
    sequence = std::max(sequence, sum.sequence);
  }
  // If all the cells have temporary ids, both are 0, and the stored row stays as it was.
  if (!HOLDS(row_checksum != 0) || !HOLDS(sequence != 0)) return true;

  const std::string key = RowGroupChecksumKey(thread_id, row_id);
  RowChecksums rows;
  if (!ReadRecordIfAny(db_, key, &rows)) return false;
  auto* checksums = rows.mutable_checksums();
  auto row = std::find_if(checksums->begin(), checksums->end(),
                          [&](const RowChecksum& entry) { return entry.row_id() == row_id; });
  if (row == checksums->end()) {
    checksums->Add()->set_row_id(row_id);
    // Adding may move the elements and invalidate the old end, so the iterator is taken afresh.
    row = checksums->end() - 1;
  }
  const uint64_t delta = row->checksum() ^ row_checksum;
  row->set_checksum(row_checksum);
  row->set_sequence(std::max<int64_t>(row->sequence(), sequence));
  PutRecord(batch, key, rows);

  ChecksumValue stored;
  if (!UpdateGroupChecksum(batch, thread_id, proto::id::CELL_SECTION, delta, sequence, false) ||
      !ReadRecordIfAny(db_, RootChecksumKey(thread_id), &stored)) {
    return false;
  }
  ChecksumValue root;
  root.set_hash(stored.hash() ^ delta);
  if (stored.deleted()) root.set_deleted(true);
  PutRecord(batch, RootChecksumKey(thread_id), root);
  return true;
}

namespace {

// XORs a hash out of a group and its root. Not found where one of them has no value.
leveldb::Status TakeOut(leveldb::DB* db, leveldb::WriteBatch* batch, const std::string& root_id,
                        proto::id::Type group, uint64_t hash) {
  for (const std::string& key : {GroupChecksumKey(root_id, group), RootChecksumKey(root_id)}) {
    ChecksumValue value;
    const leveldb::Status status = ReadRecord(db, key, &value);
    if (!status.ok()) return status;
    value.set_hash(value.hash() ^ hash);
    PutRecord(batch, key, value);
  }
  return leveldb::Status::OK();
}

}  // namespace

leveldb::Status Checksum::Tombstone(leveldb::WriteBatch* batch, const Type& type,
                                    const Object& object) {
  const std::string id = type.id(object);
  const std::string root_id = type.root_id(object);
  if (!HOLDS(!ID::IsTempId(id)) || !HOLDS(!id.empty()) || !HOLDS(!root_id.empty())) {
    return leveldb::Status::NotFound(id);
  }

  // The stored hash is what went into the sums, so that one must come out, whatever checksum the
  // object carries now.
  ChecksumValue value;
  const leveldb::Status status = ReadRecord(db_, ObjectChecksumKey(id), &value);
  if (!status.ok()) return status;
  batch->Delete(ObjectChecksumKey(id));
  return TakeOut(db_, batch, root_id, ID::Type(id), value.hash());
}

// Each pass starts at the prefix again, so the batch must be written before the next one, or it
// would find the same rows. Ids are only added to row_ids, so one set can collect them over all
// passes.
leveldb::Status Checksum::TombstoneCellChunks(leveldb::WriteBatch* batch,
                                              const std::string& root_id,
                                              std::set<std::string>* row_ids, bool* more) {
  *more = false;
  if (!HOLDS(!root_id.empty())) return leveldb::Status::NotFound(root_id);
  // Records are taken whole, so a pass may go beyond this: with records of 60, 40 and 5 rows it
  // stops after the third, at 105.
  constexpr int kRowsPerPass = 100;
  const std::string prefix = RowChecksumKeyPrefix(root_id);
  int count = 0;
  uint64_t hash = 0;
  const leveldb::Status status = ScanPrefix(
      db_, prefix,
      [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
        const std::string key = prefix + rest.ToString();
        RowChecksums rows;
        ParseRecord(key, value, &rows);
        for (const RowChecksum& row : rows.checksums()) {
          hash ^= row.checksum();
          row_ids->insert(row.row_id());
        }
        count += rows.checksums_size();
        batch->Delete(key);
        *more = count > kRowsPerPass;
        return !*more;
      },
      Snapshot::Cache::kLeave);
  return status.ok() ? TakeOut(db_, batch, root_id, proto::id::CELL_SECTION, hash) : status;
}

bool Checksum::MarkRootIdChecksummed(const std::string& root_id) {
  if (!HOLDS(!ID::IsTempId(root_id))) return false;
  if (IsRootIdChecksummed(root_id)) return true;
  // The database comes first, so that a failed write leaves the id out of the set.
  if (!db_->Put(leveldb::WriteOptions(), SafeMarkerKey(root_id), "").ok()) return false;
  const Lock lock(&checksummed_root_ids_mutex_);
  checksummed_root_ids_.insert(root_id);
  return true;
}

void Checksum::MarkRootIdChecksummed(const std::string& root_id, leveldb::WriteBatch* batch) {
  if (!HOLDS(!ID::IsTempId(root_id))) return;
  batch->Put(SafeMarkerKey(root_id), "");
  // The id counts as checksummed from here on, though its marker reaches the database only with
  // the batch.
  const Lock lock(&checksummed_root_ids_mutex_);
  checksummed_root_ids_.insert(root_id);
}

bool Checksum::IsRootIdChecksummed(const std::string& root_id) const {
  const Lock lock(&checksummed_root_ids_mutex_);
  return checksummed_root_ids_.count(root_id) > 0;
}

void Checksum::LoadChecksummedRootIds() {
  std::set<std::string> root_ids;
  ScanPrefix(db_, SafeMarkerKey(""), [&](const leveldb::Slice& root_id, const leveldb::Slice&) {
    root_ids.insert(root_id.ToString());
    return true;
  });
  const Lock lock(&checksummed_root_ids_mutex_);
  // Merges rather than replaces, as ids may have been marked during the scan, which runs without
  // the lock.
  checksummed_root_ids_.merge(root_ids);
}

bool Checksum::PromoteFreshRootIds(Changes* changes) {
  std::set<std::string> root_ids;
  // One batch for all the markers, so that no root loses its fresh marker without gaining the safe
  // one.
  leveldb::WriteBatch batch;
  const leveldb::Status scanned =
      ScanPrefix(db_, FreshMarkerKey(""), [&](const leveldb::Slice& rest, const leveldb::Slice&) {
        const std::string root_id = rest.ToString();
        batch.Delete(FreshMarkerKey(root_id));
        batch.Put(SafeMarkerKey(root_id), "");
        root_ids.insert(root_id);
        return true;
      });
  if (!scanned.ok()) return false;
  if (root_ids.empty()) return true;
  const leveldb::Status status = db_->Write(leveldb::WriteOptions(), &batch);
  if (!Storage::CheckWriteStatus(status, changes, delegate_)) return false;
  const Lock lock(&checksummed_root_ids_mutex_);
  checksummed_root_ids_.merge(root_ids);
  return true;
}

bool Checksum::IsRootIdOpened(const std::string& id) const {
  std::string value;
  // Only the key's presence matters, and a failed read counts as not opened.
  return db_->Get(leveldb::ReadOptions(), OpenedMarkerKey(id), &value).ok();
}

bool Checksum::MarkRootIdOpened(const std::string& id) {
  return db_->Put(leveldb::WriteOptions(), OpenedMarkerKey(id), "").ok();
}

void Checksum::ForEachRootChecksum(
    const std::function<void(const std::string& root_id, uint64_t hash)>& visit) const {
  // A copy, so that visit runs without the lock; a root destroyed after this point may still be
  // visited.
  std::set<std::string> destroyed;
  {
    const Lock lock(&destroyed_root_ids_mutex_);
    destroyed = destroyed_root_ids_;
  }
  ScanPrefix(db_, RootChecksumKeyPrefix(),
             [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
               const std::string root_id = rest.ToString();
               ChecksumValue root;
               ParseRecord(RootChecksumKey(root_id), value, &root);
               if (!root.is_guest() && destroyed.count(root_id) == 0) visit(root_id, root.hash());
               return true;
             });
}

}  // namespace syncer
