/*
 * Drives a Loop through TestLoop, whose passes count themselves and then run on_pass. LoopPeer's
 * Settle and RunPass give the seconds until the next scheduled pass, or nullopt when none is set,
 * and the tests compare these with what they asked for. Later tests wait on the pass counter
 * instead, while the clock steps back or several threads start and stop one loop.
 */
#include "syncer/app/loops/loop.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "testing/loop_peer.h"
#include "testing/settable_clock.h"
#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

// Its passes do what the test says.
class TestLoop final : public Loop {
 public:
  // Stops before the members below are destroyed, since a pass uses them on the loop's thread.
  ~TestLoop() override { Stop(); }

  // Has no lock: set it before Start().
  std::function<void()> on_pass;
  std::atomic<int> starts{0};
  std::atomic<int> passes{0};

 private:
  void ExecuteUpdate() override {
    ++passes;
    if (on_pass) on_pass();
  }
  void OnStart() override { ++starts; }
  std::string Name() const override { return "TestLoop"; }
};

class LoopTest : public ::testing::Test {
 protected:
  // Declared before the loop, so it is destroyed after the loop's thread has ended.
  SettableClock clock_;
  TestLoop loop_;
};

TEST_F(LoopTest, OthersMayOnlyAskForThePassSooner) {
  loop_.Schedule(1);
  EXPECT_FALSE(loop_.ScheduleNow());
  loop_.Start();
  EXPECT_EQ(LoopPeer::Settle(&loop_), std::nullopt);
  loop_.Schedule(5);
  loop_.Schedule(10);
  EXPECT_EQ(LoopPeer::Settle(&loop_), 5);
  loop_.ScheduleAgain(2);
  loop_.ScheduleAgain(3);
  EXPECT_EQ(LoopPeer::Settle(&loop_), 2);

  // A back-off holds also after the pass that ends it, until scheduling is enabled.
  loop_.ScheduleAgainNotBefore(30);
  loop_.Schedule(0);
  loop_.ScheduleAgain(0);
  EXPECT_EQ(LoopPeer::Settle(&loop_), 30);
  EXPECT_EQ(loop_.passes, 0);
  EXPECT_EQ(LoopPeer::RunPass(&loop_), std::nullopt);
  EXPECT_EQ(loop_.passes, 1);
  loop_.Schedule(0);
  EXPECT_EQ(LoopPeer::Settle(&loop_), std::nullopt);
  loop_.EnableScheduling();
  loop_.Schedule(1);
  EXPECT_EQ(LoopPeer::Settle(&loop_), 1);
}

TEST_F(LoopTest, APassDecidesWhenTheNextOneRuns) {
  loop_.on_pass = [this] {
    // Ignored, as a pass is in progress. ScheduleAgain below is heard, so 3 seconds remain and not
    // 0.
    loop_.Schedule(0);
    EXPECT_FALSE(loop_.ScheduleNow());
    loop_.ScheduleAgain(3);
  };
  loop_.Start();
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 3);
  EXPECT_EQ(loop_.passes, 1);

  // What is set outlives a restart.
  loop_.Stop();
  loop_.Start();
  EXPECT_EQ(LoopPeer::Settle(&loop_), 3);
  // Still 1 after two starts: OnStart runs before a run's first pass, and the second run has had
  // none yet.
  EXPECT_EQ(loop_.starts, 1);
  LoopPeer::RunPass(&loop_);
  LoopPeer::RunPass(&loop_);
  EXPECT_EQ(loop_.starts, 2);
}

TEST_F(LoopTest, StopWaitsForThePass) {
  std::atomic<bool> in_pass{false};
  bool ended = false;
  loop_.on_pass = [&] {
    in_pass = true;
    // The pass ends once it sees the stop. The plain bool is read only after Stop() has waited for
    // that.
    ended = WaitUntil([this] { return loop_.Stopping(); });
  };
  loop_.Start();
  loop_.ScheduleNow();
  ASSERT_TRUE(WaitUntil([&] { return in_pass.load(); }));
  loop_.Stop();
  EXPECT_TRUE(ended);
}

TEST_F(LoopTest, AClockThatIsSetBackDelaysNothing) {
  loop_.Start();
  loop_.ScheduleAgainNotBefore(0.02);
  // An hour back, in microseconds. Waiting for the old absolute time would take 3.6 million of the
  // steps below, and not about 20.
  clock_.Advance(-3'600'000'000);
  EXPECT_TRUE(WaitUntil([this] {
    clock_.Advance(1000);
    return loop_.passes == 1;
  }));
}

TEST(LoopClockTest, MayStepBackBetweenTwoReads) {
  // Static, so that the clock function can use it without a capture.
  static std::atomic<int> reads;
  reads = 0;
  TestLoop loop;
  loop.Start();
  // The loop reads it once to set the time and once to see that it has come.
  SetClock([] { return int64_t{reads++ < 2 ? 1'500'000'000'000'000 : 1'400'000'000'000'000}; });
  loop.ScheduleNow();
  EXPECT_TRUE(WaitUntil([&] { return loop.passes == 1; }));
  loop.Stop();
  SetClock(nullptr);
}

TEST(LoopThreadsTest, AnyThreadStartsAndStops) {
  TestLoop loop;
  loop.on_pass = [&] { loop.ScheduleAgain(0); };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int j = 0; j < 500; ++j) {
        loop.Start();
        loop.ScheduleNow();
        loop.Stop();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  const int passes = loop.passes;
  // Each thread's last call was Stop(), so nothing runs here.
  EXPECT_FALSE(loop.ScheduleNow());
  loop.Start();
  EXPECT_TRUE(WaitUntil([&] {
    loop.ScheduleNow();
    return loop.passes > passes;
  }));
}

}  // namespace
}  // namespace syncer::testing
