#ifndef SYNCER_APP_HANDLERS_SERVICE_SERVICE_EXCHANGE_H_
#define SYNCER_APP_HANDLERS_SERVICE_SERVICE_EXCHANGE_H_

#include <optional>

#include "api.pb.h"
#include "syncer/app/application.h"
#include "syncer/app/service/api.h"

// For the handlers that put one question to the service and wait for its answer. They hold no lock
// meanwhile, and leave their change set alone: the engine tells the user interface what it applies.
namespace syncer {

// Nothing where no answer came, or there is no application to ask through.
template <typename Question, typename Answer>
std::optional<Answer> AskService(Application* application,
                                 bool (API::*endpoint)(const Question&, Answer*),
                                 const Question& question) {
  std::optional<Answer> answer(std::in_place);
  if (application == nullptr || !(application->api()->*endpoint)(question, &*answer)) {
    answer.reset();
  }
  return answer;
}

// The service has done what it was asked, whether or not its updates can be stored now: the
// checksums bring back what is lost here. So no handler fails for that.
inline void ApplyUpdates(Application* application, const proto::api::SyncerResponse& updates) {
  application->UpdateFromNetwork(updates, Source::PARTIAL);
}

// For endpoints that answer with updates alone. False where the service wasn't reached, or refused.
template <typename Question>
bool AskAndApply(Application* application,
                 bool (API::*endpoint)(const Question&, proto::api::SyncerResponse*),
                 const Question& question) {
  const auto answer = AskService(application, endpoint, question);
  if (!answer || answer->has_error()) return false;
  ApplyUpdates(application, *answer);
  return true;
}

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_SERVICE_SERVICE_EXCHANGE_H_
