/*
 * Checks the folder queries against a seeded replica: where an object may be moved, how many
 * threads a folder holds, and which folders belong to a root. In the seed $drafts lies in $plans
 * and $plans in $work, and many expectations rest on that chain. The helpers unwrap the reply with
 * value(), so they suit only requests that succeed; a refusal is checked through Call itself.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/user_with_folders.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class FolderQueriesTest : public ::testing::Test, public testing::UserWithFolders {
 protected:
  std::vector<std::string> Targets(const std::string& request) {
    const auto response = Call<calls::GetMoveTargetFolders>(request).value();
    return {response.folder_ids().begin(), response.folder_ids().end()};
  }
  std::vector<std::string> Below(const std::string& root) {
    const auto response =
        Call<calls::GetFolderIdsByRootFolderId>("root_folder_id: " + root).value();
    return {response.folder_ids().begin(), response.folder_ids().end()};
  }
  int ThreadCount(const std::string& folder) {
    return Call<calls::FolderContainedThreadCount>("folder_id: " + folder).value().thread_count();
  }
};

TEST_F(FolderQueriesTest, OffersTargetsBestFirst) {
  // The time adds 2000000000000000 / 1e16 = 0.2 to the 100000 for a trash folder, which is enough
  // to put it ahead of $personal.
  Push(
      "folders { id: $trash title: 'Trash' folder_class: TRASH full_path: $trash updated_usec: "
      "2000000000000000 }");
  // Equal scores are ordered by descending id, as whole pairs are sorted, so $drafts must have the
  // greater id to come first.
  ASSERT_GT(ids["drafts"], ids["plans"]);  // their scores are equal
  EXPECT_EQ(Targets("object_id: $thread"), RealIds("trash personal work drafts plans team"));
  EXPECT_EQ(Targets("object_id: $thread folder_id: $work"),
            RealIds("trash personal drafts plans team"));
  // $work is left out as the present parent, and $drafts because it lies below $plans.
  EXPECT_EQ(Targets("object_id: $plans"), RealIds("trash personal team"));
  EXPECT_THAT(Targets("object_id: $desktop"), IsEmpty());

  Push(
      R"(folders { id: $drafts title: "Drafts" full_path: $drafts direct_workgroup_ids: $workgroup }
          folders { id: $work title: "Work" full_path: $work affinity: 3 inaccessible: true })");
  // A folder in a workgroup may only go into private ones, which rules out $team. $plans is
  // offered now because the pushed $drafts has no parent.
  EXPECT_EQ(Targets("object_id: $drafts"), RealIds("trash personal plans"));
  // $drafts is missing because the pushed record has neither affinity nor a time of change, so its
  // score is 0. $work has a score but is inaccessible.
  EXPECT_EQ(Targets(""), RealIds("trash personal plans team"));
  ids["unknown"] = testing::TestId(proto::id::FOLDER, 1);
  EXPECT_FALSE(Call<calls::GetMoveTargetFolders>("object_id: $unknown"));
}

TEST_F(FolderQueriesTest, OffersNoFolderBelowThatHasNoPathYet) {
  CreateChild("new", "parent_id: $drafts title: 'New'");
  EXPECT_THAT(Targets("object_id: $team"), ::testing::Contains(ids["new"]));
  // With no path to compare, $new is ruled out by climbing its parents: $drafts, then $plans.
  EXPECT_EQ(Targets("object_id: $plans"), RealIds("personal team"));
}

TEST_F(FolderQueriesTest, AFolderWithoutAPathMovesAnywhereButBelowItself) {
  CreateChild("new", "parent_id: $drafts title: 'New'");
  CreateChild("below", "parent_id: $new title: 'Below'");
  // An empty path would be found in every target's path, so it must not be compared; the parents
  // alone rule out $new and $below.
  EXPECT_EQ(Targets("object_id: $new"), RealIds("personal work plans team"));
}

TEST_F(FolderQueriesTest, CountsThreadsInTheFoldersThatLiveBelow) {
  Push(R"(folder_objects { id: $x1 root_id: $work folder_id: $work object_id: $chat position: "b" }
          folder_objects { id: $x2 root_id: $drafts folder_id: $drafts object_id: $chat position: "b" }
          folder_objects { id: $x3 root_id: $work folder_id: $work object_id: $contact
                           object_type: CONTACT position: "c" })");
  // $chat counts twice, once for its entry in $work and once for that in $drafts; the contact does
  // not count.
  EXPECT_EQ(ThreadCount("$work"), 2);
  EXPECT_EQ(ThreadCount("$personal"), 1);  // it only shows $work
  EXPECT_EQ(ThreadCount("''"), 0);

  // Closes a cycle from $work through $plans and $drafts back to $work. A count from $plans must
  // visit the others once and stop on returning to $plans.
  Push(R"(folders { id: $work parent_id: $drafts }
          folder_objects { id: $x3 root_id: $drafts folder_id: $drafts object_id: $work
                           object_type: FOLDER position: "c" })");
  EXPECT_EQ(ThreadCount("$plans"), 2);
}

TEST_F(FolderQueriesTest, AFolderIsListedUnderOneRootAtMost) {
  ids["moved_path"] = ids["team"] + "," + ids["drafts"];
  Push("folders { id: $drafts title: 'Drafts' parent_id: $team full_path: $moved_path }");
  EXPECT_EQ(Below("$work"), RealIds("work plans"));
  EXPECT_EQ(Below("$team"), RealIds("team drafts"));

  Push(
      "folders { id: $drafts deleted: true } "
      "folders { id: $plans folder_class: WORKGROUP full_path: $plans }");
  EXPECT_EQ(Below("$work"), RealIds("work"));
  EXPECT_EQ(Below("$team"), RealIds("team"));
}

TEST_F(FolderQueriesTest, AnswersForAReplacedId) {
  ids["root"] = Call<calls::CreateSharedFolder>("title: 'Ours'").value().folder_id();
  CreateChild("child", "parent_id: $root title: 'Below'");
  ASSERT_TRUE(Call<calls::MoveFolderObject>("folder_object_id: $entry new_folder_id: $child"));
  Upload();
  // The thread sits in $child, and $root is asked for by the id it had before the upload.
  EXPECT_EQ(ThreadCount("$root"), 1);
  EXPECT_THAT(Below("$root"), ::testing::UnorderedElementsAreArray(RealIds("root child")));
  EXPECT_THAT(Below("$work"), ElementsAre(ids["work"], ids["plans"], ids["drafts"]));
}

}  // namespace
}  // namespace syncer
