// Every handler that asks the service: what it sends, and what it makes of an answer, a refusal and
// silence.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/core/store/preferences.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

namespace api = proto::api;
using google::protobuf::Descriptor;

// What stands for the response of a call that fails.
constexpr char kFails[] = "fails";

// In an answer, UPDATES stands for a payload with a new thread.
struct Texts {
  const char* request;
  const char* sent = nullptr;  // null: the same text as the request
  const char* answer = "";
  const char* response = "";
  bool applies = false;
  const char* refusal = nullptr;  // null: the endpoint has no way to refuse
  const char* refused = kFails;
  bool applies_refusal = false;
  const char* unreachable = kFails;
};

struct Exchange {
  const Descriptor* messages;
  const Descriptor* question;
  const Descriptor* answer;
  std::optional<std::string> (*call)(testing::SignedInUser* user, const std::string& request);
  std::string endpoint;
  Texts texts;
};

void PrintTo(const Exchange& exchange, std::ostream* out) { *out << exchange.messages->name(); }

template <typename Messages, typename Question, typename Answer>
Exchange Row(const std::string& endpoint, const Texts& texts) {
  const auto call = [](testing::SignedInUser* user, const std::string& request) {
    const auto response = user->Call<Messages>(request);
    return response ? std::optional(response->DebugString()) : std::nullopt;
  };
  return {
      Messages::descriptor(), Question::descriptor(), Answer::descriptor(), call, endpoint, texts};
}

// For the endpoints that answer with updates alone.
Texts Applied(const char* request, const char* sent = nullptr) {
  return {.request = request,
          .sent = sent,
          .answer = "UPDATES",
          .applies = true,
          .refusal = "error {} UPDATES"};
}

constexpr char kExplained[] = "error { message: 'No' } updates { UPDATES }";
constexpr char kUnexplained[] = "error {} updates { UPDATES }";
constexpr char kVersion[] =
    "secret_path: 's' thread_id: 't' document_id: 'd' version: 'v' sequence: 4";

