/*
 * Uploads unsent edits, one request to a pass. The database fills the request and claims the
 * edits. A confirmed answer goes through Merge into the database and to the delegate, and the next
 * pass follows at once; otherwise HandleFailure gives the edits back and sets a growing back-off.
 * The delegate also hears when saving begins and ends, and, after repeated failures, which edits
 * are still unsaved.
 */
#include "syncer/app/loops/save_payloads_loop.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>

#include "syncer/app/delegate.h"
#include "syncer/app/metrics.h"
#include "syncer/app/service/api.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// From here on the host is told what isn't saved.
constexpr int kFailuresToReport = 3;

// The count must be at least 1, as it is used less one as the index. One failure gives 2 seconds,
// three give 8, six or more give 60.
double RetryDelay(int failure_count) {
  constexpr double kSeconds[] = {2, 4, 8, 16, 32, 60};
  return kSeconds[std::min<size_t>(failure_count, std::size(kSeconds)) - 1];
}

}  // namespace

void SavePayloadsLoop::ExecuteUpdate() {
  // A back-off ends here: an edit that comes too late for this pass must be able to ask for the
  // next.
  EnableScheduling();
  proto::api::SavePayloadsRequest request;
  Changes claimed(Changes::kLocalStep);
  // False when there is nothing to send, but also when the claim can't be written. Only then does
  // the delegate get the changes, with their error.
  if (!database_->FillSavePayloadsRequest(&request, &claimed)) {
    SetSaving(false);
    if (claimed.leveldb_write_error()) delegate_->ApplyChanges(claimed);
    ScheduleAgain(60.0);
    return;
  }

  SetSaving(true);
  proto::api::SyncerResponse response;
  int status_code = 0;
  // An answer without payloads, which any proxy can give, confirms nothing: taking it at its word
  // would delete everything that was made offline.
  if (!api_->SavePayloads(request, &response, &status_code) || Stopping() ||
      !response.has_payloads() || !Merge(request, response)) {
    // Not only for failed requests: the status may be 200 when the answer lacks payloads, comes
    // during a stop or can't be merged.
    HandleFailure(request, status_code);
    return;
  }
  if (unsaved_reported_) delegate_->UpdateUnsavedChanges(UnsavedChanges());
  unsaved_reported_ = false;
  failure_count_ = 0;
  // At once: picks up what was edited meanwhile.
  ScheduleAgain(0.0);
}

bool SavePayloadsLoop::Merge(const proto::api::SavePayloadsRequest& request,
                             const proto::api::SyncerResponse& response) {
  Changes changes(Changes::kServiceAnswer);
  changes.set_cache_policy(Changes::CachePolicy::kAllButSections);
  const bool merged = database_->ApplySavePayloadsResponse(request, response, &changes);
  // Also after a failed merge, so that the host hears of a write error.
  delegate_->ApplyChanges(changes);
  changes.Log(Source::SAVE_PAYLOADS);
  return merged;
}

void SavePayloadsLoop::HandleFailure(const proto::api::SavePayloadsRequest& request,
                                     int status_code) {
  // Without this the next request would lack the edits that this one claimed.
  database_->RestorePendingObjects();
  // During a back-off the host still sees saving in progress, as a retry is due. A stop ends that.
  if (Stopping()) SetSaving(false);
  ++failure_count_;
  metrics_->Record("save_payloads_error", {{"status_code", std::to_string(status_code)}});
  if (failure_count_ >= kFailuresToReport) {
    UnsavedChanges unsaved;
    FillUnsavedChanges(request, &unsaved);
    unsaved.set_most_recent_response_status_code(status_code);
    delegate_->UpdateUnsavedChanges(unsaved);
    unsaved_reported_ = true;
  }
  // New edits can't shorten this delay. The next pass lifts the back-off when it begins.
  ScheduleAgainNotBefore(RetryDelay(failure_count_));
}

void SavePayloadsLoop::SetSaving(bool saving) {
  if (saving_ == saving) return;
  saving_ = saving;
  delegate_->SavingPayloadsChanged(saving);
}

void SavePayloadsLoop::FillUnsavedChanges(const proto::api::SavePayloadsRequest& request,
                                          UnsavedChanges* unsaved) const {
  std::map<std::string, std::set<std::string>> ids_by_root;
  ForEachObject(
      request.payloads(), [&](const std::string& id, const Type& type, const Object& object) {
        const proto::id::Type code = ID::Type(id);
        // A message without a temporary id is already known to the service, so an edit to it isn't
        // reported.
        if (code == proto::id::SECTION || (code == proto::id::MESSAGE && ID::IsTempId(id))) {
          ids_by_root[type.root_id(object)].insert(id);
        }
        return true;
      });
  for (const auto& [root_id, ids] : ids_by_root) {
    Thread thread;
    // Edits in a thread that can't be loaded or is deleted are left out.
    if (!database_->LoadObject(root_id, &thread, true) || thread.deleted()) continue;
    auto* change = unsaved->add_unsaved_changes();
    change->set_thread_id(root_id);
    for (const std::string& id : ids) {
      *(ID::Type(id) == proto::id::SECTION ? change->add_section_ids()
                                           : change->add_message_ids()) = id;
    }
  }
}

}  // namespace syncer
