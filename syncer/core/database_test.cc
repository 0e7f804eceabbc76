/*
 * Opens, damages, repairs and wipes real LevelDB stores in temporary directories, and checks both
 * the statuses returned and the files left behind. The user id and the server's address together
 * decide the store's directory, so opening and wiping have to be given the same ones. An open
 * store is locked, which is why the tests close a database, often by ending its scope, before they
 * touch its files or wipe it.
 */
#include "syncer/core/database.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <leveldb/db.h>

#include <filesystem>
#include <fstream>

#include "syncer/core/search/autocomplete.h"
#include "testing/files.h"
#include "testing/from_text.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

namespace fs = std::filesystem;

// Not a development server, so stores opened with it are named "<user>.2.0", which the paths built
// below rely on.
constexpr char kServer[] = "https://api.workspace.example/";

Thread MakeThread(int number) {
  return FromText<Thread>("id: '" + TestId(proto::id::THREAD, number) + "'");
}

bool Has(Database* database, int number) {
  Thread thread;
  return database->LoadObject(TestId(proto::id::THREAD, number), &thread, false);
}

// Of the two flags, false keeps what the store holds and true lets a missing store be made.
bool Open(Database* database, const std::string& user_id, const std::string& directory,
          leveldb::Status* open_status = nullptr, leveldb::Status* repair_status = nullptr) {
  return database->Open(user_id, directory, kServer, false, true, open_status, repair_status);
}

// Writes over a file of the store that begins with the given name.
void Damage(const fs::path& store, const std::string& name) {
  for (const auto& file : fs::directory_iterator(store)) {
    // LevelDB adds a number to the names of its manifests, so only the beginning can be compared.
    if (file.path().filename().string().starts_with(name)) {
      // Opening the stream empties the file, so none of its old content is left behind the new
      // word.
      std::ofstream(file.path()) << "damaged";
    }
  }
}

// A second database on the same directory must fail on the lock and leave the store alone, since a
// repair would run while the first one is still writing.
TEST(DatabaseTest, AStoreInUseIsNotRepaired) {
  TestDatabase first;
  first.Store(MakeThread(1));
  Database second;
  leveldb::Status status;
  // A default Status is OK, which would look like a repair that worked. This value shows whether
  // it was set at all.
  leveldb::Status repair_status = leveldb::Status::NotFound("untouched");
  EXPECT_FALSE(Open(&second, first.user_id, first.directory.path(), &status, &repair_status));
  EXPECT_TRUE(status.IsIOError()) << "so that the host doesn't take the store for damaged";
  EXPECT_TRUE(repair_status.IsNotFound());

  first.Store(MakeThread(2));
  first.Restart();
  EXPECT_TRUE(Has(first.database.get(), 1));
  EXPECT_TRUE(Has(first.database.get(), 2));
}

TEST(DatabaseTest, ADamagedStoreIsRepairedAndAWipeLeavesNothing) {
  TestDatabase database;
  database.Store(MakeThread(1));
  database.Close();
  // Without its manifest LevelDB can't tell which files belong to the store, so opening fails
  // until a repair has rebuilt it.
  const fs::path path = fs::path(database.directory.path()) / (database.user_id + ".2.0");
  Damage(path, "MANIFEST");

  Database repaired;
  leveldb::Status open_status;
  leveldb::Status repair_status = leveldb::Status::NotFound("untouched");
  ASSERT_TRUE(
      Open(&repaired, database.user_id, database.directory.path(), &open_status, &repair_status));
  // The first failure is still reported although the repair made the call succeed.
  EXPECT_FALSE(open_status.ok());
  EXPECT_TRUE(repair_status.ok());
  EXPECT_TRUE(Has(&repaired, 1));
  // LevelDB's repair moves old files here, and they would keep the user's data beyond the life of
  // the store.
  EXPECT_FALSE(fs::exists(path / "lost"));
  EXPECT_FALSE(Database::WipeDatabase(path.string())) << "it is open";
}

