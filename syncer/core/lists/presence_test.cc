/*
 * Drives Presence with made-up sessions on a clock that the tests move by hand, so each age limit
 * can be hit to the second. The fixture's Apply sends one payload and gives back the ids it
 * reported; ActiveUsers then asks what was stored. Most tests go through these two and compare
 * what a step tells with what it leaves behind. The last one reads from one thread while another
 * writes.
 */
#include "syncer/core/lists/presence.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "syncer.pb.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/store/changes.h"
#include "testing/settable_clock.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

constexpr char kSelf[] = "self";
// The clock is moved in microseconds, the unit of timestamp().
constexpr int64_t kSecond = 1000000;

class PresenceTest : public ::testing::Test {
 protected:
  // Active and just now, so it counts at once. active2 stays unset, and tests that need it set it
  // themselves. now is in milliseconds, hence the division.
  static Session MakeSession(const std::string& user_id, const std::string& session_id,
                             const std::string& thread_id) {
    Session session;
    session.set_user_id(user_id);
    session.set_session_id(session_id);
    session.set_thread_id(thread_id);
    session.set_active(true);
    session.set_now(timestamp() / 1000);
    return session;
  }

  // Gives the ids that the step reports.
  std::set<std::string> Apply(const Session& session) {
    Payload payload;
    *payload.add_sessions() = session;
    return Apply(payload);
  }

  // A new Changes for each call, so the result holds this step alone and nothing from earlier
  // ones.
  std::set<std::string> Apply(const Payload& payload) {
    Changes changes(Source::NOTIFY);
    presence_.ApplyPayload(payload.sessions(), payload.presence_updates(), &changes);
    return PresenceIds(changes);
  }

  // A set, so an id that several sessions report is compared once.
  static std::set<std::string> PresenceIds(const Changes& changes) {
    ChangesData data;
    changes.Serialize(&data);
    return {data.presence_ids().begin(), data.presence_ids().end()};
  }

  std::set<std::string> ActiveUsers(const std::string& object_id) {
    std::set<std::string> users;
    presence_.GetActiveUsers(object_id, &users);
    return users;
  }

  SettableClock clock_;
  Presence presence_{kSelf};
};

// The ages stand on both sides of each limit: 19 and 20 for active, 60 and 61 for stale, 299 and
// 300 for reachable. The age of -5 is a clock ahead of ours, which counts as fresh.
TEST_F(PresenceTest, SessionsAndUsersAge) {
  struct Case {
    int age;
    bool active, stale, reachable;
  };
  for (const Case& c :
       {Case{-5, true, false, true}, Case{19, true, false, true}, Case{20, false, false, true},
        Case{60, false, false, true}, Case{61, false, true, true}, Case{299, false, true, true},
        Case{300, false, true, false}}) {
    SCOPED_TRACE(c.age);
    const int64_t then = timestamp() / 1000 - c.age * 1000;
    Session session;
    session.set_now(then);
    // A recent time alone isn't enough: neither flag is set yet.
    EXPECT_FALSE(Presence::IsActiveOrActive2(session));
    session.set_active2(true);
    // Only active2 is set, so IsActive stays false at every age while the combined test follows
    // the age.
    EXPECT_FALSE(Presence::IsActive(session));
    EXPECT_EQ(Presence::IsActiveOrActive2(session), c.active);
    EXPECT_EQ(Presence::IsStale(session), c.stale);
    UserPresence user;
    user.set_last_reachable(then);
    EXPECT_EQ(Presence::IsReachable(user), c.reachable);
  }
  // Without a time there is no age, so even a session marked active is neither stale nor active.
  Session timeless;
  timeless.set_active(true);
  EXPECT_FALSE(Presence::IsStale(timeless) || Presence::IsActiveOrActive2(timeless));
}

