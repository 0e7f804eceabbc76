/*
 * Builds one account's store over a LevelDB database in a temporary directory, and builds it again
 * as after a restart. The constructor and a restart share one path, which replaces all but the
 * directory and the delegate, so only what reached the disk survives. The two readers ask the
 * database directly and pass the storage object by.
 */
#include "testing/test_store.h"

#include <cstdio>

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"

namespace syncer::testing {

// The number is padded to six digits: root "AAA" and number 7 give "AAAA", the type's character,
// then "000007". Digits beyond the sixth are cut off.
std::string TestId(proto::id::Type type, int number, const std::string& root) {
  char digits[7];
  std::snprintf(digits, sizeof(digits), "%06d", number);
  return root + 'A' + ID::CharFromType(type) + digits;
}

TestStore::TestStore(int64_t snapshot_capacity) : snapshot_capacity_(snapshot_capacity) {
  Reopen();
}

void TestStore::Reopen() {
  // The storage goes before the database it points to, and the database before it is opened again,
  // since LevelDB locks the directory for one opener.
  storage.reset();
  db.reset();
  leveldb::Options options;
  options.create_if_missing = true;
  leveldb::DB* opened = nullptr;
  const leveldb::Status status = leveldb::DB::Open(options, directory.path(), &opened);
  CHECK(status.ok());
  db = std::make_unique<FaultyDb>(std::unique_ptr<leveldb::DB>(opened));
  checksum = std::make_unique<Checksum>(db.get());
  checksum->LoadChecksummedRootIds();
  local_indexes = std::make_unique<LocalIndexes>(user_id);
  presence = std::make_unique<Presence>(user_id);
  storage = std::make_unique<Storage>(db.get(), checksum.get(), local_indexes.get(), presence.get(),
                                      snapshot_capacity_);
  storage->set_delegate(&delegate);
  checksum->set_delegate(&delegate);
}

std::optional<std::string> TestStore::Get(const std::string& key) const {
  std::string value;
  const leveldb::Status status = db->Get(leveldb::ReadOptions(), key, &value);
  // A failed read looks the same as a missing key.
  return status.ok() ? std::optional(value) : std::nullopt;
}

std::vector<std::string> TestStore::Ids(const std::string& index_id) const {
  std::vector<std::string> ids;
  IndexStore(db.get()).ReadIds(index_id, &ids);
  return ids;
}

}  // namespace syncer::testing
