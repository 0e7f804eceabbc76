#ifndef TESTING_FAULTY_DB_H_
#define TESTING_FAULTY_DB_H_

#include <leveldb/db.h>

#include <atomic>
#include <functional>
#include <memory>
#include <string>

namespace syncer::testing {

// A real leveldb database whose reads and writes fail with an I/O error where the test says so. A
// failed write leaves nothing behind.
class FaultyDb : public leveldb::DB {
 public:
  explicit FaultyDb(std::unique_ptr<leveldb::DB> db) : db_(std::move(db)) {}

  // Asked before each point read, with its key, and before each write, with the number of writes so
  // far. True makes it fail.
  std::function<bool(const std::string& key)> fail_read;
  std::function<bool(int writes)> fail_write;
  // Asked with the key that a scan seeks, and with each key that it comes to. True ends the scan
  // there with an error: name a prefix to fail it at once, or a key to fail it part way.
  std::function<bool(const std::string& key)> fail_scan;

  int writes() const { return writes_; }

  leveldb::Status Put(const leveldb::WriteOptions& options, const leveldb::Slice& key,
                      const leveldb::Slice& value) override;
  leveldb::Status Delete(const leveldb::WriteOptions& options, const leveldb::Slice& key) override;
  leveldb::Status Write(const leveldb::WriteOptions& options, leveldb::WriteBatch* batch) override;
  leveldb::Status Get(const leveldb::ReadOptions& options, const leveldb::Slice& key,
                      std::string* value) override;
  leveldb::Iterator* NewIterator(const leveldb::ReadOptions& options) override;
  const leveldb::Snapshot* GetSnapshot() override;
  void ReleaseSnapshot(const leveldb::Snapshot* snapshot) override;
  bool GetProperty(const leveldb::Slice& property, std::string* value) override;
  void GetApproximateSizes(const leveldb::Range* range, int count, uint64_t* sizes) override;
  void CompactRange(const leveldb::Slice* begin, const leveldb::Slice* end) override;

 private:
  const std::unique_ptr<leveldb::DB> db_;
  std::atomic<int> writes_{0};
};

}  // namespace syncer::testing

#endif  // TESTING_FAULTY_DB_H_
