#ifndef EXAMPLES_TWO_MACHINES_MACHINE_H_
#define EXAMPLES_TWO_MACHINES_MACHINE_H_

#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "desktop/win/application/application_bridge.h"
#include "desktop/win/application/native_bridge.h"
#include "examples/two_machines/service.h"
#include "examples/two_machines/web_view.h"
#include "testing/temp_directory.h"

// A desktop host with one window. It knows nothing of the engine but the two bridges, and looks
// into no message. Its owner is the main thread.
class Machine {
 public:
  Machine(Service* service, const std::string& name) : service_(service), name_(name) {}
  ~Machine() { Close(); }

  // The user starts the program, and ends it. Only what is on the disk stays between the two.
  void Open();
  void Close();
  // Open doesn't wait for the network. This does, until the inbox has come or failed.
  void WaitForInbox();

  void LoseNetwork();
  void RegainNetwork();

  WebView* web_view() { return &web_view_; }
  // What the desktop has shown.
  std::vector<std::string> notifications();

 private:
  void AssignCallbacks();
  void Connect();
  // These two run in the background.
  void CatchUp();
  void StopUpdating();

  Service* const service_;
  const std::string name_;  // also its session token
  const syncer::testing::TempDirectory disk_;
  WebView web_view_;

  std::mutex notifications_mutex_;
  std::vector<std::string> notifications_;

  // No start may run beside another or a stop, nor follow the stop that closes.
  std::mutex start_stop_mutex_;
  bool closing_ = false;

  // While the program is open.
  std::unique_ptr<ApplicationBridge> engine_;
  std::unique_ptr<NativeBridge> window_;
  std::vector<std::future<void>> catching_up_;  // one for each connection
};

#endif  // EXAMPLES_TWO_MACHINES_MACHINE_H_
