/*
 * Drives the bulk download loop and a real checksum loop against a loopback service that holds
 * three payloads of one thread each. Scripted replies hold or fail single downloads, and the tests
 * then compare what the host heard of with how often a URL was requested. They cover the order of
 * downloads, the limit of two attempts, refused requests, a stop in mid-download and wake-ups that
 * race with the end of a pass.
 */
#include "syncer/app/loops/bulk_download_loop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/app/loops/checksum_loop.h"
#include "testing/from_text.h"
#include "testing/loop_peer.h"
#include "testing/settable_clock.h"
#include "testing/test_engine.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class BulkDownloadLoopTest : public ::testing::Test {
 protected:
  BulkDownloadLoopTest() {
    for (int i = 0; i < 3; ++i) {
      ids_.push_back(TestId(proto::id::THREAD, i, "AA" + std::to_string(i)));
      urls_.push_back(
          service_.AddBulkPayload(FromText<Payload>("threads { id: '" + ids_.back() + "' }")));
    }
  }

  // The objects that the host heard of, in that order.
  std::vector<std::string> Applied() const {
    std::vector<std::string> ids;
    for (const Changes& step : engine_.host.heard().changes) {
      ids.insert(ids.end(), step.ids().begin(), step.ids().end());
    }
    return ids;
  }

  size_t Requests(int i) { return service_.server().Requests("/bulk/" + std::to_string(i)).size(); }

  SettableClock clock_;
  LoopbackService service_;
  TestEngine engine_{&service_};
  // Declared before the loop that keeps a pointer to it, and so destroyed after it.
  ChecksumLoop checksum_loop_{engine_.api.get(), engine_.database.database.get(), &engine_.host,
                              engine_.application->metrics()};
  BulkDownloadLoop loop_{engine_.api.get(), engine_.database.database.get(), &engine_.host,
                         &checksum_loop_};
  std::vector<std::string> ids_;
  std::vector<std::string> urls_;
};

using BulkDownloadLoopThreadsTest = BulkDownloadLoopTest;

TEST_F(BulkDownloadLoopTest, DownloadsInOrderWhileChecksumsWait) {
  loop_.Start();
  EXPECT_EQ(LoopPeer::RunPass(&loop_), std::nullopt);
  EXPECT_EQ(LoopPeer::Settle(&checksum_loop_), 20);  // woken by the empty queue

  // Holding the first download keeps the loop in mid-pass, so that the state of the checksum loop
  // can be looked at while URLs wait.
  service_.server().Script("/bulk/0", {.held = true});
  for (const std::string& url : urls_) loop_.Enqueue(url);
  // Still queued from the line before, so it must not lead to a second request.
  loop_.Enqueue(urls_[1]);
  service_.server().WaitForRequests("/bulk/0", 1);
  EXPECT_FALSE(checksum_loop_.ScheduleNow());
  service_.server().Release();
  EXPECT_EQ(LoopPeer::Settle(&loop_), std::nullopt);
  EXPECT_THAT(Applied(), ElementsAre(ids_[0], ids_[1], ids_[2]));
  EXPECT_EQ(Requests(1), 1u);
  EXPECT_EQ(LoopPeer::Settle(&checksum_loop_), 20);

  // Its pass has ended, so the same URL is news again.
  loop_.Enqueue(urls_[1]);
  EXPECT_EQ(LoopPeer::Settle(&loop_), std::nullopt);
  EXPECT_EQ(Requests(1), 2u);
}

TEST_F(BulkDownloadLoopTest, GivesAUrlUpAfterTwoAttempts) {
  // One failure leaves the first URL its second attempt; two use up both attempts of the second
  // URL, and the loop moves on to the third.
  service_.server().Script("/bulk/0", {.status = 500});
  for (int i = 0; i < 2; ++i) service_.server().Script("/bulk/1", {.status = 500});
  for (const std::string& url : urls_) loop_.Enqueue(url);
  loop_.Start();
  EXPECT_EQ(LoopPeer::RunPass(&loop_), std::nullopt);
  EXPECT_THAT(Applied(), ElementsAre(ids_[0], ids_[2]));
  EXPECT_EQ(Requests(1), 2u);
}

TEST_F(BulkDownloadLoopTest, RefusedRequestsCostNoUrl) {
  for (const std::string& url : urls_) loop_.Enqueue(url);
  loop_.Start();
  // The count is now 1, and an odd count makes the first failure an interruption: the URL stays
  // and the next pass is due in a second.
  loop_.RequestsInterrupted();
  engine_.api->StopAcceptingRequests();
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 1);
  engine_.api->ResumeAcceptingRequests();
  loop_.RequestsInterrupted();

  // Cancelled, and allowed again before the loop could look.
  service_.server().Script("/bulk/0", {.held = true});
  loop_.ScheduleNow();
  service_.server().WaitForRequests("/bulk/0", 1);
  // The count goes from 2 to 4 while the download is held. It is even at both ends, so only the
  // comparison with the value read at the start gives the interruption away.
  loop_.RequestsInterrupted();
  loop_.RequestsInterrupted();
  engine_.api->StopAcceptingRequests();
  engine_.api->ResumeAcceptingRequests();
  EXPECT_EQ(LoopPeer::Settle(&loop_), 1);
  EXPECT_THAT(Applied(), IsEmpty());

  EXPECT_EQ(LoopPeer::RunPass(&loop_), std::nullopt);
  EXPECT_THAT(Applied(), ElementsAre(ids_[0], ids_[1], ids_[2]));
}

TEST_F(BulkDownloadLoopTest, AStopKeepsTheQueue) {
  service_.server().Script("/bulk/0", {.held = true});
  for (const std::string& url : urls_) loop_.Enqueue(url);
  loop_.Start();
  loop_.ScheduleNow();
  service_.server().WaitForRequests("/bulk/0", 1);
  // Stop returns only when the pass has ended, and the pass hangs in the held download, so it
  // needs a thread of its own.
  std::thread stop([this] { loop_.Stop(); });
  // The stop must be visible before the request is cancelled; otherwise the loop would take the
  // failure for an ordinary one and try again.
  WaitUntil([this] { return LoopPeer::IsStopping(&loop_); });
  engine_.api->StopAcceptingRequests();
  stop.join();
  engine_.api->ResumeAcceptingRequests();
  EXPECT_THAT(Applied(), IsEmpty());
  loop_.Start();
  EXPECT_EQ(LoopPeer::RunPass(&loop_), std::nullopt);
  EXPECT_THAT(Applied(), ElementsAre(ids_[0], ids_[1], ids_[2]));
}

// The wake-up often comes while a pass finds the queue empty.
TEST_F(BulkDownloadLoopThreadsTest, NoWakeUpIsLost) {
  loop_.Start();
  // At i = 7 the second URL was requested twice before, for 1 and 4, so a count above 7 / 3 = 2
  // proves that this wake-up worked. Taking turns among three URLs also keeps an Enqueue from
  // being dropped as a duplicate, since a URL has left the queue once a later one is requested.
  for (size_t i = 0; i < 300; ++i) {
    loop_.Enqueue(urls_[i % 3]);
    ASSERT_TRUE(WaitUntil([&] { return Requests(i % 3) > i / 3; }));
  }
}

}  // namespace
}  // namespace syncer::testing
