/*
 * Tests the log through its one process-wide instance, so records and channels of one test are
 * still there in the next. Tests that read the history ask for the newest record or log enough to
 * push out all older ones. The death tests run their statements in a child process and match what
 * it wrote to standard error.
 */
#include "syncer/core/base/log.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "syncer.pb.h"
#include "testing/settable_clock.h"

namespace syncer {
namespace {

using Messages = google::protobuf::RepeatedPtrField<LogMessage>;

std::vector<std::string> Texts(const Messages& messages) {
  std::vector<std::string> texts;
  for (const LogMessage& message : messages) texts.push_back(message.message());
  return texts;
}

std::vector<std::string> RecentTexts(uint32_t count) {
  Messages messages;
  Log::instance()->GetRecentMessages(&messages, count);
  return Texts(messages);
}

// Keeps what it is given. The log never lets go of a channel, so it must own all it uses.
class RecordingChannel : public Log::Channel {
 public:
  // Needs no lock of its own, as the log calls it under its lock and the test reads messages()
  // only after joining the threads.
  void AddMessage(const LogMessage& message) override { messages_.Add()->CopyFrom(message); }
  const Messages& messages() const { return messages_; }

 private:
  Messages messages_;
};

TEST(LogTest, AStatementMakesAWholeRecord) {
  SettableClock clock(1000000);
  // Must stay directly above the statement whose line number it works out.
  const int line = __LINE__ + 1;
  LOG(WARN) << "SYNCER " << 3 << " of " << 0.5 << ' ' << std::string("left");
  Messages messages;
  Log::instance()->GetRecentMessages(&messages, 1);
  ASSERT_EQ(messages.size(), 1);
  EXPECT_EQ(messages[0].level(), LogMessage::WARN);
  EXPECT_EQ(messages[0].file(), __FILE__);
  EXPECT_EQ(messages[0].line(), line);
  EXPECT_NE(messages[0].function().find("TestBody()"), std::string::npos);
  EXPECT_EQ(messages[0].message(), "SYNCER 3 of 0.5 left");
  EXPECT_EQ(messages[0].time(), 1000000);

  // With nothing streamed into it, a statement still makes a record, whose message is set but
  // empty.
  LOG(INFO);
  messages.Clear();
  Log::instance()->GetRecentMessages(&messages, 1);
  EXPECT_TRUE(messages[0].has_message());
  EXPECT_EQ(messages[0].message(), "");
}

TEST(LogTest, KeepsTheNewestTwoHundred) {
  // Makes 201 records, one more than the log keeps, so 0 drops out and 1 is the oldest.
  for (int i = 0; i <= 200; ++i) LOG(INFO) << i;
  const std::vector<std::string> all = RecentTexts(0);
  ASSERT_EQ(all.size(), 200u);
  EXPECT_EQ(all.front(), "200");
  EXPECT_EQ(all.back(), "1");
  EXPECT_EQ(RecentTexts(1000).size(), 200u);
  EXPECT_EQ(RecentTexts(3), (std::vector<std::string>{"200", "199", "198"}));

  Messages filled;
  filled.Add()->set_message("a");
  filled.Add()->set_message("b");
  Log::instance()->GetRecentMessages(&filled, 3);
  EXPECT_EQ(Texts(filled), (std::vector<std::string>{"a", "b", "200"}));
}

TEST(LogTest, ChannelsSeeEveryRecordInOneOrder) {
  const auto once = std::make_shared<RecordingChannel>();
  const auto twice = std::make_shared<RecordingChannel>();
  Log::instance()->AddChannel(once);
  Log::instance()->AddChannel(twice);
  Log::instance()->AddChannel(twice);
  // Four threads with 50 records each make exactly the 200 that the log keeps, so the history then
  // holds these and no others.
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([i] {
      for (int j = 0; j < 50; ++j) LOG(INFO) << i << '/' << j;
    });
  }
  for (std::thread& thread : threads) thread.join();

  std::vector<std::string> recent = RecentTexts(0);
  std::reverse(recent.begin(), recent.end());
  EXPECT_EQ(Texts(once->messages()), recent);
  std::vector<std::string> doubled;
  // A channel added twice gets each record twice in a row, as no other thread can log between the
  // two calls.
  for (const std::string& text : recent) doubled.insert(doubled.end(), 2, text);
  EXPECT_EQ(Texts(twice->messages()), doubled);
}

// The rest need a process that hasn't logged yet.
class LogDeathTest : public testing::Test {
 protected:
  // This style starts the test program anew for the child, so records of earlier tests aren't in
  // its log.
  void SetUp() override { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

TEST_F(LogDeathTest, StandardErrorStaysWhereItWasTheFirstChannel) {
  // Answers each record with one of its own, once.
  class Answering : public Log::Channel {
    void AddMessage(const LogMessage& message) override {
      if (message.message() == "second") LOG(INFO) << "answer";
    }
  };
  EXPECT_EXIT(
      {
        LogMessage message;
        message.set_file("store");
        message.set_line(12);
        message.set_message("Done");
        Log::instance()->AddMessage(message);
        Log::instance()->AddChannel(std::make_shared<Answering>());
        LOG(INFO) << "second";
        std::exit(0);
      },
      testing::ExitedWithCode(0),
      "^\\[store:12\\] Done\n\\[.*log_test.cc:[0-9]+\\] second\n\\[.*\\] answer\n$");
}

TEST_F(LogDeathTest, AFailedCheckNamesItsConditionAndEndsTheProcess) {
  const int count = 1;
  CHECK(count == 1);
  EXPECT_EXIT(CHECK(count < 1), testing::KilledBySignal(SIGABRT),
              "log_test.cc:[0-9]+\\] CHECK failed: count < 1\n");
}

}  // namespace
}  // namespace syncer
