/*
 * Exercises starring and sidebar pinning through the handlers, on a test user with ready-made
 * folders. Each test makes calls in text form and then looks at the records written, the order of
 * a folder's contents and the metrics recorded. Collections are made inside the starred folder and
 * nested by later calls, which builds the shapes that the search for a star and the check against
 * rings have to cope with. Upload stands between steps where ids must have been replaced or where
 * earlier edits should not appear among those written next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/user_with_folders.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class PinsTest : public ::testing::Test, public testing::UserWithFolders {
 protected:
  // The extra text is added to the request, for a target folder, the shortcut flag or at_end.
  bool Star(const std::string& object, const std::string& more = "") {
    return Call<calls::Pin>("starred: true object_id: " + object + " " + more).has_value();
  }
  // Leaves starred out of the request, and an unset flag reads as false.
  bool Unstar(const std::string& object) {
    return Call<calls::Pin>("object_id: " + object).has_value();
  }
  // New collections start in the starred folder, and the returned id is kept under the given name
  // for later requests.
  void CreateCollection(const std::string& name, const std::string& more = "") {
    ids[name] = Call<calls::CreateCollection>("parent_id: $starred position: 'a' " + more)
                    .value()
                    .folder_id();
  }
  bool SidebarPin(const std::string& object, bool pin) {
    return Call<calls::SidebarPin>("object_id: " + object + (pin ? " pin: true" : "")).has_value();
  }
};

TEST_F(PinsTest, StarsAndUnstarsAThread) {
  ASSERT_TRUE(Star("$chat"));
  EXPECT_THAT(Written(), ElementsAre("FolderObject 1", "Thread"));
  EXPECT_TRUE(Stored<Thread>("chat").starred());
  Upload();
  ASSERT_TRUE(Unstar("$chat"));
  EXPECT_THAT(Written(), ElementsAre("FolderObject 9 3", "Thread"));
  EXPECT_FALSE(Stored<Thread>("chat").starred());
  // The star is already gone, so the second call fails. It adds no metric either, as the list
  // below shows.
  EXPECT_FALSE(Unstar("$chat"));
  EXPECT_THAT(TakeMetrics(), ElementsAre("star_thread thread_id=" + ids["chat"],
                                         "unstar_thread thread_id=" + ids["chat"]));
}

TEST_F(PinsTest, StarsStandInTheOrderOfStarring) {
  // Each star goes to the front. After three calls the order is work, thread, chat; starring chat
  // again moves it, giving chat, work, thread.
  for (const char* object : {"$chat", "$thread", "$work", "$chat"}) ASSERT_TRUE(Star(object));
  ASSERT_TRUE(Star("$team", "at_end: true"));
  EXPECT_EQ(Contents("starred"), RealIds("chat work thread team"));
}

TEST_F(PinsTest, AStarMovesBetweenFoldersAlsoByReplacedIds) {
  CreateChild("new", "parent_id: $work");
  CreateCollection("collection");
  // The folder is starred under its temporary id, and the upload then replaces that id. The calls
  // that follow must still find this first star.
  ASSERT_TRUE(Star("$new", "shortcut: true"));
  EXPECT_EQ(Contents("shortcuts"), RealIds("new"));
  Upload();
  // The request has both the flag and a folder, and the folder wins.
  ASSERT_TRUE(Star("$new", "shortcut: true folder_id: $collection"));
  EXPECT_THAT(Contents("shortcuts"), IsEmpty());
  EXPECT_EQ(Contents("collection"), RealIds("new"));
  TakeMetrics();
  ASSERT_TRUE(Unstar("$new"));
  EXPECT_THAT(Contents("collection"), IsEmpty());
  // One event only: the move before it was taken out by TakeMetrics, and the id recorded is the
  // real one.
  EXPECT_THAT(TakeMetrics(), ElementsAre("unstar_folder folder_id=" + RealId("new")));
}

TEST_F(PinsTest, ACollectionsStarDoesNotMoveIntoOrBelowIt) {
  for (const char* name : {"outer", "inner"}) CreateCollection(name);
  ids["entry"] = EntryId("starred", "inner");
  // Puts inner below outer, so that the two refusals cover outer in itself and outer in something
  // it holds.
  ASSERT_TRUE(Call<calls::MoveFolderObject>("folder_object_id: $entry new_folder_id: $outer"));
  Upload();
  EXPECT_FALSE(Star("$outer", "folder_id: $outer"));
  EXPECT_FALSE(Star("$outer", "folder_id: $inner"));
  EXPECT_EQ(Contents("starred"), RealIds("outer"));
  // The other direction stays open: inner may leave outer for the starred folder.
  EXPECT_TRUE(Star("$inner"));
}

TEST_F(PinsTest, CollectionsThatAreNestedByTheirStarsMakeNoRing) {
  for (const char* name : {"outer", "middle", "inner"}) CreateCollection(name);
  // Starring with a collection as the target is what nests them; the later steps make outer hold
  // middle and middle hold inner.
  ASSERT_TRUE(Star("$middle", "folder_id: $outer"));
  EXPECT_FALSE(Star("$outer", "folder_id: $middle"));
  Upload();
  ASSERT_TRUE(Star("$inner", "folder_id: $middle"));
  // The ring would close two levels down, so a check of direct parents alone would miss it.
  EXPECT_FALSE(Star("$outer", "folder_id: $inner"));
  EXPECT_EQ(Contents("starred"), RealIds("outer"));

  // Inner leaves middle for the starred folder. It is then no longer below outer, so outer may go
  // into it.
  ASSERT_TRUE(Star("$inner"));
  EXPECT_TRUE(Star("$outer", "folder_id: $inner"));
}

TEST_F(PinsTest, ACollectionDoesNotMoveIntoOneThatItWasMadeAround) {
  CreateCollection("inner");
  ids["entry"] = EntryId("starred", "inner");
  // Here the nesting comes from making outer around inner's entry, and not from a star or a move.
  CreateCollection("outer", "folder_object_ids: $entry");
  ids["entry"] = EntryId("starred", "outer");
  EXPECT_FALSE(Call<calls::MoveFolderObject>("folder_object_id: $entry new_folder_id: $inner"));
  EXPECT_EQ(Contents("starred"), RealIds("outer"));
}

TEST_F(PinsTest, SearchesOnlyCollectionsAndEndsOnACycleOfThem) {
  ASSERT_TRUE(Star("$work"));
  // Plans is not starred itself, and work is still an ordinary folder, which the search does not
  // enter.
  EXPECT_FALSE(Unstar("$plans"));
  // Makes both folders collections and puts work into plans, which closes a ring below the starred
  // folder.
  Push(
      R"(folders { id: $work folder_class: COLLECTION } folders { id: $plans folder_class: COLLECTION }
          folder_objects { id: $x1 root_id: $plans folder_id: $plans object_id: $work
                           object_type: FOLDER position: "z" })");
  // Team is in neither, so the whole ring is searched and the call must still return.
  EXPECT_FALSE(Unstar("$team"));
  // Drafts is now found inside the collections, though it was never starred by a call.
  EXPECT_TRUE(Unstar("$drafts"));
}

TEST_F(PinsTest, PinsGoToTheEndOfTheSidebarUnlessTheyShowAlready) {
  Push(R"(folder_objects { id: $x1 root_id: $sidebar folder_id: $sidebar object_id: $chat
                           position: "m" visibility: AUTO_SHOW })");
  // Unpinning something that had no entry makes a hidden one, which later holds a place among the
  // contents.
  ASSERT_TRUE(SidebarPin("$thread", false));
  EXPECT_EQ(StoredById<FolderObject>(EntryId("sidebar", "thread")).visibility(),
            proto::folders::FolderObjectEnum::HIDE);
  // The workgroup is replaced by its folder, both in the metric and in the sidebar.
  ASSERT_TRUE(SidebarPin("$workgroup", true));
  EXPECT_THAT(TakeMetrics(),
              ElementsAre("sidebar_pin object_id=" + ids["thread"] + " pin=false",
                          "sidebar_pin object_id=" + ids["group_folder"] + " pin=true"));
  EXPECT_EQ(Contents("sidebar"), RealIds("chat thread group_folder"));
  Upload();

  ASSERT_TRUE(SidebarPin("$thread", true));
  // 10 is the visibility and 9 the position: a hidden entry is shown and moves to the end.
  EXPECT_THAT(Written(), ElementsAre("FolderObject 10 9"));
  ASSERT_TRUE(SidebarPin("$chat", true));
  // Chat was showing by AUTO_SHOW, so only its visibility changes and it stays first.
  EXPECT_THAT(Written(), ElementsAre("FolderObject 10"));
  EXPECT_EQ(Contents("sidebar"), RealIds("chat group_folder thread"));
}

TEST_F(PinsTest, PinningAgainByAReplacedIdWritesNothing) {
  CreateChild("new", "parent_id: $work");
  ASSERT_TRUE(SidebarPin("$new", true));
  Upload();
  // The entry is found under the replaced id and already shows, so the handler returns before any
  // change.
  ASSERT_TRUE(SidebarPin("$new", true));
  EXPECT_THAT(Written(), IsEmpty());
}

TEST_F(PinsTest, RefusalsWriteNothing) {
  EXPECT_FALSE(Star("$document"));
  // A thread cannot be the target of a star.
  EXPECT_FALSE(Star("$chat", "folder_id: $thread"));
  EXPECT_FALSE(Star("$chat", "folder_id: ''"));
  EXPECT_FALSE(SidebarPin("$document", true));
  EXPECT_FALSE(SidebarPin("$other_workgroup", true));
  // This user state has neither a shortcuts nor a sidebar folder, which the next two calls need.
  Push("users { id: $me starred_folder_id: $starred }");
  EXPECT_FALSE(Star("$chat", "shortcut: true"));
  EXPECT_FALSE(SidebarPin("$chat", true));
  EXPECT_FALSE(engine.database->IsDirty());
  // The thread's flag is untouched, because its calls were refused before the step that sets it.
  EXPECT_FALSE(Stored<Thread>("chat").starred());
}

}  // namespace
}  // namespace syncer
