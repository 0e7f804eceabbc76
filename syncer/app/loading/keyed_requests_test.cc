/*
 * Tests the sharing and stopping of requests with a fake download that runs until may_end_ is set
 * or it is cancelled. The fixture counts the requests made and those still running, and the tests
 * read these counts to tell a shared request from a new one.
 */
#include "syncer/app/loading/keyed_requests.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

class KeyedRequestsTest : public ::testing::Test {
 protected:
  // Runs until it may end, or is cancelled.
  class Request final : public KeyedRequest {
   public:
    explicit Request(KeyedRequestsTest* test) : test_(test) {}

   private:
    void OnGiveUp() override {}
    void Download() override {
      ++test_->running_;
      WaitUntil([this] { return test_->may_end_ || cancelled(); });
      if (cancelled()) {
        Fail();
      } else {
        Reach(kComplete);
      }
      --test_->running_;
    }

    KeyedRequestsTest* const test_;
  };

  bool Await(const std::string& key, int stage, double timeout_seconds) {
    return requests_.Await(
        key,
        [this] {
          ++made_;
          const auto request = std::make_shared<Request>(this);
          last_ = request;
          return request;
        },
        [&](KeyedRequest* request) { return request->WaitFor(stage, timeout_seconds); });
  }

  std::atomic<bool> may_end_ = false;
  std::atomic<int> made_ = 0;
  std::atomic<int> running_ = 0;
  // Weak, so that the fixture does not add to the use count that a test waits on.
  std::weak_ptr<KeyedRequest> last_;
  // Declared last and so destroyed first: its destructor stops the threads, which use the fields
  // above.
  KeyedRequests requests_;
};

using KeyedRequestsThreadsTest = KeyedRequestsTest;

TEST_F(KeyedRequestsTest, OnlyARunningRequestIsShared) {
  EXPECT_TRUE(Await("key", KeyedRequest::kStarted, 0.0));
  // The zero timeout makes this caller give up at once, which sets failed_ on the shared request.
  EXPECT_FALSE(Await("key", KeyedRequest::kComplete, 0.0));
  EXPECT_FALSE(Await("key", KeyedRequest::kStarted, 0.0));  // one caller gave up for all
  EXPECT_EQ(made_, 1);

  may_end_ = true;
  // The one owner left is the map, whose entry the next Await prunes before it makes the second
  // request.
  ASSERT_TRUE(WaitUntil([&] { return last_.use_count() == 1; }));  // its thread has gone
  EXPECT_TRUE(Await("key", KeyedRequest::kComplete, 180.0));
  EXPECT_EQ(made_, 2);
}

TEST_F(KeyedRequestsThreadsTest, StopLeavesNothingRunning) {
  std::atomic<bool> finished = false;
  std::vector<std::thread> callers;
  for (const char* key : {"a", "a", "b", "c"}) {
    callers.emplace_back([&, key] {
      while (!finished) {
        Await(key, KeyedRequest::kComplete, 180.0);
        std::this_thread::yield();
      }
    });
  }
  for (int i = 0; i < 200; ++i) {
    // Even rounds let downloads complete, while in odd rounds only the cancelling by Stop ends
    // them.
    may_end_ = i % 2 == 0;
    // Read before Start, so that a request made right after it counts as new.
    const int made = made_;
    requests_.Start();
    if (i % 3 == 0) {
      ASSERT_TRUE(WaitUntil([&] { return made_ > made; }));
    }
    requests_.Stop();
    EXPECT_EQ(running_, 0);
    EXPECT_FALSE(Await("a", KeyedRequest::kStarted, 0.0));
  }
  finished = true;
  for (std::thread& caller : callers) caller.join();
}

}  // namespace
}  // namespace syncer::testing
