/*
 * Drives an ApplicationBridge as a desktop host with windows would, and records what it calls
 * back. Send numbers a message and hands it to the window's bridge; a delegate made by
 * ScriptRecorder decodes the script that comes back, and Record files an answer under window and
 * request id, where AwaitAnswer finds it. Calls can come on other threads, so mutex_ guards
 * calls_, answers_ and websocket_. Open comes first, and Close undoes it.
 */
#include "testing/test_host.h"

#include <google/protobuf/stubs/strutil.h>

#include <chrono>
#include <string_view>
#include <thread>
#include <utility>

namespace syncer::testing {
namespace {

using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;
using proto::bridge::ToJs;

constexpr std::string_view kUpdate = "platform.native.bridge.handleMessage(";
constexpr std::string_view kAnswer = "platform.native.bridge.invokeResponseCallback(";

// Checks the function's name and parses from the first bracket on, which skips the request id that
// stands before it in an answer.
template <typename Message>
Message ReadScript(const std::string& script, std::string_view function) {
  Message message;
  CHECK(script.starts_with(function) && script.ends_with("])"));
  CHECK(message.ParsePartialFromPbLiteString(script.substr(script.find('['))));
  return message;
}

// Stands for an argument that is too long, or not text.
struct Summary {
  std::string text;
};

std::string Show(const Summary& summary) { return summary.text; }
// An argument must not come as a const char*, since that converts to bool sooner than to
// std::string and would show as true.
std::string Show(bool value) { return value ? "true" : "false"; }
std::string Show(int value) { return std::to_string(value); }
std::string Show(const std::string& text) { return "'" + text + "'"; }
std::string Show(const std::optional<std::string>& text) { return text ? Show(*text) : "null"; }

std::string Show(const std::vector<std::string>& texts) {
  std::string list;
  for (const std::string& text : texts) list += (list.empty() ? "" : ", ") + Show(text);
  return "[" + list + "]";
}

// CallText("F", std::string("a"), true) gives F('a', true), and without arguments it gives F().
template <typename... Arguments>
std::string CallText(const std::string& name, const Arguments&... arguments) {
  std::string list;
  ((list += (list.empty() ? "" : ", ") + Show(arguments)), ...);
  return name + "(" + list + ")";
}

}  // namespace

std::string Base64Decode(const std::string& text) {
  std::string data;
  CHECK(google::protobuf::Base64Unescape(text, &data));
  return data;
}

ToJs HostCall::update() const { return ReadScript<ToJs>(data, kUpdate); }

FromJsResponse HostCall::answer() const { return ReadScript<FromJsResponse>(data, kAnswer); }

// The generic lambda fits delegates of different signatures. It copies window and name, as it
// outlives this call. With auto as its return type the method must be defined above its callers.
auto TestHost::Recorder(int window, const std::string& name) {
  return [=, this](const auto&... arguments) {
    Record({window, CallText(name, arguments...), ""});
  };
}

auto TestHost::ScriptRecorder(int window, const std::string& name) {
  return [=, this](const std::string& base64, const auto&... arguments) {
    HostCall call{window, "", Base64Decode(base64)};
    std::optional<int> request_id;
    // The id directly follows the parenthesis, and atoi stops at the first character that isn't a
    // digit.
    if (call.data.starts_with(kAnswer)) request_id = std::atoi(&call.data[kAnswer.size()]);
    // What isn't an answer is read as an update, so another kind of script fails the check there.
    // Request 7 gives ToJsMessage(answer 7), and op 3 gives ToJsMessage(op 3).
    const Summary script{request_id ? "answer " + std::to_string(*request_id)
                                    : "op " + std::to_string(call.update().op())};
    call.text = CallText(name, script, arguments...);
    Record(call, request_id);
  };
}

void TestHost::Record(const HostCall& call, std::optional<int> answered_id) {
  {
    const std::lock_guard lock(mutex_);
    calls_.push_back(call);
    if (answered_id) answers_[{call.window, *answered_id}] = call;
  }
  // The lock is released by now, so on_call may itself use methods that take mutex_. All waiters
  // are woken, as each may wait for a different answer.
  answered_.notify_all();
  if (on_call) on_call(call);
}

TestHost::TestHost(LoopbackService* service, std::string user_id)
    : user_id(std::move(user_id)), service_(service) {
  bridge_.ToJsMessageDelegate = ScriptRecorder(0, "ToJsMessage");
  bridge_.SignOutDelegate = Recorder(0, "SignOut");
  bridge_.NotificationDelegate = Recorder(0, "Notification");
  bridge_.UpdateLinkedAccountDelegate = ScriptRecorder(0, "UpdateLinkedAccount");
  bridge_.UpdateUnsavedChangesDelegate = ScriptRecorder(0, "UpdateUnsavedChanges");
  bridge_.WarnDatabaseWriteErrorDelegate = Recorder(0, "WarnDatabaseWriteError");
}

ApplicationBridge::InitStatus TestHost::Initialize(const std::string& host_data) {
  return bridge_.Initialize(directory.path(), user_id, "a session token", "workspace-engine",
                            "a system", 42, host_data, service_->api_base_url(),
                            "https://workspace.example", service_->cdn_base_url(),
                            "elements.workspace.example");
}

void TestHost::Open() {
  CHECK(Initialize() == ApplicationBridge::InitStatus::OK && bridge_.InitializeIndexes());
  const std::lock_guard lock(mutex_);
  websocket_ = std::make_unique<platform::ThreadPool>(1);
}

void TestHost::Close() {
  // With websocket_ emptied under the lock, PushLater drops frames from here on. The pool is
  // destroyed unlocked, since a frame still being applied can record calls, which takes mutex_.
  std::unique_lock lock(mutex_);
  std::unique_ptr<platform::ThreadPool> websocket = std::move(websocket_);
  lock.unlock();
  websocket.reset();
  StopUpdating();
  windows_.clear();
  bridge_.Destroy();
  lock.lock();
  // Cleared last, as the steps above can still record answers. calls_ stays, so heard() still
  // tells what came before.
  answers_.clear();
}

// Handles count up across Close and Open, so an answer to an earlier window can't pass for one to
// this window. The reference holds until Close.
TestWindow& TestHost::OpenWindow() {
  return *windows_.emplace_back(new TestWindow(this, ++last_handle_));
}

// Waits for the step's end, so a step may capture locals by reference, as in Push. The caller must
// not hold mutex_, or a delegate called by the step would wait for it forever.
void TestHost::InBackground(const std::function<void()>& step) { std::thread(step).join(); }

void TestHost::StartUpdating(bool update_inbox) {
  InBackground([&] { bridge_.StartUpdating(update_inbox); });
}

void TestHost::StopUpdating() {
  InBackground([&] { bridge_.StopUpdating(false, false); });
}

bool TestHost::Push(const proto::api::SyncerResponse& frame, bool notify) {
  bool applied = false;
  InBackground(
      [&] { applied = bridge_.UpdateFromWebsocket(frame.SerializePartialAsString(), notify); });
  return applied;
}

void TestHost::PushLater(const proto::api::SyncerResponse& frame, bool notify) {
  // Held through Post, so Close can't take the pool between the check and its use. The frame is
  // serialized right away, so the caller may change it afterwards.
  const std::lock_guard lock(mutex_);
  if (!websocket_) return;
  websocket_->Post([this, bytes = frame.SerializePartialAsString(), notify] {
    bridge_.UpdateFromWebsocket(bytes, notify);
  });
}

std::vector<HostCall> TestHost::calls() const {
  const std::lock_guard lock(mutex_);
  return calls_;
}

std::vector<std::string> TestHost::heard() const {
  std::vector<std::string> texts;
  const std::lock_guard lock(mutex_);
  for (const HostCall& call : calls_) texts.push_back(call.text);
  return texts;
}

// answers_ stays, so AwaitAnswer still finds what came before.
void TestHost::Forget() {
  const std::lock_guard lock(mutex_);
  calls_.clear();
}

TestWindow::TestWindow(TestHost* host, int handle)
    : host_(host), handle_(handle), bridge_(host->bridge_.CreateNativeBridge(handle)) {
  CHECK(bridge_);
  // These two capture by reference and serve just within the constructor; the recorders they
  // return hold copies.
  const auto plain = [&](const char* name) { return host->Recorder(handle, name); };
  const auto script = [&](const char* name) { return host->ScriptRecorder(handle, name); };
  bridge_->ToJsMessageDelegate = script("ToJsMessage");
  bridge_->UpdateWithHandlerChangesDelegate = script("UpdateWithHandlerChanges");
  bridge_->UpdateLinkedAccountDelegate = script("UpdateLinkedAccount");
  bridge_->WarnDatabaseWriteErrorDelegate = plain("WarnDatabaseWriteError");
  bridge_->InitializeDelegate = plain("Initialize");
  bridge_->SignOutDelegate = plain("SignOut");
  bridge_->SwitchAccountDelegate = plain("SwitchAccount");
  bridge_->SetForegroundObjectDelegate = plain("SetForegroundObject");
  bridge_->SetOpenMoleObjectIdsDelegate = plain("SetOpenMoleObjectIds");
  bridge_->SetEditorDocumentDelegate = plain("SetEditorDocument");
  bridge_->LocalHistoryStateChangeDelegate = plain("LocalHistoryStateChange");
  bridge_->AlwaysShowSidebarChangeDelegate = plain("AlwaysShowSidebarChange");
  bridge_->PasteDelegate = plain("Paste");
  bridge_->OpenLinkDelegate = plain("OpenLink");
  bridge_->OpenWindowDelegate = plain("OpenWindow");
  bridge_->DownloadFileDelegate = plain("DownloadFile");
  bridge_->ExportToFileDelegate = plain("ExportToFile");
  bridge_->PrintDocumentDelegate = plain("PrintDocument");
  bridge_->ImportFileDelegate = plain("ImportFile");
  bridge_->WebSocketMessageDelegate = [host, handle](const std::string& payload) {
    host->Record({handle, CallText("WebSocketMessage", Summary{"bytes"}), payload});
  };
}

// Requests are numbered per window, so two windows can use the same number, which is why answers_
// is keyed by handle as well. The returned number is for IsAnswered and AwaitAnswer.
int TestWindow::Send(FromJs message) {
  message.set_request_id(++last_request_id_);
  std::string text;
  CHECK(message.SerializePartialToPbLiteString(&text));
  bridge_->handleMessagePbLiteWithCode(std::move(text), message.op());
  return message.request_id();
}

int TestWindow::StartLoad(const LoadData::Request& request) {
  FromJs message;
  message.set_op(FromJs::LOAD_DATA);
  *message.mutable_load_data() = request;
  return Send(std::move(message));
}

int TestWindow::StartCall(proto::handlers::Handler handler, const std::string& request_pblite) {
  FromJs message;
  message.set_op(FromJs::CALL_HANDLER);
  message.mutable_call_handler()->set_handler(handler);
  message.mutable_call_handler()->set_request_pblite(request_pblite);
  return Send(std::move(message));
}

bool TestWindow::IsAnswered(int request_id) const {
  const std::lock_guard lock(host_->mutex_);
  return host_->answers_.contains({handle_, request_id});
}

// Returns at once where the answer is already there, and leaves it for later calls. After three
// minutes without one the check fails.
FromJsResponse TestWindow::AwaitAnswer(int request_id) const {
  const std::pair key(handle_, request_id);
  std::unique_lock lock(host_->mutex_);
  const bool answered = host_->answered_.wait_for(lock, std::chrono::minutes(3),
                                                  [&] { return host_->answers_.contains(key); });
  CHECK(answered);
  const HostCall call = host_->answers_.at(key);
  lock.unlock();
  return call.answer();
}

}  // namespace syncer::testing
