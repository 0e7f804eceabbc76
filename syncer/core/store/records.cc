/*
 * Wraps LevelDB access in prefix scans, protobuf records and strict number parsing. The scans hand
 * each entry to a visitor and return the iterator's status, since a loop that stops looks the same
 * after the last key and after a read error. Single reads tell an absent record from a failed
 * read, while damage in a found value is only logged. Writes merely fill a batch, which the caller
 * commits.
 */
#include "syncer/core/store/records.h"

#include <google/protobuf/message_lite.h>
#include <leveldb/iterator.h>

#include <charconv>
#include <memory>
#include <string>

#include "syncer/core/base/log.h"

namespace syncer {
namespace {

template <typename Number>
std::optional<Number> ParseNumber(const leveldb::Slice& text) {
  Number number{};
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  // from_chars stops at the first character that doesn't fit, so 12x would give 12 without the
  // check of stop. Empty text and overflow come as errors.
  if (error != std::errc() || stop != end) return std::nullopt;
  return number;
}

// An iterator steps over a block that it can't read and goes on, with older values of the keys that
// were in it.
bool IsWithin(const leveldb::Iterator& entry, const leveldb::Slice& prefix) {
  return entry.Valid() && entry.key().starts_with(prefix) && entry.status().ok();
}

}  // namespace

Snapshot::Snapshot(leveldb::DB* db, Cache cache) : db_(db) {
  options_.fill_cache = cache == Cache::kFill;
  options_.snapshot = db_->GetSnapshot();
}

Snapshot::~Snapshot() { db_->ReleaseSnapshot(options_.snapshot); }

leveldb::Status ScanPrefix(leveldb::DB* db, const leveldb::ReadOptions& options,
                           const leveldb::Slice& prefix, const EntryVisitor& visit) {
  const std::unique_ptr<leveldb::Iterator> entry(db->NewIterator(options));
  for (entry->Seek(prefix); IsWithin(*entry, prefix); entry->Next()) {
    leveldb::Slice rest = entry->key();
    rest.remove_prefix(prefix.size());
    if (!visit(rest, entry->value())) break;
  }
  return entry->status();
}

leveldb::Status ScanPrefix(leveldb::DB* db, const leveldb::Slice& prefix, const EntryVisitor& visit,
                           Snapshot::Cache cache) {
  const Snapshot snapshot(db, cache);
  // The iterator lives only inside the inner call, so it is gone before the snapshot is released.
  return ScanPrefix(db, snapshot.options(), prefix, visit);
}

leveldb::Status ScanPrefixBackwards(leveldb::DB* db, const std::string& prefix,
                                    const EntryVisitor& visit) {
  std::string behind = prefix;
  // The last byte plus one gives the first possible key behind the range: for a/ that is a0, as 0
  // follows / in ASCII. An empty prefix has no last byte and isn't allowed.
  ++behind.back();
  const std::unique_ptr<leveldb::Iterator> entry(db->NewIterator(leveldb::ReadOptions()));
  entry->Seek(behind);
  // Seek lands on the first key behind the range, so one step back is the range's last entry, if
  // it has any. Without such a key the range can only be at the database's end.
  if (entry->Valid()) {
    entry->Prev();
  } else if (entry->status().ok()) {
    entry->SeekToLast();
  }
  for (; IsWithin(*entry, prefix); entry->Prev()) {
    leveldb::Slice rest = entry->key();
    rest.remove_prefix(prefix.size());
    if (!visit(rest, entry->value())) break;
  }
  return entry->status();
}

bool ParseRecord(const leveldb::Slice& key, const leveldb::Slice& value,
                 google::protobuf::MessageLite* out) {
  if (out->ParsePartialFromArray(value.data(), static_cast<int>(value.size()))) return true;
  LOG(ERROR) << "SYNCER Damaged record " << key.ToString();
  return false;
}

leveldb::Status ReadRecord(leveldb::DB* db, const leveldb::ReadOptions& options,
                           const leveldb::Slice& key, google::protobuf::MessageLite* out) {
  std::string value;
  leveldb::Status status = db->Get(options, key, &value);
  if (status.ok()) ParseRecord(key, value, out);
  return status;
}

leveldb::Status ReadRecord(leveldb::DB* db, const leveldb::Slice& key,
                           google::protobuf::MessageLite* out) {
  return ReadRecord(db, leveldb::ReadOptions(), key, out);
}

bool ReadRecordIfAny(leveldb::DB* db, const leveldb::Slice& key,
                     google::protobuf::MessageLite* out) {
  const leveldb::Status status = ReadRecord(db, key, out);
  if (!ReadFailed(status)) return true;
  LOG(ERROR) << "SYNCER Cannot read " << key.ToString() << ": " << status.ToString();
  return false;
}

void PutRecord(leveldb::WriteBatch* batch, const leveldb::Slice& key,
               const google::protobuf::MessageLite& record) {
  batch->Put(key, record.SerializePartialAsString());
}

leveldb::Status DeleteRecords(leveldb::DB* db, const std::string& prefix,
                              leveldb::WriteBatch* batch) {
  return ScanPrefix(db, prefix, [&](const leveldb::Slice& rest, const leveldb::Slice&) {
    // rest came without the prefix, and a deletion needs the whole key. Deletions gathered before
    // a scan failed stay in the batch.
    batch->Delete(prefix + rest.ToString());
    return true;
  });
}

std::optional<int64_t> ParseDecimal(const leveldb::Slice& text) {
  return ParseNumber<int64_t>(text);
}

std::optional<uint64_t> ParseUnsignedDecimal(const leveldb::Slice& text) {
  return ParseNumber<uint64_t>(text);
}

}  // namespace syncer
