#ifndef SYNCER_APP_LOADING_OBJECT_LOADER_H_
#define SYNCER_APP_LOADING_OBJECT_LOADER_H_

#include <string>

#include "api.pb.h"
#include "handlers.pb.h"
#include "syncer/app/loading/keyed_requests.h"

namespace syncer {

class Application;
class Changes;
class Metrics;

// The object that an answer brought, which counts as safe to open from then on. Empty for a
// refusal: it names the object too, but brings nothing of it.
std::string LoadedObjectId(const proto::api::ObjectResponse& answer);

// Loads objects that the replica may lack, by id or by a secret path.
class ObjectLoader {
 public:
  ObjectLoader(Application* application, Metrics* metrics)
      : application_(application), metrics_(metrics) {}

  // Waits until the load has got to the stage. The response and the changes, where both are given,
  // receive what there is by then, also when it failed. Callers share one load of an object.
  bool Await(const std::string& user_action_id, const std::string& object_id,
             const std::string& secret_path, proto::handlers::LoadObject_Stage stage,
             proto::handlers::LoadObject_Response* response, Changes* changes,
             double timeout_seconds);

  void Start();
  void Stop() { requests_.Stop(); }

 private:
  Application* const application_;
  Metrics* const metrics_;
  KeyedRequests requests_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOADING_OBJECT_LOADER_H_
