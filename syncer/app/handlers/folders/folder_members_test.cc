/*
 * Sends membership updates to a replica seeded with one user's folders and checks the outcome from
 * several sides: the fields marked for sending, the metrics recorded, and what stays stored or
 * loaded. A $name in a request stands for the id kept in ids under that name, while RealId gives
 * the id in force after an upload. Written() shows what the latest request wrote, but metrics pile
 * up until TakeMetrics() empties them, so a test drops those of its preparations first.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/user_with_folders.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class FolderMembersTest : public ::testing::Test, public testing::UserWithFolders {
 protected:
  bool Update(const std::string& request) {
    return Call<calls::UpdateFolderMembers>(request).has_value();
  }
  // The folder goes through RealId because an upload may have replaced its id by the time the
  // metric is recorded; the user's id is used as it stands.
  std::string Metric(const std::string& name, const std::string& folder, const std::string& user) {
    return name + " folder_id=" + RealId(folder) + " user_id=" + ids[user];
  }
};

TEST_F(FolderMembersTest, SharingMakesAPrivateFolderASharedRoot) {
  CreateChild("new", "parent_id: $work");
  Upload();
  // Drops the create_folder metric of the preparation, which would otherwise turn up in the list
  // compared below.
  TakeMetrics();
  ASSERT_TRUE(Update("folder_id: $new add_user_ids: $friend"));
  // Two members are added for one requested friend: a private folder has no member records, so the
  // user gets one too. Field 10 is the parent, which a shared root loses.
  EXPECT_THAT(Written(), ElementsAre("Folder 7 10", "FolderMember 1", "FolderMember 1"));
  EXPECT_THAT(TakeMetrics(), ElementsAre(Metric("add_folder_member", "new", "me"),
                                         Metric("add_folder_member", "new", "friend")));
  EXPECT_EQ(engine.database.Ids("FolderMember/" + RealId("new")).size(), 2);
  EXPECT_EQ(Stored<Folder>("new").folder_type(), proto::folders::FolderEnum::SHARED);
  EXPECT_FALSE(Stored<Folder>("new").has_parent_id());
}

TEST_F(FolderMembersTest, WritesWhatEachRequestAsksFor) {
  // The cases run in order on one replica, so later ones build on earlier ones: $friend is removed
  // from $team and then added again, which must make a new record. Removing members who are not
  // there succeeds and writes nothing. Adding without sharing leaves the folder record itself
  // alone, whereas a contact added to the private $plans shares it, which gives the user a
  // membership and the contact an invitation.
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {"folder_id: $work", {}},
      {"folder_id: $work remove_user_ids: $me remove_invited_member_ids: $me_in_team", {}},
      {"folder_id: $work add_user_ids_without_sharing: $friend", {"FolderMember 1"}},
      {"folder_id: $plans add_contacts { emails: 'cleo@example.com' }",
       {"Folder 7 10", "FolderMember 1", "InvitedFolderMember 1"}},
      {"folder_id: $team remove_user_ids: $friend remove_invited_member_ids: $invitation",
       {"FolderMember 8", "InvitedFolderMember 9"}},
      {"folder_id: $team add_user_ids: $friend", {"FolderMember 1"}},
  };
  for (const auto& [request, written] : cases) {
    ASSERT_TRUE(Update(request)) << request;
    EXPECT_EQ(Written(), written) << request;
  }
}

TEST(FolderLeavingTest, DecidesWhatAccessIsLeft) {
  // The last message is left open, here and in inherited, so that each case can append its own
  // fields and the closing brace.
  const std::string in_workgroup =
      "users { id: $me company_id: 'ours' } "
      "folder_workgroups { id: $link1 root_id: $team folder_id: $team workgroup_id: $workgroup } "
      "workgroups { id: $workgroup ";
  const std::string open = "company_privacy_settings { privacy_type: OPEN company_mode: ";
  const std::string as_guest =
      "permits: GUEST permits: READ permits: CREATE_THREAD permits: CREATE_OR_MOVE_CHILD_FOLDER "
      "permits: DELETE_OBJECT permits: JOIN source: COMPANY";
  const std::string inherited =
      "folder_members { id: $friend_in_team root_id: $work folder_id: $work user_id: $me } "
      "folders { id: $team folder_type: SHARED parent_id: $work ";
  // With no other way in, leaving shuts the folder. A membership in the parent still reaches it
  // unless inherit_mode is RESET. A workgroup keeps it open as a guest only for the same company
  // and not in VIEW mode.
  const struct {
    std::string stored;
    bool inaccessible;
    std::string permits;
  } cases[] = {
      {"", true, ""},
      {inherited + "}", false, ""},
      {inherited + "inherit_mode: RESET }", true, ""},
      {in_workgroup + "company_id: 'ours' " + open + "EDIT } }", false, as_guest},
      {in_workgroup + "company_id: 'ours' prohibits_wg_folder_membership: true }", false, as_guest},
      {in_workgroup + "company_id: 'ours' " + open + "VIEW } }", true, ""},
      {in_workgroup + "company_id: 'theirs' " + open + "EDIT } }", true, ""},
  };
  for (const auto& [stored, inaccessible, permits] : cases) {
    SCOPED_TRACE(stored);
    // A new user for each case keeps the records pushed by one case from giving access in the
    // next.
    testing::UserWithFolders user;
    user.Push(stored);
    ASSERT_TRUE(user.Call<calls::UpdateFolderMembers>("folder_id: $team remove_user_ids: $me"));
    user.Upload();  // keeps only what is marked
    EXPECT_EQ(user.Stored<Folder>("team").inaccessible(), inaccessible);
    EXPECT_EQ(user.Stored<Folder>("team").permits().ShortDebugString(), permits);
  }
}

TEST_F(FolderMembersTest, AMembershipThatCannotBeReadDoesNotShutTheUserOut) {
  // The user's remaining access hangs on this one membership in the parent, and it is the record
  // whose read fails below.
  Push(R"(folder_members { id: $friend_in_team root_id: $work folder_id: $work user_id: $me }
          folders { id: $team folder_type: SHARED parent_id: $work })");
  engine.database.db->fail_read = [&](const std::string& key) {
    return key.ends_with(ids["friend_in_team"]);
  };
  // The handler cannot tell whether access is left, so it must fail instead of marking the folder
  // inaccessible. The removal's metric is recorded all the same.
  EXPECT_FALSE(Update("folder_id: $team remove_user_ids: $me"));
  EXPECT_THAT(TakeMetrics(), ElementsAre(Metric("remove_folder_member", "team", "me")));
  EXPECT_FALSE(Stored<Folder>("team").inaccessible());
}

TEST_F(FolderMembersTest, RefusesWithoutTheFolderOrItsWorkgroups) {
  // Only the link is pushed, not the workgroup it names. $drafts lies below $work by way of
  // $plans, so its refusal shows that a link on the root counts for folders further down.
  Push(R"(folder_workgroups { id: $link1 root_id: $work folder_id: $work
                              workgroup_id: $other_workgroup })");
  for (const std::string folder : {"$drafts", "$thread", "''"}) {
    EXPECT_FALSE(Update("add_user_ids: $friend folder_id: " + folder)) << folder;
    EXPECT_THAT(Written(), IsEmpty());
  }
}

TEST_F(FolderMembersTest, SharesANewFolderAndLeavesItToTheOthers) {
  using ::testing::Contains;
  using ::testing::Not;
  using ::testing::Property;
  // Both lambdas look up the real id on each call, since the uploads in this test replace it.
  const auto members = [&] { return LoadedList<FolderMember>("FolderMember/" + RealId("new")); };
  const auto invited = [&] { return LoadedIds("InvitedFolderMember/" + RealId("new")); };
  CreateChild("new", "parent_id: $work title: 'Party'");
  ASSERT_TRUE(Update("folder_id: $new add_user_ids: $friend add_contacts { name: 'Cleo' }"));
  // The invitation's id is taken from before the upload, so the removal below has to follow a
  // replaced id.
  ids["cleo"] = invited().at(0);
  Upload();
  EXPECT_EQ(members().size(), 2);
  EXPECT_EQ(invited(), RealIds("cleo"));
  EXPECT_THAT(LoadedIds("Folder/affinity"), Contains(RealId("new")));

  ASSERT_TRUE(Update("folder_id: $new remove_user_ids: $me remove_invited_member_ids: $cleo"));
  // The first pass checks the local state and ends with an upload; the second checks that the same
  // state comes back from it.
  for (const char* when : {"unsent", "uploaded"}) {
    SCOPED_TRACE(when);
    EXPECT_THAT(members(), ElementsAre(Property(&FolderMember::user_id, ids["friend"])));
    EXPECT_THAT(invited(), IsEmpty());
    EXPECT_TRUE(Loaded<Folder>("new").inaccessible());
    EXPECT_THAT(LoadedIds("Folder/affinity"), Not(Contains(RealId("new"))));
    Upload();
  }
}

}  // namespace
}  // namespace syncer
