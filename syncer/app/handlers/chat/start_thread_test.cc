/*
 * Sends StartThread requests as a signed-in user and checks the thread that comes back and the
 * records stored with it. The signed-in user already has a chat with $friend, which the first two
 * tests build on; the other people are added by the fixture. Start keeps the id of the latest
 * thread as $new, so that later expectations can refer to it by name. The tests cover reusing the
 * chat, a failing read, the choice of class and title, and the full set of records that one
 * request makes.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/has_fields.h"
#include "testing/settable_clock.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::HasFields;
using testing::TestId;

// Adds people to the signed-in user's data whom the tests can write to, each under a short name in
// ids.
class StartThreadTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  StartThreadTest() {
    int number = 0;
    for (const std::string name : {"cleo", "dan", "eva", "finn"}) {
      // Full and first name differ, so that a title shows which of the two it was made from.
      ids[name] = TestId(proto::id::USER, ++number);
      Push("users { id: $" + name + " name: '" + name + " full' first_name: '" + name + "' }");
    }
    // Has an id but no record, so that looking this user up finds nobody.
    ids["stranger"] = TestId(proto::id::USER, ++number);
  }

  // The thread is $new then.
  Thread Start(const std::string& request) {
    ids["new"] = Call<calls::StartThread>(request).value().thread_id();
    return Stored<Thread>("new");
  }
};

TEST_F(StartThreadTest, WritingToAContactUsesTheChatWithThem) {
  EXPECT_EQ(Start("recipient_user_ids: $friend").id(), ids["chat"]);
  // Finding the chat without sending anything must leave nothing to upload.
  EXPECT_FALSE(engine.database->IsDirty());

  // GROUP_CHAT with a single recipient still means the chat, and the message is added after the
  // one already there.
  EXPECT_EQ(
      Start("recipient_user_ids: $friend thread_class: GROUP_CHAT message { text: 'Hi' }").id(),
      ids["chat"]);
  EXPECT_THAT(Listed<Message>("Message/" + ids["chat"]),
              ElementsAre(HasFields("text: 'Lunch?'"), HasFields("text: 'Hi'")));
  // The message is counted as sent, and no start_thread is recorded for either call.
  EXPECT_THAT(TakeMetrics(), ElementsAre(::testing::StartsWith("client_send_message")));

  // Each of these additions alone is enough for a new thread. The empty title counts because it is
  // present, and the empty invitee because the list then has an entry.
  for (const std::string more : {"title: ''", "thread_class: CHANNEL", "folder_ids: $personal",
                                 "invitee_contacts {}", "recipient_user_ids: $cleo"}) {
    EXPECT_NE(Start("recipient_user_ids: $friend " + more).id(), ids["chat"]) << more;
  }
}

TEST_F(StartThreadTest, StartsNoSecondChatWhenTheContactCannotBeRead) {
  // The index still knows the contact, but its record cannot be read. That must not be taken for
  // having no chat.
  engine.database.db->fail_read = [&](const std::string& key) {
    return key.ends_with(ids["contact"]);
  };
  EXPECT_FALSE(Call<calls::StartThread>("recipient_user_ids: $friend"));
  EXPECT_FALSE(engine.database->IsDirty());
}

TEST_F(StartThreadTest, ClassAndTitleFollowFromWhoIsInIt) {
  using Class = proto::threads::ThreadEnum;
  // The stranger counts as a person for the class but gives no name to the title. So four
  // recipients with one stranger among them show three names and no "+ 1", while five known ones
  // end in "+ 2".
  const struct {
    std::string request;
    Class::Class thread_class;
    std::string title;
  } cases[] = {
      {"", Class::DOCUMENT, "Untitled"},
      {"recipient_user_ids: $cleo", Class::TWO_PERSON_CHAT, "cleo full"},
      {"recipient_user_ids: $stranger", Class::TWO_PERSON_CHAT, "Untitled"},
      {"invitee_contacts {}", Class::TWO_PERSON_CHAT, "Untitled"},
      {"recipient_user_ids: $cleo invitee_contacts {}", Class::GROUP_CHAT, "cleo full"},
      {"recipient_user_ids: $cleo folder_ids: $personal", Class::GROUP_CHAT, "cleo full"},
      {"folder_ids: $personal title: 'Trip'", Class::GROUP_CHAT, "Trip"},
      {"recipient_user_ids: [$cleo, $stranger, $dan, $eva]", Class::GROUP_CHAT, "cleo, dan, eva"},
      {"recipient_user_ids: [$cleo, $dan, $eva, $finn, $friend]", Class::GROUP_CHAT,
       "cleo, dan, eva + 2"},
      {"thread_class: CHANNEL title: 'News'", Class::CHANNEL, "News"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.request);
    const Thread thread = Start(c.request);
    EXPECT_EQ(thread.thread_class(), c.thread_class);
    EXPECT_EQ(thread.inbox_record().effective_title(), c.title);
    EXPECT_EQ(thread.has_inbox_position(), c.thread_class != Class::CHANNEL);
  }
}

TEST_F(StartThreadTest, MakesAllThatBelongsToTheThread) {
  const SettableClock clock(5000);
  // No folder is stored under this id, and $chat is not a folder either. Both are passed along
  // with $personal, which alone gets an entry below.
  ids["unknown"] = TestId(proto::id::FOLDER, 1);
  const Thread thread = Start(R"(recipient_user_ids: [$cleo, $dan] message { text: 'Hi' }
      invitee_contacts { emails: 'gus@example.com' } folder_ids: [$unknown, $chat, $personal])");
  EXPECT_THAT(thread, HasFields(ids.Expand(R"(dirty: [1] author_id: $me inbox_position: 5000
                                              permits: ALL reachable_permits: ALL)")));
  // There are two recipients, so the author's own picture leads.
  EXPECT_THAT(thread.inbox_record().snippet_picture_user_ids(),
              ElementsAre(ids["me"], ids["cleo"], ids["dan"]));
  const auto first = HasFields(ids.Expand(
      "text: 'Hi' dirty: [1] thread_id: $new root_id: $new author_id: $me created_usec: 5000"));
  // The inbox snippet and the stored message must match in the same fields, thread and time
  // included.
  EXPECT_THAT(thread.inbox_record().snippet_message(), first);
  EXPECT_THAT(Listed<Message>("Message/" + ids["new"]), ElementsAre(first));
  // The author joins as a participant added by themselves, the others as recipients. The order in
  // the list does not matter here.
  EXPECT_THAT(Listed<ThreadMember>("ThreadMember/" + ids["new"]),
              ::testing::UnorderedElementsAre(
                  HasFields(ids.Expand("user_id: $me added_by: $me level: PARTICIPANT")),
                  HasFields(ids.Expand("user_id: $cleo level: RECIPIENT")),
                  HasFields(ids.Expand("user_id: $dan level: RECIPIENT"))));
  EXPECT_THAT(Listed<InvitedThreadMember>("InvitedThreadMember/" + ids["new"]),
              ElementsAre(HasFields("email: 'gus@example.com'")));
  EXPECT_THAT(Listed<FolderObject>("FolderObject/object/" + ids["new"]),
              ElementsAre(HasFields(ids.Expand("folder_id: $personal"))));
  EXPECT_THAT(TakeMetrics(), ElementsAre("start_thread num_invitees=1 num_recipients=2"));
}

}  // namespace
}  // namespace syncer