TEST_F(PresenceTest, AUserMovesBetweenObjects) {
  Session session = MakeSession("Ann", "1", "ThreadAAAAA");
  // The last piece is shorter than an id and must not show up among the reported ones.
  session.set_folder_union("FolderAAAAA/FolderBBBBB/Fold");
  EXPECT_THAT(Apply(session),
              UnorderedElementsAre("Ann", "ThreadAAAAA", "FolderAAAAA", "FolderBBBBB"));
  EXPECT_THAT(ActiveUsers("FolderBBBBB"), ElementsAre("Ann"));

  session.set_thread_id("ThreadBBBBB");
  session.set_folder_union("FolderBBBBB");
  // The places that were left are reported from the stored session, which is why ThreadAAAAA and
  // FolderAAAAA are here though the new session doesn't name them.
  EXPECT_THAT(Apply(session), UnorderedElementsAre("Ann", "ThreadAAAAA", "ThreadBBBBB",
                                                   "FolderAAAAA", "FolderBBBBB"));
  EXPECT_THAT(ActiveUsers("ThreadAAAAA"), IsEmpty());
  EXPECT_THAT(ActiveUsers("FolderAAAAA"), IsEmpty());
  EXPECT_THAT(ActiveUsers("ThreadBBBBB"), ElementsAre("Ann"));
  EXPECT_THAT(ActiveUsers("FolderBBBBB"), ElementsAre("Ann"));

  // A copy that comes late tells who it was about, and changes nothing.
  session.set_thread_id("ThreadCCCCC");
  // 61000 milliseconds make the copy 61 seconds old, just over the limit of 60. It is reported but
  // never stored, so ThreadBBBBB isn't among the ids and Ann stays there.
  session.set_now(session.now() - 61000);
  EXPECT_THAT(Apply(session), UnorderedElementsAre("Ann", "ThreadCCCCC", "FolderBBBBB"));
  EXPECT_THAT(ActiveUsers("ThreadBBBBB"), ElementsAre("Ann"));
}

TEST_F(PresenceTest, OthersAreActiveWhenAnotherPersonOrWindowIs) {
  Apply(MakeSession(kSelf, "1", "ThreadAAAAA"));
  // One window of the user's own counts as the asking one; it takes the second to make the answer
  // true.
  EXPECT_FALSE(presence_.HasOtherActiveSessions("ThreadAAAAA"));
  Apply(MakeSession(kSelf, "2", "ThreadAAAAA"));
  EXPECT_TRUE(presence_.HasOtherActiveSessions("ThreadAAAAA"));
  Apply(MakeSession("Ann", "1", "ThreadBBBBB"));
  EXPECT_TRUE(presence_.HasOtherActiveSessions("ThreadBBBBB"));
  EXPECT_FALSE(presence_.HasOtherActiveSessions("ThreadCCCCC"));

  // Sessions without a thread are on no object, not all on one without an id.
  for (const char* window : {"3", "4"}) {
    Session session = MakeSession(kSelf, window, "");
    // An empty thread id would still be a set one. Clearing it gives a session with no thread,
    // whose thread_id() reads as empty all the same.
    session.clear_thread_id();
    Apply(session);
  }
  EXPECT_FALSE(presence_.HasOtherActiveSessions(""));

  // At exactly 20 seconds the sessions are no longer active, though they are still stored.
  clock_.Advance(20 * kSecond);
  EXPECT_FALSE(presence_.HasOtherActiveSessions("ThreadAAAAA"));
  EXPECT_FALSE(presence_.HasOtherActiveSessions("ThreadBBBBB"));
}

TEST_F(PresenceTest, OldSessionsLeaveAtMostEveryFiveSeconds) {
  Apply(MakeSession("Ann", "1", "ThreadAAAAA"));
  clock_.Advance(58 * kSecond);
  // Prunes at 58 seconds, when Ann's session isn't stale yet, and so sets the time from which the
  // next five seconds count.
  Apply(Payload());
  clock_.Advance(3 * kSecond);
  // Ann is 61 seconds old and stale, but the last pruning was only 3 seconds ago, so nothing is
  // reported.
  EXPECT_THAT(Apply(Payload()), IsEmpty());
  clock_.Advance(2 * kSecond);
  // At 63 seconds the five have passed: the pruning runs, and the session is reported as it goes.
  EXPECT_THAT(Apply(Payload()), UnorderedElementsAre("Ann", "ThreadAAAAA"));
  Changes changes(Source::NOTIFY);
  // Reports each session that is still stored, so an empty result shows that the pruning had
  // removed Ann's.
  presence_.ClearSessions(&changes);
  EXPECT_TRUE(changes.empty(false));
}

TEST_F(PresenceTest, ADisconnectForgetsSessionsButNotWhoIsReachable) {
  Session session = MakeSession("Ann", "1", "ThreadAAAAA");
  // Ann's session is on ThreadAAAAA, so ThreadBBBBB can come into the reported ids only through
  // this text.
  session.set_messaging("ThreadBBBBB-42");
  Payload payload;
  *payload.add_sessions() = session;
  *payload.add_sessions() = MakeSession("Bob", "1", "ThreadAAAAA");
  UserPresence* const user = payload.add_presence_updates();
  user->set_user_id("Ann");
  user->set_last_reachable(timestamp() / 1000);
  Apply(payload);
  EXPECT_TRUE(presence_.IsOnline("Ann") && presence_.IsOnline("Bob"));

  Changes changes(Source::NOTIFY);
  presence_.ClearSessions(&changes);
  EXPECT_THAT(PresenceIds(changes),
              UnorderedElementsAre("Ann", "Bob", "ThreadAAAAA", "ThreadBBBBB"));
  EXPECT_THAT(ActiveUsers("ThreadAAAAA"), IsEmpty());
  // Ann's session is gone like Bob's, but her last_reachable is fresh. Bob has nothing else to
  // show for him.
  EXPECT_TRUE(presence_.IsOnline("Ann"));
  EXPECT_FALSE(presence_.IsOnline("Bob"));
  EXPECT_TRUE(presence_.IsOnline(kSelf));
}

