/*
 * Runs a Database on a store in a temporary directory, with a FaultyDb in between that tests can
 * reach through db. Open comes before Start, and reopening finds the same files, since the
 * directory lives as long as the object.
 */
#include "testing/test_database.h"

#include "syncer/core/base/log.h"
#include "syncer/core/store/changes.h"

namespace syncer::testing {

TestDatabase::TestDatabase() { Restart(); }

void TestDatabase::Open() {
  // LevelDB locks its directory, so the old store must be gone before the same files are opened
  // again.
  Close();
  Database::SetDbWrapper([this](std::unique_ptr<leveldb::DB> opened) {
    auto faulty = std::make_unique<FaultyDb>(std::move(opened));
    db = faulty.get();
    return faulty;
  });
  database = std::make_unique<Database>();
  CHECK(database->Open(user_id, directory.path(), "https://api.workspace.example/", false, true,
                       nullptr, nullptr));
  // The wrapper is static and captures this, so it is taken back once the store is open.
  Database::SetDbWrapper(nullptr);
  database->SetDelegate(&delegate);
}

bool TestDatabase::Start() {
  database->EnableThumbnailParcels();
  Payload primed;
  if (!database->InitializeObjects(&primed)) return false;
  Changes changes(Changes::kLocalStep);
  return database->InitializeIndexes(primed, &changes);
}

void TestDatabase::Restart() {
  Open();
  CHECK(Start());
}

void TestDatabase::Close() {
  database.reset();
  db = nullptr;
}

// Any failed read gives nothing, not just a missing key.
std::optional<std::string> TestDatabase::Get(const std::string& key) const {
  std::string value;
  const leveldb::Status status = db->Get(leveldb::ReadOptions(), key, &value);
  return status.ok() ? std::optional(value) : std::nullopt;
}

std::vector<std::string> TestDatabase::Ids(const std::string& list_id) const {
  std::vector<std::string> ids;
  database->ReadIndex(list_id, &ids);
  return ids;
}

void TestDatabase::Store(const Object& object) {
  Changes changes(Changes::kServiceAnswer);
  CHECK(database->Write(object, &changes));
}

}  // namespace syncer::testing
