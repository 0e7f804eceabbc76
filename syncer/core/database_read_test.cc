/*
 * Checks the lookups where Database does more than pass a call on, each against a fresh
 * TestDatabase. They cover a cell reached through its row, a list in memory that takes the place
 * of the stored one, and the kinds that HasObject turns down.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rollouts.pb.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/store/keys.h"
#include "testing/from_text.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;

TEST(DatabaseReadTest, ACellIsFoundThroughItsRow) {
  TestDatabase database;
  const std::string thread = TestId(proto::id::THREAD, 1);
  const std::string row = TestId(proto::id::SECTION, 1);
  database.Store(FromText<Section>("id: '" + row + "' thread_id: '" + thread + "'"));
  // Storing the row leaves nothing to send, so the dirtiness seen after the edit comes from the
  // cell alone.
  EXPECT_FALSE(database->IsDirty());
  Changes changes(Changes::kServiceAnswer);
  const auto edit = FromText<DocumentData>("sections { id: 's:" + row +
                                           ";COLUMN' content { text { text: 'seven' } } }");
  ASSERT_TRUE(database->storage()->UpdateFromEditor(thread, TestId(proto::id::DOCUMENT, 1), edit,
                                                    &changes, {}, {}));
  EXPECT_TRUE(database->IsDirty()) << "a row's edits are edits too";

  Section cell;
  EXPECT_TRUE(database->LoadCellSection("s:" + row + ";COLUMN", &cell));
  EXPECT_EQ(cell.content().text().text(), "seven");
  // Maps the temporary column to COLUMN. The next lookup finds the cell only if that mapping is
  // followed.
  ASSERT_TRUE(database->storage()->db()->Put({}, TempIdKey("temp:Ccolumn"), "COLUMN").ok());
  EXPECT_TRUE(database->LoadCellSection("temp:s:" + row + ";temp:Ccolumn", &cell));
  EXPECT_FALSE(database->LoadCellSection("s:" + row + ";OTHER", &cell));
  EXPECT_FALSE(database->LoadCellSection(row, &cell));
  // Both failed lookups, one for an unknown column and one for an id that is no cell's, left the
  // earlier result in place.
  EXPECT_EQ(cell.content().text().text(), "seven");
}

TEST(DatabaseReadTest, ListsInMemoryHideStoredOnes) {
  TestDatabase database;
  const std::string contact = TestId(proto::id::CONTACT, 1);
  database.Store(FromText<Contact>("id: '" + contact + "'"));
  // The entry put in beforehand shows the difference: stored ids go after it, a list in memory
  // replaces it.
  std::vector<std::string> ids = {"before"};
  database->ReadIndex("Contact/affinity", &ids);
  EXPECT_THAT(ids, ElementsAre("before", contact));
  database->local_indexes()->SetIndex(
      "Contact/affinity", nullptr,
      std::make_shared<std::vector<std::string>>(std::vector<std::string>{"memory"}));
  database->ReadIndex("Contact/affinity", &ids);
  EXPECT_THAT(ids, ElementsAre("memory"));
}

TEST(DatabaseReadTest, SomeKindsOfObjectsCanBeAskedFor) {
  TestDatabase database;
  database.Store(FromText<Thread>("id: '" + TestId(proto::id::THREAD, 1) + "'"));
  database.Store(FromText<Document>("id: '" + TestId(proto::id::DOCUMENT, 1) + "'"));
  EXPECT_TRUE(database->HasObject(TestId(proto::id::THREAD, 1), false));
  EXPECT_FALSE(database->HasObject(TestId(proto::id::THREAD, 2), false));
  // The document is stored, but its kind isn't one that HasObject looks up.
  EXPECT_FALSE(database->HasObject(TestId(proto::id::DOCUMENT, 1), false));
}

}  // namespace
}  // namespace syncer::testing
