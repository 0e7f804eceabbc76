#include <google/protobuf/message.h>
#include <leveldb/write_batch.h>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/store/field_marks.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// The records with unsent edits, as they are sent, and the batch that marks these edits as on their
// way. Edits already on their way are sent again: their answer was lost with the process.
class Claim {
 public:
  Claim(const Storage& storage, Payload* payload) : storage_(storage), payload_(payload) {}

  void AddObject(const leveldb::Slice& id);
  void AddRow(const leveldb::Slice& marker);

  leveldb::WriteBatch* batch() { return &batch_; }
  bool has_changes() const { return has_changes_; }  // whether the batch holds anything
  bool has_edits() const { return has_edits_; }      // whether the payload does

 private:
  void DeleteMarker(const std::string& key) {
    batch_.Delete(key);
    has_changes_ = true;
  }

  // A record that can't be read now keeps its mark for the next claim. What names a new object must
  // wait with it: the service refuses what belongs to an object that it doesn't know.
  void Postpone(const leveldb::Slice& id);
  bool MustWait(const Object& record) const;

  const Storage& storage_;
  Payload* const payload_;
  leveldb::WriteBatch batch_;
  bool has_changes_ = false;
  bool has_edits_ = false;
  std::vector<std::string> postponed_;
  Payload::DocumentCellSections* cells_ = nullptr;  // those of thread_id_
  std::string thread_id_;
};

void Claim::Postpone(const leveldb::Slice& id) {
  LOG(ERROR) << "SYNCER Cannot send " << id.ToString() << " now";
  if (ID::IsTempId(id) || ID::IsNewSectionId(id)) postponed_.push_back(id.ToString());
}

bool Claim::MustWait(const Object& record) const {
  if (postponed_.empty()) return false;
  const std::string value = record.SerializePartialAsString();
  return std::any_of(postponed_.begin(), postponed_.end(),
                     [&](const std::string& id) { return value.find(id) != std::string::npos; });
}

void Claim::AddObject(const leveldb::Slice& id) {
  const std::unique_ptr<Type> type = Type::Get(id);
  const std::unique_ptr<Object> object = type->NewMessage();
  const leveldb::Status status =
      object != nullptr ? storage_.ReadStatus(id, object.get()) : leveldb::Status::NotFound(id);
  if (status.IsNotFound()) {
    LOG(ERROR) << "ERROR Dirty ID " << id.ToString() << " no longer in database";
    DeleteMarker(DirtyKey(id));
    return;
  }
  const bool is_damaged = status.ok() && type->id(*object) != id.ToString();
  if (!status.ok() || is_damaged || MustWait(*object)) {
    Postpone(id);
    return;
  }
  Object* const sent = AddObjectForId(payload_, id);
  sent->CopyFrom(*object);
  ClearClientFields(sent);
  MarkDirtyFieldsPending(object.get());
  PutRecord(&batch_, ObjectKey(id), *object);
  has_changes_ = has_edits_ = true;
}

void Claim::AddRow(const leveldb::Slice& marker) {
  const ChunkIds ids = SplitChunkKey(marker);
  const std::string key = ChunkKey(ids.thread_id, ids.row_id);
  CellChunk chunk;
  const leveldb::Status status = storage_.FindCellChunk(&chunk, false, ids.thread_id, ids.row_id);
  if (status.IsNotFound()) {
    LOG(ERROR) << "ERROR Dirty chunk " << ids.thread_id.ToString() << " " << ids.row_id.ToString()
               << " no longer in database";
    DeleteMarker(kDirtyChunkPrefix + marker.ToString());
    return;
  }
  if (!status.ok() || MustWait(chunk)) {
    Postpone(ids.row_id);
    return;
  }
  if (cells_ == nullptr || ids.thread_id != thread_id_) {
    cells_ = payload_->add_document_cell_sections();
    cells_->set_document_id(chunk.document_id());
    cells_->set_thread_id(chunk.thread_id());
    thread_id_ = ids.thread_id.ToString();
  }
  bool row_has_edits = false;
  for (CellChunk::Row& row : *chunk.mutable_rows()) {
    for (CellChunk::Cell& cell : *row.mutable_cells()) {
      if (cell.cell_section().dirty().empty() && cell.cell_section().pending().empty()) continue;
      Section* const sent = cells_->add_cell_sections();
      *sent = cell.cell_section();
      ClearClientFields(sent);
      MarkDirtyFieldsPending(cell.mutable_cell_section());
      row_has_edits = true;
    }
  }
  if (!row_has_edits) return;
  PutRecord(&batch_, key, chunk);
  has_changes_ = has_edits_ = true;
}

