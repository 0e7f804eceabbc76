/*
 * Checks the text that tells others where the user is writing, and the list of others who are
 * writing. Each entry in that text is a thread id, a dash and the time of the thread's newest
 * confirmed message, with 0 for none. The clock is moved by hand, because typing and sends both
 * expire by time and differ at the very edge of their window. State carries over from call to call
 * within a test, so the order of the reports matters.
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

constexpr int64_t kSecond = 1'000'000;

class MessagingPresenceTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // Every call may change what is remembered: a request without refresh_only replaces the thread
  // and time of the last typing.
  std::string Report(const std::string& request) {
    return Call<calls::GetMessagingPresence>(request).value().messaging();
  }

  SettableClock clock{1000 * kSecond};
};

TEST_F(MessagingPresenceTest, TypingIsRefreshedForTwentySecondsOrUntilItStops) {
  const std::string typing = ids["chat"] + "-2000";
  const std::string refresh = "thread_id: $chat refresh_only: true";
  EXPECT_EQ(Report("thread_id: $chat is_messaging: true"), typing);
  clock.Advance(19 * kSecond);
  // A refresh for another thread reports nothing and doesn't disturb the typing remembered for
  // $chat.
  EXPECT_EQ(Report("thread_id: $thread refresh_only: true"), "");
  EXPECT_EQ(Report(refresh), typing);
  // Now exactly 20 seconds have passed since the keystroke, which is too late for typing. The
  // refresh a second ago didn't extend the window.
  clock.Advance(kSecond);
  EXPECT_EQ(Report(refresh), "");

  EXPECT_EQ(Report("thread_id: $chat is_messaging: true"), typing);
  // A full request that isn't typing sets the remembered time to 0, so the next refresh finds
  // nothing to continue.
  EXPECT_EQ(Report("thread_id: $chat"), "");
  EXPECT_EQ(Report(refresh), "");
}

TEST_F(MessagingPresenceTest, ASendIsReportedWithTheNewestConfirmedMessageOfItsTime) {
  ASSERT_TRUE(Call<calls::SendMessage>("message { thread_id: $chat }"));
  ids["later"] = TestId(proto::id::MESSAGE, 1, "Cha");
  Push("messages { id: $later root_id: $chat thread_id: $chat created_usec: 3000 }");
  // A send still counts at exactly 20 seconds, unlike typing, and is dropped one microsecond
  // later.
  clock.Advance(20 * kSecond);
  // The send keeps the 2000 it found at its time, although a message of 3000 has arrived since.
  EXPECT_EQ(Report("thread_id: $thread is_messaging: true"),
            ids["chat"] + "-2000," + ids["thread"] + "-0");
  // Typing in the same thread replaces the entry of the send, and with it the older time.
  EXPECT_EQ(Report("thread_id: $chat is_messaging: true"), ids["chat"] + "-3000");
  clock.Advance(1);
  EXPECT_EQ(Report(""), "");
}

TEST_F(MessagingPresenceTest, ANewThreadIsReportedUnderItsRealId) {
  ids["new"] = Call<calls::StartThread>("title: 'Trip'").value().thread_id();
  // This send and the typing after it are remembered under the temporary id.
  ASSERT_TRUE(Call<calls::SendMessage>("message { thread_id: $new }"));
  Report("thread_id: $new is_messaging: true");
  Upload();
  ids["real"] = Stored<Thread>("new").id();
  const Message sent = Listed<Message>("Message/" + ids["real"]).at(0);
  // The send's 0 remains, as the thread had no confirmed message then. The request names no
  // thread, so typing isn't refreshed.
  EXPECT_EQ(Report("refresh_only: true"), ids["real"] + "-0");
  // Typing matches under the real id and looks the time up anew, so the uploaded message now
  // counts.
  EXPECT_EQ(Report("thread_id: $real refresh_only: true"),
            ids["real"] + "-" + std::to_string(sent.created_usec()));
}

TEST_F(MessagingPresenceTest, TellsWhoElseIsTyping) {
  proto::api::SyncerResponse push;
  Session* const session = push.mutable_payloads()->add_sessions();
  *session = testing::FromText<Session>(
      ids.Expand("user_id: $friend session_id: 's' active: true now: 1000000"));
  // The same form in which this client reports itself, here sent by the friend's session.
  session->set_messaging(ids["chat"] + "-2000");
  ASSERT_TRUE(engine.application->UpdateFromNetwork(push, Source::LISTEN));
  EXPECT_THAT(Call<calls::GetMessagingUsers>("thread_id: $chat").value().messaging_users(),
              ElementsAre(HasFields(ids.Expand("user_id: $friend last_message_usec: 2000"))));
  EXPECT_THAT(Call<calls::GetMessagingUsers>("thread_id: $thread").value().messaging_users(),
              IsEmpty());
}

}  // namespace
}  // namespace syncer
