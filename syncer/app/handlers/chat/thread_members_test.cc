/*
 * Sends UpdateThreadMembers requests for one thread of a signed-in user and checks memberships,
 * invitations, folder entries and metrics afterwards. The fixture adds two shared folders and a
 * workgroup linked to one of them, beside the user's own $personal and $desktop. Most tests make a
 * change through Update and then compare either the folders that hold the thread or single
 * entries, including the fields marked dirty. Upload stands between steps where marks have to
 * start afresh or temporary ids have to be replaced.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "syncer/core/base/id.h"
#include "testing/has_fields.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::HasFields;
using ::testing::IsEmpty;
using testing::TestId;

// Folders and a workgroup to share with. Only $team is linked to $group, so $club shows what a
// change to the workgroup must leave alone.
class ThreadMembersTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  ThreadMembersTest() {
    // Both folders have the number 1; the last argument keeps their ids apart.
    ids["team"] = TestId(proto::id::FOLDER, 1, "Tea");
    ids["club"] = TestId(proto::id::FOLDER, 1, "Clu");
    ids["group"] = TestId(proto::id::WORKGROUP, 1, "Gro");
    ids["link"] = TestId(proto::id::FOLDER_WORKGROUP, 1, "Tea");
    Push(R"(folders { id: $team folder_type: SHARED creator_id: $me }
            folders { id: $club folder_type: SHARED }
            workgroups { id: $group folder_id: $team }
            folder_workgroups { id: $link root_id: $team folder_id: $team workgroup_id: $group })");
  }

  // Works on whatever ids holds as $thread at that moment, so a test can point it at another
  // thread first.
  bool Update(const std::string& request) {
    return Call<calls::UpdateThreadMembers>("thread_id: $thread " + request).has_value();
  }

  std::vector<FolderObject> Entries() {
    // Asks the stored thread for its id, because the one in ids may be a temporary id that was
    // replaced by an upload.
    return Listed<FolderObject>("FolderObject/object/" + Stored<Thread>("thread").id());
  }

  // The folders that hold $thread.
  std::multiset<std::string> Folders() {
    // A multiset, so that a folder holding the thread twice shows up twice.
    std::multiset<std::string> folder_ids;
    for (const FolderObject& entry : Entries()) folder_ids.insert(entry.folder_id());
    return folder_ids;
  }

  FolderObject EntryIn(const std::string& folder) {
    for (const FolderObject& entry : Entries()) {
      if (entry.folder_id() == ids[folder]) return entry;
    }
    // Fails the test but lets it run on with an empty entry.
    ADD_FAILURE() << "Not in " << folder;
    return {};
  }
};

TEST_F(ThreadMembersTest, SharingEndsAThreadsBeingPersonal) {
  int number = 0;
  // One shared folder in the list is enough to end it, while $desktop alone is not shared. Adding
  // the workgroup leaves the flag as it is, although the folder behind it is shared.
  for (const auto& [request, personal] : {std::pair{"", true},
                                          {"add_user_ids: $friend", false},
                                          {"add_contacts { name: 'Gus' }", false},
                                          {"add_folder_ids: [$team, $desktop]", false},
                                          {"add_folder_ids: $desktop", true},
                                          {"add_workgroup_ids: $group", true}}) {
    // Each case needs a thread of its own, since an earlier one may have lost the flag already.
    ids["thread"] = TestId(proto::id::THREAD, ++number);
    Push("threads { id: $thread personal: true }");
    ASSERT_TRUE(Update(request));
    EXPECT_THAT(Stored<Thread>("thread"),
                HasFields(personal ? "personal: true" : "personal: false dirty: [14]"))
        << request;
  }
}

TEST_F(ThreadMembersTest, AddsAndRemovesPeople) {
  const std::string arguments = " thread_id=" + ids["thread"] + " user_id=" + ids["friend"];
  ASSERT_TRUE(Update("add_user_ids: $friend add_contacts { emails: 'gus@example.com' }"));
  // The invited contact leaves no metric, only the added user does.
  EXPECT_THAT(TakeMetrics(), ElementsAre("add_thread_member" + arguments));
  // The call returns no ids, so the new records are looked up in their lists.
  ids["member"] = engine.database.Ids("ThreadMember/" + ids["thread"]).at(0);
  ids["invitation"] = engine.database.Ids("InvitedThreadMember/" + ids["thread"]).at(0);
  // Clears the marks of the new records. The marks checked below then come from the removal alone.
  Upload();

  // $my_member is a membership and not an invitation, so it must come through untouched.
  const std::string removal =
      "remove_user_ids: $friend remove_invited_member_ids: [$invitation, $my_member]";
  ASSERT_TRUE(Update(removal));
  EXPECT_THAT(Stored<ThreadMember>("member"), HasFields("level: REMOVED dirty: [10]"));
  EXPECT_THAT(Stored<InvitedThreadMember>("invitation"), HasFields("level: REMOVED dirty: [9]"));
  EXPECT_THAT(Stored<ThreadMember>("my_member").dirty(), IsEmpty());
  // The second time there is no member left to remove, so the metrics still show a single removal.
  ASSERT_TRUE(Update(removal));
  EXPECT_THAT(TakeMetrics(), ElementsAre("remove_thread_member" + arguments));
}

TEST_F(ThreadMembersTest, OnlyFromOneSharedFolderToAnotherIsAMove) {
  // $personal is not shared, which makes this an ordinary removal and addition. The old entry
  // keeps its position 'aaa'.
  ASSERT_TRUE(Update("add_folder_ids: $team remove_folder_ids: $personal"));
  EXPECT_THAT(Stored<FolderObject>("entry"),
              HasFields("deleted: true position: 'aaa' move_context: false dirty: [3]"));
  const FolderObject in_team = EntryIn("team");
  EXPECT_THAT(in_team, HasFields("move_context: false dirty: [1]"));

  // Puts another thread into $club first, to show that the moved one is listed ahead of it.
  ASSERT_TRUE(Call<calls::UpdateThreadMembers>("thread_id: $chat add_folder_ids: $club"));
  ASSERT_TRUE(Update("add_folder_ids: $club remove_folder_ids: $team"));
  // Deleted entries no longer appear in the lists, so this one is fetched by the id noted before
  // the move.
  EXPECT_THAT(StoredById<FolderObject>(in_team.id()),
              HasFields("deleted: true move_context: true"));
  EXPECT_THAT(Listed<FolderObject>("FolderObject/folder/" + ids["club"]),
              ElementsAre(HasFields(ids.Expand("object_id: $thread move_context: true")),
                          HasFields(ids.Expand("object_id: $chat"))));
}

TEST_F(ThreadMembersTest, RefusesAMoveToWhatIsNoFolder) {
  // The workgroup now comes without a folder.
  Push("workgroups { id: $group }");
  // The first two are refused before any edit is opened, the last only after its entry was added.
  // In all three $personal must keep the thread.
  for (const std::string target :
       {"add_folder_ids: ''", "add_folder_ids: $chat", "add_workgroup_ids: $group"}) {
    EXPECT_FALSE(Update(target + " remove_folder_ids: $personal")) << target;
  }
  EXPECT_FALSE(engine.database->IsDirty());
}

TEST_F(ThreadMembersTest, AWorkgroupHoldsTheThreadThroughItsFolders) {
  // $chat is not a workgroup and is skipped without failing the request.
  ASSERT_TRUE(Update("add_workgroup_ids: [$group, $chat] add_folder_ids: $club"));
  const FolderObject in_team = EntryIn("team");
  EXPECT_FALSE(in_team.has_position());
  ASSERT_TRUE(Update("remove_workgroup_ids: $group"));
  // The entry was not uploaded in between, so the mark 1 from its creation stays in front of the
  // two from the removal. Unlike removal by folder, this clears the position.
  EXPECT_THAT(StoredById<FolderObject>(in_team.id()),
              HasFields("deleted: true position: '' dirty: [1, 9, 3]"));
  EXPECT_EQ(Folders(), std::multiset({ids["personal"], ids["club"]}));
}

TEST_F(ThreadMembersTest, LeavingTakesTheThreadOutOfTheUsersPrivateFoldersOnly) {
  // Turns $club into a private folder of somebody else. Together with the shared $team and the
  // user's own $desktop that gives one folder of each kind.
  Push("folders { id: $club folder_type: PRIVATE creator_id: $friend }");
  ASSERT_TRUE(Update("add_folder_ids: [$team, $club, $desktop]"));
  ASSERT_TRUE(Update("remove_user_ids: $me"));
  // $team stays although the user created it, because it is shared. $desktop goes, and with it
  // $personal, which held the thread from the start.
  EXPECT_EQ(Folders(), std::multiset({ids["team"], ids["club"]}));
  EXPECT_THAT(Stored<FolderObject>("entry"), HasFields("position: '' dirty: [9, 3]"));
  EXPECT_THAT(TakeMetrics(), ElementsAre("remove_own_thread_member thread_id=" + ids["thread"] +
                                         " user_id=" + ids["me"]));
}

// Thread and folder begin with temporary ids, and the upload gives them real ones. The requests
// afterwards still use the old ids.
TEST_F(ThreadMembersTest, FollowsReplacedIdsOfThreadAndFolder) {
  ids["thread"] = Call<calls::StartThread>("title: 'Trip'").value().thread_id();
  ids["new"] = ID::NewTempId(proto::id::FOLDER);
  ASSERT_TRUE(engine.database->storage()->Write(
      testing::FromText<Folder>(ids.Expand("id: $new dirty: 1")), &changes));
  Upload();

  // The same folder twice makes two entries, both under the real id.
  ASSERT_TRUE(Update("add_folder_ids: [$new, $new]"));
  const std::string real_id = Stored<Folder>("new").id();
  EXPECT_THAT(Folders(), ElementsAre(real_id, real_id));
  // One removal by the old id has to take out both entries.
  ASSERT_TRUE(Update("remove_folder_ids: $new"));
  EXPECT_THAT(Folders(), IsEmpty());
}

}  // namespace
}  // namespace syncer
