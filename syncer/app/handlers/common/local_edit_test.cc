/*
 * Tries LocalEdit, and the placement and member helpers that work through it, on the replica of a
 * signed-in user. The tests cover which copy an id leads to, what a failed read does to pending
 * edits, where new entries land in a folder, and how members are inherited.
 */
#include "syncer/app/handlers/common/local_edit.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/app/handlers/common/members.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/common/placements.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;

class LocalEditTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // Returned without a move, which the language guarantees here. The caller's edit holds the
  // store's lock until it goes out of scope.
  LocalEdit Edit() { return LocalEdit(engine.database.database.get(), &changes); }
};

TEST_F(LocalEditTest, AnIdOfAnotherKindNamesNoRecord) {
  LocalEdit edit = Edit();
  EXPECT_EQ(edit.Read<Folder>(ids["thread"]), nullptr);
  ASSERT_NE(edit.Read<Thread>(ids["thread"]), nullptr);
  // The thread's id comes up again because its copy is now held: this time the cast of that copy
  // gives the null, not the read from the store.
  for (const std::string& id : std::vector<std::string>{ids["thread"], "", "x", "temp:", "s:;"}) {
    EXPECT_EQ(edit.Read<Folder>(id), nullptr) << id;
  }
  EXPECT_TRUE(edit.ok());
}

TEST_F(LocalEditTest, BothIdsOfARecordGiveOneCopy) {
  std::string temp_id;
  {
    // The block ends this edit, and with it the lock, before Upload.
    LocalEdit edit = Edit();
    temp_id = edit.Add(NewRecord<Folder>(proto::id::FOLDER))->id();
    ASSERT_TRUE(edit.Commit());
  }
  Upload();
  LocalEdit edit = Edit();
  const Folder* const folder = edit.Read<Folder>(temp_id);
  ASSERT_NE(folder, nullptr);
  EXPECT_NE(folder->id(), temp_id);
  EXPECT_EQ(edit.Read<Folder>(folder->id()), folder);
  // The copy is kept under the real id alone, so the temporary one finds nothing unless it is
  // followed.
  EXPECT_EQ(edit.Read<Folder>(temp_id, TempIds::kDontFollow), nullptr);
  EXPECT_EQ(AddPlacement(&edit, temp_id, ids["chat"], false)->folder_id(), folder->id());
}

TEST_F(LocalEditTest, WritesNothingAfterAFailedRead) {
  engine.database.db->fail_read = [&](const std::string& key) {
    return key.ends_with(ids["entry"]);
  };
  LocalEdit edit = Edit();
  // Puts a change on the list first, so that something is pending when the read of the entry
  // fails.
  edit.Mark(edit.Read<Thread>(ids["thread"]), Thread::kDeletedFieldNumber);
  EXPECT_FALSE(DeleteFolderObjectsForObject(&edit, ids["thread"], ""));
  EXPECT_FALSE(engine.database->IsDirty());
}

TEST_F(LocalEditTest, PlacesEntriesAtEitherEnd) {
  LocalEdit edit = Edit();
  for (const auto& [name, at_end] :
       {std::pair{"chat", true}, {"contact", false}, {"desktop", true}}) {
    ASSERT_NE(AddPlacement(&edit, ids["personal"], ids[name], at_end), nullptr);
    // Lists are read from the store, which shows a new entry only after Commit. The folder starts
    // with the thread; chat goes behind it, contact before it, desktop to the end.
    ASSERT_TRUE(edit.Commit());
  }
  EXPECT_EQ(AddPlacement(&edit, ids["personal"], ids["document"], false), nullptr);
  std::vector<std::string> objects;
  for (const auto& entry : Listed<FolderObject>("FolderObject/folder/" + ids["personal"])) {
    objects.push_back(entry.object_id());
  }
  EXPECT_THAT(objects, ElementsAre(ids["contact"], ids["thread"], ids["chat"], ids["desktop"]));
}

TEST_F(LocalEditTest, CollectsInheritedMembersAlsoAroundACycle) {
  ids["a"] = testing::TestId(proto::id::FOLDER_MEMBER, 1);
  ids["b"] = testing::TestId(proto::id::FOLDER_MEMBER, 2);
  Push(R"(folders { id: $desktop parent_id: $archive } folders { id: $archive parent_id: $desktop }
          folders { id: $trash parent_id: $desktop inherit_mode: RESET }
          folder_members { id: $a root_id: $desktop folder_id: $desktop user_id: $me }
          folder_members { id: $b root_id: $archive folder_id: $archive user_id: $friend })");
  LocalEdit edit = Edit();
  // The walk goes from desktop to archive and stops on coming back to desktop. The result is a
  // sorted set, so this order needs the id of $me to sort before that of $friend.
  EXPECT_THAT(CollectFolderMemberUserIds(&edit, ids["desktop"]),
              ElementsAre(ids["me"], ids["friend"]));
  EXPECT_THAT(CollectFolderMemberUserIds(&edit, ids["trash"]), ElementsAre());
}

}  // namespace
}  // namespace syncer
