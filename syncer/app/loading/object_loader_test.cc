/*
 * Drives ObjectLoader through a real engine against a loopback service whose answers can be
 * scripted, held back or made to fail. The tests compare three things: what the caller receives,
 * which requests reached the service, and which metrics were recorded. Holding an answer fixes the
 * moment at which a load is seen half done, so the tests need no sleeps.
 */
#include "syncer/app/loading/object_loader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/app/handlers/handlers.h"
#include "syncer/core/store/changes.h"
#include "testing/from_text.h"
#include "testing/metric_names.h"
#include "testing/test_engine.h"
#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

using proto::handlers::LoadObject;
using ::testing::Contains;
using ::testing::ElementsAre;

const std::string kPath = "/2/load-object";
const std::string kThread = TestId(proto::id::THREAD, 0);
const std::string kMessage = TestId(proto::id::MESSAGE, 0);
const std::string kOtherThread = TestId(proto::id::THREAD, 0, "BBB");

// Two documents, the first one with a message. Neither is in the replica.
class ObjectLoaderTest : public ::testing::Test {
 protected:
  ObjectLoaderTest() {
    Payload payload;
    for (const auto& [id, secret_path] : {std::pair(kThread, "one"), {kOtherThread, "two"}}) {
      Thread* const thread = payload.add_threads();
      thread->set_id(id);
      thread->set_secret_path(secret_path);
    }
    Message* const message = payload.add_messages();
    message->set_id(kMessage);
    message->set_thread_id(kThread);
    service_.Put(payload);
  }

  bool Await(const std::string& object_id, const std::string& secret_path,
             LoadObject::Stage stage) {
    // Cleared first, so that whatever a test finds here came from this call.
    response_.Clear();
    changes_ = Changes(Changes::kLocalStep);
    return engine_.application->handlers()->object_loader()->Await(
        "action", object_id, secret_path, stage, &response_, &changes_, 180.0);
  }

  void ScriptAnswer(const std::string& text) {
    const auto answer = FromText<proto::api::ObjectResponse>(text);
    // The partial form lets a test leave out required fields.
    service_.server().Script(kPath, {.body = answer.SerializePartialAsString()});
  }

  std::vector<proto::api::ObjectRequest> Requests() {
    std::vector<proto::api::ObjectRequest> requests;
    for (const auto& request : service_.server().Requests(kPath)) {
      requests.emplace_back().ParsePartialFromString(request.body);
    }
    return requests;
  }

  std::vector<std::string> TakeMetrics() { return TakeMetricNames(engine_.application->metrics()); }

  LoopbackService service_;
  // Comes after service_, which it points to, and so is destroyed before it.
  TestEngine engine_{&service_};
  proto::handlers::LoadObject_Response response_;
  Changes changes_{Changes::kLocalStep};
};

TEST_F(ObjectLoaderTest, CallersShareALoadInParts) {
  // One object per part: the thread comes in the first and its message in the second, which is
  // held.
  service_.set_chunk_size(1);
  service_.server().Script(kPath, {});
  service_.server().Script(kPath, {.held = true});
  EXPECT_TRUE(Await(kThread, "", LoadObject::FIRST_CHUNK_APPLIED));
  EXPECT_EQ(response_.object_id(), kThread);
  EXPECT_EQ(changes_.data().threads_size(), 1);
  EXPECT_EQ(changes_.data().messages_size(), 0);
  // Joins the load that is still running, which is why the service sees two requests in all and
  // not three or four.
  EXPECT_TRUE(Await(kThread, "", LoadObject::FIRST_CHUNK_APPLIED));
  service_.server().WaitForRequests(kPath, 2);
  EXPECT_EQ(Requests().size(), 2u);

  service_.server().Release();
  EXPECT_TRUE(WaitUntil([&] { return engine_.database->HasObject(kMessage, false); }));
}

TEST_F(ObjectLoaderTest, ACompleteLoadReportsItsLastPart) {
  service_.set_chunk_size(1);
  EXPECT_TRUE(Await(kThread, "", LoadObject::COMPLETE));
  EXPECT_EQ(response_.object_id(), kThread);
  // The thread came with the first part, whose changes the second part's have replaced.
  EXPECT_EQ(changes_.data().threads_size(), 0);
  EXPECT_EQ(changes_.data().messages_size(), 1);
}

