#ifndef TESTING_BRIDGE_FIXTURE_H_
#define TESTING_BRIDGE_FIXTURE_H_

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "platform/guid.h"
#include "testing/from_text.h"
#include "testing/signed_in_account.h"
#include "testing/test_host.h"

namespace syncer::testing {

// What was logged since it was made, a line for each record.
class LogTail {
 public:
  LogTail() { LOG(LOCAL_DEBUG) << mark_; }

  std::string text() const {
    google::protobuf::RepeatedPtrField<LogMessage> records;
    Log::instance()->GetRecentMessages(&records, 0);
    std::string lines;
    for (const LogMessage& record : records) {
      if (record.message() == mark_) break;
      lines.insert(0, LogMessage::Level_Name(record.level()) + " " + record.message() + "\n");
    }
    return lines;
  }

 private:
  const std::string mark_ = platform::NewGuid();
};

// For the bridges' tests: a host that has synced SignedInAccount, with one window. No loop runs.
// Texts may name ids as $name.
class BridgeFixture : public ::testing::Test {
 protected:
  BridgeFixture() {
    service_.Put(SignedInAccount());
    host_.Open();
    host_.InBackground([&] { CHECK(host_->UpdateInbox()); });
    window_ = &host_.OpenWindow();
    host_.Forget();
  }

  template <typename Record>
  Record Text(const std::string& text) const {
    return FromText<Record>(ids_.Expand(text));
  }

  // The service stores the Payload and pushes it; what the host hears of that is forgotten.
  void Arrive(const std::string& payload) {
    CHECK(host_.Push(service_.Put(Text<Payload>(payload))));
    host_.Forget();
  }

  // Matches the callbacks so far, in order, and forgets them.
  void ExpectHeard(std::vector<std::string> expected) {
    for (std::string& text : expected) text = ids_.Expand(text);
    EXPECT_EQ(host_.heard(), expected);
    host_.Forget();
  }

  template <typename Record>
  void ExpectRecord(const Record& record, const std::string& expected) const {
    EXPECT_EQ(record.DebugString(), Text<Record>(expected).DebugString());
  }

  NativeBridge* bridge() const { return window_->operator->(); }

  NamedIds ids_;
  LoopbackService service_;
  TestHost host_{&service_};
  TestWindow* window_;
};

}  // namespace syncer::testing

#endif  // TESTING_BRIDGE_FIXTURE_H_
