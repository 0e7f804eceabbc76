#ifndef TESTING_TEST_HOST_H_
#define TESTING_TEST_HOST_H_

#include <atomic>
#include <concepts>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "bridge.pb.h"
#include "desktop/win/application/application_bridge.h"
#include "desktop/win/application/native_bridge.h"
#include "platform/thread_pool.h"
#include "syncer/core/base/log.h"
#include "testing/service/loopback_service.h"
#include "testing/temp_directory.h"
#include "testing/test_store.h"

namespace syncer::testing {

// One callback of either bridge.
struct HostCall {
  // The message in the script, as a window would read it.
  proto::bridge::ToJs update() const;
  proto::bridge::FromJsResponse answer() const;

  // The window whose bridge called; 0 is the application's.
  int window = 0;
  // The name and the arguments: SetEditorDocument(null), OpenLink('a'), ToJsMessage(op 70, 'USER')
  // or ToJsMessage(answer 7, false).
  std::string text;
  // The script, out of its base64, or the bytes for the websocket.
  std::string data;
};

class TestHost;

// A window's user interface: it sends messages as text, and reads the scripts that come back. Any
// thread may use it.
class TestWindow {
 public:
  // Each returns the request id, which it chooses itself, without waiting.
  int Send(proto::bridge::FromJs message);
  int StartLoad(const LoadData::Request& request);
  template <std::derived_from<google::protobuf::Message> Request>
  int StartCall(proto::handlers::Handler handler, const Request& request) {
    std::string text;
    CHECK(request.SerializePartialToPbLiteString(&text));
    return StartCall(handler, text);
  }
  int StartCall(proto::handlers::Handler handler, const std::string& request_pblite);

  bool IsAnswered(int request_id) const;
  // Ends the process where no answer comes.
  proto::bridge::FromJsResponse AwaitAnswer(int request_id) const;

  LoadData::Response Load(const LoadData::Request& request) {
    return AwaitAnswer(StartLoad(request)).load_data();
  }
  // As in Call<handlers::SendMessage>(handlers::SEND_MESSAGE, request). Nothing where it failed.
  template <typename Messages>
  std::optional<typename Messages::Response> Call(proto::handlers::Handler handler,
                                                  const typename Messages::Request& request) {
    const CallHandler::Response answer = AwaitAnswer(StartCall(handler, request)).call_handler();
    if (!answer.success()) return std::nullopt;
    typename Messages::Response response;
    CHECK(response.ParsePartialFromPbLiteString(answer.response_pblite()));
    return response;
  }

  NativeBridge* operator->() const { return bridge_.get(); }

 private:
  friend class TestHost;

  TestWindow(TestHost* host, int handle);

  TestHost* const host_;
  const int handle_;
  std::atomic<int> last_request_id_ = 0;
  const std::unique_ptr<NativeBridge> bridge_;
};

// One machine of one account: a desktop host that knows nothing of the engine but the two bridges,
// and remembers every callback. A process may have several. Its owner is the main thread.
class TestHost {
 public:
  // Assigns the callbacks, and no more. The service must outlive it.
  explicit TestHost(LoopbackService* service, std::string user_id = TestId(proto::id::USER, 0));
  ~TestHost() { Close(); }

  // Initialize and InitializeIndexes, which must succeed.
  void Open();
  // The first of the two, with the service's addresses as arguments.
  ApplicationBridge::InitStatus Initialize(const std::string& host_data = "");
  // As when the program ends: the windows go, and what was not on the disk. It can be opened again.
  void Close();

  // The handles count from 1. A window lasts until Close.
  TestWindow& OpenWindow();

  // Each runs on a background thread, and waits for it.
  void InBackground(const std::function<void()>& step);
  void StartUpdating(bool update_inbox = true);
  void StopUpdating();
  bool Push(const proto::api::SyncerResponse& frame, bool notify = false);
  // Doesn't wait, so the service's listener may call it, from any thread. Frames keep their order,
  // and are lost while the host is closed.
  void PushLater(const proto::api::SyncerResponse& frame, bool notify = false);

  // Every callback since the last Forget, in order; or only their texts.
  std::vector<HostCall> calls() const;
  std::vector<std::string> heard() const;
  void Forget();

  ApplicationBridge* operator->() { return &bridge_; }

  // Hears each callback once it is remembered, on its thread, which it may hold up. Set it while
  // none can come.
  std::function<void(const HostCall& call)> on_call;

  const std::string user_id;
  const TempDirectory directory;

 private:
  friend class TestWindow;

  // A callback that remembers its calls; the second kind has a script as its first argument.
  auto Recorder(int window, const std::string& name);
  auto ScriptRecorder(int window, const std::string& name);
  void Record(const HostCall& call, std::optional<int> answered_id = std::nullopt);

  LoopbackService* const service_;

  // Guards what follows.
  mutable std::mutex mutex_;
  mutable std::condition_variable answered_;
  std::vector<HostCall> calls_;
  std::map<std::pair<int, int>, HostCall> answers_;  // by window and request id
  std::unique_ptr<platform::ThreadPool> websocket_;  // while it is open

  ApplicationBridge bridge_;
  int last_handle_ = 0;
  std::vector<std::unique_ptr<TestWindow>> windows_;
};

// What the bridges hand out in base64.
std::string Base64Decode(const std::string& text);

}  // namespace syncer::testing

#endif  // TESTING_TEST_HOST_H_
