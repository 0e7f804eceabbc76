/*
 * Matches the page's messages with the scripts that come back. Ask numbers a message, posts it and
 * sleeps until RunScript has stored an answer under that number; a script call of another kind
 * counts as an update, and wakes WaitUntil. The mutex is released while post_to_host or the
 * condition given to WaitUntil runs, since a condition may call Ask, and the host may run a script
 * at once.
 */
#include "examples/two_machines/web_view.h"

#include <chrono>
#include <stdexcept>

#include "testing/javascript.h"

void WebView::RunScript(const std::string& script) {
  for (const syncer::testing::ScriptCall& call : syncer::testing::RunScript(script)) {
    const std::lock_guard lock(mutex_);
    if (call.function == "invokeResponseCallback") {
      answers_[call.request_id] = call.data;
    } else {
      ++updates_;
    }
    script_ran_.notify_all();
  }
}

proto::bridge::FromJsResponse WebView::Ask(proto::bridge::FromJs message) {
  std::unique_lock lock(mutex_);
  const int request_id = ++last_request_id_;
  lock.unlock();

  message.set_request_id(request_id);
  std::string text;
  if (!message.SerializePartialToPbLiteString(&text)) throw std::runtime_error("a bad message");
  post_to_host(text, message.op());

  lock.lock();
  Wait(lock, [&] { return answers_.contains(request_id); });
  proto::bridge::FromJsResponse answer;
  if (!answer.ParsePartialFromPbLiteString(answers_.extract(request_id).mapped()))
    throw std::runtime_error("a bad answer");
  return answer;
}

void WebView::WaitUntil(const std::function<bool()>& condition) {
  for (std::unique_lock lock(mutex_);;) {
    // Read before the condition is asked, so that an update which comes meanwhile ends the wait at
    // once instead of being missed.
    const int seen = updates_;
    lock.unlock();
    if (condition()) return;
    lock.lock();
    Wait(lock, [&] { return updates_ != seen; });
  }
}

void WebView::Wait(std::unique_lock<std::mutex>& lock, const std::function<bool()>& condition) {
  if (!script_ran_.wait_for(lock, std::chrono::seconds(30), condition))
    throw std::runtime_error("the window waited in vain");
}
