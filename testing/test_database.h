#ifndef TESTING_TEST_DATABASE_H_
#define TESTING_TEST_DATABASE_H_

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "syncer/core/database.h"
#include "syncer/core/store/storage.h"
#include "testing/faulty_db.h"
#include "testing/recording_network_delegate.h"
#include "testing/temp_directory.h"
#include "testing/test_store.h"

namespace syncer::testing {

// One account's database over a real store, opened as the host opens it.
class TestDatabase {
 public:
  // Opens and starts it.
  TestDatabase();

  // The two halves of a restart; a test may let the second one fail.
  void Open();
  bool Start();
  void Restart();
  void Close();

  Database* operator->() const { return database.get(); }

  // The directory of the store's files.
  std::string path() const { return directory.path() + "/" + user_id + ".2.0"; }

  // A stored value; nothing where there is none.
  std::optional<std::string> Get(const std::string& key) const;
  std::vector<std::string> Ids(const std::string& list_id) const;
  // Stores an object as if it came from the service: nothing of it is unsent.
  void Store(const Object& object);

  const std::string user_id = TestId(proto::id::USER, 0);
  const TempDirectory directory;
  RecordingNetworkDelegate delegate;
  std::unique_ptr<Database> database;
  FaultyDb* db = nullptr;  // beneath the open database
};

}  // namespace syncer::testing

#endif  // TESTING_TEST_DATABASE_H_
