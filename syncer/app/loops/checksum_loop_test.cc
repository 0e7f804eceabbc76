/*
 * Runs the checksum loop against a loopback service, with a settable clock and a disk that can
 * fail. Apply brings the replica answers as if the service had pushed them, Script replaces what
 * the service would say to the loop's two calls, and the recorded requests and metrics show which
 * way a pass went. The tests cover the repair of a damaged root, a clock set back, shortened root
 * lists, the delay after fruitless passes and the reminders about loads. Those that need a
 * comparison soon after a match first move the clock by five minutes.
 */
#include "syncer/app/loops/checksum_loop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/app/metrics.h"
#include "testing/from_text.h"
#include "testing/loop_peer.h"
#include "testing/settable_clock.h"
#include "testing/test_engine.h"

namespace syncer::testing {
namespace {

using proto::api::ChecksumRequest;
using proto::api::SyncerResponse;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

constexpr char kFilterPath[] = "/2/checksum-filter";
constexpr char kSyncPath[] = "/2/checksum";
// The loop calls a time recent only if it is less than this old, so advancing by exactly this much
// is enough.
constexpr int64_t kQuietUsec = 300'000'000;
const std::string kFirst = TestId(proto::id::THREAD, 1, "AAA");
const std::string kSecond = TestId(proto::id::THREAD, 1, "BBB");

class ChecksumLoopTest : public ::testing::Test {
 protected:
  // Started but not yet scheduled: passes run when a test asks for them.
  ChecksumLoopTest() { loop_.Start(); }

  void Apply(const SyncerResponse& response) {
    EXPECT_TRUE(engine_.application->UpdateFromNetwork(response, Source::LISTEN));
  }
  // Another client edits the threads.
  void Push() {
    Apply(service_.Put(
        FromText<Payload>("threads { id: '" + kFirst + "' } threads { id: '" + kSecond + "' }")));
  }
  void Script(const std::string& path, const std::string& response) {
    service_.server().Script(
        path, {.body = FromText<SyncerResponse>(response).SerializePartialAsString()});
  }

  std::vector<ChecksumRequest> Requests(const std::string& path) {
    std::vector<ChecksumRequest> requests;
    for (const auto& request : service_.server().Requests(path)) {
      requests.emplace_back().ParsePartialFromString(request.body);
    }
    return requests;
  }
  static std::vector<std::string> RootIds(const ChecksumRequest& request) {
    std::vector<std::string> ids;
    for (const auto& root : request.root_data()) ids.push_back(root.root_id());
    return ids;
  }

  // Those recorded since the last call, with their argument.
  std::vector<std::string> Metrics() {
    proto::api::RecordMetricsRequest request;
    // Taking the request empties the record, so each check sees only what happened since the one
    // before.
    engine_.application->metrics()->TakeRequest(&request);
    std::vector<std::string> names;
    for (const auto& metric : request.metrics()) {
      names.push_back(metric.name());
      if (metric.arguments_size() > 0) names.back() += " " + metric.arguments(0).value();
    }
    return names;
  }

  SettableClock clock_;
  LoopbackService service_;
  TestEngine engine_{&service_};
  TestDatabase& database_ = engine_.database;
  ChecksumLoop loop_{engine_.api.get(), database_.database.get(), &engine_.host,
                     engine_.application->metrics()};
};

TEST_F(ChecksumLoopTest, FindsAndHealsADamagedRoot) {
  Push();
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 20);
  // One match is recorded before the service is asked, as the checksums agree already, and one
  // after it named no roots.
  EXPECT_THAT(Metrics(), ElementsAre("checksum_match", "checksum_match"));

  Thread thread;
  ASSERT_TRUE(database_->LoadObject(kSecond, &thread, false));
  // The service knows no title for this thread, so a title in the replica marks the damage, and
  // its absence at the end the repair.
  thread.set_title("Damaged");
  database_.Store(thread);
  ASSERT_TRUE(database_->storage()->ForceResync(proto::id::THREAD, [](const Object& object) {
    return static_cast<const Thread&>(object).id() == kSecond;
  }));
  ASSERT_TRUE(database_->ChecksumsDiffer());

