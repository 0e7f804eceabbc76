/*
 * Runs the thread handlers on the replica of a signed-in user and checks what they leave behind. A
 * test pushes records as text, sends a request in which $name stands for an id kept in ids, and
 * reads the outcome back through Stored or Listed. The dirty lists in the expected text hold the
 * field numbers marked for upload. Some tests also look at the ids reported in changes or at the
 * metrics.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/has_fields.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::HasFields;
using ::testing::IsEmpty;
using testing::TestId;

class ThreadsTest : public ::testing::Test, public testing::SignedInUser {};

TEST_F(ThreadsTest, AnUpdateChangesAndMarksWhatItNames) {
  // Expected where a link is first shared and neither the thread nor the request has view
  // settings. Settings that are there already, even empty ones, are expected to stay as they are.
  const std::string default_view =
      "view_settings { show_conversation: false show_diffs: true allow_messages: true "
      "allow_comments: true }";
  // Marks aren't merged: the row that sets link mode, view settings, request access and signup
  // dialog expects 21 four times. A request is refused as a whole, so a good title fails along
  // with a link mode that names neither guests nor a workgroup. A new thread_updates list replaces
  // the old one before the removal, which takes one entry: a, b, a without a leaves b, a. Removing
  // an entry that isn't there adds no mark.
  const struct {
    std::string before;
    std::string request;
    std::string after;  // empty for a refusal
  } cases[] = {
      {"", "title: 'Trip'", "title: 'Trip' inbox_record { effective_title: 'Trip' } dirty: [6]"},
      {"personal: true link_settings { workgroup_id: 'W' workgroup_mode: EDIT }",
       "link_mode: VIEW allow_guests: true",
       "personal: false dirty: [14, 21] link_settings { allow_guests: true guest_mode: VIEW " +
           default_view + "}"},
      {"link_settings { view_settings {} }", "link_mode: VIEW link_workgroup_id: 'W'",
       "dirty: [21] link_settings { allow_guests: false guest_mode: NONE workgroup_mode: VIEW "
       "workgroup_id: 'W' view_settings {} }"},
      {"personal: true link_settings { allow_guests: true guest_mode: EDIT secret_path: 's' }",
       "link_mode: NONE", "personal: true dirty: [21] link_settings { secret_path: 's' }"},
      {"", "link_mode: VIEW title: 'Trip'", ""},
      {"",
       "link_mode: VIEW allow_guests: true view_settings { show_diffs: false } "
       "enable_request_access: false disable_signup_dialog: true",
       "dirty: [21, 21, 21, 21] link_settings { allow_guests: true guest_mode: VIEW "
       "view_settings { show_diffs: false } enable_request_access: false "
       "disable_signup_dialog: true }"},
      {"", "link_type: EDITOR_LINK link_mode: EDIT allow_guests: true disable_signup_dialog: true",
       "dirty: [71, 71] link_settings {} "
       "edit_link_settings { allow_guests: true guest_mode: EDIT disable_signup_dialog: true }"},
      {"", "link_type: EDITOR_LINK view_settings {}", ""},
      {"", "link_type: EDITOR_LINK enable_request_access: true", ""},
      {"link_settings { view_settings {} }",
       "link_type: EDITOR_LINK link_mode: VIEW allow_guests: true", ""},
      {"thread_updates { company_id: 'old' }",
       "thread_updates [{ company_id: 'a' }, { company_id: 'b' }, { company_id: 'a' }] "
       "thread_update_to_remove { company_id: 'a' }",
       "dirty: [57, 57] thread_updates [{ company_id: 'b' }, { company_id: 'a' }]"},
      {"thread_updates { company_id: 'a' }",
       "thread_update_to_remove { company_id: 'b' } "
       "restrict_sharing_state { sharing_restricted: true }",
       "dirty: [68] thread_updates { company_id: 'a' } "
       "restrict_sharing_state { sharing_restricted: true }"},
      // The user is no member of these threads.
      {"", "notification_level: NOTIFY", ""},
      {"", "notification_settings {} title: 'Trip'", ""},
  };
  int number = 0;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.request);
    // A new id for each row keeps what one row stored out of the next.
    ids["it"] = TestId(proto::id::THREAD, ++number);
    Push("threads { id: $it " + c.before + "}");
    EXPECT_EQ(Call<calls::UpdateThread>("thread_id: $it " + c.request).has_value(),
              !c.after.empty());
    EXPECT_THAT(Stored<Thread>("it"), HasFields(c.after));
    EXPECT_EQ(changes.ids().empty(), c.after.empty());
  }
}

TEST_F(ThreadsTest, KeepsANotificationLevelThatComesWithSettings) {
  Push(R"(thread_members { id: $my_member root_id: $chat thread_id: $chat user_id: $me
            notification_settings { mobile_settings: ALL_ACTIVITY show_in_inbox: true } })");
  ASSERT_TRUE(
      Call<calls::UpdateThread>("thread_id: $chat notification_level: HIDDEN notification_settings "
                                "{ show_in_inbox: false }"));
  // The request names only show_in_inbox, so mobile_settings must survive from the pushed member:
  // the settings are merged, not replaced. The thread must show the same merged values.
  const std::string both =
      "notification_level: HIDDEN "
      "notification_settings { mobile_settings: ALL_ACTIVITY show_in_inbox: false }";
  EXPECT_THAT(Stored<ThreadMember>("my_member"), HasFields(both + "dirty: [14, 19]"));
  EXPECT_THAT(Stored<Thread>("chat"), HasFields(both + "dirty: [12, 41]"));
}

TEST_F(ThreadsTest, ADeletedDocumentGoesFromItsFoldersToTheTrash) {
  ASSERT_TRUE(Call<calls::DeleteThread>("thread_id: $thread"));
  const Thread thread = Stored<Thread>("thread");
  EXPECT_THAT(thread, HasFields("deleted: true dirty: [3]"));
  EXPECT_THAT(thread.deletion_id(), ::testing::MatchesRegex("[0-9a-f]{12}"));
  // The deletion id is made during the call, so the expected text is built from the stored thread.
  // The old folder entry and the one in the trash must both carry it.
  const std::string deletion = "deletion_id: '" + thread.deletion_id() + "' ";
  EXPECT_THAT(Stored<FolderObject>("entry"),
              HasFields(deletion + "deleted: true position: '' dirty: [9, 3]"));
  EXPECT_THAT(Listed<FolderObject>("FolderObject/folder/" + ids["trash"]),
              ElementsAre(HasFields(deletion + ids.Expand("object_id: $thread"))));
  EXPECT_THAT(TakeMetrics(), ElementsAre("delete_thread thread_id=" + ids["thread"]));
}

TEST_F(ThreadsTest, ADeletedChannelLeavesNothingInTheTrashAndRefreshesTheSidebar) {
  Push("threads { id: $chat thread_class: CHANNEL }");
  ASSERT_TRUE(Call<calls::DeleteThread>("thread_id: $chat"));
  EXPECT_THAT(Stored<Thread>("chat"), HasFields("deleted: true deletion_id: ''"));
  EXPECT_THAT(changes.ids(), ::testing::UnorderedElementsAre(ids["chat"], ids["sidebar"]));
  // The sidebar is reported as changed but carries no mark, so nothing of it waits for upload.
  EXPECT_THAT(Stored<Folder>("sidebar").dirty(), IsEmpty());
}

TEST_F(ThreadsTest, DeletingByAReplacedIdEmptiesTheFoldersToo) {
  ids["new"] = Call<calls::StartThread>("folder_ids: $desktop").value().thread_id();
  Upload();
  // $new still holds the id from before the upload, while the list is named by the real one.
  const std::string entries = "FolderObject/object/" + Stored<Thread>("new").id();
  // Without an entry to begin with, the empty list at the end would prove nothing.
  ASSERT_EQ(engine.database.Ids(entries).size(), 1u);
  ASSERT_TRUE(Call<calls::DeleteThread>("thread_id: $new"));
  EXPECT_THAT(engine.database.Ids(entries), IsEmpty());
}

TEST_F(ThreadsTest, AFolderIsNoThread) {
  const std::string request = "thread_id: $personal";
  EXPECT_FALSE(Call<calls::UpdateThread>(request));
  EXPECT_FALSE(Call<calls::DeleteThread>(request));
  EXPECT_FALSE(Call<calls::UpdateThreadMembers>(request));
  EXPECT_FALSE(Call<calls::ThreadMarkAsRead>(request));
  EXPECT_FALSE(Call<calls::HideThreadSharePromo>(request));
  EXPECT_FALSE(engine.database->IsDirty());
}

}  // namespace
}  // namespace syncer
