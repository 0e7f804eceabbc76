// What the service knows of documents and the replica doesn't: the index of their text, their
// earlier versions, the sources of their spreadsheets.

#include "syncer/app/handlers/handlers.h"
#include "syncer/app/handlers/service/service_exchange.h"
#include "syncer/core/database.h"

namespace syncer {
namespace {

// What the request leaves out keeps the service's defaults.
proto::api::SearchRequest SearchQuestion(const calls::FullTextSearch::Request& request) {
  proto::api::SearchRequest question;
  question.set_query(request.query());
  question.set_allow_company_guest_threads(true);
  if (request.has_num_results()) question.set_num_results(request.num_results());
  if (request.has_num_results_per_thread()) {
    question.set_num_results_per_thread(request.num_results_per_thread());
  }
  if (request.has_order()) question.set_order(request.order());
  if (request.has_overall_order()) question.set_overall_order(request.overall_order());
  if (request.has_snippets()) question.set_snippets(request.snippets());
  if (request.has_search_session_id()) question.set_search_session_id(request.search_session_id());
  if (request.has_thread_query()) *question.mutable_thread_query() = request.thread_query();
  if (request.has_show_feature_vectors()) {
    question.set_show_feature_vectors(request.show_feature_vectors());
  }
  if (request.has_index_name()) question.set_index_name(request.index_name());
  return question;
}

void CopyHit(const proto::api::SearchResponse::Hit& hit,
             calls::FullTextSearch::Response::Hit* copy) {
  copy->set_id(hit.id());
  copy->set_snippet_rtml(hit.snippet_rtml());
  copy->set_score(hit.score());
  if (hit.has_fallback_title()) copy->set_fallback_title(hit.fallback_title());
  if (hit.has_created_usec()) copy->set_created_usec(hit.created_usec());
  if (hit.has_self_last_opened_seconds()) {
    copy->set_self_last_opened_seconds(hit.self_last_opened_seconds());
  }
  if (hit.has_secret_path()) copy->set_secret_path(hit.secret_path());
  for (const auto& inner : hit.hits()) copy->add_hit_ids(inner.id());
  *copy->mutable_hit_tokens() = hit.hit_tokens();
  for (const auto& feature : hit.feature_vector()) {
    calls::FullTextSearch::Response::RankingFeature* const ranking = copy->add_feature_vector();
    ranking->set_ranking_feature(feature.ranking_feature());
    ranking->set_value(feature.value());
  }
}

// The requests to load a version and to restore it name it alike.
template <typename Question, typename Request>
Question VersionQuestion(const Request& request) {
  Question question;
  question.set_secret_path(request.secret_path());
  question.set_thread_id(request.thread_id());
  question.set_document_id(request.document_id());
  question.set_version(request.version());
  question.set_sequence(request.sequence());
  return question;
}

}  // namespace

bool Handlers::FullTextSearch(const calls::FullTextSearch::Request& request,
                              calls::FullTextSearch::Response* response, Changes*) {
  const auto answer = AskService(application_, &API::Search, SearchQuestion(request));
  if (!answer) return false;
  for (const auto& hit : answer->hits()) CopyHit(hit, response->add_hits());
  response->set_full_text_search_id(answer->full_text_search_id());
  response->set_total_results(answer->total_results());
  *response->mutable_people_suggestions() = answer->people_suggestions();
  *response->mutable_date_opened_suggestions() = answer->date_opened_suggestions();
  return true;
}

bool Handlers::LoadDocumentVersionHistory(const calls::LoadDocumentVersionHistory::Request& request,
                                          calls::LoadDocumentVersionHistory::Response* response,
                                          Changes*) {
  proto::api::LoadDocumentVersionHistoryRequest question;
  question.set_thread_id(request.thread_id());
  question.set_document_id(request.document_id());
  question.set_secret_path(request.secret_path());
  question.set_focused_version(request.focused_version());
  question.set_newest_created_usec(request.newest_created_usec());
  question.set_oldest_created_usec(request.oldest_created_usec());
  const auto answer = AskService(application_, &API::LoadDocumentVersionHistory, question);
  if (!answer) return false;
  if (answer->newest_created_usec() != 0) {
    response->set_newest_created_usec(answer->newest_created_usec());
  }
  if (answer->oldest_created_usec() != 0) {
    response->set_oldest_created_usec(answer->oldest_created_usec());
  }
  *response->mutable_versions() = answer->versions();
  return true;
}

// The version is shown, not stored.
bool Handlers::LoadDocumentVersion(const calls::LoadDocumentVersion::Request& request,
                                   calls::LoadDocumentVersion::Response* response, Changes*) {
  auto answer = AskService(application_, &API::LoadDocumentVersion,
                           VersionQuestion<proto::api::LoadDocumentVersionRequest>(request));
  if (!answer) return false;
  if (answer->has_error_message()) {
    response->set_error_message(answer->error_message());
  } else {
    response->mutable_document_data()->Swap(answer->mutable_document_data());
    response->mutable_cell_sections()->Swap(answer->mutable_cell_sections());
  }
  return true;
}

bool Handlers::RestoreDocumentVersion(const calls::RestoreDocumentVersion::Request& request,
                                      calls::RestoreDocumentVersion::Response*, Changes*) {
  proto::api::RestoreVersionRequest question;
  database_->FillRestoreVersionRequest(&question, request.message_id());
  return AskAndApply(application_, &API::RestoreVersion, question);
}

bool Handlers::RestoreDocumentVersionFromHash(
    const calls::RestoreDocumentVersionFromHash::Request& request,
    calls::RestoreDocumentVersionFromHash::Response*, Changes*) {
  return AskAndApply(application_, &API::RestoreVersionFromHash,
                     VersionQuestion<proto::api::RestoreVersionFromHashRequest>(request));
}

// What the service fetches comes as any other change does.
bool Handlers::RefetchFormulaImports(const calls::RefetchFormulaImports::Request& request,
                                     calls::RefetchFormulaImports::Response*, Changes*) {
  proto::api::RefetchFormulaImportsRequest question;
  question.set_document_id(request.document_id());
  question.set_secret_path(request.secret_path());
  question.set_import_range_id(request.import_range_id());
  return AskService(application_, &API::RefetchFormulaImports, question).has_value();
}

bool Handlers::UpdateSpreadsheetLink(const calls::UpdateSpreadsheetLink::Request& request,
                                     calls::UpdateSpreadsheetLink::Response* response, Changes*) {
  if (application_ == nullptr) return false;
  proto::api::UpdateSpreadsheetLinkRequest question;
  question.set_section_id(request.section_id());
  question.set_thread_id(request.thread_id());
  question.set_unlink(request.unlink());
  question.set_check_for_updates(request.check_for_updates());
  question.set_section_sequence(request.section_sequence());
  if (request.has_spreadsheet_link_metadata()) {
    *question.mutable_spreadsheet_link_metadata() = request.spreadsheet_link_metadata();
  }
  const auto answer = AskService(application_, &API::UpdateSpreadsheetLink, question);
  // A mere look for updates may find nothing offline; a change that never arrived has failed.
  if (!answer) return request.check_for_updates() && !request.unlink();
  response->set_updates_available(answer->updates_available());
  return true;
}

}  // namespace syncer
