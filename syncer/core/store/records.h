#ifndef SYNCER_CORE_STORE_RECORDS_H_
#define SYNCER_CORE_STORE_RECORDS_H_

#include <leveldb/db.h>
#include <leveldb/options.h>
#include <leveldb/slice.h>
#include <leveldb/status.h>
#include <leveldb/write_batch.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace google::protobuf {
class MessageLite;
}

// Reading and writing the database's records: everything of the store goes through these.
namespace syncer {

// One consistent state of the database, for as long as it lives.
class Snapshot {
 public:
  // A full walk should leave the block cache to the point reads.
  enum class Cache { kFill, kLeave };

  explicit Snapshot(leveldb::DB* db, Cache cache = Cache::kFill);
  ~Snapshot();
  Snapshot(const Snapshot&) = delete;
  Snapshot& operator=(const Snapshot&) = delete;

  const leveldb::ReadOptions& options() const { return options_; }

 private:
  leveldb::DB* const db_;
  leveldb::ReadOptions options_;
};

// Sees one entry: the key without the scanned prefix, and the value. Both live during the call
// only. False ends the scan.
using EntryVisitor = std::function<bool(const leveldb::Slice& rest, const leveldb::Slice& value)>;

// Visits every key that begins with the prefix, in key order. The status tells whether the scan saw
// all there is: a caller that would delete or forget something for its absence must look at it.
leveldb::Status ScanPrefix(leveldb::DB* db, const leveldb::ReadOptions& options,
                           const leveldb::Slice& prefix, const EntryVisitor& visit);
// The same on a snapshot of its own.
leveldb::Status ScanPrefix(leveldb::DB* db, const leveldb::Slice& prefix, const EntryVisitor& visit,
                           Snapshot::Cache cache = Snapshot::Cache::kFill);

// The same from the last key to the first. The prefix ends in "/".
leveldb::Status ScanPrefixBackwards(leveldb::DB* db, const std::string& prefix,
                                    const EntryVisitor& visit);

// Parses a stored value. A damaged one is logged and gives what could be read of it, and false.
bool ParseRecord(const leveldb::Slice& key, const leveldb::Slice& value,
                 google::protobuf::MessageLite* out);

// Reads one record. OK means that a value was found, damaged or not.
leveldb::Status ReadRecord(leveldb::DB* db, const leveldb::ReadOptions& options,
                           const leveldb::Slice& key, google::protobuf::MessageLite* out);
leveldb::Status ReadRecord(leveldb::DB* db, const leveldb::Slice& key,
                           google::protobuf::MessageLite* out);
// For a record that is changed and written back: leaves out as it is where there is none. False,
// and logged, when the store can't tell.
bool ReadRecordIfAny(leveldb::DB* db, const leveldb::Slice& key,
                     google::protobuf::MessageLite* out);

// Whether a point read told neither "found" nor "absent".
inline bool ReadFailed(const leveldb::Status& status) {
  return !status.ok() && !status.IsNotFound();
}

void PutRecord(leveldb::WriteBatch* batch, const leveldb::Slice& key,
               const google::protobuf::MessageLite& record);

// Adds the deletion of every key that begins with the prefix. The status is the scan's.
leveldb::Status DeleteRecords(leveldb::DB* db, const std::string& prefix,
                              leveldb::WriteBatch* batch);

// A stored decimal number; nothing where the text is anything else or out of range.
std::optional<int64_t> ParseDecimal(const leveldb::Slice& text);
std::optional<uint64_t> ParseUnsignedDecimal(const leveldb::Slice& text);

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_RECORDS_H_
