/*
 * Runs the workgroup calls against a signed-in user's database and checks the records, dirty marks
 * and metrics that they leave. The fixture gives each test a free shared folder and an existing
 * workgroup with its own folder. Tests then send calls in protobuf text, with $names standing for
 * ids, and use Upload to pass local changes to the service side. What matters most is that ids
 * handed out before an upload still work after it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/has_fields.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::HasFields;
using testing::TestId;
using ::testing::UnorderedElementsAre;

class WorkgroupsTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // The stranger has an id but no user record is pushed here, so the handlers should skip it. The
  // group starts without member records, not even one for the signed-in user.
  WorkgroupsTest() {
    ids["company"] = TestId(proto::id::COMPANY, 1);
    ids["stranger"] = TestId(proto::id::USER, 1);
    ids["shared"] = TestId(proto::id::FOLDER, 1);
    ids["group_folder"] = TestId(proto::id::FOLDER, 2);
    ids["group"] = TestId(proto::id::WORKGROUP, 1);
    Push(R"(folders { id: $shared folder_type: SHARED }
            folders { id: $group_folder folder_type: SHARED folder_class: WORKGROUP workgroup_id: $group }
            workgroups { id: $group folder_id: $group_folder })");
  }
};

// Follows one workgroup from creation through upload, change and observation to its end. The id in
// $new is the one given before the upload and is used unchanged to the last step.
TEST_F(WorkgroupsTest, ANewWorkgroupIsEditedAcrossItsUpload) {
  const auto made = Call<calls::CreateWorkgroup>(
      R"(name: "Sales" color: RED company_id: $company folder_id: $shared
      member_user_ids: [$me, $friend, $stranger] invited_contacts { emails: ["c@x.example", "d@x.example"] phone_numbers: "555" })");
  ASSERT_TRUE(made);
  ids["new"] = made->workgroup_id();
  EXPECT_EQ(Stored<Folder>("shared").workgroup_id(), ids["new"]);
  // The folder has its new workgroup_id, yet must not be marked as changed.
  EXPECT_THAT(Stored<Folder>("shared").dirty(), ElementsAre());
  const auto invited = Listed<InvitedFolderMember>("InvitedFolderMember/" + ids["shared"]);
  // One contact makes one invitation, even with two addresses and a phone number. The first
  // address becomes the email and the number the contact info.
  ASSERT_EQ(invited.size(), 1u);
  EXPECT_EQ(invited[0].email(), "c@x.example");
  EXPECT_EQ(invited[0].contact_info(), "555");
  // Observed before the upload on purpose, so that the entry holds the early id when the workgroup
  // is observed again below.
  ASSERT_TRUE(Call<calls::MarkWorkgroupsAsObserved>("workgroup_ids: $new"));
  Upload();

  ASSERT_TRUE(Call<calls::UpdateWorkgroup>(
      R"(workgroup_id: $new name: "" color: BLUE invite_link_enabled: true badge_settings {})"));
  const Workgroup workgroup = Stored<Workgroup>("new");
  // Four changes give four marks: name, color, invite link and badge settings. None is left over
  // from the creation, which the upload has settled.
  EXPECT_THAT(workgroup.dirty(), ElementsAre(6, 14, 43, 49));
  EXPECT_FALSE(workgroup.has_name());
  EXPECT_EQ(workgroup.invite_link().updated_by(), ids["me"]);
  // The stranger is missing, and the badge settings appear just in the signed-in user's own member
  // record.
  EXPECT_THAT(
      Listed<WorkgroupMember>("WorkgroupMember/" + workgroup.id()),
      UnorderedElementsAre(HasFields(ids.Expand("user_id: $friend")),
                           HasFields(ids.Expand("user_id: $me badge_settings {} dirty: 14"))));
  ASSERT_TRUE(Call<calls::MarkWorkgroupsAsObserved>("workgroup_ids: $new"));
  // The second observation has to renew the first entry, and the line below checks that it now
  // holds the stored workgroup's id.
  ASSERT_EQ(Stored<User>("me").workgroup_observations_size(), 1);
  EXPECT_EQ(Stored<User>("me").workgroup_observations(0).workgroup_id(), workgroup.id());

  ASSERT_TRUE(Call<calls::PurgeWorkgroup>("workgroup_id: $new"));
  // The purged workgroup has left the index, so the fixture's group stands alone.
  EXPECT_THAT(engine.database.Ids("Workgroup/all"), ElementsAre(ids["group"]));
  EXPECT_FALSE(Stored<Folder>("shared").has_workgroup_id());
  EXPECT_TRUE(Stored<Folder>("shared").is_root_shared_folder());
}

// No folder is named, so the workgroup begins with a temporary folder id and the invitation is
// filed under it.
TEST_F(WorkgroupsTest, InvitationsWaitInTheFolderThatTheServiceMakes) {
  const auto made = Call<calls::CreateWorkgroup>(
      "company_id: $company should_make_default: true invited_contacts { name: 'Cy' }");
  ids["new"] = made.value().workgroup_id();
  EXPECT_THAT(Stored<Workgroup>("new"), HasFields(ids.Expand(R"(dirty: [1] company_id: $company
      workgroup_type: BUSINESS should_make_default: true)")));
  Upload();
  EXPECT_FALSE(engine.database->IsDirty());
  // Read again after the upload, when the workgroup refers to a folder that is really stored. The
  // invitation must be listed under that folder's id.
  const Folder folder = StoredById<Folder>(Stored<Workgroup>("new").folder_id());
  EXPECT_THAT(Listed<InvitedFolderMember>("InvitedFolderMember/" + folder.id()),
              ElementsAre(HasFields("name: 'Cy'")));
}

// Adds and invites, uploads, and then undoes both. The signed-in user is not a member of the
// group, so the request to remove them tests the skip.
TEST_F(WorkgroupsTest, MembersComeAndGo) {
  ASSERT_TRUE(Call<calls::UpdateWorkgroupMembers>(
      R"(workgroup_id: $group add_user_ids: [$friend, $stranger] invite_contacts { name: "Cy" })"));
  EXPECT_EQ(Listed<WorkgroupMember>("WorkgroupMember/" + ids["group"]).size(), 1u);
  ids["invitation"] = engine.database.Ids("InvitedFolderMember/" + ids["group_folder"]).at(0);
  Upload();
  ASSERT_TRUE(
      Call<calls::UpdateWorkgroupMembers>("workgroup_id: $group remove_user_ids: [$me, $friend] "
                                          "remove_invited_member_ids: $invitation"));
  EXPECT_THAT(engine.database.Ids("WorkgroupMember/" + ids["group"]), ElementsAre());
  EXPECT_THAT(engine.database.Ids("InvitedFolderMember/" + ids["group_folder"]), ElementsAre());
  const std::string arguments = " user_id=" + ids["friend"] + " workgroup_id=" + ids["group"];
  // Of the two additions and two removals asked for, one each took effect, and those alone are
  // recorded.
  EXPECT_THAT(TakeMetrics(), ElementsAre("add_workgroup_member" + arguments,
                                         "remove_workgroup_member" + arguments));
}

// The creations lack a company, name a folder that cannot be taken, or give a thread's id for a
// folder.
TEST_F(WorkgroupsTest, RefusalsWriteNothing) {
  for (const char* request : {"name: 'No company'", "company_id: $company folder_id: $personal",
                              "company_id: $company folder_id: $group_folder",
                              "company_id: $company folder_id: $thread"}) {
    EXPECT_FALSE(Call<calls::CreateWorkgroup>(request)) << request;
  }
  // The name alone would be accepted. The badge settings need a member record, and without one the
  // name must not be stored either.
  EXPECT_FALSE(Call<calls::UpdateWorkgroup>("workgroup_id: $group name: 'x' badge_settings {}"));
  EXPECT_FALSE(Call<calls::PurgeWorkgroup>("workgroup_id: $group_folder"));
  // Changes the class of the group's folder, which is enough to refuse a change of members.
  Push("folders { id: $group_folder folder_class: STANDARD }");
  EXPECT_FALSE(Call<calls::UpdateWorkgroupMembers>("workgroup_id: $group add_user_ids: $friend"));
  // Asks the whole database, so a half-finished write from any refusal above would show.
  EXPECT_FALSE(engine.database->IsDirty());
}

}  // namespace
}  // namespace syncer
