/*
 * Wraps a leveldb database that it owns and hands each call on to it, so that a subclass need
 * override only what it wants to change. Put and Delete are the exception: they turn into batches
 * of one entry and go through the virtual Write. A subclass that overrides Write therefore sees
 * the changes from all three.
 */
#ifndef SYNCER_CORE_DISK_FORWARDING_DB_H_
#define SYNCER_CORE_DISK_FORWARDING_DB_H_

#include <leveldb/db.h>
#include <leveldb/write_batch.h>

#include <memory>
#include <string>

namespace syncer {

// A database that leaves everything to another one. All writes pass through Write.
class ForwardingDb : public leveldb::DB {
 public:
  explicit ForwardingDb(std::unique_ptr<leveldb::DB> db) : db_(std::move(db)) {}

  // Final, like Delete, so that no subclass can give either of them a way to the database that
  // goes around its own Write.
  leveldb::Status Put(const leveldb::WriteOptions& options, const leveldb::Slice& key,
                      const leveldb::Slice& value) final {
    leveldb::WriteBatch batch;
    batch.Put(key, value);
    return Write(options, &batch);
  }
  leveldb::Status Delete(const leveldb::WriteOptions& options, const leveldb::Slice& key) final {
    leveldb::WriteBatch batch;
    batch.Delete(key);
    return Write(options, &batch);
  }
  leveldb::Status Write(const leveldb::WriteOptions& options, leveldb::WriteBatch* batch) override {
    return db_->Write(options, batch);
  }
  leveldb::Status Get(const leveldb::ReadOptions& options, const leveldb::Slice& key,
                      std::string* value) override {
    return db_->Get(options, key, value);
  }
  // The caller owns the iterator and must delete it before this object, which takes the wrapped
  // database with it.
  leveldb::Iterator* NewIterator(const leveldb::ReadOptions& options) override {
    return db_->NewIterator(options);
  }
  const leveldb::Snapshot* GetSnapshot() override { return db_->GetSnapshot(); }
  void ReleaseSnapshot(const leveldb::Snapshot* snapshot) override {
    db_->ReleaseSnapshot(snapshot);
  }
  bool GetProperty(const leveldb::Slice& property, std::string* value) override {
    return db_->GetProperty(property, value);
  }
  void GetApproximateSizes(const leveldb::Range* range, int count, uint64_t* sizes) override {
    db_->GetApproximateSizes(range, count, sizes);
  }
  void CompactRange(const leveldb::Slice* begin, const leveldb::Slice* end) override {
    db_->CompactRange(begin, end);
  }

 private:
  const std::unique_ptr<leveldb::DB> db_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_DISK_FORWARDING_DB_H_
