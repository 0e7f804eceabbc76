#ifndef SYNCER_APP_LOADING_KEYED_REQUESTS_H_
#define SYNCER_APP_LOADING_KEYED_REQUESTS_H_

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "syncer/core/base/mutex.h"

namespace syncer {

// A download in several answers, on a thread of its own. Callers wait until it has got as far as
// they need; it goes on without them.
class KeyedRequest {
 public:
  enum Stage { kStarted = 1, kFirstPartApplied = 2, kComplete = 3 };

  virtual ~KeyedRequest() = default;

  // False when it failed, or the caller gave up: then it counts as failed for everybody.
  bool WaitFor(int stage, double timeout_seconds);

 protected:
  // Under the lock, from a caller that gives up.
  virtual void OnGiveUp() = 0;

  // For the thread itself.
  virtual void Download() = 0;
  bool cancelled();
  void Fail();
  // Never goes back.
  void Reach(Stage stage);

  Mutex mutex_;

 private:
  friend class KeyedRequests;

  void Run();
  void CancelAndWait();
  bool done();

  std::condition_variable_any changed_;
  int stage_ = kStarted;
  bool done_ = false;
  bool failed_ = false;
  bool cancelled_ = false;
};

// The downloads in progress: at most one for each key, which all who ask for the key share.
class KeyedRequests {
 public:
  using Factory = std::function<std::shared_ptr<KeyedRequest>()>;

  KeyedRequests() = default;
  ~KeyedRequests() { Stop(); }
  KeyedRequests(const KeyedRequests&) = delete;
  KeyedRequests& operator=(const KeyedRequests&) = delete;

  // Runs wait with the key's request, which make makes where there is none. False while stopped.
  bool Await(const std::string& key, const Factory& make,
             const std::function<bool(KeyedRequest*)>& wait);

  // Accepts requests again. Returns how many were still running if this had been stopped, else 0.
  int Start();
  // Cancels all, and waits for their threads and their callers.
  void Stop();

 private:
  void Prune();

  Mutex mutex_;
  std::condition_variable_any await_ended_;
  std::map<std::string, std::shared_ptr<KeyedRequest>> requests_;
  int awaits_ = 0;
  bool stopped_ = false;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOADING_KEYED_REQUESTS_H_