TEST_F(PresenceTest, TellsWhoIsWritingInAThread) {
  std::map<std::string, int64_t> values;
  // A piece without a dash and one whose value isn't a number both give 0.
  Presence::ParseMessaging("t1-42,t2,t3-x", &values);
  EXPECT_THAT(values, ElementsAre(Pair("t1", 42), Pair("t2", 0), Pair("t3", 0)));

  Session ann = MakeSession("Ann", "1", "ThreadAAAAA");
  ann.set_messaging("ThreadBBBBB,ThreadAAAAA-7");
  Apply(ann);
  Session bob = MakeSession("Bob", "1", "ThreadAAAAA");
  bob.set_messaging("ThreadAAAAA");
  // Bob names the thread as well, but GetMessagingUsers goes by active() alone, so he must not be
  // listed.
  bob.set_active(false);
  bob.set_active2(true);
  Apply(bob);
  std::map<std::string, int64_t> users;
  presence_.GetMessagingUsers("ThreadAAAAA", &users);
  EXPECT_THAT(users, ElementsAre(Pair("Ann", 7)));
}

TEST_F(PresenceTest, SumsUpAUsersSessions) {
  Payload payload;
  const auto add = [&payload](const char* window, const char* document_id, bool editing,
                              proto::http::Device_Type device) {
    Session session = MakeSession("Ann", window, "ThreadAAAAA");
    // GetPresenceInfo counts a session only when both flags are set, and MakeSession sets just the
    // first.
    session.set_active2(true);
    session.set_mode(Session::DOCUMENT_MODE);
    session.set_document_id(document_id);
    session.set_editing(editing);
    session.set_device(device);
    *payload.add_sessions() = session;
  };
  add("1", "DocumentAAA", true, proto::http::Device::WINDOWS);
  add("2", "DocumentBBB", false, proto::http::Device::WEB);
  UserPresence* const user = payload.add_presence_updates();
  user->set_user_id("Ann");
  // last_active doesn't make her reachable, so being online rests on the sessions alone and ends
  // with them.
  user->set_last_active(timestamp() / 1000);
  Apply(payload);

  Presence::Info info;
  presence_.GetPresenceInfo("Ann", &info);
  EXPECT_TRUE(info.online);
  // Windows ranks 4 and the web 3, so the second session doesn't replace the device.
  EXPECT_EQ(info.device, proto::http::Device::WINDOWS);
  EXPECT_THAT(info.editing_document_ids, ElementsAre("DocumentAAA"));
  EXPECT_THAT(info.active_document_ids, ElementsAre("DocumentBBB"));

  clock_.Advance(20 * kSecond);
  // GetPresenceInfo only adds to what it is given: without a new Info the earlier online and
  // documents would remain.
  info = Presence::Info();
  presence_.GetPresenceInfo("Ann", &info);
  EXPECT_FALSE(info.online);
  EXPECT_EQ(info.last_online, timestamp() / 1000000 - 20);
}

TEST_F(PresenceTest, ThreadsReadBesideAWriter) {
  Apply(MakeSession("Ann", "1", "ThreadAAAAA"));
  // Each write swaps the session in place under the lock, so a reader never finds Ann without one.
  std::thread writer([this] {
    for (int i = 0; i < 2000; ++i) {
      Apply(MakeSession("Ann", "1", i % 2 == 0 ? "ThreadBBBBB" : "ThreadAAAAA"));
    }
  });
  for (int i = 0; i < 2000; ++i) ASSERT_TRUE(presence_.IsOnline("Ann"));
  writer.join();
  // The last round has i = 1999, which is odd, so Ann ends on ThreadAAAAA and her entry under
  // ThreadBBBBB is gone.
  EXPECT_TRUE(presence_.HasOtherActiveSessions("ThreadAAAAA"));
  EXPECT_FALSE(presence_.HasOtherActiveSessions("ThreadBBBBB"));
}

}  // namespace
}  // namespace syncer::testing
