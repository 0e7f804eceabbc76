// The user's account and the people they know, as far as only the service can change them.

#include "syncer/app/handlers/handlers.h"
#include "syncer/app/handlers/service/service_exchange.h"

namespace syncer {
namespace {

// Applies the answer's updates. A refusal is an answer too, where it has a text to show the user.
template <typename Answer, typename Response>
bool ApplyOrExplain(Application* application, const Answer& answer, Response* response) {
  // The updates of a refused request are not applied. With an error that has a message, the caller
  // gets true and the text in error_message; with an error that has none, it gets false. A true
  // result therefore does not mean that the request was granted.
  if (answer.has_error()) {
    response->set_error_message(answer.error().message());
    return answer.error().has_message();
  }
  ApplyUpdates(application, answer.updates());
  return true;
}

// Each plain field is set even where the service left it out, so the copy then holds the default
// value. CopySuggestion below keeps such gaps instead.
void CopyLogin(const proto::api::LoginResponse& login,
               calls::CloneAccountToSite::Response::Login* copy) {
  copy->set_user_id(login.user_id());
  copy->set_employee(login.employee());
  copy->set_session_id(login.session_id());
  copy->set_desktop_folder_id(login.desktop_folder_id());
  copy->set_websocket_url(login.websocket_url());
  copy->set_notify_websocket_url(login.notify_websocket_url());
  copy->set_multi_account_id(login.multi_account_id());
  *copy->mutable_host() = login.host();
}

// Name, id and info are copied only where present, because setting an absent one would make it
// look like a known but empty value.
void CopySuggestion(const proto::api::ImportAddressBookResponse::ContactSuggestion& suggestion,
                    calls::ImportServiceAddressBook::Response::ContactSuggestion* copy) {
  if (suggestion.has_user_id()) copy->set_user_id(suggestion.user_id());
  if (suggestion.has_name()) copy->set_name(suggestion.name());
  if (suggestion.has_info()) copy->set_info(suggestion.info());
  *copy->mutable_pictures() = suggestion.pictures();
}

}  // namespace

// Changes nothing locally by itself: the new name arrives with the updates in the service's
// answer. That is why Changes goes unused here and in the calls below, which work the same way.
bool Handlers::EditProfile(const calls::EditProfile::Request& request,
                           calls::EditProfile::Response* response, Changes*) {
  proto::api::AccountRequest question;
  // Without a name the question goes out with no edit_profile part at all, not with an empty name.
  if (request.has_name()) question.mutable_edit_profile()->set_name(request.name());
  const auto answer = AskService(application_, &API::Account, question);
  // The order matters, as the answer may be looked into only once it is known to exist. No answer
  // makes the call fail.
  return answer && ApplyOrExplain(application_, *answer, response);
}

// Passes the join request on and reports the outcome in two ways, by the success flag and by the
// result of the call.
bool Handlers::MigrateAccountToSite(const calls::MigrateAccountToSite::Request& request,
                                    calls::MigrateAccountToSite::Response* response, Changes*) {
  proto::api::AccountRequest question;
  proto::api::AccountRequest::JoinSite* const site = question.mutable_migrate_account_to_site();
  site->set_user_request_id(request.user_request_id());
  site->set_company_id(request.company_id());
  const auto answer = AskService(application_, &API::Account, question);
  if (!answer) return false;
  // Set before ApplyOrExplain so that a refusal with a text carries it as well: the call returns
  // true, success is false and error_message holds the reason.
  response->set_success(!answer->has_error());
  return ApplyOrExplain(application_, *answer, response);
}

// Goes the way of MigrateAccountToSite, but also hands back the login that the service gives for
// the cloned account.
bool Handlers::CloneAccountToSite(const calls::CloneAccountToSite::Request& request,
                                  calls::CloneAccountToSite::Response* response, Changes*) {
  proto::api::AccountRequest question;
  proto::api::AccountRequest::JoinSite* const site = question.mutable_clone_account_to_site();
  site->set_user_request_id(request.user_request_id());
  site->set_company_id(request.company_id());
  site->set_limited_clone_email(request.limited_clone_email());
  const auto answer = AskService(application_, &API::Account, question);
  if (!answer) return false;
  response->set_success(!answer->has_error());
  // A refused clone has no login to pass on, so the response then stays without one and the caller
  // can tell by its absence.
  if (response->success()) CopyLogin(answer->login(), response->mutable_login());
  return ApplyOrExplain(application_, *answer, response);
}

// Does not go through ApplyOrExplain, as its response is given no text: an error fails the call
// whether or not it has a message.
bool Handlers::AddContacts(const calls::AddContacts::Request& request,
                           calls::AddContacts::Response*, Changes*) {
  proto::api::AddContactsRequest question;
  *question.mutable_infos() = request.infos();
  // Left unset when the request has none, so that the service can tell a missing source from a
  // default one.
  if (request.has_source()) question.set_source(request.source());
  const auto answer = AskService(application_, &API::AddContacts, question);
  if (!answer || answer->has_error()) return false;
  ApplyUpdates(application_, answer->updates());
  return true;
}

// Like EditProfile, a refusal with a text counts as an answer, so callers must look at
// error_message even when the call succeeds.
bool Handlers::InviteAddressBookContacts(const calls::InviteAddressBookContacts::Request& request,
                                         calls::InviteAddressBookContacts::Response* response,
                                         Changes*) {
  proto::api::InviteRequest question;
  *question.mutable_contacts() = request.contacts();
  if (request.has_message()) question.set_message(request.message());
  const auto answer = AskService(application_, &API::Invite, question);
  return answer && ApplyOrExplain(application_, *answer, response);
}

// Brings back two kinds of suggestions for the caller to show, and applies the updates that came
// with them to the local data.
bool Handlers::ImportServiceAddressBook(const calls::ImportServiceAddressBook::Request& request,
                                        calls::ImportServiceAddressBook::Response* response,
                                        Changes*) {
  proto::api::ImportServiceAddressBookRequest question;
  question.set_service(request.service());
  const auto answer = AskService(application_, &API::ImportServiceAddressBook, question);
  // Checked before anything is copied, so a failed import leaves the response empty and applies no
  // updates.
  if (!answer || answer->has_error()) return false;
  // Keeps the service's order. These entries are copied one by one because the two sides use
  // different message types, while the invite suggestions below are taken over as a whole.
  for (const auto& suggestion : answer->contact_suggestions()) {
    CopySuggestion(suggestion, response->add_contact_suggestions());
  }
  *response->mutable_invite_suggestions() = answer->invite_suggestions();
  ApplyUpdates(application_, answer->updates());
  return true;
}

}  // namespace syncer
