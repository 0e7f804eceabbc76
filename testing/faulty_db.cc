#include "testing/faulty_db.h"

#include <leveldb/write_batch.h>

namespace syncer::testing {

leveldb::Status FaultyDb::Put(const leveldb::WriteOptions& options, const leveldb::Slice& key,
                              const leveldb::Slice& value) {
  leveldb::WriteBatch batch;
  batch.Put(key, value);
  return Write(options, &batch);
}

leveldb::Status FaultyDb::Delete(const leveldb::WriteOptions& options, const leveldb::Slice& key) {
  leveldb::WriteBatch batch;
  batch.Delete(key);
  return Write(options, &batch);
}

leveldb::Status FaultyDb::Write(const leveldb::WriteOptions& options, leveldb::WriteBatch* batch) {
  const int write = writes_++;
  if (fail_write && fail_write(write)) return leveldb::Status::IOError("write refused");
  return db_->Write(options, batch);
}

leveldb::Status FaultyDb::Get(const leveldb::ReadOptions& options, const leveldb::Slice& key,
                              std::string* value) {
  if (fail_read && fail_read(key.ToString())) return leveldb::Status::IOError("read refused");
  return db_->Get(options, key, value);
}

leveldb::Iterator* FaultyDb::NewIterator(const leveldb::ReadOptions& options) {
  return db_->NewIterator(options);
}

const leveldb::Snapshot* FaultyDb::GetSnapshot() { return db_->GetSnapshot(); }

void FaultyDb::ReleaseSnapshot(const leveldb::Snapshot* snapshot) {
  db_->ReleaseSnapshot(snapshot);
}

bool FaultyDb::GetProperty(const leveldb::Slice& property, std::string* value) {
  return db_->GetProperty(property, value);
}

void FaultyDb::GetApproximateSizes(const leveldb::Range* range, int count, uint64_t* sizes) {
  db_->GetApproximateSizes(range, count, sizes);
}

void FaultyDb::CompactRange(const leveldb::Slice* begin, const leveldb::Slice* end) {
  db_->CompactRange(begin, end);
}

}  // namespace syncer::testing
