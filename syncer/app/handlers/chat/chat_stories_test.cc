// Conversations as a window sees them: it calls handlers, edits go up, and it loads the result.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/core/base/id.h"
#include "testing/has_fields.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using testing::HasFields;
using ::testing::IsEmpty;
using ::testing::Not;
using testing::TestId;
using ::testing::UnorderedElementsAre;

// The base gives the user, the service and the records each story starts from, such as $chat and
// $thread. ids maps a name to an id, which takes the place of $name in requests and expected
// records.
class ChatStoriesTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // Keeps the order of the loaded list, so tests can check order as well as content.
  std::vector<std::string> Texts(const std::string& thread) {
    std::vector<std::string> texts;
    for (const Message& message : LoadedList<Message>("Message/" + ids[thread])) {
      texts.push_back(message.text());
    }
    return texts;
  }

  std::vector<std::string> Members(const std::string& thread) {
    std::vector<std::string> user_ids;
    for (const ThreadMember& member : LoadedList<ThreadMember>("ThreadMember/" + ids[thread])) {
      user_ids.push_back(member.user_id());
    }
    return user_ids;
  }

  auto Has(const std::string& fields) { return HasFields(ids.Expand(fields)); }
};

TEST_F(ChatStoriesTest, AChatFromItsStartToItsReadMark) {
  // Nothing has gone up yet, so the id in the reply is a temporary one.
  ids["new"] =
      Call<calls::StartThread>("title: 'Trip' recipient_user_ids: $friend message { text: 'One' }")
          .value()
          .thread_id();
  EXPECT_THAT(LoadedIds("Thread/all"), ElementsAre(ids["new"], ids["chat"], ids["thread"]));

  // The window goes on using the temporary id, during the upload and after it.
  ASSERT_TRUE(UploadWhile(
      [&] { ASSERT_TRUE(Call<calls::SendMessage>("message { thread_id: $new text: 'Two' }")); }));
  ASSERT_TRUE(Call<calls::SendMessage>("message { thread_id: $new text: 'Three' }"));
  // Looking up the temporary id gives the record under its real one.
  ids["real"] = Stored<Thread>("new").id();
  ASSERT_FALSE(ID::IsTempId(ids["real"]));
  // Three is not uploaded yet, so uploaded and local messages have to keep their order together;
  // the second upload mustn't change it.
  EXPECT_THAT(Texts("real"), ElementsAre("One", "Two", "Three"));
  Upload();
  EXPECT_THAT(Texts("real"), ElementsAre("One", "Two", "Three"));
  EXPECT_THAT(Members("real"), UnorderedElementsAre(ids["me"], ids["friend"]));
  EXPECT_THAT(LoadedIds("Thread/all"), ElementsAre(ids["real"], ids["chat"], ids["thread"]));
  EXPECT_FALSE(Loaded<Thread>("real").sending_messages());

  // The reply below is created one microsecond after this last message, so it sorts behind it.
  const Message mine = LoadedList<Message>("Message/" + ids["real"]).back();
  ids["reply"] = TestId(proto::id::MESSAGE, 999, ids["real"].substr(0, 3));
  Push(R"(threads { id: $real inbox_position: 3000 unread_count: 1
                    inbox_record { read_state: UNREAD } }
          messages { id: $reply root_id: $real thread_id: $real author_id: $friend text: 'Four'
                     sent_sequence: 50 created_usec: )" +
       std::to_string(mine.created_usec() + 1) + "}");
  EXPECT_THAT(LoadedIds("Thread/unread"), Contains(ids["real"]));
  ASSERT_TRUE(Call<calls::ThreadMarkAsRead>("thread_id: $new"));
  Upload();
  EXPECT_THAT(Texts("real"), ElementsAre("One", "Two", "Three", "Four"));
  EXPECT_THAT(LoadedIds("Thread/unread"), Not(Contains(ids["real"])));
  // 50 is the reply's sent_sequence: marking as read tells the service how far the user has seen.
  EXPECT_THAT(service.Contents().threads(), Contains(Has("id: $real seen_message_sequence: 50")));
}

TEST_F(ChatStoriesTest, SharingADocumentAndLeavingIt) {
  ids["team"] = TestId(proto::id::FOLDER, 1, "Tea");
  Push("folders { id: $team full_path: $team folder_type: SHARED }");
  // Three kinds of recipient in one call: a user, a folder and an email address, which becomes an
  // invitation.
  ASSERT_TRUE(Call<calls::UpdateThreadMembers>(R"(thread_id: $thread add_user_ids: $friend
      add_folder_ids: $team add_contacts { emails: 'gus@example.com' })"));
  ids["invitation"] = LoadedIds("InvitedThreadMember/" + ids["thread"]).at(0);
  // These edits are made while the sharing itself goes up, so its result mustn't undo them; the
  // next upload carries them.
  ASSERT_TRUE(UploadWhile([&] {
    ASSERT_TRUE(Call<calls::UpdateThreadMembers>(
        "thread_id: $thread remove_invited_member_ids: $invitation"));
    ASSERT_TRUE(Call<calls::UpdateThread>("thread_id: $thread link_mode: EDIT allow_guests: true"));
  }));
  Upload();
  // Only the friend has a member record in this document, not the user.
  EXPECT_THAT(Members("thread"), ElementsAre(ids["friend"]));
  EXPECT_THAT(LoadedIds("InvitedThreadMember/" + ids["thread"]), IsEmpty());
  EXPECT_THAT(Loaded<Thread>("thread"),
              Has("personal: false link_settings { allow_guests: true guest_mode: EDIT }"));

  // Leaving takes the document out of the user's personal folder, while the team's folder keeps
  // it. The service still has the personal entry afterwards, marked as deleted.
  ASSERT_TRUE(Call<calls::UpdateThreadMembers>("thread_id: $thread remove_user_ids: $me"));
  Upload();
  EXPECT_THAT(LoadedIds("FolderObject/folder/" + ids["personal"]), IsEmpty());
  EXPECT_THAT(LoadedList<FolderObject>("FolderObject/folder/" + ids["team"]),
              ElementsAre(Has("object_id: $thread")));
  EXPECT_THAT(service.Contents().folder_objects(), Contains(Has("id: $entry deleted: true")));
}

TEST_F(ChatStoriesTest, ACorrectionMadeWhileTheMessageGoesUpIsKept) {
  ids["sent"] =
      Call<calls::SendMessage>("message { thread_id: $chat text: 'At nun' }").value().message_id();
  const std::string corrected = "text: 'At noon, Ben' mentions { user_ids: $friend }";
  ASSERT_TRUE(UploadWhile([&] {
    ASSERT_TRUE(Call<calls::UpdateMessage>("message_id: $sent message {" + corrected + "}"));
  }));
  // The answer to the first upload, which carried the old text, mustn't replace the correction.
  EXPECT_THAT(Texts("chat"), ElementsAre("Lunch?", "At noon, Ben"));
  Upload();
  EXPECT_THAT(Texts("chat"), ElementsAre("Lunch?", "At noon, Ben"));
  // Exactly two messages: the correction changed the uploaded one and didn't add another.
  EXPECT_THAT(service.Contents().messages(),
              UnorderedElementsAre(Has("text: 'Lunch?'"), Has(corrected)));
}

}  // namespace
}  // namespace syncer
