// What only the service can do for folders and threads, and the feedback that it collects.

#include "syncer/app/handlers/handlers.h"
#include "syncer/app/handlers/service/service_exchange.h"

namespace syncer {

// Passes the four values on as they came, without checking here that the folders exist. The
// response has nothing to fill, so the result of AskAndApply is the result of the call.
bool Handlers::MoveFolder(const calls::MoveFolder::Request& request, calls::MoveFolder::Response*,
                          Changes*) {
  proto::api::MoveFolderRequest question;
  question.set_folder_id(request.folder_id());
  question.set_new_parent_id(request.new_parent_id());
  question.set_current_folder_id(request.current_folder_id());
  question.set_action(request.action());
  return AskAndApply(application_, &API::MoveFolder, question);
}

// The handler edits neither folder nor workgroup itself, unlike CreateWorkgroup, which builds its
// records locally first.
bool Handlers::ConvertFolderToWorkgroup(const calls::ConvertFolderToWorkgroup::Request& request,
                                        calls::ConvertFolderToWorkgroup::Response*, Changes*) {
  proto::api::ConvertFolderToWorkgroupRequest question;
  question.set_folder_id(request.folder_id());
  return AskAndApply(application_, &API::ConvertFolderToWorkgroup, question);
}

// No local record is touched here. The thread changes only through what comes back from the
// service.
bool Handlers::WipeoutThread(const calls::WipeoutThread::Request& request,
                             calls::WipeoutThread::Response*, Changes*) {
  proto::api::WipeoutThreadRequest question;
  question.set_thread_id(request.thread_id());
  return AskAndApply(application_, &API::WipeoutThread, question);
}

// Unlike the calls above, this one has a value to hand back, so it asks and applies in separate
// steps.
bool Handlers::RecoverThread(const calls::RecoverThread::Request& request,
                             calls::RecoverThread::Response* response, Changes*) {
  proto::api::RecoverThreadRequest question;
  question.set_thread_id(request.thread_id());
  // Passed on only when the caller set it, so that an explicit false stays different from no
  // choice.
  if (request.has_recover_access_check()) {
    question.set_recover_access_check(request.recover_access_check());
  }
  const auto answer = AskService(application_, &API::RecoverThread, question);
  // The error lies in the nested syncer_response, which also holds the updates applied below. On
  // an error neither the updates nor the user id are used.
  if (!answer || answer->syncer_response().has_error()) return false;
  ApplyUpdates(application_, answer->syncer_response());
  response->set_deleted_user_id(answer->deleted_user_id());
  return true;
}

// A link that leads nowhere is answered without a folder.
bool Handlers::ResolveInviteLink(const calls::ResolveInviteLink::Request& request,
                                 calls::ResolveInviteLink::Response* response, Changes*) {
  // Both the code and the slug are set, even if the caller gave just one. The other then goes out
  // as an empty text.
  proto::api::ResolveInviteLinkRequest question;
  question.set_invite_code(request.invite_code());
  question.set_url_slug(request.url_slug());
  const auto answer = AskService(application_, &API::ResolveInviteLink, question);
  if (!answer) return false;
  ApplyUpdates(application_, answer->syncer_response());
  // The call returns true without a folder too, so callers have to ask has_folder_id before they
  // use the id.
  if (answer->has_folder_id()) response->set_folder_id(answer->folder_id());
  return true;
}

// The question takes a list of objects, and this call fills it with one. The answer is used just
// to tell whether the request was accepted; no updates are applied from it.
bool Handlers::RequestAccess(const calls::RequestAccess::Request& request,
                             calls::RequestAccess::Response*, Changes*) {
  proto::api::AccessRequest question;
  question.add_object_ids(request.object_id());
  const auto answer = AskService(application_, &API::RequestAccess, question);
  return answer && !answer->has_error();
}

// Sends which slides of a thread were read. Nothing is stored or handed back locally.
bool Handlers::UpdateInsightsData(const calls::UpdateInsightsData::Request& request,
                                  calls::UpdateInsightsData::Response*, Changes*) {
  proto::api::UpdateThreadInsightsRequest question;
  question.set_thread_id(request.thread_id());
  question.set_secret_path(request.secret_path());
  *question.mutable_read_slide_ids() = request.read_slide_ids();
  // Any answer counts as success, since its content is not looked at. Only a missing answer fails
  // the call.
  return AskService(application_, &API::UpdateThreadInsights, question).has_value();
}

// Returns who read the thread and which slide sections they saw. The data goes straight into the
// response and is not stored.
bool Handlers::GetInsightsData(const calls::GetInsightsData::Request& request,
                               calls::GetInsightsData::Response* response, Changes*) {
  proto::api::GetThreadInsightsRequest question;
  question.set_thread_id(request.thread_id());
  const auto answer = AskService(application_, &API::GetThreadInsights, question);
  if (!answer || answer->has_error()) return false;
  // One reader in the answer gives one in the response, in the same order. A thread that nobody
  // has read succeeds with an empty list.
  for (const auto& reader : answer->readers()) {
    calls::GetInsightsData::Response::Reader* const copy = response->add_readers();
    copy->set_user_id(reader.user_id());
    *copy->mutable_seen_slide_section_ids() = reader.seen_slide_section_ids();
  }
  return true;
}

// Searching goes on without its feedback: neither this nor the next fails for the service.
bool Handlers::RecordSearchFeedback(const calls::RecordSearchFeedback::Request& request,
                                    calls::RecordSearchFeedback::Response*, Changes*) {
  // The one way for this call to fail. It is checked first, because the result of AskService is
  // dropped below and could not report it.
  if (application_ == nullptr) return false;
  proto::api::RecordSearchFeedbackRequest question;
  *question.mutable_query_data() = request.query_data();
  // The answer is ignored on purpose: whether the service took the feedback or stayed silent, the
  // caller gets true.
  AskService(application_, &API::RecordSearchFeedback, question);
  return true;
}

bool Handlers::GetSearchFeedback(const calls::GetSearchFeedback::Request& request,
                                 calls::GetSearchFeedback::Response* response, Changes*) {
  // As in RecordSearchFeedback, a missing application is the sole failure. It is tested here
  // because a missing answer is turned into empty data below.
  if (application_ == nullptr) return false;
  proto::api::GetSearchFeedbackRequest question;
  *question.mutable_query_data() = request.query_data();
  // Without an answer the response gets the default QueryData. The field is set in both cases, so
  // its presence does not show whether the service replied.
  const auto answer = AskService(application_, &API::GetSearchFeedback, question);
  *response->mutable_query_data() =
      answer ? answer->query_data() : proto::search_feedback::QueryData::default_instance();
  return true;
}

// Sends the feedback with the element's config id and version number. The contact address is set
// even when the caller gave none, and then goes out empty.
bool Handlers::ElementLeaveFeedback(const calls::ElementLeaveFeedback::Request& request,
                                    calls::ElementLeaveFeedback::Response*, Changes*) {
  proto::api::ElementLeaveFeedbackRequest question;
  question.set_element_config_id(request.element_config_id());
  question.set_feedback(request.feedback());
  question.set_contact_email(request.contact_email());
  question.set_version_number(request.version_number());
  const auto answer = AskService(application_, &API::ElementLeaveFeedback, question);
  // Here an error does fail the call, unlike the search feedback above, so the caller learns that
  // the feedback was not accepted.
  return answer && !answer->has_error();
}

}  // namespace syncer
