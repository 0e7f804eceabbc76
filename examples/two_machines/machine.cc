#include "examples/two_machines/machine.h"

#include <google/protobuf/stubs/strutil.h>

#include <functional>
#include <iostream>
#include <stdexcept>
#include <thread>

namespace {

std::string FromBase64(const std::string& text) {
  std::string decoded;
  google::protobuf::Base64Unescape(text, &decoded);
  return decoded;
}

// What may wait for the network or the disk never runs on the main thread. A real host would go on
// drawing meanwhile; the story has nothing else to do.
void InBackground(const std::function<void()>& step) { std::thread(step).join(); }

}  // namespace

void Machine::Open() {
  engine_ = std::make_unique<ApplicationBridge>();
  AssignCallbacks();
  const ApplicationBridge::InitStatus status = engine_->Initialize(
      disk_.path(), service_->user_id(), /*session_token=*/name_, "two-machines", "Debian", 1,
      /*host_data=*/"", service_->api_base_url(), "https://workspace.example",
      service_->cdn_base_url(), "elements.workspace.example");
  if (status != ApplicationBridge::InitStatus::OK || !engine_->InitializeIndexes())
    throw std::runtime_error("the replica did not open");

  window_ = engine_->CreateNativeBridge(/*hWnd=*/1);
  window_->ToJsMessageDelegate = [this](const std::string& script, bool /*blocking*/) {
    web_view_.RunScript(FromBase64(script));
  };
  web_view_.post_to_host = [this](const std::string& text, int code) {
    window_->handleMessagePbLiteWithCode(text, code);
  };
  Connect();
}

void Machine::AssignCallbacks() {
  const auto to_all_windows = [this](const std::string& script, const std::string& /*user_id*/) {
    web_view_.RunScript(FromBase64(script));
  };
  engine_->ToJsMessageDelegate = to_all_windows;
  engine_->UpdateUnsavedChangesDelegate = to_all_windows;
  engine_->UpdateLinkedAccountDelegate = [](auto&&...) {};  // there is only one account
  engine_->NotificationDelegate = [this](auto& /*object_id*/, auto& /*message_id*/, auto& title,
                                         auto& text, auto&&...) {
    const std::lock_guard lock(notifications_mutex_);
    notifications_.push_back(FromBase64(title) + ": " + FromBase64(text));
  };
  engine_->SignOutDelegate = [](bool) { std::cout << "The service refused the session.\n"; };
  engine_->WarnDatabaseWriteErrorDelegate = [] { std::cout << "The disk is full.\n"; };
}

// First the websocket, then what was missed without it: so nothing falls between the two.
void Machine::Connect() {
  service_->OpenWebsocket(name_, [this](const std::string& frame, bool notify) {
    InBackground([&] { engine_->UpdateFromWebsocket(frame, notify); });
  });
  InBackground([this] { engine_->StartUpdating(/*update_inbox=*/true); });
}

void Machine::Close() {
  if (!engine_) return;
  service_->CloseWebsocket(name_);
  InBackground([this] { engine_->StopUpdating(false, false); });
  if (window_) window_->ShutDown();
  window_.reset();
  engine_.reset();
}

void Machine::LoseNetwork() {
  service_->SetReachable(name_, false);
  engine_->WebsocketDisconnected();
}

void Machine::RegainNetwork() {
  service_->SetReachable(name_, true);
  Connect();
}

std::vector<std::string> Machine::notifications() {
  const std::lock_guard lock(notifications_mutex_);
  return notifications_;
}
