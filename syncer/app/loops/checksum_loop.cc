/*
 * Compares the replica's checksums with the service's and repairs what differs. Compare decides
 * whether a comparison is due, FindDifferences asks which roots differ, and SyncRoots then
 * requests those roots; if none are named, EndWithoutRoots picks the delay. The steps return the
 * seconds until the next pass, or nothing once a stop is seen, and ExecuteUpdate schedules
 * accordingly. Two things are carried from pass to pass: the last full list of roots, which
 * shortens later requests, and the load states to repeat to the service.
 */
#include "syncer/app/loops/checksum_loop.h"

#include <set>

#include "syncer/app/delegate.h"
#include "syncer/app/loops/apply.h"
#include "syncer/app/metrics.h"
#include "syncer/app/service/api.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/database.h"

namespace syncer {
namespace {

constexpr int64_t kQuietUsec = 300'000'000;
constexpr int64_t kLoadObjectStateUsec = 600'000'000;
constexpr double kUsualSeconds = 20.0;

// Whether it was within the last five minutes. A time ahead of us is none: the clock was set back.
bool IsRecent(int64_t usec, int64_t now) { return usec <= now && now - usec < kQuietUsec; }

}  // namespace

void ChecksumLoop::ExecuteUpdate() {
  const NextPass seconds = Compare();
  if (seconds) ScheduleAgain(*seconds);
}

ChecksumLoop::NextPass ChecksumLoop::Compare() {
  const int64_t now = timestamp();
  // Even matching checksums are compared with the service again once the last comparison is five
  // minutes old. Differing ones wait until the last match is that old; as OnStart resets that time
  // to 0, a fresh run does not wait for it.
  if (!database_->ChecksumsDiffer()) {
    if (database_->CombinedRootChecksum() != 0) OnChecksumMatch();
    if (IsRecent(last_checksum_usec_, now)) return kUsualSeconds;
  } else if (IsRecent(last_match_usec_, now)) {
    // Pushes may still be on their way.
    return kUsualSeconds;
  }
  // Set before the call, so a comparison that fails counts too.
  last_checksum_usec_ = now;

  proto::api::SyncerResponse response;
  if (!FindDifferences(&response)) return Stopping() ? NextPass() : kUsualSeconds;
  if (Stopping()) return {};
  // This also drops a base that FindDifferences stored from this very answer, so the next request
  // lists all roots.
  if (!response.root_ids_to_destroy().empty()) ClearFilterBase();
  Changes changes(Changes::kServiceAnswer);
  const bool applied = database_->ApplySyncerResponse(response, &changes, Source::CHECKSUM);
  delegate_->ApplyChanges(changes);
  if (Stopping()) return {};
  return response.root_ids_to_sync().empty() ? EndWithoutRoots(response, applied)
                                             : SyncRoots(response);
}

bool ChecksumLoop::FindDifferences(proto::api::SyncerResponse* response) {
  proto::api::ChecksumRequest full_request;
  database_->FillChecksumRequest(&full_request);
  if (Stopping()) return false;
  proto::api::ChecksumRequest request;
  FillFilterRequest(full_request, &request);
  if (!api_->ChecksumFilter(request, response) || Stopping()) return false;
  // The service can't complete a shortened list without its base, so the full one goes out, and
  // the first answer is cleared to keep it from mixing with the second.
  if (!response->filter_base_checksum_found()) {
    ClearFilterBase();
    response->Clear();
    if (!api_->ChecksumFilter(full_request, response)) return false;
  }
  if (response->next_filter_base_checksum() != 0 && !Stopping()) {
    filter_base_checksum_ = response->next_filter_base_checksum();
    filter_base_request_ = std::make_unique<proto::api::ChecksumRequest>();
    // The base is the full list, even if only part of it was sent. The swap empties full_request,
    // so it has to follow the last use of it.
    filter_base_request_->mutable_root_data()->Swap(full_request.mutable_root_data());
  }
  return true;
}

ChecksumLoop::NextPass ChecksumLoop::EndWithoutRoots(const proto::api::SyncerResponse& response,
                                                     bool applied) {
  if (!database_->ChecksumsDiffer()) {
    OnChecksumMatch();
    return kUsualSeconds;
  }
  // With the roots gone a new comparison may get further, so it follows at once. If they could not
  // be applied, the next pass would meet the same answer, hence the pause.
  if (!response.root_ids_to_destroy().empty()) return applied ? 0.0 : kUsualSeconds;
  // A service that calls its own compound checksum dirty explains the mismatch, so it is not
  // reported as an error.
  if (!response.compound_recipe3_checksum_dirty()) {
    LOG(ERROR) << "CHECKSUM Server returned no root IDs to sync, "
               << "but our checksums don't match";
    metrics_->Record("checksum_loop", {{"loop_type", "zero"}});
  }
  return 10.0;
}

ChecksumLoop::NextPass ChecksumLoop::SyncRoots(const proto::api::SyncerResponse& differences) {
  DropExpiredLoadObjectStates();
  proto::api::ChecksumRequest request;
  database_->FillSyncRootsChecksumRequest(&request, differences, pending_load_object_states_);
  if (Stopping()) return {};
  proto::api::SyncerResponse response;
  const bool answered = api_->Checksum(request, &response);
  // Looked at before the answer, because a call that failed during a stop must not schedule
  // another pass.
  if (Stopping()) return {};
  if (!answered) return kUsualSeconds;
  ApplyAndReport(database_, delegate_, response, Source::CHECKSUM);
  RememberLoadObjectStates(response);
  if (Stopping()) return {};
  if (database_->ChecksumsDiffer()) return EndWithMismatch();
  OnChecksumMatch();
  return kUsualSeconds;
}

ChecksumLoop::NextPass ChecksumLoop::EndWithMismatch() {
  const uint64_t combined = database_->CombinedRootChecksum();
  // A new combined checksum means that the last sync changed something, so the next pass follows
  // at once. With results 5, 7 and 7 the first two go straight on; the third counts as a repeat
  // and waits 20 seconds.
  if (last_mismatch_checksum_ != combined) {
    last_mismatch_checksum_ = combined;
    same_result_count_ = 0;
    return 0.0;
  }
  ++same_result_count_;
  LOG(WARN) << "CHECKSUM Detected possible infinite checksum loop "
            << "(checksum returned same result " << same_result_count_ << " times in a row)";
  metrics_->Record("checksum_loop", {{"loop_type", "mismatch"}});
  return kUsualSeconds;
}

void ChecksumLoop::OnChecksumMatch() {
  Changes changes(Changes::kLocalStep);
  database_->checksum()->PromoteFreshRootIds(&changes);
  delegate_->ApplyChanges(changes);
  metrics_->Record("checksum_match");
  // From here a mismatch is left alone for five minutes, to give pushes time to arrive.
  last_match_usec_ = timestamp();
}

void ChecksumLoop::FillFilterRequest(const proto::api::ChecksumRequest& full_request,
                                     proto::api::ChecksumRequest* request) const {
  if (filter_base_request_ == nullptr) {
    *request = full_request;
    return;
  }
  std::map<std::string, uint64_t> base;
  for (const auto& root : filter_base_request_->root_data()) {
    base[root.root_id()] = root.checksum();
  }
  request->set_use_modal_checksums(full_request.use_modal_checksums());
  request->set_use_recipe3_checksums(full_request.use_recipe3_checksums());
  request->set_fix_dirty_recipe3_compound(full_request.fix_dirty_recipe3_compound());
  request->set_filter_base_checksum(filter_base_checksum_);
  for (const auto& root : full_request.root_data()) {
    // With a base of A:1 and B:2 and a present list of A:1, B:3 and C:4, only B and C are sent.
    const auto known = base.find(root.root_id());
    if (known == base.end() || known->second != root.checksum()) *request->add_root_data() = root;
  }
}

void ChecksumLoop::ClearFilterBase() {
  filter_base_checksum_ = 0;
  filter_base_request_.reset();
}

void ChecksumLoop::DropExpiredLoadObjectStates() {
  const int64_t oldest = timestamp() - kLoadObjectStateUsec;
  google::protobuf::RepeatedPtrField<proto::api::LoadObjectState> kept;
  for (auto& state : pending_load_object_states_) {
    const auto named = load_object_state_times_.find(state.id());
    // Age counts from when the service last named the state, not from when we last repeated it. A
    // state exactly ten minutes old is still kept.
    if (named != load_object_state_times_.end() && named->second >= oldest) {
      kept.Add()->Swap(&state);
    }
  }
  pending_load_object_states_.Swap(&kept);
}

void ChecksumLoop::RememberLoadObjectStates(const proto::api::SyncerResponse& response) {
  // Ids whose held state is out of date: deleted, covered by a group marker update, or named anew.
  // If A, B and C are held and the answer names B and deletes C, the new B and the old A remain,
  // and A keeps its old time.
  std::set<std::string> settled(response.load_object_ids_to_delete().begin(),
                                response.load_object_ids_to_delete().end());
  for (const auto& update : response.group_marker_updates()) settled.insert(update.root_id());
  for (const auto& state : response.load_object_states()) {
    settled.insert(state.id());
    load_object_state_times_[state.id()] = timestamp();
  }
  auto states = response.load_object_states();
  for (const auto& state : pending_load_object_states_) {
    if (settled.count(state.id()) == 0) *states.Add() = state;
  }
  pending_load_object_states_.Swap(&states);
}

}  // namespace syncer
