#include "examples/two_machines/machine.h"

#include <google/protobuf/stubs/strutil.h>

#include <chrono>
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
  closing_ = false;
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
  // For all of the user's windows, of which there is one.
  window_->UpdateWithHandlerChangesDelegate = [this](const std::string& script) {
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
  catching_up_.push_back(std::async(std::launch::async, [this] { CatchUp(); }));
}

// StartUpdating(true) would wait for the inbox under the lock, and so hold up Close. An empty
// replica gets its inbox first, or the loops would fetch the whole account beside it.
void Machine::CatchUp() {
  const bool has_inbox = engine_->DatabaseIsEmpty() && engine_->UpdateInbox();
  {
    const std::lock_guard lock(start_stop_mutex_);
    if (closing_) return;
    engine_->StartUpdating(/*update_inbox=*/false);
  }
  if (!has_inbox) engine_->UpdateInbox();
}

void Machine::WaitForInbox() { catching_up_.back().wait(); }

void Machine::StopUpdating() {
  const std::lock_guard lock(start_stop_mutex_);
  closing_ = true;
  engine_->StopUpdating(false, false);
}

void Machine::Close() {
  if (!engine_) return;
  service_->CloseWebsocket(name_);
  InBackground([this] {
    StopUpdating();
    // A stop cuts short only the requests that have begun.
    for (const std::future<void>& step : catching_up_) {
      while (step.wait_for(std::chrono::milliseconds(100)) == std::future_status::timeout)
        StopUpdating();
    }
    if (window_) window_->ShutDown();
  });
  catching_up_.clear();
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
