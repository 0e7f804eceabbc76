#ifndef TESTING_TEST_STORE_H_
#define TESTING_TEST_STORE_H_

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "id.pb.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/lists/presence.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/storage.h"
#include "testing/faulty_db.h"
#include "testing/recording_network_delegate.h"
#include "testing/temp_directory.h"

namespace syncer::testing {

// A permanent id. Those with the same root, three characters, can stand under one root object.
std::string TestId(proto::id::Type type, int number, const std::string& root = "AAA");

// The store of one account with all that it works on, over a real database. The database object has
// the same parts, but none that a test can make fail.
class TestStore {
 public:
  explicit TestStore(int64_t snapshot_capacity = Storage::kDefaultSnapshotCapacity);

  // As after a restart: what was in memory only is gone.
  void Reopen();

  // A stored value; nothing where there is none.
  std::optional<std::string> Get(const std::string& key) const;
  // A stored list.
  std::vector<std::string> Ids(const std::string& index_id) const;

  const std::string user_id = TestId(proto::id::USER, 0);
  const TempDirectory directory;
  RecordingNetworkDelegate delegate;
  std::unique_ptr<FaultyDb> db;
  std::unique_ptr<Checksum> checksum;
  std::unique_ptr<LocalIndexes> local_indexes;
  std::unique_ptr<Presence> presence;
  std::unique_ptr<Storage> storage;

 private:
  const int64_t snapshot_capacity_;
};

}  // namespace syncer::testing

#endif  // TESTING_TEST_STORE_H_
