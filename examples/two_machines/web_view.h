#ifndef EXAMPLES_TWO_MACHINES_WEB_VIEW_H_
#define EXAMPLES_TWO_MACHINES_WEB_VIEW_H_

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "bridge.pb.h"

// Stands in for a window's web view: text goes out to the host, and scripts come in. Where what it
// waits for doesn't come, it throws.
class WebView {
 public:
  // The host assigns this: it takes each message of the page.
  std::function<void(const std::string& text, int code)> post_to_host;
  // And it calls this, on any thread.
  void RunScript(const std::string& script);

  // Sends the message, and waits for its answer.
  proto::bridge::FromJsResponse Ask(proto::bridge::FromJs message);

  // Asks now, and again only after the engine has told of a change, as a page draws itself anew.
  void WaitUntil(const std::function<bool()>& condition);

 private:
  void Wait(std::unique_lock<std::mutex>& lock, const std::function<bool()>& condition);

  // Guards what follows.
  std::mutex mutex_;
  std::condition_variable script_ran_;
  int last_request_id_ = 0;
  std::map<int, std::string> answers_;  // by request id
  int updates_ = 0;
};

#endif  // EXAMPLES_TWO_MACHINES_WEB_VIEW_H_