TEST_F(ObjectLoaderTest, SecretPathsAreLoadsOfTheirOwn) {
  service_.server().Script(kPath, {.held = true});
  // A request is at this stage from the moment it is made, so the call returns while the answer is
  // held.
  EXPECT_TRUE(Await("", "one", LoadObject::STARTED));
  service_.server().WaitForRequests(kPath, 1);
  // Completes while the load of "one" hangs, as the two paths are separate keys with a thread
  // each.
  EXPECT_TRUE(Await("", "two", LoadObject::COMPLETE));
  EXPECT_EQ(response_.object_id(), kOtherThread);
  service_.server().Release();
  EXPECT_TRUE(Await("", "one", LoadObject::COMPLETE));
  EXPECT_EQ(response_.object_id(), kThread);
}

// An error that may pass is met with one more try, from the start.
TEST_F(ObjectLoaderTest, TriesAgainOnce) {
  // Gives the replica a checksum of 5 for the thread, which the second request has to send back.
  Thread stored;
  stored.set_id(kThread);
  stored.set_sequence(1);
  stored.set_part_checksum(5);
  engine_.database.Store(stored);
  const std::string busy = "error { message: 'Busy' should_retry: true }";
  // The first answer promises more and challenges the thread, the second is an error, and the
  // third is the service's own.
  ScriptAnswer("id: '" + kThread + "' challenge_ids: '" + kThread +
               "' syncer_response { more_data: true }");
  ScriptAnswer(busy);
  EXPECT_TRUE(Await(kThread, "", LoadObject::COMPLETE));
  EXPECT_THAT(TakeMetrics(), ElementsAre("load_object", "load_object", "load_object_retry",
                                         "load_object", "load_object_complete"));

  const auto requests = Requests();
  ASSERT_EQ(requests.size(), 3u);
  EXPECT_GT(requests[0].group_data_size(), 0);
  // The first request leaves the sequence unset, while the retry sets it to 0 explicitly; the
  // presence checks tell the two apart.
  EXPECT_FALSE(requests[0].has_user_action_sequence());
  EXPECT_EQ(requests[1].group_data_size(), 0);
  ASSERT_EQ(requests[1].element_data_size(), 1);
  EXPECT_EQ(requests[1].element_data(0).part_checksum(), 5u);
  EXPECT_EQ(requests[1].user_action_sequence(), 1);
  EXPECT_EQ(requests[2].group_data_size(), 0);
  EXPECT_EQ(requests[2].element_data_size(), 0);
  EXPECT_TRUE(requests[2].has_user_action_sequence());
  EXPECT_EQ(requests[2].user_action_sequence(), 0);

  // Each load counts its own retries, so this one gets a retry again. The second error ends it
  // without a load_object_failure.
  ScriptAnswer(busy);
  ScriptAnswer(busy);
  EXPECT_FALSE(Await(kOtherThread, "", LoadObject::COMPLETE));
  EXPECT_THAT(TakeMetrics(), ElementsAre("load_object", "load_object_retry", "load_object",
                                         "load_object_timeout"));
}

TEST_F(ObjectLoaderTest, TheCallerLearnsWhyItFailed) {
  EXPECT_FALSE(Await("", "no such path", LoadObject::COMPLETE));
  EXPECT_EQ(response_.error_message(), "Not found");
  // No time ran out here: the timeout is recorded because the load ended before it was complete.
  EXPECT_THAT(TakeMetrics(),
              ElementsAre("load_object", "load_object_failure", "load_object_timeout"));

  engine_.disk_fails = true;
  EXPECT_FALSE(Await(kThread, "", LoadObject::COMPLETE));
  // The id is there although nothing was stored, since the result is filled in before the failed
  // write ends the load.
  EXPECT_EQ(response_.object_id(), kThread);
  EXPECT_TRUE(changes_.leveldb_write_error());
  engine_.disk_fails = false;
  EXPECT_THAT(TakeMetrics(), Contains("load_object_failure"));

  service_.server().Script(kPath, {.status = 500});
  EXPECT_FALSE(Await(kThread, "", LoadObject::COMPLETE));
  // The failed load has ended and is pruned, so this call starts a new one.
  EXPECT_TRUE(Await(kThread, "", LoadObject::COMPLETE));
}

TEST_F(ObjectLoaderTest, StopEndsLoads) {
  service_.server().Script(kPath, {.held = true});
  EXPECT_TRUE(Await(kThread, "", LoadObject::STARTED));
  service_.server().WaitForRequests(kPath, 1);
  engine_.application->StopUpdating(false, false);
  // Even the first stage, which any running load has reached, is refused while the loader is
  // stopped.
  EXPECT_FALSE(Await(kThread, "", LoadObject::STARTED));
  service_.server().Release();

  engine_.application->StartUpdating(false);
  EXPECT_TRUE(Await(kThread, "", LoadObject::COMPLETE));
}

}  // namespace
}  // namespace syncer::testing
