#ifndef SYNCER_APP_HANDLERS_HANDLERS_H_
#define SYNCER_APP_HANDLERS_HANDLERS_H_

#include "syncer/app/loading/object_loader.h"

namespace syncer {

class Metrics;

// Serves the user interface's calls: loads objects that it asks for.
class Handlers {
 public:
  Handlers(Application* application, Metrics* metrics) : object_loader_(application, metrics) {}

  ObjectLoader* object_loader() { return &object_loader_; }
  void StartObjectLoader() { object_loader_.Start(); }
  void StopObjectLoader() { object_loader_.Stop(); }

 private:
  ObjectLoader object_loader_;
};

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_HANDLERS_H_
