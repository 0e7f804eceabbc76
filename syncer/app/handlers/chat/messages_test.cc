/*
 * Runs the message calls against the engine of a signed-in user and then looks at the stored
 * records, the changed ids and the recorded metrics. Records are put in place with Push, and named
 * ids such as $chat are expanded from the shared ids map, to which tests add their own names. The
 * numbers expected in dirty are the marks an edit leaves, in the order it makes them. Upload
 * stands between the steps where a temporary id has to be replaced by a real one.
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
using ::testing::IsEmpty;
using testing::TestId;

// Inherits the engine, the ids and the call helpers from SignedInUser, so each test starts with
// the records set up there, such as $chat with its $message.
class MessagesTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // The new message is $sent then.
  Message Send(const std::string& request) {
    // Reads the response's value directly, so this helper suits only sends that are expected to
    // succeed.
    ids["sent"] = Call<calls::SendMessage>(request).value().message_id();
    return Stored<Message>("sent");
  }
};

TEST_F(MessagesTest, ASentMessageIsTheLastOfItsThreadAndTheThreadTheFirstOfTheInbox) {
  // A fixed clock makes the lead exact: 30 days are 2592000000000 microseconds, and with 5000
  // added the message is dated 2592000005000.
  const SettableClock clock(5000);
  Push(R"(threads { id: $chat inbox_position: 2000 unread_count: 1 inbox_record {
            read_state: UNREAD new_badge: true read_by_all: true read_user_ids: $friend } })");
  // The type in the request must lose against MESSAGE, while its mark 13 stays and the new mark 1
  // follows it.
  const Message sent = Send("message { thread_id: $chat text: 'Yes' type: ADD_PEOPLE dirty: 13 }");
  EXPECT_THAT(sent, HasFields(ids.Expand(R"(text: 'Yes' type: MESSAGE dirty: [13, 1] root_id: $chat
                                            author_id: $me created_usec: 2592000005000)")));
  // The list runs from old to new, so the lead puts the sent message behind the one that was
  // there.
  EXPECT_THAT(engine.database.Ids("Message/" + ids["chat"]),
              ElementsAre(ids["message"], ids["sent"]));
  const Thread chat = Stored<Thread>("chat");
  // The mark for sending comes before the one for the inbox record. The snippet must equal the
  // stored message in full, which shows that it was copied after its last change.
  EXPECT_THAT(chat, HasFields("sending_messages: true inbox_position: 2592000005000 "
                              "dirty: [201, 17] inbox_record { read_state: REPLIED "
                              "snippet_message {" +
                              sent.ShortDebugString() + "} }"));
  EXPECT_FALSE(chat.has_unread_count());
  EXPECT_THAT(changes.ids(), ::testing::UnorderedElementsAre(ids["sent"], ids["chat"]));
  EXPECT_THAT(TakeMetrics(),
              ElementsAre("client_send_message annotation_id= thread_id=" + ids["chat"]));
}

TEST_F(MessagesTest, SendingPutsNoThreadIntoTheInboxAndNeedsNone) {
  // Without an inbox position the thread gets the sending mark 201 alone, and its position stays
  // 0.
  Push("threads { id: $chat }");
  Send("message { thread_id: $chat }");
  EXPECT_THAT(Stored<Thread>("chat").dirty(), ElementsAre(201));
  EXPECT_EQ(Stored<Thread>("chat").inbox_position(), 0);

  // This thread id is of the right kind but isn't stored, so the message is the only record that
  // changes.
  ids["unknown"] = TestId(proto::id::THREAD, 1);
  Send("message { thread_id: $unknown } annotation_id: $section");
  EXPECT_THAT(changes.ids(), ElementsAre(ids["sent"]));
}

TEST_F(MessagesTest, OnlyALonePictureShowsInline) {
  // A thumbnail alone isn't enough, nor is a single file without one: the third case has a
  // thumbnail on its first file but fails for the second file.
  for (const auto& [files, is_inline] : {std::pair{"files { thumbnail {} }", true},
                                         {"files {}", false},
                                         {"files { thumbnail {} } files {}", false}}) {
    const Message sent = Send("message { thread_id: $chat " + std::string(files) + "}");
    EXPECT_EQ(sent.files(0).display_inline(), is_inline) << files;
  }
}

TEST_F(MessagesTest, RefusesIdsOfOtherKinds) {
  // The first two are real ids of the wrong kind; the others carry no kind at all.
  for (const std::string id : {"$personal", "$document", "''", "'temp:'"}) {
    EXPECT_FALSE(Call<calls::SendMessage>("message { thread_id: " + id + "}")) << id;
    EXPECT_FALSE(Call<calls::ToggleMessageLike>("message_id: " + id)) << id;
    EXPECT_FALSE(Call<calls::UpdateMessage>("message_id: " + id)) << id;
    EXPECT_FALSE(Call<calls::DeleteMessage>("message_id: " + id)) << id;
  }
  // An empty request has no message, so its thread id reads as empty and is refused like ''.
  EXPECT_FALSE(Call<calls::SendMessage>(""));
  EXPECT_FALSE(engine.database->IsDirty());
  EXPECT_THAT(TakeMetrics(), IsEmpty());
}

TEST_F(MessagesTest, SendsNothingWhenTheThreadCannotBeRead) {
  // Fails only the reads of the thread itself. A thread that isn't stored lets a send pass, but
  // one that can't be read must stop it and leave nothing behind.
  engine.database.db->fail_read = [&](const std::string& key) {
    return key.ends_with(ids["chat"]);
  };
  EXPECT_FALSE(Call<calls::SendMessage>("message { thread_id: $chat }"));
  EXPECT_FALSE(engine.database->IsDirty());
}

TEST_F(MessagesTest, KeepsOneLikeForTheUser) {
  const SettableClock clock(7);
  Push(R"(messages { id: $message root_id: $chat thread_id: $chat author_id: $friend
                     type: EDIT_DOCUMENT like_bundle { likes { user_id: $friend } } })");
  // The steps build on each other: the first adds a like that is off, the second flips it on with
  // a heart, the third sets it on again and loses the heart, the fourth flips it off.
  const struct {
    std::string request;
    std::string like;
    bool counted;
  } steps[] = {
      {"liked: false", "liked: false emoji_name: 'thumbsup'", false},
      {"emoji_name: 'heart'", "liked: true emoji_name: 'heart'", true},
      {"liked: true", "liked: true", true},
      {"", "liked: false", false},
  };
  for (const auto& step : steps) {
    SCOPED_TRACE(step.request);
    ASSERT_TRUE(Call<calls::ToggleMessageLike>("message_id: $message " + step.request));
    // The friend's like stays first and untouched, and the user's is changed in place, so there
    // are two after every step.
    EXPECT_THAT(Stored<Message>("message"),
                HasFields(ids.Expand("like_bundle { likes { user_id: $friend } "
                                     "likes { user_id: $me updated_usec: 7 " +
                                     step.like + "} }")));
    const std::string metric = "client_like_message author_id=" + ids["friend"] +
                               " message_id=" + ids["message"] +
                               " message_type=edit_document thread_id=" + ids["chat"];
    // With a count of 0 the vector is empty, so a step that ends without a like must record
    // nothing.
    EXPECT_EQ(TakeMetrics(), std::vector<std::string>(step.counted ? 1 : 0, metric));
  }
  // Marks aren't merged: four toggles leave four.
  EXPECT_THAT(Stored<Message>("message").dirty(), ElementsAre(21, 21, 21, 21));
}

TEST_F(MessagesTest, AFirstToggleLikesButNotANotice) {
  // A message of type ADD_PEOPLE stands for the notices, which take no like.
  ids["notice"] = TestId(proto::id::MESSAGE, 1, "Cha");
  Push("messages { id: $notice root_id: $chat thread_id: $chat type: ADD_PEOPLE }");
  EXPECT_FALSE(Call<calls::ToggleMessageLike>("message_id: $notice"));
  ASSERT_TRUE(Call<calls::ToggleMessageLike>("message_id: $message"));
  EXPECT_TRUE(Stored<Message>("message").like_bundle().likes(0).liked());
}

TEST_F(MessagesTest, CorrectsAndDeletesAMessage) {
  ASSERT_TRUE(Call<calls::UpdateMessage>(
      "message_id: $message message { text: 'Tea?' mentions { user_ids: $me } author_id: $me }"));
  // The author in the request is ignored, and the single mark 48 covers text and mentions.
  EXPECT_THAT(Stored<Message>("message"),
              HasFields(ids.Expand(
                  "text: 'Tea?' mentions { user_ids: $me } author_id: $friend dirty: [48]")));
  ASSERT_TRUE(Call<calls::DeleteMessage>("message_id: $message"));
  // The deletion's mark is added behind the earlier one. The record itself stays stored; only the
  // thread's list drops it.
  EXPECT_THAT(Stored<Message>("message"), HasFields("deleted: true dirty: [48, 3]"));
  EXPECT_THAT(engine.database.Ids("Message/" + ids["chat"]), IsEmpty());
}

TEST_F(MessagesTest, OnlyALikeFollowsAReplacedId) {
  Send("message { thread_id: $chat text: 'Yes' }");
  // After this, $sent still holds the temporary id while the message is stored under its real one.
  Upload();
  EXPECT_FALSE(Call<calls::UpdateMessage>("message_id: $sent"));
  EXPECT_FALSE(Call<calls::DeleteMessage>("message_id: $sent"));
  EXPECT_TRUE(Call<calls::ToggleMessageLike>("message_id: $sent"));
}

}  // namespace
}  // namespace syncer
