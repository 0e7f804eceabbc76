/*
 * Runs each download on a detached thread and lets callers wait for its stages. Await finds or
 * makes the request for a key under the registry's lock, then waits on the request with that lock
 * released. The registry's lock is taken before a request's, as in Prune and Stop, so code that
 * holds a request's lock must not call back into the registry.
 */
#include "syncer/app/loading/keyed_requests.h"

#include <chrono>
#include <system_error>
#include <thread>

#include "syncer/core/base/log.h"

namespace syncer {

bool KeyedRequest::WaitFor(int stage, double timeout_seconds) {
  const auto deadline =
      std::chrono::steady_clock::now() + std::chrono::duration<double>(timeout_seconds);
  const Lock lock(&mutex_);
  // A request that has ended wakes its waiters too: one that ended at stage 2 fails a caller
  // waiting for stage 3 at once, not at the deadline.
  changed_.wait_until(mutex_, deadline, [&] { return stage_ >= stage || done_; });
  if (stage_ < stage) {
    failed_ = true;
    OnGiveUp();
  }
  return !failed_;
}

bool KeyedRequest::cancelled() {
  const Lock lock(&mutex_);
  return cancelled_;
}

void KeyedRequest::Fail() {
  const Lock lock(&mutex_);
  failed_ = true;
}

void KeyedRequest::Reach(Stage stage) {
  const Lock lock(&mutex_);
  // Also keeps a repeated stage, such as a third part reaching kFirstPartApplied again, from
  // waking anyone.
  if (stage_ >= stage) return;
  stage_ = stage;
  changed_.notify_all();
}

void KeyedRequest::Run() {
  Download();
  const Lock lock(&mutex_);
  done_ = true;
  changed_.notify_all();
}

void KeyedRequest::CancelAndWait() {
  const Lock lock(&mutex_);
  cancelled_ = true;
  changed_.wait(mutex_, [this] { return done_; });
}

bool KeyedRequest::done() {
  const Lock lock(&mutex_);
  return done_;
}

bool KeyedRequests::Await(const std::string& key, const Factory& make,
                          const std::function<bool(KeyedRequest*)>& wait) {
  std::shared_ptr<KeyedRequest> request;
  {
    const Lock lock(&mutex_);
    if (stopped_) return false;
    Prune();  // what an ended request found may be long out of date
    std::shared_ptr<KeyedRequest>& current = requests_[key];
    if (current == nullptr) {
      current = make();
      try {
        std::thread([running = current] { running->Run(); }).detach();
      } catch (const std::system_error& error) {
        LOG(ERROR) << "SYNCER Could not start a request: " << error.what();
        requests_.erase(key);
        return false;
      }
    }
    // This copy keeps the request alive for the wait below, even if another caller's Prune drops
    // it from the map.
    request = current;
    ++awaits_;
  }
  const bool result = wait(request.get());
  const Lock lock(&mutex_);
  --awaits_;
  await_ended_.notify_all();
  Prune();
  return result;
}

int KeyedRequests::Start() {
  const Lock lock(&mutex_);
  if (!stopped_) return 0;
  stopped_ = false;
  return static_cast<int>(requests_.size());
}

void KeyedRequests::Stop() {
  const Lock lock(&mutex_);
  stopped_ = true;
  // Their threads never take this lock, so they can end.
  for (const auto& [key, request] : requests_) request->CancelAndWait();
  await_ended_.wait(mutex_, [this] { return awaits_ == 0; });
  Prune();
  CHECK(requests_.size() == 0);
}

void KeyedRequests::Prune() {
  std::erase_if(requests_, [](const auto& request) { return request.second->done(); });
}

}  // namespace syncer
