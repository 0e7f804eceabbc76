#ifndef SYNCER_APP_LOADING_PARTIAL_HANDLER_H_
#define SYNCER_APP_LOADING_PARTIAL_HANDLER_H_

#include <string>

#include "syncer/app/loading/keyed_requests.h"

namespace syncer {

class Application;
class Metrics;

// Fetches the inbox in parts. The caller has the first one and goes on; the others follow.
class PartialHandler {
 public:
  PartialHandler(Application* application, Metrics* metrics)
      : application_(application), metrics_(metrics) {}

  // True once the first part is in the replica. Callers with the same action id share one download.
  bool Await(bool user_initiated, const std::string& user_action_id, double timeout_seconds);

  void Start() { requests_.Start(); }
  void Stop() { requests_.Stop(); }

 private:
  Application* const application_;
  Metrics* const metrics_;
  KeyedRequests requests_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOADING_PARTIAL_HANDLER_H_
