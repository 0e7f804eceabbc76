/*
 * Checks the calls that change a folder's settings, its workgroup and its entries, for a user who
 * starts with a small tree of folders. Written() lists the records that a call changed, each as
 * its type and the numbers of the marked fields, so the expectations also show what was left
 * alone. A new record appears with 1 and a deleted link or entry with 3. Contents() gives the
 * object ids in a folder from the top down.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/user_with_folders.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class FolderEditsTest : public ::testing::Test, public testing::UserWithFolders {
 protected:
  // Both arguments go into the request text as they are, so pass $name for a known id or a quoted
  // string such as ''.
  bool Move(const std::string& entry, const std::string& target) {
    return Call<calls::MoveFolderObject>("folder_object_id: " + entry + " new_folder_id: " + target)
        .has_value();
  }
};

TEST_F(FolderEditsTest, ChangesTheSettingsThatAreGiven) {
  // Gives the folder a title to lose and a mobile setting that has to survive the merge.
  Push(
      "folders { id: $plans title: 'Plans' notification_settings { mobile_settings: ALL_ACTIVITY } "
      "}");
  ASSERT_TRUE(Call<calls::UpdateFolder>(R"(
      folder_id: $plans title: "" color: BLUE notification_level: NOTIFY inherit_mode: RESET
      notification_settings { show_in_inbox: false mute_broadcast: true })"));
  // The numbers follow the order in which the handler marks the fields: title 6, notification
  // level 16, notification settings 28, color 12, inherit_mode 9. The FolderMember is the user,
  // added because of RESET.
  EXPECT_THAT(Written(), ElementsAre("Folder 6 16 28 12 9", "FolderMember 1"));
  Upload();
  const Folder folder = Stored<Folder>("plans");
  EXPECT_FALSE(folder.has_title());
  EXPECT_EQ(folder.color(), proto::folders::FolderEnum::BLUE);
  EXPECT_EQ(folder.notification_level(), proto::users::NotificationLevel::NOTIFY);
  // The old mobile setting is still there, and mute_broadcast, which is for chats, was not copied.
  EXPECT_EQ(folder.notification_settings().ShortDebugString(),
            "mobile_settings: ALL_ACTIVITY show_in_inbox: false");

  // INHERIT adds no member, unlike RESET above.
  ASSERT_TRUE(Call<calls::UpdateFolder>("folder_id: $plans title: 'Ideas' inherit_mode: INHERIT"));
  EXPECT_THAT(Written(), ElementsAre("Folder 6 9"));
  EXPECT_EQ(Stored<Folder>("plans").title(), "Ideas");
}

TEST_F(FolderEditsTest, AFolderEndsUpInExactlyOneWorkgroup) {
  // Starts with all that has to change: a parent, a mode other than INHERIT and a link to another
  // workgroup.
  Push(R"(folders { id: $plans parent_id: $work inherit_mode: RESET }
          folder_workgroups { id: $link1 root_id: $plans folder_id: $plans
                              workgroup_id: $other_workgroup })");
  const std::string request = "folder_id: $plans workgroup_id: $workgroup";
  ASSERT_TRUE(Call<calls::SetFolderWorkgroup>(request));
  EXPECT_THAT(Written(), ElementsAre("Folder 10 9", "FolderWorkgroup 1", "FolderWorkgroup 3"));
  EXPECT_FALSE(Stored<Folder>("plans").has_parent_id());
  EXPECT_EQ(Listed<FolderWorkgroup>("FolderWorkgroup/folder/" + ids["plans"]).at(0).workgroup_id(),
            ids["workgroup"]);
  // The folder is in the wanted state by now, so the same request finds nothing to write.
  ASSERT_TRUE(Call<calls::SetFolderWorkgroup>(request));
  EXPECT_THAT(Written(), IsEmpty());
}

TEST_F(FolderEditsTest, MovesAnEntryToTheTopUnlessTheTargetHasOne) {
  ASSERT_TRUE(Move("$entry", "$work"));
  EXPECT_THAT(Written(), ElementsAre("FolderObject 1", "FolderObject 3"));
  EXPECT_EQ(Contents("work"), RealIds("thread plans"));
  EXPECT_EQ(Contents("personal"), RealIds("team work"));

  // The first move put the thread into the work folder, so this one only has to delete the entry
  // in the team folder.
  Push(
      "folder_objects { id: $x1 root_id: $team folder_id: $team object_id: $thread position: 'a' "
      "}");
  ASSERT_TRUE(Move("$x1", "$work"));
  EXPECT_THAT(Written(), ElementsAre("FolderObject 3"));
}

TEST_F(FolderEditsTest, AMovedFolderGetsANewParentOnlyIfItLivedThere) {
  // The first two folders lived where their entries stood and get the target as parent. The third
  // was only shown there, so its entry moves without a new parent.
  const struct {
    std::string folder, target, parent;
  } cases[] = {{"drafts", "work", "work"}, {"work", "archive", "archive"}, {"team", "plans", ""}};
  for (const auto& [folder, target, parent] : cases) {
    ASSERT_TRUE(Move("$" + folder + "_entry", "$" + target));
    EXPECT_EQ(Stored<Folder>(folder).parent_id(), ids[parent]) << folder;
    EXPECT_EQ(Contents(target).at(0), ids[folder]);
  }
}

TEST_F(FolderEditsTest, AMoveIntoTheSameFolderByItsReplacedIdKeepsTheEntry) {
  CreateChild("new", "parent_id: $work");
  ASSERT_TRUE(Move("$entry", "$new"));
  // Looked up before Upload, so that by the second move both names stand for temporary ids that
  // have been replaced.
  ids["moved"] = EntryId("new", "thread");
  Upload();
  ASSERT_TRUE(Move("$moved", "$new"));
  EXPECT_THAT(Written(), IsEmpty());
  EXPECT_EQ(Contents("new"), RealIds("thread"));
}

TEST_F(FolderEditsTest, RefusesAMoveOutOfTheTree) {
  CreateChild("replaced", "parent_id: $drafts");
  Upload();
  // Created after Upload, so it is still unsent, and it names its parent by an id that has been
  // replaced.
  CreateChild("pathless", "parent_id: $replaced");
  // The first four are the work folder itself and folders below it. The other three aren't folder
  // ids at all.
  for (const char* target :
       {"$work", "$drafts", "$replaced", "$pathless", "$thread", "$work_entry", "''"}) {
    EXPECT_FALSE(Move("$work_entry", target)) << target;
    EXPECT_THAT(Written(), IsEmpty()) << target;
  }
}

TEST_F(FolderEditsTest, MovesIntoAStoredCycleAndIntoAFolderThatIsNotStored) {
  // Closes a loop, as drafts already lies below work. The search upwards from the target has to
  // end all the same, and team isn't part of the loop.
  Push("folders { id: $work parent_id: $drafts }");
  EXPECT_TRUE(Move("$team_entry", "$plans"));
  // An id of the right kind with no folder stored under it.
  ids["unknown"] = testing::TestId(proto::id::FOLDER, 1);
  EXPECT_TRUE(Move("$plans_entry", "$unknown"));
}

TEST_F(FolderEditsTest, ReordersAndRemovesEntries) {
  // The new position sorts between those of team and work, so the thread ends up between them.
  ASSERT_TRUE(Call<calls::UpdateFolderObject>("folder_object_id: $entry position: 'aabm'"));
  EXPECT_THAT(Written(), ElementsAre("FolderObject 9"));
  EXPECT_EQ(Contents("personal"), RealIds("team thread work"));
  ASSERT_TRUE(Call<calls::DeleteFolderObject>("folder_object_id: $team_entry"));
  EXPECT_THAT(Written(), ElementsAre("FolderObject 9 3"));
  EXPECT_EQ(Contents("personal"), RealIds("thread work"));
}

TEST_F(FolderEditsTest, RefusalsWriteNothing) {
  Push(
      "folder_objects { id: $x1 root_id: $trash folder_id: $trash object_id: $chat position: 'a' "
      "}");
  // This one is stopped by the class of the trash folder. The four after it name a record of
  // another kind than the call asks for.
  EXPECT_FALSE(Call<calls::DeleteFolderObject>("folder_object_id: $x1"));
  EXPECT_FALSE(Call<calls::DeleteFolderObject>("folder_object_id: $work"));
  EXPECT_FALSE(Call<calls::UpdateFolderObject>("folder_object_id: $work position: 'a'"));
  EXPECT_FALSE(Call<calls::UpdateFolder>("folder_id: $thread title: 'x'"));
  EXPECT_FALSE(Call<calls::SetFolderWorkgroup>("folder_id: $work workgroup_id: $team"));
  // Without the folder in between, nobody can tell whether the target lies below.
  engine.database.db->fail_read = [&](const std::string& key) {
    return key.ends_with(ids["plans"]);
  };
  EXPECT_FALSE(Move("$work_entry", "$drafts"));
  EXPECT_FALSE(engine.database->IsDirty());
}

}  // namespace
}  // namespace syncer
