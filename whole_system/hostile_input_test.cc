// Nasty messages from the window and from the websocket, to an engine whose loops run. Nothing may
// end the process or hang, all that the window waits for is answered, and the store starts again.
//
// SEED picks another run and MESSAGES a longer one.

#include <gtest/gtest.h>

#include <iostream>
#include <memory>

#include "platform/utf8.h"
#include "syncer/core/types/type.h"
#include "testing/nasty_values.h"
#include "testing/setting.h"
#include "testing/signed_in_account.h"
#include "testing/signed_in_user.h"
#include "testing/test_host.h"

namespace syncer::testing {
namespace {

using google::protobuf::Descriptor;
using proto::bridge::FromJs;

constexpr int kMessagesPerStart = 500;

class HostileInputTest : public ::testing::Test {
 protected:
  HostileInputTest() {
    const google::protobuf::FileDescriptor& file = *calls::Pin::descriptor()->file();
    for (int i = 0; i < file.message_type_count(); ++i) {
      const Descriptor& messages = *file.message_type(i);
      const Descriptor* const request = messages.FindNestedTypeByName("Request");
      if (request != nullptr) requests_.emplace_back(HandlerNumber(messages), request);
    }
  }

  // What the frames have ruined of the account comes back, so that calls go on finding something.
  void Start() {
    const proto::api::SyncerResponse account = service_.Put(SignedInAccount());
    host_.Open();
    host_.StartUpdating(true);
    window_ = &host_.OpenWindow();
    ForEachObject(account.payloads(), [&](const std::string& id, const Type&, const Object&) {
      nasty_.Learn(id);
      return true;
    });
    nasty_.Learn(host_.user_id);
    (*window_)->InitOptions(NamedIds()["thread"], std::nullopt, true, true);
  }

  void SendOne() {
    const size_t kind = nasty_.Draw(20);
    if (kind < 12) {
      const auto& [handler, request] = nasty_.Pick(requests_);
      CallHandler(handler, *request);
    } else if (kind < 14) {
      CallHandler(calls::UPDATE_FROM_EDITOR, *calls::UpdateFromEditor::Request::descriptor());
    } else if (kind < 16) {
      SendOperation(FromJs::LOAD_DATA);
    } else if (kind < 17) {
      SendOperation(static_cast<FromJs::Op>(nasty_.Draw(FromJs::Op_MAX + 2)));
    } else {
      PushFrame();
    }
    host_.Forget();
  }

  void CallHandler(calls::Handler handler, const Descriptor& descriptor) {
    const std::unique_ptr<Object> request(
        google::protobuf::MessageFactory::generated_factory()->GetPrototype(&descriptor)->New());
    nasty_.Fill(request.get());
    FromJs message;
    message.set_op(FromJs::CALL_HANDLER);
    message.mutable_call_handler()->set_handler(handler);
    message.mutable_call_handler()->set_request_pblite(UncheckedPbLite(*request));
    const CallHandler::Response answer = Deliver(&message).call_handler();
    if (answer.success()) served_.insert(handler);
    // The temporary ids among them will soon be replaced ones.
    for (const std::string& id : answer.changes().ids()) nasty_.Learn(id);
  }

  // An operation's payload has the operation's number.
  void SendOperation(FromJs::Op op) {
    FromJs message;
    const auto* const payload = FromJs::descriptor()->FindFieldByNumber(op);
    if (payload != nullptr && payload->message_type() != nullptr)
      nasty_.Fill(FromJs::GetReflection()->MutableMessage(&message, payload));
    message.set_op(op);
    Deliver(&message);
  }

  proto::bridge::FromJsResponse Deliver(FromJs* message) {
    message->set_request_id(++last_request_id_);
    const std::string text = UncheckedPbLite(*message);
    (*window_)->handleMessagePbLiteWithCode(text, message->op());
    const bool awaited =
        message->op() == FromJs::LOAD_DATA || message->op() == FromJs::CALL_HANDLER;
    if (!awaited || !FromJs().ParsePartialFromPbLiteString(platform::ValidUtf8(text))) return {};
    ++answered_;
    return window_->AwaitAnswer(last_request_id_);
  }

  void PushFrame() {
    proto::api::SyncerResponse frame;
    nasty_.Fill(&frame);
    if (nasty_.Draw(10) > 0) frame.clear_error();
    host_.Push(frame, nasty_.Draw(2) == 0);
  }

  const int seed_ = Setting("SEED", 1);
  NastyValues nasty_{static_cast<unsigned>(seed_)};
  std::vector<std::pair<calls::Handler, const Descriptor*>> requests_;
  LoopbackService service_;
  TestHost host_{&service_};
  TestWindow* window_ = nullptr;
  int last_request_id_ = 0;
  int answered_ = 0;
  std::set<calls::Handler> served_;
};

TEST_F(HostileInputTest, EndsNothing) {
  const int messages = Setting("MESSAGES", 3000);
  std::cout << "SEED=" << seed_ << " MESSAGES=" << messages << std::endl;
  ASSERT_EQ(std::ssize(requests_), calls::Handler_descriptor()->value_count());
  for (int sent = 0; sent < messages; sent += kMessagesPerStart) {
    Start();
    for (int i = 0; i < kMessagesPerStart; ++i) SendOne();
    host_.Close();
  }
  Start();
  std::cout << answered_ << " answers; " << served_.size() << " handlers succeeded" << std::endl;
  // Or the messages were too broken to get anywhere.
  EXPECT_GT(answered_, messages / 2);
  EXPECT_GT(served_.size(), requests_.size() * 2 / 3);
}

}  // namespace
}  // namespace syncer::testing
