/*
 * Loads one object in parts on a request's own thread and keeps the latest result for the callers
 * that share it. Download sends a request, and HandlePart or HandleError turns the answer into the
 * next request or ends the loop. HandlePart writes to the replica first, then stores the result,
 * and only then announces the stage. Callers come in through ObjectLoader::Await, which waits for
 * a stage and copies what is there.
 */
#include "syncer/app/loading/object_loader.h"

#include <map>
#include <memory>
#include <utility>

#include "syncer/app/application.h"
#include "syncer/app/metrics.h"
#include "syncer/app/service/api.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/database.h"
#include "syncer/core/store/changes.h"

namespace syncer {
namespace {

// The first error that may be retried brings retries_ to 1 and the load goes on; the second brings
// it to 2, over the limit, and ends it.
constexpr int kRetryLimit = 1;

class ObjectLoaderRequest final : public KeyedRequest {
 public:
  ObjectLoaderRequest(Application* application, Metrics* metrics, std::string user_action_id,
                      std::string object_id, std::string secret_path)
      : application_(application),
        metrics_(metrics),
        user_action_id_(std::move(user_action_id)),
        object_id_(std::move(object_id)),
        secret_path_(std::move(secret_path)) {}

  void CopyResult(proto::handlers::LoadObject_Response* response, Changes* changes) {
    const Lock lock(&mutex_);
    *response = result_;
    *changes = changes_;
  }

 private:
  using Arguments = std::map<std::string, std::string>;

  // Runs whenever the stage was not reached, so a load that failed early records this as well as
  // its own failure.
  void OnGiveUp() override {
    metrics_->Record("load_object_timeout",
                     {{"user_action_id", user_action_id_}, {"id", object_id_}});
  }

  void Download() override;
  // False when the load has ended.
  bool HandlePart(const proto::api::ObjectResponse& response, const Arguments& arguments,
                  proto::api::ObjectRequest* request);
  bool HandleError(const proto::api::Error& error, Arguments arguments,
                   proto::api::ObjectRequest* request);

  Application* const application_;
  Metrics* const metrics_;
  const std::string user_action_id_;
  const std::string object_id_;
  const std::string secret_path_;
  // Needs no lock, as only the download thread uses it.
  int retries_ = 0;

  // Under the lock.
  proto::handlers::LoadObject_Response result_;
  Changes changes_{Changes::kLocalStep};
};

void ObjectLoaderRequest::Download() {
  proto::api::ObjectRequest request;
  request.set_user_action_id(user_action_id_);
  if (!object_id_.empty()) {
    application_->database()->checksum()->FillObjectRequest(object_id_, &request);
  }
  if (!secret_path_.empty()) request.set_secret_path(secret_path_);
  bool more = true;
  while (more) {
    const Arguments arguments = {
        {"user_action_id", user_action_id_},
        {"id", object_id_},
        {"user_action_sequence", std::to_string(request.user_action_sequence())}};
    metrics_->Record("load_object", arguments);
    proto::api::ObjectResponse response;
    if (!application_->api()->LoadObject(request, &response)) {
      Fail();
      metrics_->Record("load_object_failure", arguments);
      return;
    }
    more = response.has_error() ? HandleError(response.error(), arguments, &request)
                                : HandlePart(response, arguments, &request);
  }
}

bool ObjectLoaderRequest::HandlePart(const proto::api::ObjectResponse& response,
                                     const Arguments& arguments,
                                     proto::api::ObjectRequest* request) {
  // Checked once the answer is in and before it is applied, so a cancelled load writes nothing
  // more to the replica.
  if (cancelled()) {
    Fail();
    return false;
  }
  // New for each part: a caller that waits for the last part gets the changes of that part, not
  // the sum of all.
  Changes changes(Changes::kServiceAnswer);
  changes.set_cache_policy(Changes::CachePolicy::kAll);
  const bool applied = application_->UpdateFromNetwork(response.syncer_response(), Source::PARTIAL,
                                                       LoadedObjectId(response), &changes);
  {
    // Filled before the outcome is looked at, so a caller learns the id and the changes of a
    // failed write too, and before Reach, so a woken caller finds this part's result.
    const Lock lock(&mutex_);
    changes_ = changes;
    result_.set_object_id(response.id());
    result_.set_request_access(response.request_access());
  }
  if (!applied) {
    Fail();
    metrics_->Record("load_object_failure", arguments);
    return false;
  }
  if (!response.syncer_response().more_data()) {
    metrics_->Record("load_object_complete", arguments);
    Reach(kComplete);
    return false;
  }
  Reach(kFirstPartApplied);
  // The first request describes what the replica holds by group; the next ones describe just the
  // elements that the answer's challenge_ids name.
  request->clear_group_data();
  request->clear_element_data();
  application_->database()->FillElementData(object_id_, response.challenge_ids(),
                                            request->mutable_element_data());
  request->set_user_action_sequence(request->user_action_sequence() + 1);
  return true;
}

bool ObjectLoaderRequest::HandleError(const proto::api::Error& error, Arguments arguments,
                                      proto::api::ObjectRequest* request) {
  if (!error.should_retry()) {
    arguments["error_message"] = error.message();
    metrics_->Record("load_object_failure", arguments);
    // Reach is not called here, so a caller waiting for a later stage is released when Run marks
    // the request done, and by then finds the message.
    const Lock lock(&mutex_);
    result_.set_error_message(error.message());
    return false;
  }
  if (++retries_ > kRetryLimit) return false;
  metrics_->Record("load_object_retry", arguments);
  // Starts over at sequence 0 without the group data of the first request, so the retry tells the
  // service nothing of what the replica holds.
  request->clear_group_data();
  request->clear_element_data();
  request->set_user_action_sequence(0);
  return true;
}

}  // namespace

std::string LoadedObjectId(const proto::api::ObjectResponse& answer) {
  return answer.has_error() || answer.request_access() ? "" : answer.id();
}

bool ObjectLoader::Await(const std::string& user_action_id, const std::string& object_id,
                         const std::string& secret_path, proto::handlers::LoadObject_Stage stage,
                         proto::handlers::LoadObject_Response* response, Changes* changes,
                         double timeout_seconds) {
  // A load by id and one by secret path have different keys, so they run separately even if they
  // lead to the same object.
  return requests_.Await(
      object_id.empty() ? secret_path : object_id,
      [&] {
        return std::make_shared<ObjectLoaderRequest>(application_, metrics_, user_action_id,
                                                     object_id, secret_path);
      },
      [&](KeyedRequest* request) {
        // The stage is passed as a plain number, so LoadObject_Stage must keep the same values as
        // KeyedRequest::Stage.
        const bool loaded = request->WaitFor(stage, timeout_seconds);
        if (response != nullptr && changes != nullptr) {
          // WaitFor has released the request's lock by now, and CopyResult takes it again. The
          // cast holds because the factory above makes every request in this map.
          static_cast<ObjectLoaderRequest*>(request)->CopyResult(response, changes);
        }
        return loaded;
      });
}

void ObjectLoader::Start() {
  const int running = requests_.Start();
  if (running > 0) metrics_->Record("load_object_startup", {{"size", std::to_string(running)}});
}

}  // namespace syncer
