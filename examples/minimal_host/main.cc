// The least that a host does: it opens a replica, makes a window, sends one data load as text and
// prints the script that answers it. It never starts updating, so it needs no network.

#include <future>
#include <iostream>
#include <string>
#include <string_view>

#include "desktop/win/application/application_bridge.h"
#include "desktop/win/application/device_version.h"
#include "desktop/win/application/native_bridge.h"

// A message is an array with field N at position N: the operation (63, a data load), the request's
// id (7), and at position 63 what to load (the inbox).
std::string LoadInbox() {
  std::string message = "[null,63,7";
  for (int position = 3; position < 63; ++position) message += ",null";
  return message + ",[null,null,null,[[null,0]]]]";
}

std::string FromBase64(const std::string& text) {
  constexpr std::string_view kDigits =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string bytes;
  unsigned bits = 0;
  for (size_t i = 0; i < text.size() && text[i] != '='; ++i) {
    bits = bits << 6 | kDigits.find(text[i]);
    if (i % 4 != 0) bytes += static_cast<char>(bits >> (6 - i % 4 * 2));
  }
  return bytes;
}

int main(int argc, char** argv) {
  if (argc != 2) {
    std::cerr << "usage: minimal_host DATA_DIRECTORY\n";
    return 2;
  }
  ApplicationBridge::SetMainThread();
  DeviceVersion::Init("1.0", 1, "Debian", "");

  ApplicationBridge engine;
  const auto ignore = [](auto&&...) {};
  engine.ToJsMessageDelegate = ignore;
  engine.SignOutDelegate = ignore;
  engine.NotificationDelegate = ignore;
  engine.UpdateLinkedAccountDelegate = ignore;
  engine.UpdateUnsavedChangesDelegate = ignore;
  engine.WarnDatabaseWriteErrorDelegate = ignore;
  const ApplicationBridge::InitStatus status =
      engine.Initialize(argv[1], "AdaAEuser01", "a session token", "minimal-host", "Debian", 1, "",
                        "https://api.workspace.example", "https://workspace.example",
                        "https://cdn.workspace.example", "elements.workspace.example");
  if (status != ApplicationBridge::InitStatus::OK || !engine.InitializeIndexes()) return 1;

  std::promise<std::string> answer;
  const std::unique_ptr<NativeBridge> window = engine.CreateNativeBridge(1);
  window->ToJsMessageDelegate = [&](const std::string& script, bool) { answer.set_value(script); };
  window->handleMessagePbLiteWithCode(LoadInbox(), 63);
  std::cout << FromBase64(answer.get_future().get()) << "\n";

  window->ShutDown();
  engine.Destroy();
  ApplicationBridge::WaitForWorkers();
}