std::vector<Exchange> Exchanges() {
  return {
      Row<calls::MoveFolder, api::MoveFolderRequest, api::SyncerResponse>(
          "move-folder",
          Applied("folder_id: 'f' new_parent_id: 'n' current_folder_id: 'c' action: 'a'")),
      Row<calls::ConvertFolderToWorkgroup, api::ConvertFolderToWorkgroupRequest,
          api::SyncerResponse>("convert-folder-to-workgroup", Applied("folder_id: 'f'")),
      Row<calls::WipeoutThread, api::WipeoutThreadRequest, api::SyncerResponse>(
          "wipeout-thread", Applied("thread_id: 't'")),
      Row<calls::RecoverThread, api::RecoverThreadRequest, api::RecoverThreadResponse>(
          "recover-thread", {.request = "thread_id: 't' recover_access_check: true",
                             .answer = "syncer_response { UPDATES } deleted_user_id: 'u'",
                             .response = "deleted_user_id: 'u'",
                             .applies = true,
                             .refusal = "syncer_response { error {} UPDATES }"}),
      Row<calls::ResolveInviteLink, api::ResolveInviteLinkRequest, api::ResolveInviteLinkResponse>(
          "resolve-invite-link", {.request = "invite_code: 'i' url_slug: 'u'",
                                  .answer = "syncer_response { UPDATES } folder_id: 'f'",
                                  .response = "folder_id: 'f'",
                                  .applies = true,
                                  .refusal = "syncer_response { error {} UPDATES }",
                                  .refused = "",
                                  .applies_refusal = true}),
      Row<calls::RequestAccess, api::AccessRequest, api::GenericResponse>(
          "request-access",
          {.request = "object_id: 'o'", .sent = "object_ids: 'o'", .refusal = "error {}"}),
      Row<calls::UpdateInsightsData, api::UpdateThreadInsightsRequest, api::GenericResponse>(
          "update-thread-insights",
          {.request = "thread_id: 't' secret_path: 's' read_slide_ids: ['a', 'b']",
           .refusal = "error {}",
           .refused = ""}),
      Row<calls::GetInsightsData, api::GetThreadInsightsRequest, api::GetThreadInsightsResponse>(
          "get-thread-insights",
          {.request = "thread_id: 't'",
           .answer = "readers { user_id: 'u' seen_slide_section_ids: 'a' }",
           .response = "readers { user_id: 'u' seen_slide_section_ids: 'a' }",
           .refusal = "error {}"}),
      Row<calls::RecordSearchFeedback, api::RecordSearchFeedbackRequest, api::SyncerResponse>(
          "record-search-feedback", {.request = "query_data { query: 'q' }",
                                     .answer = "UPDATES",
                                     .refusal = "error {}",
                                     .refused = "",
                                     .unreachable = ""}),
      Row<calls::GetSearchFeedback, api::GetSearchFeedbackRequest, api::GetSearchFeedbackResponse>(
          "get-search-feedback", {.request = "query_data { query: 'q' }",
                                  .answer = "query_data { date: 'd' }",
                                  .response = "query_data { date: 'd' }",
                                  .unreachable = "query_data {}"}),
      Row<calls::ElementLeaveFeedback, api::ElementLeaveFeedbackRequest, api::SyncerResponse>(
          "element-leave-feedback",
          {.request = "element_config_id: 'e' feedback: 'f' contact_email: 'c' version_number: 2",
           .answer = "UPDATES",
           .refusal = "error {}"}),

      Row<calls::EditProfile, api::AccountRequest, api::AccountResponse>(
          "account", {.request = "name: 'n'",
                      .sent = "edit_profile { name: 'n' }",
                      .answer = "updates { UPDATES }",
                      .applies = true,
                      .refusal = kExplained,
                      .refused = "error_message: 'No'"}),
      Row<calls::EditProfile, api::AccountRequest, api::AccountResponse>(
          "account", {.request = "", .refusal = kUnexplained}),
      Row<calls::MigrateAccountToSite, api::AccountRequest, api::AccountResponse>(
          "account", {.request = "user_request_id: 'u' company_id: 'c'",
                      .sent = "migrate_account_to_site { user_request_id: 'u' company_id: 'c' }",
                      .answer = "updates { UPDATES }",
                      .response = "success: true",
                      .applies = true,
                      .refusal = kExplained,
                      .refused = "success: false error_message: 'No'"}),
      Row<calls::CloneAccountToSite, api::AccountRequest, api::AccountResponse>(
          "account", {.request = "user_request_id: 'u' company_id: 'c' limited_clone_email: 'e'",
                      .sent = R"(clone_account_to_site {
                          user_request_id: 'u' company_id: 'c' limited_clone_email: 'e' })",
                      .answer = R"(updates { UPDATES } login {
                          user_id: 'u' session_id: 's' desktop_folder_id: 'd' websocket_url: 'w'
                          notify_websocket_url: 'n' multi_account_id: 'm' host { local: true }
                          employee: true anonymous_account_security_token: 'secret' })",
                      .response = R"(success: true login {
                          user_id: 'u' session_id: 's' desktop_folder_id: 'd' websocket_url: 'w'
                          notify_websocket_url: 'n' multi_account_id: 'm' host { local: true }
                          employee: true })",
                      .applies = true,
                      .refusal = kExplained,
                      .refused = "success: false error_message: 'No'"}),
      Row<calls::AddContacts, api::AddContactsRequest, api::AddContactsResponse>(
          "add-contacts", {.request = "infos: ['a', 'b'] source: MENTION",
                           .answer = "updates { UPDATES }",
                           .applies = true,
                           .refusal = kExplained}),
      Row<calls::InviteAddressBookContacts, api::InviteRequest, api::InviteResponse>(
          "invite", {.request = "contacts { name: 'n' } message: 'm'",
                     .answer = "updates { UPDATES }",
                     .applies = true,
                     .refusal = kExplained,
                     .refused = "error_message: 'No'"}),
      Row<calls::ImportServiceAddressBook, api::ImportServiceAddressBookRequest,
          api::ImportAddressBookResponse>(
          "import-service-address-book",
          {.request = "service: LOCAL_CONTACTS",
           .answer =
               R"(contact_suggestions { user_id: 'u' name: 'n' info: 'i' pictures { url: 'p' } }
                        contact_suggestions {} invite_suggestions { name: 's' } updates { UPDATES })",
           .response =
               R"(contact_suggestions { user_id: 'u' name: 'n' info: 'i' pictures { url: 'p' } }
                          contact_suggestions {} invite_suggestions { name: 's' })",
           .applies = true,
           .refusal = kExplained}),

      Row<calls::FullTextSearch, api::SearchRequest, api::SearchResponse>(
          "search", {.request = "",
                     .sent = "query: '' allow_company_guest_threads: true",
                     .answer = "hits {}",
                     .response = R"(hits { id: '' snippet_rtml: '' score: '' }
                                    full_text_search_id: '' total_results: 0)"}),
      Row<calls::FullTextSearch, api::SearchRequest, api::SearchResponse>("search", {.request = R"(
                         query: 'q' num_results: 1 num_results_per_thread: 2 order: AFFINITY
                         overall_order: MAX_SCORE snippets: false search_session_id: 's'
                         thread_query { title: 't' } show_feature_vectors: true index_name: 'i')",
                                                                                     .sent = R"(
                         query: 'q' num_results: 1 num_results_per_thread: 2 order: AFFINITY
                         overall_order: MAX_SCORE snippets: false search_session_id: 's'
                         thread_query { title: 't' } show_feature_vectors: true index_name: 'i'
                         allow_company_guest_threads: true)",
                                                                                     .answer = R"(
                         hits { id: 'h' snippet_rtml: 'r' score: '1' fallback_title: 'f'
                                created_usec: 2 self_last_opened_seconds: 3 secret_path: 's'
                                hits { id: 'a' } hits { id: 'b' } hit_tokens: 't' hit_count: 2
                                feature_vector { ranking_feature: 28 value: 0.5 } }
                         full_text_search_id: 'x' total_results: 9
                         people_suggestions { user_id: 'u' } date_opened_suggestions { window: 1 })",
                                                                                     .response = R"(
                         hits { id: 'h' snippet_rtml: 'r' score: '1' fallback_title: 'f'
                                created_usec: 2 self_last_opened_seconds: 3 secret_path: 's'
                                hit_ids: ['a', 'b'] hit_tokens: 't'
                                feature_vector { ranking_feature: 28 value: 0.5 } }
                         full_text_search_id: 'x' total_results: 9
                         people_suggestions { user_id: 'u' } date_opened_suggestions { window: 1 })"}),
      Row<calls::LoadDocumentVersionHistory, api::LoadDocumentVersionHistoryRequest,
          api::LoadDocumentVersionHistoryResponse>(
          "load-document-version-history",
          {.request = R"(thread_id: 't' document_id: 'd' secret_path: 's' focused_version: 'v'
                         newest_created_usec: 2 oldest_created_usec: 1)",
           .answer = "versions { version: 'v' } newest_created_usec: 0 oldest_created_usec: 3",
           .response = "versions { version: 'v' } oldest_created_usec: 3"}),
      Row<calls::LoadDocumentVersion, api::LoadDocumentVersionRequest,
          api::LoadDocumentVersionResponse>(
          "load-document-version",
          {.request = kVersion,
           .answer = "document_data { sections { id: 'a' } } cell_sections { id: 'b' }",
           .response = "document_data { sections { id: 'a' } } cell_sections { id: 'b' }",
           .refusal = "error_message: 'No' cell_sections { id: 'b' }",
           .refused = "error_message: 'No'"}),
      Row<calls::RestoreDocumentVersion, api::RestoreVersionRequest, api::SyncerResponse>(
          "restore-version", Applied("message_id: $message",
                                     "message_id: $message revert_to_previous: true "
                                     "min_updated_usec: 7 secret_path: 's'")),
      Row<calls::RestoreDocumentVersionFromHash, api::RestoreVersionFromHashRequest,
          api::SyncerResponse>("restore-version-from-hash", Applied(kVersion)),
      Row<calls::RefetchFormulaImports, api::RefetchFormulaImportsRequest,
          api::RefetchFormulaImportsResponse>(
          "refetch-formula-imports",
          {.request = "document_id: 'd' secret_path: 's' import_range_id: 'i'"}),
      Row<calls::UpdateSpreadsheetLink, api::UpdateSpreadsheetLinkRequest,
          api::UpdateSpreadsheetLinkResponse>(
          "update-spreadsheet-link",
          {.request = R"(section_id: 's' thread_id: 't' unlink: true check_for_updates: false
                         section_sequence: 3 spreadsheet_link_metadata { internal_range: 'r' })",
           .response = "updates_available: false"}),
      Row<calls::UpdateSpreadsheetLink, api::UpdateSpreadsheetLinkRequest,
          api::UpdateSpreadsheetLinkResponse>(
          "update-spreadsheet-link", {.request = "check_for_updates: true",
                                      .sent = "section_id: '' thread_id: '' unlink: false "
                                              "check_for_updates: true section_sequence: 0",
                                      .answer = "updates_available: true",
                                      .response = "updates_available: true",
                                      .unreachable = ""}),
  };
}

