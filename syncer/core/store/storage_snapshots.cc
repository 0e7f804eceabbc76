/*
 * Keeps local snapshots of documents within a fixed number of bytes, and drops the oldest first.
 * Three kinds of record belong together: the snapshot under its document and time, metadata under
 * the time alone, and one running total of sizes. Saving reads the total, evicts by way of the
 * metadata and writes all three in one batch. Where the total is missing or unreadable, it and the
 * metadata are rebuilt from the snapshots themselves, so deleting the total is a valid way to
 * force a new count.
 */
#include <leveldb/write_batch.h>

#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/network_delegate.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"

namespace syncer {
namespace {

// The key holds only the time, so a scan of the metadata meets the oldest snapshot of any document
// first. Key and size are in the value, which spares eviction from reading the snapshots.
void PutMetadata(leveldb::WriteBatch* batch, int64_t time, const std::string& snapshot_key,
                 uint64_t size) {
  LocalDocumentSnapshotMetadata metadata;
  metadata.set_snapshot_key(snapshot_key);
  metadata.set_snapshot_size(static_cast<int64_t>(size));
  PutRecord(batch, LocalDocumentSnapshotMetadataKey(time), metadata);
}

// Adds the deletion of a snapshot, and of its metadata, to the batch; returns its size.
uint64_t DeleteSnapshot(leveldb::WriteBatch* batch, const leveldb::Slice& time,
                        const leveldb::Slice& value) {
  const std::string key = kSnapshotMetadataPrefix + time.ToString();
  LocalDocumentSnapshotMetadata metadata;
  ParseRecord(key, value, &metadata);
  batch->Delete(metadata.snapshot_key());
  batch->Delete(key);
  return static_cast<uint64_t>(metadata.snapshot_size());
}

}  // namespace

// The lock covers everything from reading the total to the commit, since another save in between
// would make the total wrong. With a capacity of 100 and snapshots of 40 and 50 stored, a new one
// of 30 leaves room for 70: 90 is too much, the 40 goes, and the new total is 50 + 30 = 80.
bool Storage::SaveLocalDocumentSnapshot(const std::string& document_id,
                                        const LocalDocumentSnapshot& snapshot,
                                        std::string snapshot_ms, Changes* changes) {
  const Lock lock(&mutex_);
  // Takes the arguments by value, to add snapshot_ms to each event.
  const auto record = [&](const char* event, std::map<std::string, std::string> arguments) {
    arguments["snapshot_ms"] = snapshot_ms;
    if (delegate_ != nullptr) delegate_->RecordMetric(event, arguments);
  };
  const std::string value = snapshot.SerializePartialAsString();
  const std::string size = std::to_string(value.size());
  const uint64_t capacity = static_cast<uint64_t>(snapshot_capacity_);
  // Must come before the subtraction for room below, which is unsigned and would wrap. It also
  // comes before any eviction, so a snapshot that can never fit costs no others. One of exactly
  // the capacity passes, with room 0.
  if (value.size() > capacity) {
    LOG(WARN) << "Did not save local document snapshot since snapshot size (" << size
              << ") is greater than storage capacity (" << capacity << ").";
    record("local_document_snapshot_save_error", {{"error", "snapshot too big"},
                                                  {"snapshot_size", size},
                                                  {"storage_capacity", std::to_string(capacity)}});
    return false;
  }

  leveldb::WriteBatch batch;
  std::string stored_text;
  std::optional<uint64_t> stored;
  if (db_->Get(leveldb::ReadOptions(), kSnapshotStorageSizeKey, &stored_text).ok()) {
    // Text that is no number, or too large for 64 bits, gives an empty optional and is treated
    // like a missing total.
    stored = ParseUnsignedDecimal(stored_text);
  }
  if (!stored) {
    record("local_document_snapshot_save_info",
           {{"info", "unable to get storage size. generating metadata."},
            {"document_id", document_id},
            {"snapshot_size", size}});
    // Gives the optional a value first, since the rebuild writes through a pointer to it.
    stored = 0;
    // Commits a batch of its own. The eviction below scans the database, and would not see
    // metadata that only waited in this batch.
    if (!RebuildLocalDocumentSnapshotMetadata(&*stored, changes)) {
      LOG(ERROR) << "Error generating local document snapshots metadata.";
      record("local_document_snapshot_save_error",
             {{"error", "unable to generate metadata"}, {"storage_size", std::to_string(*stored)}});
      return false;
    }
  }
  const uint64_t room = capacity - value.size();
  if (*stored > room) {
    // The deletions go into the same batch as the new snapshot, so the old ones are lost only if
    // the new one is stored.
    const uint64_t kept = EvictLocalDocumentSnapshots(&batch, *stored, room);
    record("local_document_snapshot_save_info",
           {{"info", "storage clean"},
            {"from_size", std::to_string(*stored + value.size())},
            {"to_size", std::to_string(kept + value.size())}});
    stored = kept;
  }

  // Each time names one snapshot, also where the clock stands still.
  int64_t time = timestamp();
  // Metadata is keyed by time alone, so a second snapshot at the same time would overwrite the
  // first one's entry, even for another document. If the clock still shows T, the next save takes
  // T + 1. The database is asked, not the batch: a time freed just now by eviction still counts as
  // taken.
  for (;; ++time) {
    const leveldb::Status taken =
        db_->Get(leveldb::ReadOptions(), LocalDocumentSnapshotMetadataKey(time), &stored_text);
    if (taken.IsNotFound()) break;
    if (!CheckWriteStatus(taken, changes)) return false;
  }
  const std::string total = std::to_string(*stored + value.size());
  const std::string key = LocalDocumentSnapshotKey(document_id, time);
  batch.Put(key, value);
  PutMetadata(&batch, time, key, value.size());
  batch.Put(kSnapshotStorageSizeKey, total);
  record("local_document_snapshot_save_info", {{"info", "snapshot save"},
                                               {"document_id", document_id},
                                               {"snapshot_timestamp", std::to_string(time)},
                                               {"snapshot_size", size},
                                               {"storage_size", total},
                                               {"storage_capacity", std::to_string(capacity)}});
  return Commit(&batch, changes);
}

// Expects total to be above room, because it deletes one snapshot before it compares. Returns the
// total that remains by this count.
uint64_t Storage::EvictLocalDocumentSnapshots(leveldb::WriteBatch* batch, uint64_t total,
                                              uint64_t room) {
  ScanPrefix(db_, kSnapshotMetadataPrefix,
             [&](const leveldb::Slice& time, const leveldb::Slice& value) {
               // The recorded total can be lower than the real one. With 9 recorded and a snapshot
               // of 10 deleted, min takes off 9 and ends at 0, where a plain subtraction would
               // wrap to a huge number.
               total -= std::min(total, DeleteSnapshot(batch, time, value));
               return total > room;
             });
  return total;
}

// Takes no lock itself; Save calls it with mutex_ held. Sizes are those of the stored values, the
// same measure that Save uses.
bool Storage::RebuildLocalDocumentSnapshotMetadata(uint64_t* total, Changes* changes) {
  *total = 0;
  leveldb::WriteBatch batch;
  const leveldb::Status status = ScanPrefix(
      db_, kSnapshotPrefix, [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
        // The time is the last 8 bytes of the key. A rest of 20 bytes puts its start at 12; one of
        // 5 bytes puts it at 0 instead of wrapping below zero.
        const size_t time_start = rest.size() - std::min<size_t>(rest.size(), 8);
        const leveldb::Slice time(rest.data() + time_start, rest.size() - time_start);
        PutMetadata(&batch, DecodeOrderedInt64(time, false), kSnapshotPrefix + rest.ToString(),
                    value.size());
        *total += value.size();
        return true;
      });
  if (!CheckWriteStatus(status, changes)) return false;
  batch.Put(kSnapshotStorageSizeKey, std::to_string(*total));
  return Commit(&batch, changes);
}

// Appends to out, oldest first, and does not clear it. After a failed scan out may hold some of
// the snapshots.
bool Storage::LoadLocalDocumentSnapshots(const std::string& document_id,
                                         LocalDocumentSnapshots* out) const {
  const std::string prefix = LocalDocumentSnapshotKeyPrefix(document_id);
  const leveldb::Status status = ScanPrefix(
      db_, prefix,
      [&](const leveldb::Slice& time, const leveldb::Slice& value) {
        LocalDocumentSnapshot* const snapshot = out->add_snapshots();
        ParseRecord(prefix, value, snapshot);
        // The time in the key is the one that counts, whatever the record says.
        snapshot->set_snapshot_time_usec(DecodeOrderedInt64(time, false));
        return true;
      },
      Snapshot::Cache::kLeave);
  return status.ok();
}

bool Storage::PurgeLocalDocumentSnapshots() {
  leveldb::WriteBatch batch;
  // Held from the scan to the commit, so that no save can slip in between and have its new total
  // deleted.
  const Lock lock(&mutex_);
  const leveldb::Status status = ScanPrefix(
      db_, kSnapshotMetadataPrefix, [&](const leveldb::Slice& time, const leveldb::Slice& value) {
        DeleteSnapshot(&batch, time, value);
        return true;
      });
  if (!CheckWriteStatus(status, nullptr)) return false;
  // The next save counts anew.
  batch.Delete(kSnapshotStorageSizeKey);
  return Commit(&batch, nullptr);
}

}  // namespace syncer
