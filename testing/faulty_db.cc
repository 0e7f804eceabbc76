/*
 * Passes calls on to the real database unless a callback of the test asks for an error. Write and
 * Get ask first and return without forwarding; NewIterator wraps the real iterator only if
 * fail_scan is set at that moment. Once a wrapped iterator has failed it stays so, whatever seeks
 * follow.
 */
#include "testing/faulty_db.h"

namespace syncer::testing {
namespace {

class FaultyIterator : public leveldb::Iterator {
 public:
  FaultyIterator(std::unique_ptr<leveldb::Iterator> entry,
                 std::function<bool(const std::string& key)> fail)
      : entry_(std::move(entry)), fail_(std::move(fail)) {}

  bool Valid() const override { return !failed_ && entry_->Valid(); }
  leveldb::Slice key() const override { return entry_->key(); }
  leveldb::Slice value() const override { return entry_->value(); }
  leveldb::Status status() const override {
    return failed_ ? leveldb::Status::IOError("scan refused") : entry_->status();
  }

  void Seek(const leveldb::Slice& target) override {
    // Asked about the target itself, so a prefix can fail even if no key begins with it.
    if (fail_(target.ToString())) failed_ = true;
    entry_->Seek(target);
    Arrive();
  }
  void SeekToFirst() override {
    entry_->SeekToFirst();
    Arrive();
  }
  void SeekToLast() override {
    entry_->SeekToLast();
    Arrive();
  }
  void Next() override {
    entry_->Next();
    Arrive();
  }
  void Prev() override {
    entry_->Prev();
    Arrive();
  }

 private:
  void Arrive() {
    // Valid() comes first because key() may not be called past the end.
    if (Valid() && fail_(entry_->key().ToString())) failed_ = true;
  }

  const std::unique_ptr<leveldb::Iterator> entry_;
  const std::function<bool(const std::string& key)> fail_;
  bool failed_ = false;
};

}  // namespace

leveldb::Status FaultyDb::Write(const leveldb::WriteOptions& options, leveldb::WriteBatch* batch) {
  // Refused writes count too, and the first is number 0: a callback that is true for 1 refuses the
  // second.
  const int write = writes_++;
  if (fail_write && fail_write(write)) return leveldb::Status::IOError("write refused");
  return ForwardingDb::Write(options, batch);
}

leveldb::Status FaultyDb::Get(const leveldb::ReadOptions& options, const leveldb::Slice& key,
                              std::string* value) {
  if (fail_read && fail_read(key.ToString())) return leveldb::Status::IOError("read refused");
  return ForwardingDb::Get(options, key, value);
}

leveldb::Iterator* FaultyDb::NewIterator(const leveldb::ReadOptions& options) {
  std::unique_ptr<leveldb::Iterator> entry(ForwardingDb::NewIterator(options));
  return fail_scan ? new FaultyIterator(std::move(entry), fail_scan) : entry.release();
}

}  // namespace syncer::testing