class ServiceExchangeTest : public ::testing::TestWithParam<Exchange>,
                            public testing::SignedInUser {
 protected:
  ServiceExchangeTest() {
    ids["new"] = testing::TestId(proto::id::THREAD, 1, "New");
    Push("threads { id: $chat secret_path: 's' }");
    engine.database->preferences()->Set("min_updated_usec", "7");
  }

  std::unique_ptr<Object> Parse(const Descriptor* type, std::string text) const {
    if (const size_t at = text.find("UPDATES"); at != std::string::npos) {
      text.replace(at, 7, "payloads { threads { id: $new sequence: 1 } }");
    }
    std::unique_ptr<Object> message(
        google::protobuf::MessageFactory::generated_factory()->GetPrototype(type)->New());
    CHECK(google::protobuf::TextFormat::ParseFromString(ids.Expand(text), message.get()));
    return message;
  }

  // Runs the call against the answer; null is a connection that closes without one.
  void Check(const char* answer, const std::string& response) {
    const Exchange& exchange = GetParam();
    const std::string path = "/2/" + exchange.endpoint;
    if (answer == nullptr) {
      service.server().set_default_reply([](const auto&) { return Reply{.status = 0}; });
    } else {
      service.server().Script(path, {.body = Parse(exchange.answer, answer)->SerializeAsString()});
    }
    const Descriptor* const response_type = exchange.messages->FindNestedTypeByName("Response");
    EXPECT_EQ(exchange.call(this, exchange.texts.request).value_or(kFails),
              response == kFails ? kFails : Parse(response_type, response)->DebugString());
    EXPECT_TRUE(changes.empty(false));

    const auto requests = service.server().Requests(path);
    ASSERT_FALSE(requests.empty());
    const std::unique_ptr<Object> sent = Parse(exchange.question, "");
    ASSERT_TRUE(sent->ParsePartialFromString(requests.back().body));
    sent->GetReflection()->ClearField(sent.get(),
                                      exchange.question->FindFieldByName("device_version"));
    const char* const expected = exchange.texts.sent ? exchange.texts.sent : exchange.texts.request;
    EXPECT_EQ(sent->DebugString(), Parse(exchange.question, expected)->DebugString());
  }

  bool applied() { return Loaded<Thread>("new").has_id(); }

  using Reply = testing::HttpServer::Reply;
};

TEST_P(ServiceExchangeTest, RefusedAnsweredAndUnreachable) {
  const Texts& texts = GetParam().texts;
  if (texts.refusal != nullptr) {
    SCOPED_TRACE("refused");
    Check(texts.refusal, texts.refused);
    EXPECT_EQ(applied(), texts.applies_refusal);
  }
  {
    SCOPED_TRACE("answered, on a disk that fails and on one that works");
    engine.disk_fails = true;
    Check(texts.answer, texts.response);
    engine.disk_fails = false;
    Check(texts.answer, texts.response);
    EXPECT_EQ(applied(), texts.applies);
  }
  Check(nullptr, texts.unreachable);

  Handlers alone(engine.database.database.get(), nullptr);
  std::string response;
  EXPECT_FALSE(
      alone.Call(testing::HandlerNumber(*GetParam().messages), "[]", &response, &changes, true));
}

INSTANTIATE_TEST_SUITE_P(All, ServiceExchangeTest, ::testing::ValuesIn(Exchanges()));

}  // namespace
}  // namespace syncer
