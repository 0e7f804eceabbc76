// What is answered from memory: search, and which thread has which document.

#include "syncer/app/handlers/common/replica_reader.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/local_indexes.h"

namespace syncer {

bool Handlers::SearchAutocomplete(const calls::SearchAutocomplete::Request& request,
                                  calls::SearchAutocomplete::Response* response, Changes*) {
  database_->autocomplete()->Search(request.query(), response->mutable_results(),
                                    static_cast<uint32_t>(request.kinds()));
  return true;
}

bool Handlers::GetThreadIdForDocId(const calls::GetThreadIdForDocId::Request& request,
                                   calls::GetThreadIdForDocId::Response* response, Changes*) {
  ReplicaReader reader(database_);
  std::string thread_id;
  if (!database_->local_indexes()->GetThreadIdForDocument(reader.RealId(request.document_id()),
                                                          &thread_id))
    return false;
  response->set_thread_id(reader.RealId(thread_id));
  return reader.ok();
}

bool Handlers::GetThreadIdsWithTablesFromList(
    const calls::GetThreadIdsWithTablesFromList::Request& request,
    calls::GetThreadIdsWithTablesFromList::Response* response, Changes*) {
  ReplicaReader reader(database_);
  for (const std::string& id : request.thread_ids()) {
    // One by one, as the answer names each thread the way the request did.
    std::vector<std::string> found;
    database_->autocomplete()->FilterIdsWithLiveTables({reader.RealId(id)}, &found);
    if (!found.empty()) response->add_thread_ids(id);
  }
  return reader.ok();
}

// Only the service knows phrases, and this client doesn't ask it.
bool Handlers::GetDocPhrases(const calls::GetDocPhrases::Request&, calls::GetDocPhrases::Response*,
                             Changes*) {
  return true;
}

}  // namespace syncer
