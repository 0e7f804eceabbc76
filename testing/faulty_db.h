#ifndef TESTING_FAULTY_DB_H_
#define TESTING_FAULTY_DB_H_

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "syncer/core/disk/forwarding_db.h"

namespace syncer::testing {

// A real leveldb database whose reads and writes fail with an I/O error where the test says so. A
// failed write leaves nothing behind.
class FaultyDb : public ForwardingDb {
 public:
  using ForwardingDb::ForwardingDb;

  // Asked before each point read, with its key, and before each write, with the number of writes so
  // far. True makes it fail.
  std::function<bool(const std::string& key)> fail_read;
  std::function<bool(int writes)> fail_write;
  // Asked with the key that a scan seeks, and with each key that it comes to. True ends the scan
  // there with an error: name a prefix to fail it at once, or a key to fail it part way.
  std::function<bool(const std::string& key)> fail_scan;

  int writes() const { return writes_; }

  leveldb::Status Write(const leveldb::WriteOptions& options, leveldb::WriteBatch* batch) override;
  leveldb::Status Get(const leveldb::ReadOptions& options, const leveldb::Slice& key,
                      std::string* value) override;
  leveldb::Iterator* NewIterator(const leveldb::ReadOptions& options) override;

 private:
  std::atomic<int> writes_{0};
};

}  // namespace syncer::testing

#endif  // TESTING_FAULTY_DB_H_
