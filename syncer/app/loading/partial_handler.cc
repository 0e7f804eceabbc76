/*
 * Fetches the inbox part by part on a request's own thread. Download asks for a part, applies it
 * and announces it, then raises the sequence and asks for the next until the service has no more.
 * Await returns after the first part, and the thread goes on with the rest.
 */
#include "syncer/app/loading/partial_handler.h"

#include <map>
#include <utility>

#include "syncer/app/application.h"
#include "syncer/app/metrics.h"
#include "syncer/app/service/api.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"

namespace syncer {
namespace {

class PartialHandlerRequest final : public KeyedRequest {
 public:
  PartialHandlerRequest(Application* application, Metrics* metrics, bool user_initiated,
                        std::string user_action_id)
      : application_(application),
        metrics_(metrics),
        user_initiated_(user_initiated),
        user_action_id_(std::move(user_action_id)) {}

 private:
  void OnGiveUp() override {
    metrics_->Record("partial_v1_timeout", {{"user_action_id", user_action_id_}});
  }

  void Download() override;

  Application* const application_;
  Metrics* const metrics_;
  const bool user_initiated_;
  const std::string user_action_id_;
};

void PartialHandlerRequest::Download() {
  proto::api::PartialRequest request;
  application_->database()->FillPartialRequest(&request);
  request.set_user_initiated(user_initiated_);
  request.set_user_action_id(user_action_id_);
  while (true) {
    const std::map<std::string, std::string> arguments = {
        {"user_action_id", user_action_id_},
        {"user_action_sequence", std::to_string(request.user_action_sequence())}};
    metrics_->Record("partial_v1", arguments);
    proto::api::SyncerResponse response;
    // A position of zero means that there is nothing to continue from, so the whole inbox is asked
    // for. The request is filled once, before the loop, so later parts differ from the first in
    // their sequence alone.
    const bool answered = request.min_updated_usec() > 0
                              ? application_->api()->Partial(request, &response)
                              : application_->api()->ZeroPartial(request, &response);
    // An answer that arrives after a cancel is dropped before it is applied, and no failure is
    // recorded for it.
    if (answered && cancelled()) {
      Fail();
      return;
    }
    // The next part would move the sync position past one that was not applied.
    if (!answered || !application_->UpdateFromNetwork(response, Source::PARTIAL)) {
      Fail();
      metrics_->Record("partial_v1_failure", arguments);
      return;
    }
    if (!response.more_data()) {
      metrics_->Record("partial_v1_complete", arguments);
      Reach(kComplete);
      return;
    }
    // The first pass releases the waiting callers; on later ones Reach changes nothing.
    Reach(kFirstPartApplied);
    request.set_user_action_sequence(request.user_action_sequence() + 1);
  }
}

}  // namespace

bool PartialHandler::Await(bool user_initiated, const std::string& user_action_id,
                           double timeout_seconds) {
  // Set only when the wait runs, so that a download which was started but failed is not logged as
  // skipped.
  bool accepted = false;
  const bool applied = requests_.Await(
      user_action_id,
      [&] {
        return std::make_shared<PartialHandlerRequest>(application_, metrics_, user_initiated,
                                                       user_action_id);
      },
      [&](KeyedRequest* request) {
        accepted = true;
        return request->WaitFor(KeyedRequest::kFirstPartApplied, timeout_seconds);
      });
  if (!accepted) LOG(WARN) << "Skipping partial because PartialHandler is stopped.";
  return applied;
}

}  // namespace syncer