TEST(DatabaseTest, AWipeLeavesNothingOfTheUser) {
  const TempDirectory directory;
  const fs::path path = fs::path(directory.path()) / "user.2.0";
  EXPECT_TRUE(Database::WipeDatabase("user", directory.path(), kServer)) << "there is none yet";
  // The first pass leaves the directory empty, so the second starts with a new store.
  for (const bool wipe_on_open : {false, true}) {
    {
      Database database;
      ASSERT_TRUE(Open(&database, "user", directory.path()));
      Changes changes(Changes::kServiceAnswer);
      ASSERT_TRUE(database.Write(MakeThread(1), &changes));
    }
    // What a repair leaves that was cut short.
    for (const char* const name : {"lost/000003.log", "SUSPECT", "DAMAGED", "REPAIRING"}) {
      WriteFile(path / name, "");
    }
    if (wipe_on_open) {
      Database database;
      ASSERT_TRUE(database.Open("user", directory.path(), kServer, true, true, nullptr, nullptr));
      EXPECT_FALSE(Has(&database, 1));
      EXPECT_FALSE(fs::exists(path / "lost"));
    } else {
      EXPECT_TRUE(Database::WipeDatabase("user", directory.path(), kServer));
      EXPECT_TRUE(fs::is_empty(directory.path()));
    }
  }
}

TEST(DatabaseTest, AStoreIsMadeOnlyWhenAskedFor) {
  const TempDirectory directory;
  // The second attempt shows that the first left nothing behind that passes for a store.
  for (int attempt = 0; attempt < 2; ++attempt) {
    Database database;
    EXPECT_FALSE(database.Open("user", directory.path(), kServer, false, false, nullptr, nullptr));
  }
}

TEST(DatabaseTest, AUserIdStaysInsideItsDirectory) {
  const TempDirectory directory;
  // The length of 5 keeps the zero byte in the last id; without it the string would end there and
  // be the valid "user".
  for (const std::string& id :
       {std::string(), std::string("../user"), std::string("a\\b"), std::string("user\0", 5)}) {
    Database database;
    leveldb::Status status;
    EXPECT_FALSE(Open(&database, id, directory.path(), &status));
    EXPECT_FALSE(status.ok());
    EXPECT_FALSE(Database::WipeDatabase(id, directory.path(), kServer));
  }
  EXPECT_TRUE(fs::is_empty(directory.path()));
}

TEST(DatabaseTest, TheServerTellsTheStoreAndTheSite) {
  struct Case {
    const char* server_url;
    bool development;
    const char* site_host;
  };
  constexpr char kDefault[] = "workspace.example";
  const Case cases[] = {
      {"http://10.0.0.1:8080/", true, kDefault},
      {"https://10.0.0.1/", true, kDefault},
      {"https://10.0.0.1/path", false, kDefault},
      {"http://localhost:1", true, kDefault},
      {"https://example.test/?from=localhost", true, kDefault},
      {"https://api.docs.test/", false, "docs.test"},
      {"https://docs-9.test", false, "docs-9.test"},
      {"https://api.docs.test/2/", false, kDefault},
      {"https://Docs.test", false, kDefault},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.server_url);
    EXPECT_EQ(Database::IsDevelopmentServer(c.server_url), c.development);
    const TempDirectory directory;
    {
      Database database;
      ASSERT_TRUE(
          database.Open("user", directory.path(), c.server_url, false, true, nullptr, nullptr));
      EXPECT_EQ(database.autocomplete()->site_host(), c.site_host);
    }
    // Development servers get a directory of their own, so the same user's two stores never mix.
    EXPECT_TRUE(
        fs::exists(fs::path(directory.path()) / (c.development ? "user.local.2.0" : "user.2.0")));
    EXPECT_TRUE(Database::WipeDatabase("user", directory.path(), c.server_url));
    EXPECT_TRUE(fs::is_empty(directory.path()));
  }
}

}  // namespace
}  // namespace syncer::testing