  // So soon after a match, a push may still bring what differs.
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 20);
  // Both belong to the first pass, which had no base and sent its full list twice; the second pass
  // sent nothing.
  EXPECT_THAT(Requests(kFilterPath), ::testing::SizeIs(2));
  clock_.Advance(kQuietUsec);
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 20);
  ASSERT_EQ(Requests(kSyncPath).size(), 1u);
  EXPECT_THAT(RootIds(Requests(kSyncPath)[0]), ElementsAre(kSecond));
  EXPECT_THAT(Metrics(), ElementsAre("checksum_match"));
  EXPECT_FALSE(database_->ChecksumsDiffer());
  ASSERT_TRUE(database_->LoadObject(kSecond, &thread, false));
  EXPECT_FALSE(thread.has_title());
}

TEST_F(ChecksumLoopTest, AClockSetBackDelaysNoComparison) {
  Push();
  LoopPeer::RunPass(&loop_);
  // Gives the replica a checksum of the service that its own roots don't add up to, which makes
  // the two differ without touching a root.
  Apply(FromText<SyncerResponse>("compound_recipe3_checksum: 1"));
  // One microsecond puts the last match in the future. Were that taken for recent, the loop would
  // sit out the quiet time.
  clock_.Advance(-1);
  const size_t before = Requests(kFilterPath).size();
  LoopPeer::RunPass(&loop_);
  EXPECT_GT(Requests(kFilterPath).size(), before);
}

TEST_F(ChecksumLoopTest, SendsOnlyRootsThatChangedSinceTheLastComparison) {
  Push();
  LoopPeer::RunPass(&loop_);
  // Changes the checksum of one root only, while the replica still matches. The next pass asks
  // because the last comparison is five minutes old.
  Apply(service_.Put(FromText<Payload>("threads { id: '" + kSecond + "' }")));
  clock_.Advance(kQuietUsec);
  LoopPeer::RunPass(&loop_);
  const auto full = Requests(kFilterPath).at(0);
  EXPECT_THAT(RootIds(full), ElementsAre(kFirst, kSecond));
  EXPECT_FALSE(full.has_filter_base_checksum());
  const auto filtered = Requests(kFilterPath).back();
  EXPECT_THAT(RootIds(filtered), ElementsAre(kSecond));
  EXPECT_TRUE(filtered.has_filter_base_checksum());

  // The service has forgotten the last comparison: all roots go out at once.
  Script(kFilterPath, "filter_base_checksum_found: false");
  // Answers the repeated, full request. It offers a new base and destroys a root at once, so the
  // base must not survive the pass.
  Script(kFilterPath, "next_filter_base_checksum: 9 root_ids_to_destroy: 'CCCAA000001'");
  clock_.Advance(kQuietUsec);
  LoopPeer::RunPass(&loop_);
  EXPECT_THAT(RootIds(Requests(kFilterPath).back()), ElementsAre(kFirst, kSecond));

  // A destroyed root makes a comparison useless, even a new one.
  clock_.Advance(kQuietUsec);
  LoopPeer::RunPass(&loop_);
  EXPECT_FALSE(Requests(kFilterPath).back().has_filter_base_checksum());
}

