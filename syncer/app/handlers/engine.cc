// What the sync engine is asked: to fetch, to compare, and how things stand.

#include <algorithm>

#include "platform/utf8.h"
#include "syncer/app/application.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/handlers/service/service_exchange.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Sends an object along with the answer, where the id names a stored one. False when the store
// can't tell.
bool AddStoredObject(const Database& database, const std::string& id, Changes* changes) {
  // Objects of such a type have no list in an answer, so there is nothing to send, and that isn't
  // a failure.
  if (PayloadList(ID::Type(id)) == nullptr) return true;
  const std::unique_ptr<Type> type = Type::Get(id);
  const std::unique_ptr<Object> object = type->NewMessage();
  const leveldb::Status status = database.storage()->ReadStatus(id, object.get(), true);
  if (status.ok()) changes->AddObject(*type, *object, true);
  // A missing object is fine and just isn't sent. Any other status means that the store couldn't
  // be read.
  return status.ok() || status.IsNotFound();
}

}  // namespace

bool Handlers::UpdateInbox(const calls::UpdateInbox::Request& request,
                           calls::UpdateInbox::Response*, Changes*) {
  // Without an application there is nobody to pass the request to, and the call fails.
  return application_ != nullptr && application_->UpdateInbox(request.user_initiated());
}

bool Handlers::ChecksumObject(const calls::ChecksumObject::Request& request,
                              calls::ChecksumObject::Response*, Changes*) {
  return application_ != nullptr &&
         application_->ChecksumObject(request.root_id(), request.user_initiated(),
                                      request.user_action_id(), request.user_action_sequence());
}

bool Handlers::MarkRootIdsChecksummed(const calls::MarkRootIdsChecksummed::Request& request,
                                      calls::MarkRootIdsChecksummed::Response*, Changes*) {
  for (const std::string& root_id : request.root_ids()) {
    // Stops at the first id that can't be marked; those after it aren't tried.
    if (!database_->MarkRootIdChecksummed(root_id)) return false;
  }
  return true;
}

bool Handlers::RootIdIsChecksummed(const calls::RootIdIsChecksummed::Request& request,
                                   calls::RootIdIsChecksummed::Response* response, Changes*) {
  // An id that isn't checksummed is an answer, not a failure, so the call succeeds either way.
  response->set_is_checksummed(database_->RootIdIsChecksummed(request.root_id()));
  return true;
}

bool Handlers::DatabaseIsDirty(const calls::DatabaseIsDirty::Request&,
                               calls::DatabaseIsDirty::Response* response, Changes*) {
  response->set_is_dirty(database_->IsDirty());
  return true;
}

bool Handlers::LoadLogMessages(const calls::LoadLogMessages::Request& request,
                               calls::LoadLogMessages::Response* response, Changes*) {
  // A negative limit counts as zero.
  Log::instance()->GetRecentMessages(response->mutable_messages(),
                                     std::max(0, request.max_messages()));
  // A line may quote a damaged key, which must not cost the whole answer.
  for (LogMessage& line : *response->mutable_messages()) {
    line.set_message(platform::ValidUtf8(line.message()));
  }
  return true;
}

bool Handlers::RecordMetrics(const calls::RecordMetrics::Request& request,
                             calls::RecordMetrics::Response*, Changes*) {
  for (const auto& metric : request.metrics()) metrics_->AddMetric(metric);
  for (const auto& entry : request.clientperf_metrics()) metrics_->RecordClientperf(entry);
  return true;
}

bool Handlers::DownloadObject(const calls::DownloadObject::Request& request,
                              calls::DownloadObject::Response* response, Changes* changes) {
  proto::api::ObjectRequest question;
  // The optional fields below are copied only if they were set, so that the service can tell a
  // missing one from an empty one.
  question.set_user_initiated(request.user_initiated());
  if (request.has_id()) question.set_id(request.id());
  if (request.has_secret_path()) question.set_secret_path(request.secret_path());
  if (request.has_user_action_id()) question.set_user_action_id(request.user_action_id());
  // From here on application_ is used without a check, so an answer has to mean that there is one.
  const auto answer = AskService(application_, &API::GetObject, question);
  if (!answer) return false;

  Changes applied(Changes::kServiceAnswer);  // the engine tells the user interface of these
  // Comes before the cases below for two reasons: whatever objects came with the answer are stored
  // even if it reports an error, and AddStoredObject can find them afterwards. The changes are
  // collected apart from the caller's, which get only the objects added at the end.
  application_->UpdateFromNetwork(answer->syncer_response(), Source::PARTIAL,
                                  LoadedObjectId(*answer), &applied);
  // An error from the service is still an answer: the call succeeds and carries the message. It
  // fails only if there is no answer or the store can't be read.
  if (answer->has_error()) {
    response->set_error_message(answer->error().message());
    return true;
  }
  if (answer->has_request_access()) {
    // When access has to be requested, the id may be missing and is then left unset. No stored
    // object is sent along in this case.
    if (answer->has_id()) response->set_id(answer->id());
    response->set_request_access(answer->request_access());
    return true;
  }
  // The service may answer under another id: a thread's for its document's, say.
  response->set_id(answer->id());
  // If a document's id was asked for and the thread's came back, the response names the thread,
  // and both objects are sent as far as they are stored. With equal ids the second read is
  // skipped, so the object isn't added twice.
  return AddStoredObject(*database_, answer->id(), changes) &&
         (request.id() == answer->id() || AddStoredObject(*database_, request.id(), changes));
}

bool Handlers::LoadObject(const calls::LoadObject::Request& request,
                          calls::LoadObject::Response* response, Changes* changes) {
  // The longest time that the call may wait for the object. Without an application it fails at
  // once and doesn't wait.
  constexpr double kTimeoutSeconds = 60;
  return application_ != nullptr &&
         object_loader_.Await(request.user_action_id(), request.id(), request.secret_path(),
                              request.stage(), response, changes, kTimeoutSeconds);
}

}  // namespace syncer
