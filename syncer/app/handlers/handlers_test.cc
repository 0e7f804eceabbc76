/*
 * Sends encoded requests through Handlers::Call and checks what comes back in the result, the
 * response, the changes and the log. The text calls go to the application's own handlers through
 * CallWithText, which empties the shared response_ first, as Call demands; the binary one goes to
 * an instance without an application. Refusals are told apart by the newest log line.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::TestId;

class DispatcherTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  bool CallWithText(calls::Handler handler, const std::string& request) {
    response_.clear();
    return engine.application->handlers()->Call(handler, request, &response_, &changes, true);
  }
  static std::string LastLogLine() {
    google::protobuf::RepeatedPtrField<LogMessage> lines;
    Log::instance()->GetRecentMessages(&lines, 1);
    return lines[0].message();
  }

  std::string response_;
};

TEST_F(DispatcherTest, RefusesWhatItCannotServe) {
  for (const int number : {-1, 4, 135, static_cast<int>(calls::CAN_SHARE)}) {
    EXPECT_FALSE(CallWithText(static_cast<calls::Handler>(number), "[]")) << number;
  }
  // The loop ends with CAN_SHARE, so the newest line is about a number that has a name but no
  // handler.
  EXPECT_EQ(LastLogLine(), "Handler not implemented: CAN_SHARE");
}

TEST_F(DispatcherTest, KeepsAnUndecodableRequestOutOfTheLog) {
  EXPECT_FALSE(CallWithText(calls::GET_DOC_PHRASES, "[null,\"secret"));
  // The request breaks off inside its string: 6 characters up to the comma, a quote and 6 letters
  // make 13 bytes. The log may tell the length, not the text.
  EXPECT_EQ(LastLogLine(), "Could not parse GET_DOC_PHRASES handler request: 13 bytes");
  EXPECT_TRUE(CallWithText(calls::GET_DOC_PHRASES, "[]"));
}

TEST_F(DispatcherTest, AResponseThatCannotBeWrittenFailsTheCall) {
  ids["company"] = TestId(proto::id::COMPANY, 1);
  // The byte 0xFF occurs in no valid UTF-8, so a response with this name can't be written as text.
  Push(R"(companies { id: $company name: "\377" } users { id: $friend company_id: $company })");
  EXPECT_FALSE(CallWithText(calls::GET_HOVERCARD_INFO, "[null,\"" + ids["friend"] + "\"]"));
  EXPECT_EQ(response_, "");
}

TEST_F(DispatcherTest, ServesBinaryCallsWithoutAnApplication) {
  Handlers alone(engine.database.database.get(), nullptr);
  ASSERT_TRUE(alone.Call(calls::CREATE_DOCUMENT, "", &response_, &changes, false));
  calls::CreateDocument::Response response;
  ASSERT_TRUE(response.ParseFromString(response_));
  ASSERT_EQ(changes.data().threads_size(), 1);
  EXPECT_EQ(changes.data().threads(0).id(), response.thread_id());
  EXPECT_THAT(TakeMetrics(), ElementsAre());
}

}  // namespace
}  // namespace syncer