TEST_F(ChecksumLoopTest, PausesUnlessItGetsOn) {
  const std::string found = "filter_base_checksum_found: true ";
  const std::string thread = "payloads { threads { id: 'CCCAA000001' part_checksum: 4 } } ";
  // Delays of 0 lead straight to another pass, so the delay checked here is the first real pause,
  // and the number of requests tells how many passes it took. A root that is gone takes two: the
  // first applies the answer and goes on at once, the second gets no answer and waits 20 seconds.
  const struct {
    const char* name;
    std::vector<std::string> differences;  // answers; then the service fails
    std::vector<std::string> roots;
    bool disk_fails;
    int delay;
    size_t requests;
    std::vector<std::string> metrics;
  } kCases[] = {
      {"no answer", {}, {}, false, 20, 1, {}},
      {"the service sees no difference", {found}, {}, false, 10, 1, {"checksum_loop zero"}},
      {"it isn't sure", {found + "compound_recipe3_checksum_dirty: true"}, {}, false, 10, 1, {}},
      {"a root is gone", {found + "root_ids_to_destroy: 'CCCAA000001'"}, {}, false, 20, 2, {}},
      {"that can't be applied",
       {found + thread + "root_ids_to_destroy: 'CCCAA000001'"},
       {},
       true,
       20,
       1,
       {"leveldb_write_error IO error: write refused"}},
      {"the roots don't come", {found + "root_ids_to_sync: 'AAAAA000001'"}, {}, false, 20, 1, {}},
      {"they don't help",
       {found + "root_ids_to_sync: 'AAAAA000001'", found + "root_ids_to_sync: 'AAAAA000001'"},
       {"", ""},
       false,
       20,
       2,
       {"checksum_loop mismatch"}},
  };
  Push();
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    // No case ends in a match, so the time of the last match stays 0 and the loop compares without
    // any move of the clock.
    Apply(FromText<SyncerResponse>("compound_recipe3_checksum: 1"));
    // Replies that the previous case did not use up would otherwise answer this one.
    service_.server().ClearScripts();
    for (const std::string& answer : test.differences) Script(kFilterPath, answer);
    for (const std::string& answer : test.roots) Script(kSyncPath, answer);
    // Follows the scripted answers, so a pass too many ends without an answer and shows in the
    // number of requests.
    service_.server().Script(kFilterPath, {.status = 500});
    service_.server().Script(kSyncPath, {.status = 500});
    engine_.disk_fails = test.disk_fails;
    const size_t before = Requests(kFilterPath).size();
    EXPECT_EQ(LoopPeer::RunPass(&loop_), test.delay);
    engine_.disk_fails = false;
    EXPECT_EQ(Requests(kFilterPath).size() - before, test.requests);
    EXPECT_EQ(Metrics(), test.metrics);
  }
}

TEST_F(ChecksumLoopTest, RemindsTheServiceOfItsLoads) {
  Push();
  const auto next_request = [&](const std::string& answer) {
    Apply(FromText<SyncerResponse>("compound_recipe3_checksum: 1"));
    Script(kFilterPath, "filter_base_checksum_found: true root_ids_to_sync: '" + kFirst + "'");
    // The answer carries the replica's own checksum, so the pass ends in a match and no second one
    // follows.
    Script(kSyncPath, answer + " compound_recipe3_checksum: " +
                          std::to_string(database_->CombinedRootChecksum()));
    // Each call ends in a match and so needs the quiet time to pass before the next. That makes
    // the calls five minutes apart, which the expectations on expiry count on.
    clock_.Advance(kQuietUsec);
    LoopPeer::RunPass(&loop_);
    // This was sent before the scripted answer arrived, so what an answer changes shows in the
    // following call.
    return Requests(kSyncPath).back().root_data(0);
  };
  const std::string state =
      "load_object_states { id: '" + kFirst + "' user_action_id: 'load' user_action_sequence: 1 }";
  EXPECT_FALSE(next_request(state).has_user_action_id());
  const proto::api::RootData reminder = next_request("");
  EXPECT_EQ(reminder.user_action_id(), "load");
  EXPECT_EQ(reminder.user_action_sequence(), 2);
  // The state was named two calls ago, exactly ten minutes, and is still sent; repeating it has
  // not renewed its time. One call later it is gone, but that call's answer names it afresh.
  EXPECT_TRUE(next_request("").has_user_action_id());
  EXPECT_FALSE(next_request(state).has_user_action_id()) << "after more than ten minutes";
  EXPECT_TRUE(next_request("load_object_ids_to_delete: '" + kFirst + "'").has_user_action_id());
  // The state was last named ten minutes ago and would still be kept by age, so its absence is due
  // to the deletion.
  EXPECT_FALSE(next_request("").has_user_action_id());
}

}  // namespace
}  // namespace syncer::testing
