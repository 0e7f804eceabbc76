/*
 * Tests the inbox download through Application::UpdateInbox, against a loopback service that cuts
 * the inbox into three parts. Most tests hold the second part, which leaves the download at a
 * known point: AAA is stored, BBB and CCC are not. From there they let it go on, make the disk
 * fail or stop the application.
 */
#include "syncer/app/loading/partial_handler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/metric_names.h"
#include "testing/test_engine.h"
#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;

const std::string kPartial = "/2/partial";
const std::string kZeroPartial = "/2/zero-partial";

// An inbox of three documents that comes in three parts.
class PartialHandlerTest : public ::testing::Test {
 protected:
  PartialHandlerTest() {
    Payload payload;
    for (const char* root : {"AAA", "BBB", "CCC"}) {
      payload.add_threads()->set_id(TestId(proto::id::THREAD, 0, root));
    }
    service_.Put(payload);
    // One thread per part, so three threads make three requests, numbered 0 to 2.
    service_.set_chunk_size(1);
    Progress();
  }

  // Has the account fetch its inbox in parts.
  void Progress() {
    engine_.application->set_progressive_inbox_account_id(engine_.database.user_id);
  }

  // Has the second part wait for Release.
  void HoldSecondPart() {
    // The empty script lets the first answer through, so that the hold falls on the second
    // request.
    service_.server().Script(kZeroPartial, {});
    service_.server().Script(kZeroPartial, {.held = true});
  }

  bool Has(const std::string& root) const {
    return engine_.database->HasObject(TestId(proto::id::THREAD, 0, root), false);
  }

  bool WaitForMetric(const std::string& name) {
    return WaitUntil([&] {
      // Each look takes the names recorded so far, so a test can't check them again afterwards.
      const std::vector<std::string> names = TakeMetricNames(engine_.application->metrics());
      return std::count(names.begin(), names.end(), name) > 0;
    });
  }

  std::vector<proto::api::PartialRequest> Requests(const std::string& path) {
    std::vector<proto::api::PartialRequest> requests;
    for (const auto& request : service_.server().Requests(path)) {
      requests.emplace_back().ParsePartialFromString(request.body);
    }
    return requests;
  }

  LoopbackService service_;
  TestEngine engine_{&service_};
};

TEST_F(PartialHandlerTest, TheCallerGoesOnAfterTheFirstPart) {
  HoldSecondPart();
  EXPECT_TRUE(engine_.application->UpdateInbox(true));
  EXPECT_TRUE(Has("AAA"));
  // Holds because the second answer waits for Release, however fast the download thread is.
  EXPECT_FALSE(Has("BBB"));
  service_.server().Release();
  ASSERT_TRUE(WaitForMetric("partial_v1_complete"));
  EXPECT_TRUE(Has("BBB"));
  EXPECT_TRUE(Has("CCC"));

  const auto requests = Requests(kZeroPartial);
  ASSERT_EQ(requests.size(), 3u);
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(requests[i].user_initiated());
    EXPECT_EQ(requests[i].user_action_id().size(), 32u);
    // All parts belong to one action: the id stays the same and only the sequence counts up.
    EXPECT_EQ(requests[i].user_action_id(), requests[0].user_action_id());
    EXPECT_EQ(requests[i].user_action_sequence(), i);
  }

  // From now on only what has changed comes.
  EXPECT_TRUE(engine_.application->UpdateInbox(false));
  // The stored inbox has given the replica a position above zero, which sends this update to the
  // other path.
  ASSERT_EQ(Requests(kPartial).size(), 1u);
  EXPECT_GT(Requests(kPartial)[0].min_updated_usec(), 0);
}

// The parts after it would take the position past what it held.
TEST_F(PartialHandlerTest, APartThatIsNotStoredEndsTheDownload) {
  HoldSecondPart();
  EXPECT_TRUE(engine_.application->UpdateInbox(false));
  // Makes sure that the first part is stored and the second asked for, so that the disk failure
  // hits the second.
  service_.server().WaitForRequests(kZeroPartial, 2);
  engine_.disk_fails = true;
  service_.server().Release();
  ASSERT_TRUE(WaitForMetric("partial_v1_failure"));
  engine_.disk_fails = false;
  EXPECT_FALSE(Has("BBB"));
  // A third request would show that the download went on after the part it could not store.
  EXPECT_EQ(Requests(kZeroPartial).size(), 2u);

  EXPECT_TRUE(engine_.application->UpdateInbox(false));
  ASSERT_TRUE(WaitForMetric("partial_v1_complete"));
  EXPECT_TRUE(Has("BBB"));
  EXPECT_TRUE(Has("CCC"));
}

TEST_F(PartialHandlerTest, AStopHalfWayLosesNothing) {
  HoldSecondPart();
  EXPECT_TRUE(engine_.application->UpdateInbox(false));
  service_.server().WaitForRequests(kZeroPartial, 2);
  engine_.application->StopUpdating(false, false);
  // Refused without a request to the service, as the count below shows.
  EXPECT_FALSE(engine_.application->UpdateInbox(false));
  EXPECT_EQ(Requests(kZeroPartial).size(), 2u);
  service_.server().Release();
  // The held answer was released after the stop, so it must not reach the replica.
  EXPECT_FALSE(Has("BBB"));

  engine_.Restart();
  // Comes before StartUpdating, so that the account is set by the time updating begins.
  Progress();
  engine_.application->StartUpdating(true);
  EXPECT_TRUE(WaitUntil([&] { return Has("BBB") && Has("CCC"); }));
}

TEST_F(PartialHandlerTest, AFailureIsTheCallersToo) {
  service_.server().Script(kZeroPartial, {.status = 500});
  EXPECT_FALSE(engine_.application->UpdateInbox(false));
  // The last name comes from the caller, which was waiting for a first part that the ended
  // download never applied.
  EXPECT_THAT(TakeMetricNames(engine_.application->metrics()),
              ElementsAre("partial_v1", "partial_v1_failure", "partial_v1_timeout"));
}

}  // namespace
}  // namespace syncer::testing
