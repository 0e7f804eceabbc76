/*
 * Makes, gathers, deletes and archives folders in a seeded replica, checking what each request
 * writes and what the folders then contain. In Written(), a record type is followed by the numbers
 * of the fields written, and a new record shows as 1. Uploads replace the ids of records made
 * locally, so many requests name a folder by its earlier id on purpose while expectations use the
 * real one. The last test strings the operations together across uploads and restarts.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/user_with_folders.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class FoldersTest : public ::testing::Test, public testing::UserWithFolders {};

TEST_F(FoldersTest, CreatesChildrenAtEitherEndOfAParentThatGotItsRealId) {
  CreateChild("parent", "parent_id: $work title: 'Trips' color: RED");
  EXPECT_THAT(Written(), ElementsAre("Folder 1", "FolderObject 1"));
  // The labels come sorted by name, not in the order in which the handler passes them.
  EXPECT_THAT(TakeMetrics(), ElementsAre("create_folder folder_class=0 folder_id=" + ids["parent"] +
                                         " folder_type=0"));
  CreateChild("middle", "parent_id: $parent");
  // The parent gets its real id here, yet the next two requests still use the old one.
  Upload();
  CreateChild("last", "parent_id: $parent at_end: true");
  CreateChild("first", "parent_id: $parent");

  // Without at_end a child goes to the front, so $first lands ahead of $middle although it was
  // made last.
  EXPECT_EQ(Contents("parent"), RealIds("first middle last"));
  // The child must store the real id, not the one in the request.
  EXPECT_EQ(Stored<Folder>("last").parent_id(), RealId("parent"));
  EXPECT_FALSE(Stored<Folder>("last").has_title());
  const Folder parent = Stored<Folder>("parent");
  EXPECT_EQ(parent.title(), "Trips");
  EXPECT_EQ(parent.color(), proto::folders::FolderEnum::RED);
  EXPECT_EQ(parent.creator_id(), ids["me"]);
}

TEST_F(FoldersTest, OnlyAnOrdinarySharedFolderHasSharedChildren) {
  // Makes the trash folder shared, so that its class alone accounts for the private child below.
  Push("folders { id: $trash folder_type: SHARED folder_class: TRASH }");
  for (const auto& [parent, shared] :
       {std::pair{"$team", true}, {"$work", false}, {"$trash", false}}) {
    CreateChild("child", std::string("parent_id: ") + parent);
    EXPECT_EQ(Stored<Folder>("child").folder_type() == proto::folders::FolderEnum::SHARED, shared)
        << parent;
  }
}

TEST_F(FoldersTest, CreatesASharedFolderAloneOrInAWorkgroup) {
  // An empty workgroup id must act just like none at all.
  for (const char* request : {"title: 'Ours'", "workgroup_id: ''"}) {
    ids["new"] = Call<calls::CreateSharedFolder>(request).value().folder_id();
    // Neither a member nor a workgroup link is written for a shared folder made alone.
    EXPECT_THAT(Written(), ElementsAre("Folder 1"));
    EXPECT_EQ(Stored<Folder>("new").full_path(), ids["new"]);
    EXPECT_THAT(TakeMetrics(), ElementsAre("create_folder folder_class=0 folder_id=" + ids["new"] +
                                           " folder_type=1"));
  }
  ids["new"] = Call<calls::CreateSharedFolder>("workgroup_id: $workgroup").value().folder_id();
  Upload();
  EXPECT_EQ(Listed<FolderWorkgroup>("FolderWorkgroup/folder/" + RealId("new")).at(0).workgroup_id(),
            ids["workgroup"]);
}

TEST_F(FoldersTest, GathersStarsInACollection) {
  ASSERT_TRUE(Call<calls::Pin>("object_id: $chat starred: true"));
  ASSERT_TRUE(Call<calls::Pin>("object_id: $work starred: true"));
  // Looked up before the upload, so the request below names the star by an id that may have been
  // replaced.
  ids["star"] = EntryId("starred", "chat");
  Upload();
  ids["collection"] =
      Call<calls::CreateCollection>("parent_id: $starred folder_object_ids: $star position: 'z'")
          .value()
          .folder_id();
  // These are the collection, the user's membership in it, its entry among the stars, the new
  // entry for $chat, and the removal of the old star. That removal writes only field 3 because the
  // entry keeps its position.
  EXPECT_THAT(Written(), ElementsAre("Folder 1", "FolderMember 1", "FolderObject 1",
                                     "FolderObject 1", "FolderObject 3"));
  // The position 'z' puts the collection ahead of $work.
  EXPECT_EQ(Contents("starred"), RealIds("collection work"));
  EXPECT_THAT(Contents("collection"), IsEmpty());  // until the service has placed it
  Upload();
  EXPECT_EQ(Contents("collection"), RealIds("chat"));
  EXPECT_EQ(Stored<Folder>("collection").folder_class(), proto::folders::FolderEnum::COLLECTION);
}

TEST_F(FoldersTest, DeletingAFolderByItsReplacedIdTakesItOutOfAllFolders) {
  CreateChild("new", "parent_id: $drafts");
  ASSERT_TRUE(Call<calls::Pin>("object_id: $new starred: true"));
  Upload();
  TakeMetrics();
  ASSERT_TRUE(Call<calls::DeleteFolder>("folder_id: $new"));
  // Field 3 marks the folder as deleted. One entry is removed from $drafts and one from the
  // starred folder, where the pin put it.
  EXPECT_THAT(Written(), ElementsAre("Folder 3", "FolderObject 9 3", "FolderObject 9 3"));
  EXPECT_THAT(TakeMetrics(), ElementsAre("delete_folder folder_id=" + RealId("new")));
  EXPECT_THAT(Contents("drafts"), IsEmpty());
  EXPECT_THAT(Contents("starred"), IsEmpty());
}

TEST_F(FoldersTest, ArchivingLeavesTheFolderToTheUserAlone) {
  CreateChild("older", "parent_id: $archive");
  ASSERT_TRUE(Call<calls::FolderDeleteAndArchive>("folder_id: $team"));
  // Field 37 is the removal from the workgroup and 10 the new parent. $friend's membership is
  // deleted, an entry is added to the archive, the one in $personal is removed, and the invitation
  // goes.
  EXPECT_THAT(Written(), ElementsAre("Folder 37 10", "FolderMember 3", "FolderObject 1",
                                     "FolderObject 3", "InvitedFolderMember 9"));
  // The archived folder is placed at the front, ahead of what was there before.
  EXPECT_EQ(Contents("archive"), RealIds("team older"));
  EXPECT_EQ(Contents("personal"), RealIds("work thread"));
  EXPECT_EQ(engine.database.Ids("FolderMember/" + ids["team"]), RealIds("me_in_team"));
  EXPECT_THAT(engine.database.Ids("InvitedFolderMember/" + ids["team"]), IsEmpty());
  Upload();
  EXPECT_TRUE(Stored<Folder>("team").delete_and_archive());

  ASSERT_TRUE(Call<calls::FolderDeleteAndArchive>("folder_id: $team"));
  // The folder is already in the archive with no other members or entries, so only the removal
  // from the workgroup is written again.
  EXPECT_THAT(Written(), ElementsAre("Folder 37"));
}

TEST_F(FoldersTest, RefusalsWriteNothing) {
  CreateChild("replaced", "parent_id: $team");
  Upload();
  // Clears what the preparation recorded, as the last check expects no metric from any refusal.
  TakeMetrics();
  EXPECT_FALSE(Call<calls::CreateChildFolder>("parent_id: $group_folder"));
  EXPECT_FALSE(Call<calls::CreateChildFolder>("parent_id: $thread"));
  EXPECT_FALSE(Call<calls::CreateSharedFolder>("workgroup_id: $team"));
  EXPECT_FALSE(Call<calls::CreateCollection>("parent_id: $work"));
  // The first entry is valid and the second is not, so this shows that work already begun is
  // dropped.
  EXPECT_FALSE(
      Call<calls::CreateCollection>("parent_id: $starred folder_object_ids: [$entry, $x1]"));
  EXPECT_FALSE(Call<calls::DeleteFolder>("folder_id: $thread"));
  EXPECT_FALSE(Call<calls::FolderDeleteAndArchive>("folder_id: $work"));
  // Archiving does not follow replaced ids, although $replaced is a shared folder by now.
  EXPECT_FALSE(Call<calls::FolderDeleteAndArchive>("folder_id: $replaced"));
  // Replaces the user's record with one that names no archive folder.
  Push("users { id: $me }");
  EXPECT_FALSE(Call<calls::FolderDeleteAndArchive>("folder_id: $team"));
  // Checked once at the end, this covers all the refusals above.
  EXPECT_FALSE(engine.database->IsDirty());
  EXPECT_THAT(TakeMetrics(), IsEmpty());
}

// All by the ids that the window got at first, as it may not have heard of the real ones yet.
TEST_F(FoldersTest, FilesStarsAndArchivesAcrossUploads) {
  const auto move = [&](const std::string& entry_id, const std::string& target) {
    return Call<calls::MoveFolderObject>("folder_object_id: '" + entry_id +
                                         "' new_folder_id: " + target);
  };
  CreateChild("trips", "parent_id: $personal title: 'Trips'");
  CreateChild("summer", "parent_id: $trips title: 'Summer'");
  // Kept from before the upload, so the move made during it uses the entry's first id.
  const std::string summer_entry = EntryId("trips", "summer");
  ASSERT_TRUE(move(ids["entry"], "$summer"));
  ASSERT_TRUE(Call<calls::Pin>("object_id: $summer starred: true"));
  EXPECT_EQ(Contents("personal"), RealIds("trips team work"));
  EXPECT_EQ(Contents("summer"), RealIds("thread"));

  // The user goes on while all that is on its way.
  ASSERT_TRUE(UploadWhile([&] {
    ASSERT_TRUE(Call<calls::UpdateFolder>("folder_id: $summer title: 'July'"));
    ASSERT_TRUE(move(summer_entry, "$team"));
    ASSERT_TRUE(move(ids["work_entry"], "$trips"));
  }));
  // Makes sure that the upload did replace the id; otherwise the steps below would not test the
  // use of an old one.
  ASSERT_NE(RealId("summer"), ids["summer"]);
  ASSERT_TRUE(Call<calls::Pin>("object_id: $thread starred: true"));
  ASSERT_TRUE(Call<calls::FolderDeleteAndArchive>("folder_id: $team"));

  // The first pass sees the local edits. It ends with an upload and a restart, so the second sees
  // only what outlived both.
  for (const char* when : {"unsent", "uploaded"}) {
    SCOPED_TRACE(when);
    EXPECT_EQ(Contents("personal"), RealIds("trips"));
    EXPECT_EQ(Contents("trips"), RealIds("work"));
    EXPECT_EQ(Contents("archive"), RealIds("team"));
    EXPECT_EQ(Contents("team"), RealIds("summer"));
    EXPECT_EQ(Contents("summer"), RealIds("thread"));
    // $thread was starred last and so comes first.
    EXPECT_EQ(Contents("starred"), RealIds("thread summer"));
    EXPECT_EQ(Loaded<Folder>("summer").title(), "July");
    EXPECT_EQ(Loaded<Folder>("work").parent_id(), RealId("trips"));
    EXPECT_TRUE(Loaded<Thread>("thread").starred());
    Upload();
    engine.Restart();
  }
  // The path runs from the root down: the archive, then $team, then the folder itself by its real
  // id.
  EXPECT_EQ(Loaded<Folder>("summer").full_path(),
            ids["archive"] + "," + ids["team"] + "," + RealId("summer"));

  // One deletion must take the folder out of both $team and the stars, and leave the star of
  // $thread alone.
  ASSERT_TRUE(Call<calls::DeleteFolder>("folder_id: $summer"));
  EXPECT_THAT(Contents("team"), IsEmpty());
  EXPECT_EQ(Contents("starred"), RealIds("thread"));
}

}  // namespace
}  // namespace syncer
