/*
 * Checks how threads, messages, observations and signals are marked as read or seen. Most records
 * are stored directly in the database with chosen sequences, because the outcome depends on
 * comparing them. Hooks in the database make single reads or scans fail, and one of them slips
 * changes in while a scan is running. The expected dirty numbers also show what is not marked,
 * which matters where a change is only local.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <utility>

#include "testing/has_fields.h"
#include "testing/settable_clock.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::HasFields;
using ::testing::IsEmpty;
using testing::TestId;

class ReadStateTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // Past the service, which would give sequences of its own.
  template <typename Record>
  void Store(const std::string& text) {
    // Writes the whole record, so storing the same id again replaces what was there.
    engine.database.Store(testing::FromText<Record>(ids.Expand(text)));
  }

  // An unread thread, whose newest message has the sequence 5.
  void StoreUnread(const std::string& name, const std::string& more) {
    // A name gets its id only once, so a second call with the same name overwrites the thread
    // instead of adding one. MarkingAllUndoesNothingThatCameDuringItsScan relies on it.
    if (ids[name].empty()) ids[name] = TestId(proto::id::THREAD, ++threads_);
    Store<Thread>("id: $" + name + R"( unread_count: 1 inbox_record { read_state: UNREAD
        sidebar_read_state: REPLIED new_badge: true snippet_message { sequence: 5 } } )" +
                  more);
  }

  // Stands still, so every time stamped in these tests is 7000.
  const SettableClock clock{7000};

 private:
  int threads_ = 0;
};

TEST_F(ReadStateTest, ReadingAThreadStampsItsTenNewestMessages) {
  Store<Thread>(R"(id: $chat unread_count: 12 seen_message_sequence: 1 inbox_record {
      read_state: REPLIED sidebar_read_state: UNREAD new_badge: true read_by_all: true })");
  // Twelve messages with the sequences 2 to 13, all dated after the $message that $chat already
  // has, which makes thirteen.
  for (int i = 2; i <= 13; ++i) {
    ids["next"] = TestId(proto::id::MESSAGE, i, "Cha");
    Store<Message>("id: $next root_id: $chat thread_id: $chat sequence: " + std::to_string(i) +
                   " created_usec: " + std::to_string(2000 + i));
  }
  ASSERT_TRUE(Call<calls::ThreadMarkAsRead>("thread_id: $chat"));
  // The marks are those of the seen sequence, the unread count and the inbox record. REPLIED
  // survives the reading.
  EXPECT_THAT(Stored<Thread>("chat"), HasFields("seen_message_sequence: 13 dirty: [16, 13, 17] "
                                                "inbox_record { read_state: REPLIED }"));
  EXPECT_FALSE(Stored<Thread>("chat").has_unread_count());
  const std::vector<Message> messages = Listed<Message>("Message/" + ids["chat"]);
  ASSERT_EQ(messages.size(), 13u);
  for (size_t i = 0; i < messages.size(); ++i) {
    // The list starts with the oldest. The first three, $message and the sequences 2 and 3, lie
    // beyond the ten newest and stay unstamped, though 2 and 3 are above the seen sequence of 1.
    EXPECT_EQ(messages[i].read_usec(), i < 3 ? 0 : 7000) << i;
    EXPECT_THAT(messages[i].dirty(), IsEmpty());
  }

  // 13 is seen already, so this call finds nothing to do.
  ASSERT_TRUE(Call<calls::ThreadMarkAsRead>("thread_id: $chat"));
  EXPECT_THAT(changes.ids(), IsEmpty());
}

TEST_F(ReadStateTest, AChangeToAMessageThatWasReadCountsButIsNotReadAnew) {
  Store<Thread>("id: $chat seen_message_sequence: 12");
  // Sent at 12, which the thread has seen, and changed at 15, which it hasn't.
  Store<Message>(
      "id: $message root_id: $chat thread_id: $chat sent_sequence: 12 sequence: 15 "
      "created_usec: 2000");
  ASSERT_TRUE(Call<calls::ThreadMarkAsRead>("thread_id: $chat"));
  EXPECT_EQ(Stored<Thread>("chat").seen_message_sequence(), 15);
  EXPECT_FALSE(Stored<Message>("message").has_read_usec());
}

TEST_F(ReadStateTest, MarksNoThreadOfAGuestAndNoneWhoseMessageCannotBeRead) {
  Store<Thread>("id: $thread is_guest: true");
  EXPECT_FALSE(Call<calls::ThreadMarkAsRead>("thread_id: $thread"));
  // The thread itself can be read here; only its message fails, and that must be enough to refuse
  // the call.
  engine.database.db->fail_read = [&](const std::string& key) {
    return key.ends_with(ids["message"]);
  };
  EXPECT_FALSE(Call<calls::ThreadMarkAsRead>("thread_id: $chat"));
  EXPECT_FALSE(engine.database->IsDirty());
}

TEST_F(ReadStateTest, MarksAllUnreadThreadsOrThoseOfTheInbox) {
  // Empty settings leave show_in_inbox at its default, which puts the thread in the inbox.
  StoreUnread("shown", "inbox_position: 1 notification_settings {}");
  // Has an unread count of 1 but has seen sequence 5 of 5, so neither run may touch it.
  StoreUnread("seen", "inbox_position: 1 seen_message_sequence: 5");
  // Each entry misses a single condition of the inbox; the first has no position.
  const std::vector<std::string> not_in_inbox = {
      "", "inbox_position: 1 deleted: true", "inbox_position: 1 is_guest: true",
      "inbox_position: 1 notification_level: HIDDEN",
      "inbox_position: 1 notification_settings { show_in_inbox: false }"};
  std::set<std::string> other_ids;
  for (const std::string& fields : not_in_inbox) {
    const std::string name = "other" + std::to_string(other_ids.size());
    StoreUnread(name, fields);
    other_ids.insert(ids[name]);
  }

  ASSERT_TRUE(Call<calls::MarkAllThreadsRead>("inbox_only: true"));
  EXPECT_THAT(changes.ids(), ElementsAre(ids["shown"]));
  // Mark 17 of the inbox record is absent, unlike after ThreadMarkAsRead, though the record was
  // changed with the thread.
  EXPECT_THAT(Stored<Thread>("shown"), HasFields(R"(
      seen_message_sequence: 5 from_mark_all_as_read: true dirty: [16, 13, 29]
      inbox_record { sidebar_read_state: REPLIED snippet_message { sequence: 5 } })"));
  ASSERT_TRUE(Call<calls::MarkAllThreadsRead>(""));
  // Without inbox_only the others follow, and $shown is not among them, as it was read by the
  // first call.
  EXPECT_EQ(changes.ids(), other_ids);
  ASSERT_TRUE(Call<calls::MarkAllThreadsRead>(""));
  EXPECT_THAT(changes.ids(), IsEmpty());
  // The third call found no thread to mark and was recorded nevertheless.
  EXPECT_EQ(TakeMetrics(), std::vector<std::string>(3, "mark_all_threads_read"));
}

TEST_F(ReadStateTest, MarkingAllUndoesNothingThatCameDuringItsScan) {
  StoreUnread("renamed", "");
  StoreUnread("read", "");
  bool pushed = false;
  // Used as a moment in time rather than a failure: it returns false, so the scan goes on. By the
  // last thread, both others have been found unread.
  engine.database.db->fail_scan = [&](const std::string& key) {
    // The last of the threads.
    if (key.ends_with(ids["thread"]) && !std::exchange(pushed, true)) {
      StoreUnread("renamed", "title: 'Trip'");
      StoreUnread("read", "seen_message_sequence: 9");
    }
    return false;
  };
  ASSERT_TRUE(Call<calls::MarkAllThreadsRead>(""));
  // The new title survives because the edit reads the thread again and doesn't write back what the
  // scan saw.
  EXPECT_THAT(Stored<Thread>("renamed"), HasFields("title: 'Trip' seen_message_sequence: 5"));
  // 9 is above the snippet's 5, so the thread is no longer unread and isn't set back to 5.
  EXPECT_EQ(Stored<Thread>("read").seen_message_sequence(), 9);

  engine.database.db->fail_scan = [&](const std::string& key) {
    return key.ends_with(ids["chat"]);
  };
  EXPECT_FALSE(Call<calls::MarkAllThreadsRead>(""));
}

TEST_F(ReadStateTest, ObservationsOnlyRise) {
  StoreUnread("plain", "");
  // The observation must take 3, when the message was sent, and not the 8 it reached by later
  // changes.
  Store<Thread>(R"(id: $chat inbox_record { read_state: UNREAD
                                            snippet_message { sent_sequence: 3 sequence: 8 } })");
  // $plain is given twice. The explicit 2 creates its observation, and the unread thread then
  // raises that one to 5, so it stands first and only once.
  ASSERT_TRUE(Call<calls::MarkThreadsAsObserved>(R"(
      thread_ids: [$chat, $thread, $personal, $plain]
      thread_observations { thread_id: $plain observed_message_sequence: 2 })"));
  EXPECT_THAT(Stored<User>("me"), HasFields(ids.Expand(R"(dirty: [36]
      thread_observations { thread_id: $plain observed_message_sequence: 5 }
      thread_observations { thread_id: $chat observed_message_sequence: 3 })")));

  // 3 equals what is stored for $chat, and 4 is below the 5 of $plain, so the user stays
  // unchanged.
  ASSERT_TRUE(Call<calls::MarkThreadsAsObserved>(
      "thread_ids: $chat thread_observations { thread_id: $plain observed_message_sequence: 4 }"));
  EXPECT_THAT(changes.ids(), IsEmpty());
}

TEST_F(ReadStateTest, AThreadHasOneObservationUnderBothItsIds) {
  ids["new"] = Call<calls::StartThread>("title: 'Trip'").value().thread_id();
  const std::string observation = "thread_observations { thread_id: $new ";
  // Stored under the temporary id, the only one the thread has so far.
  ASSERT_TRUE(Call<calls::MarkThreadsAsObserved>(observation + "observed_message_sequence: 1 }"));
  Upload();
  ASSERT_TRUE(Call<calls::MarkThreadsAsObserved>(observation + "observed_message_sequence: 2 }"));
  ids["real"] = Stored<Thread>("new").id();
  // The second call names the temporary id again, yet it raises the existing observation and moves
  // it to the real id.
  EXPECT_THAT(Stored<User>("me").thread_observations(),
              ElementsAre(HasFields(ids.Expand("thread_id: $real observed_message_sequence: 2"))));
}

TEST_F(ReadStateTest, SignalsAreSeenReadAndUnread) {
  ids["signal"] = TestId(proto::id::SIGNAL, 1);
  ids["unknown"] = TestId(proto::id::SIGNAL, 2);
  Push("signals { id: $signal root_id: $me unseen_usec: 1 unread_usec: 1 read: false }");
  // An id that isn't stored and one of a thread come first, which shows that they don't stop the
  // signal behind them.
  const std::string request = "signal_ids: [$unknown, $chat, $signal] ";
  ASSERT_TRUE(Call<calls::MarkSignalsAsSeen>(request));
  EXPECT_THAT(Stored<Signal>("signal"),
              HasFields("unseen_usec: 0 unread_usec: 0 read: true dirty: [11, 23, 22]"));
  // Takes the marks away, so those expected below come from SetSignalsRead alone.
  Upload();
  // Without a value, read is false, so this makes the signal unread as of 7000.
  ASSERT_TRUE(Call<calls::SetSignalsRead>(request));
  EXPECT_THAT(Stored<Signal>("signal"), HasFields("read: false unread_usec: 7000 dirty: [22, 23]"));
  ASSERT_TRUE(Call<calls::SetSignalsRead>(request + "read: true"));
  EXPECT_THAT(Stored<Signal>("signal"), HasFields("read: true unread_usec: 0"));
  // The list holds only the signal, so the skipped ids changed nothing.
  EXPECT_THAT(changes.ids(), ElementsAre(ids["signal"]));
}

TEST_F(ReadStateTest, HidesTheSharePromo) {
  ASSERT_TRUE(Call<calls::HideThreadSharePromo>("thread_id: $thread"));
  EXPECT_THAT(Stored<Thread>("thread"), HasFields("share_promo_hidden: true dirty: [38]"));
}

}  // namespace
}  // namespace syncer