// How far ahead of the clock sequences are reserved: the mark is written once in that time.
constexpr int64_t kReservedUsec = 300'000'000;
constexpr int64_t kSecond = 1'000'000;

}  // namespace

bool Storage::ClaimDirtyObjects(Payload* payload, std::string* client_id, int64_t* sequence,
                                Changes* changes) {
  const Lock lock(&mutex_);
  const Snapshot snapshot(db_);
  Claim claim(*this, payload);
  leveldb::Status status = ScanPrefix(db_, snapshot.options(), kDirtyPrefix,
                                      [&](const leveldb::Slice& id, const leveldb::Slice&) {
                                        claim.AddObject(id);
                                        return true;
                                      });
  if (status.ok()) {
    status = ScanPrefix(db_, snapshot.options(), kDirtyChunkPrefix,
                        [&](const leveldb::Slice& marker, const leveldb::Slice&) {
                          claim.AddRow(marker);
                          return true;
                        });
  }
  if (!status.ok()) {
    LOG(ERROR) << "SYNCER Cannot find the unsent edits: " << status.ToString();
    return false;
  }
  if (!claim.has_changes()) return false;

  std::string id = client_id_;
  int64_t reserved = max_client_sequence_;
  if (!NextClientSequence(snapshot.options(), claim.batch(), &id, sequence, &reserved)) {
    return false;
  }
  last_client_sequence_ = *sequence;
  if (!Commit(claim.batch(), changes)) {
    LOG(ERROR) << "Could not write SavePayloads";
    return false;
  }
  client_id_ = id;
  *client_id = id;
  max_client_sequence_ = reserved;
  return claim.has_edits();
}

bool Storage::NextClientSequence(const leveldb::ReadOptions& options, leveldb::WriteBatch* batch,
                                 std::string* client_id, int64_t* sequence,
                                 int64_t* reserved) const {
  *sequence = std::max(timestamp(), last_client_sequence_ + 1);
  if (*sequence < *reserved) return true;

  const std::string id_key = Preferences::Key("client_id");
  const std::string reserved_key = Preferences::Key("max_client_sequence");
  if (client_id->empty()) {
    leveldb::Status status = db_->Get(options, id_key, client_id);
    if (status.IsNotFound()) {
      *client_id = ID::RandomHexString();
      batch->Put(id_key, *client_id);
    } else if (!status.ok()) {
      LOG(ERROR) << "Could not read client_id: " << status.ToString();
      return false;
    } else {
      std::string stored;
      status = db_->Get(options, reserved_key, &stored);
      if (status.ok()) {
        *sequence = std::max(*sequence, ParseDecimal(stored).value_or(0) + 1);
      } else if (!status.IsNotFound()) {
        LOG(ERROR) << "Could not read max_client_sequence: " << status.ToString();
        return false;
      }
    }
  }
  *reserved = (*sequence + kReservedUsec) / kSecond * kSecond;
  batch->Put(reserved_key, std::to_string(*reserved));
  return true;
}

bool Storage::RestorePendingObjects() {
  const Lock lock(&mutex_);
  leveldb::WriteBatch batch;
  bool all_read = true;
  const bool objects_seen = ForEachDirtyId([&](const leveldb::Slice& id) {
    const std::unique_ptr<Object> object = Type::Get(id)->NewMessage();
    bool is_stored = false;
    if (object != nullptr && !TryRead(id, object.get(), &is_stored)) all_read = false;
    if (is_stored && MarkPendingFieldsDirty(object.get())) UpdateDirtyObject(id, *object, &batch);
  });
  const bool rows_seen =
      ForEachDirtyChunk([&](const leveldb::Slice& thread_id, const leveldb::Slice& row_id) {
        CellChunk chunk;
        if (!ReadRecordIfAny(db_, ChunkKey(thread_id, row_id), &chunk)) all_read = false;
        bool changed = false;
        for (CellChunk::Row& row : *chunk.mutable_rows()) {
          for (CellChunk::Cell& cell : *row.mutable_cells()) {
            if (MarkPendingFieldsDirty(cell.mutable_cell_section())) changed = true;
          }
        }
        if (changed) PutRecord(&batch, ChunkKey(thread_id, row_id), chunk);
      });
  return Commit(&batch, nullptr) && objects_seen && rows_seen && all_read;
}

}  // namespace syncer
