/*
 * Runs the link handlers against a test database with a ready-made set of folders and threads, and
 * checks both their answers and the records they write. The usual course of a test is to push the
 * state the service would send, call a handler by a request in text form, and then compare what
 * was written or stored. Names such as $chat stand for ids kept in the shared ids map, which tests
 * may extend or change. Upload marks the point where the service has taken the local edits and
 * temporary ids have been replaced, so checks before and after it can differ.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/core/base/id.h"
#include "testing/user_with_folders.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class LinksTest : public ::testing::Test, public testing::UserWithFolders {
 protected:
  // Takes the value of the answer, so it is for calls that must succeed; a false result here means
  // "not complete", not "refused".
  bool IsSafe(const std::string& object) {
    return Call<calls::IsSafeToOpen>("object_id: " + object).value().safe_to_open();
  }
  // Returns whether the call succeeded, which is also the case when there is no sidebar to write
  // to.
  bool Visit(const std::string& object, int priority) {
    return Call<calls::RecordObjectVisit>("object_id: " + object +
                                          " priority: " + std::to_string(priority))
        .has_value();
  }
};

TEST_F(LinksTest, ResolvesExactPathsAndSlugs) {
  Push(R"(threads { id: $chat thread_class: CHANNEL secret_path: "Xy12" url_slug: "lunch" }
          folders { id: $team url_slug: "team" })");
  EXPECT_EQ(Call<calls::ResolveSecretPath>("secret_path: 'Xy12'").value().thread_id(), ids["chat"]);
  EXPECT_EQ(Call<calls::ResolveChatSlug>("url_slug: 'lunch'").value().thread_id(), ids["chat"]);
  EXPECT_EQ(Call<calls::ResolveFolderSlug>("url_slug: 'team'").value().folder_id(), ids["team"]);
  // Paths match by case: "xy12" does not find "Xy12".
  EXPECT_FALSE(Call<calls::ResolveSecretPath>("secret_path: 'xy12'"));
  // Chat and folder slugs are looked up apart, so neither kind finds the other's.
  EXPECT_FALSE(Call<calls::ResolveChatSlug>("url_slug: 'team'"));
  EXPECT_FALSE(Call<calls::ResolveFolderSlug>("url_slug: 'lunch'"));
}

TEST_F(LinksTest, AnObjectIsSafeToOpenOnceItIsComplete) {
  ids["temp"] = ID::NewTempId(proto::id::THREAD);
  ids["guest"] = testing::TestId(proto::id::THREAD, 1, "Gue");
  ids["bare"] = testing::TestId(proto::id::THREAD, 1, "Bar");
  ids["bare_document"] = testing::TestId(proto::id::DOCUMENT, 1, "Bar");
  // The guest thread is never checksummed in this test, and the bare one has a document but no
  // sections.
  Push("threads { id: $guest is_guest: true } threads { id: $bare document_id: $bare_document }");
  EXPECT_TRUE(IsSafe("$temp"));
  EXPECT_TRUE(IsSafe("$guest"));
  // An empty id is neither temporary nor checksummed, so it is refused.
  EXPECT_FALSE(IsSafe("''"));
  for (const std::string name : {"team", "chat", "thread", "bare"}) {
    EXPECT_FALSE(IsSafe("$" + name)) << name;
    ASSERT_TRUE(engine.database->MarkRootIdChecksummed(ids[name]));
    // The checksum completes every root in the list but the bare thread, whose document still has
    // no sections.
    EXPECT_EQ(IsSafe("$" + name), name != "bare") << name;
  }
  // From here on, reads of the bare thread's record fail. It is already checksummed, so if the
  // failure went unnoticed the thread would look absent and the answer would turn to true.
  engine.database.db->fail_read = [&](const std::string& key) {
    return key.ends_with(ids["bare"]);
  };
  EXPECT_FALSE(IsSafe("$bare"));
}

TEST_F(LinksTest, JoinsAThreadThatAllowsIt) {
  // The thread's first state has no JOIN permit; the push below supplies it.
  EXPECT_FALSE(Call<calls::JoinThread>("thread_id: $thread"));
  Push("threads { id: $thread permits: [READ_DOCUMENT, JOIN] }");
  ASSERT_TRUE(Call<calls::JoinThread>("thread_id: $thread"));
  // 22 is the permits field, the one that JoinThread marks on the thread.
  EXPECT_THAT(Written(), ElementsAre("Thread 22", "ThreadMember 1"));
  EXPECT_THAT(Stored<Thread>("thread").permits(),
              ElementsAre(proto::access::READ_DOCUMENT, proto::access::JOIN, proto::access::ALL));
  const ThreadMember member = Listed<ThreadMember>("ThreadMember/" + ids["thread"]).at(0);
  EXPECT_EQ(member.user_id(), ids["me"]);
  EXPECT_EQ(member.added_by(), ids["me"]);
  EXPECT_EQ(member.level(), proto::threads::ThreadMemberEnum::PARTICIPANT);
  EXPECT_TRUE(member.joined_thread());
  EXPECT_FALSE(member.has_seen_message_sequence());
}

TEST_F(LinksTest, AJoinedFolderGoesToTheArchiveIfThereIsOne) {
  EXPECT_FALSE(Call<calls::JoinFolder>("folder_id: $work"));
  Push(R"(folders { id: $work permits { permits: [READ, JOIN] } }
          folders { id: $plans permits { permits: JOIN } })");
  ASSERT_TRUE(Call<calls::JoinFolder>("folder_id: $work"));
  EXPECT_THAT(Written(), ElementsAre("Folder 43", "FolderMember 1", "FolderObject 1"));
  // READ and JOIN are gone: the list was cleared before ALL was added.
  EXPECT_EQ(Stored<Folder>("work").permits().ShortDebugString(), "permits: ALL");
  EXPECT_THAT(Contents("archive"), IsEmpty());  // until the service has placed it
  Upload();
  EXPECT_EQ(Contents("archive"), RealIds("work"));

  // The new state of the user names no archive folder, so the second join writes no FolderObject.
  Push("users { id: $me }");
  ASSERT_TRUE(Call<calls::JoinFolder>("folder_id: $plans"));
  EXPECT_THAT(Written(), ElementsAre("Folder 43", "FolderMember 1"));
}

TEST_F(LinksTest, AVisitMovesTheObjectToTheFrontUnderItsRealId) {
  // The new folder is first visited under its temporary id; after the upload the same name leads
  // to a replaced id.
  CreateChild("new", "parent_id: $work");
  ASSERT_TRUE(Visit("$new", 1));
  ASSERT_TRUE(Visit("$chat", 2));
  Upload();
  ASSERT_TRUE(Visit("$new", 3));
  // No field number follows the name, because the sidebar is stored with Put and not with Mark.
  EXPECT_THAT(Written(), ElementsAre("Folder"));
  ids["real"] = RealId("new");
  // The folder's first visit, with priority 1, has been replaced and not doubled, though it was
  // stored under the earlier id.
  EXPECT_EQ(Stored<Folder>("sidebar").generated_sidebar().DebugString(),
            testing::FromText<proto::sidebar::SidebarData>(ids.Expand(R"(
                recent_items { object_type: FOLDER object_id: $real priority: 3 }
                recent_items { object_type: THREAD object_id: $chat priority: 2 })"))
                .DebugString());

  // A document is neither a thread nor a folder, so its visit is refused.
  EXPECT_FALSE(Visit("$document", 4));
  Push("users { id: $me }");
  // Without a sidebar folder the visit succeeds and leaves no trace.
  EXPECT_TRUE(Visit("$chat", 5));
  EXPECT_THAT(Written(), IsEmpty());
}

}  // namespace
}  // namespace syncer
