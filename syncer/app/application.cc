/*
 * Ties one account's background loops to its database and delegate. StartUpdating,
 * StartBackgroundUpdating and StopUpdating switch between sets of running loops. Answers to
 * requests made here, and those passed in from outside, meet in UpdateFromNetwork, which stores
 * them, marks a requested root as complete, hands the changes to the delegate and queues bulk
 * downloads. In the other direction the database calls in, from the constructor on, to ask for
 * uploads and parcels.
 */
#include "syncer/app/application.h"

#include "syncer/app/delegate.h"
#include "syncer/app/element_resource_store.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/loading/partial_handler.h"
#include "syncer/app/loops/backlog_loop.h"
#include "syncer/app/loops/bulk_download_loop.h"
#include "syncer/app/loops/checksum_loop.h"
#include "syncer/app/loops/metrics_loop.h"
#include "syncer/app/loops/parcels_loops.h"
#include "syncer/app/loops/save_payloads_loop.h"
#include "syncer/app/metrics.h"
#include "syncer/app/service/api.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/preferences.h"

namespace syncer {
namespace {

constexpr double kFirstBacklogSeconds = 60.0;
// Temporary ids, which are longer, and the empty id fail this test of length, so no root is marked
// for them.
constexpr size_t kPermanentIdSize = 11;

}  // namespace

// Uploads run on a copy of the API, so StopUpdating can cut off requests on api_ and leave an
// upload under way.
Application::Application(API* api, Database* database, Delegate* delegate,
                         const std::string& resource_directory)
    : api_(api),
      database_(database),
      delegate_(delegate),
      notification_source_(Source::LISTEN),
      api_copy_(api->Copy()),
      metrics_(std::make_unique<Metrics>()),
      handlers_(std::make_unique<Handlers>(database, this)),
      element_resource_store_(std::make_unique<ElementResourceStore>(database, resource_directory)),
      checksum_loop_(std::make_unique<ChecksumLoop>(api, database, delegate, metrics_.get())),
      save_payloads_loop_(
          std::make_unique<SavePayloadsLoop>(api_copy_.get(), database, delegate, metrics_.get())),
      metrics_loop_(std::make_unique<MetricsLoop>(api, metrics_.get())),
      bulk_download_loop_(
          std::make_unique<BulkDownloadLoop>(api, database, delegate, checksum_loop_.get())),
      parcels_loop_(std::make_unique<ParcelsLoop>(api, database, delegate)),
      pending_parcels_loop_(std::make_unique<PendingParcelsLoop>(api, database, delegate,
                                                                 element_resource_store_.get())),
      backlog_loop_(std::make_unique<BacklogLoop>(api, database, delegate)),
      partial_handler_(std::make_unique<PartialHandler>(this, metrics_.get())) {
  // Comes last, since the database's calls go straight to the loops made above.
  database_->SetDelegate(this);
}

Application::~Application() {
  // The loops use the members and the database, so they stop before the link between the two is
  // cut. The database is not owned here and must not keep a pointer to this object.
  StopUpdating(false, false);
  database_->SetDelegate(nullptr);
}

void Application::StartUpdating(bool update_inbox) {
  // Uploads start first, as UpdateInbox below holds this thread until its request is answered or
  // fails.
  save_payloads_loop_->Start();
  save_payloads_loop_->ScheduleNow();
  backlog_loop_->Stop();
  partial_handler_->Start();
  // Comes after the start of the partial handler, which UpdateInbox may wait for. A failed fetch
  // is ignored and the loops below start all the same.
  if (update_inbox) UpdateInbox(false);
  // The bulk download loop wakes it once there is nothing left to download.
  checksum_loop_->Start();
  handlers_->StartObjectLoader();
  metrics_loop_->Start();
  parcels_loop_->Start();
  pending_parcels_loop_->Start();
  bulk_download_loop_->Start();
  bulk_download_loop_->ScheduleNow();
  parcels_loop_->ScheduleNow();
  pending_parcels_loop_->ScheduleNow();
  metrics_loop_->ScheduleNow();
}

void Application::StartBackgroundUpdating() {
  save_payloads_loop_->Start();
  backlog_loop_->Start();
  backlog_loop_->Schedule(kFirstBacklogSeconds);
  save_payloads_loop_->ScheduleNow();
}

// From full updating, (true, true) lets the upload, bulk download and parcels loops go on and adds
// the backlog loop; (true, false) leaves the upload alone; (false, false) leaves no loop. The
// checksum and metrics loops stop in every case.
void Application::StopUpdating(bool continue_saving_payloads, bool continue_background_loops) {
  // Whatever blocks in a request returns at once.
  bulk_download_loop_->RequestsInterrupted();
  // api_ turns requests away across the stops up to ResumeAcceptingRequests. Loops that go on meet
  // this too, but not the upload, which has its own API.
  api_->StopAcceptingRequests();
  checksum_loop_->Stop();
  handlers_->StopObjectLoader();
  if (continue_background_loops) {
    backlog_loop_->Start();
    backlog_loop_->Schedule(kFirstBacklogSeconds);
  } else {
    bulk_download_loop_->Stop();
    // Its last pass may have started the checksum loop again.
    checksum_loop_->Stop();
    parcels_loop_->Stop();
    pending_parcels_loop_->Stop();
    backlog_loop_->Stop();
  }
  metrics_loop_->Stop();
  api_->ResumeAcceptingRequests();
  bulk_download_loop_->RequestsInterrupted();

  if (continue_saving_payloads) {
    ScheduleSavePayloads(0.0);
  } else {
    // The same order for the upload's API: refuse, stop, resume. The last step lets a later start
    // send again.
    api_copy_->StopAcceptingRequests();
    save_payloads_loop_->Stop();
    api_copy_->ResumeAcceptingRequests();
  }
  partial_handler_->Stop();
}

bool Application::UpdateInbox(bool user_initiated) {
  proto::rollouts::RolloutState rollouts;
  database_->preferences()->GetRolloutState(&rollouts);
  // Either the flag or the account sends the fetch through the partial handler, under a fresh
  // random id.
  if (rollouts.partial_eventual_sync() || database_->user_id() == progressive_inbox_account_id_) {
    return partial_handler_->Await(user_initiated, ID::RandomHexString(), 60.0);
  }
  proto::api::PartialRequest request;
  database_->FillPartialRequest(&request);
  request.set_user_initiated(user_initiated);
  proto::api::SyncerResponse response;
  // A min_updated_usec of 0, as an empty database gives, leads to ZeroPartial; later fetches go
  // through Partial.
  const bool answered = request.min_updated_usec() > 0 ? api_->Partial(request, &response)
                                                       : api_->ZeroPartial(request, &response);
  return answered && UpdateFromNetwork(response, Source::PARTIAL);
}

bool Application::UpdateFromNetwork(const proto::api::SyncerResponse& response,
                                    Source_Type source) {
  Changes changes(Changes::kServiceAnswer);
  changes.set_cache_policy(Changes::CachePolicy::kAllButSections);
  return UpdateFromNetwork(response, source, "", &changes);
}

bool Application::UpdateFromNetwork(const proto::api::SyncerResponse& response, Source_Type source,
                                    const std::string& object_id, Changes* changes) {
  if (!database_->ApplySyncerResponse(response, changes, source)) {
    // A part may be stored, which the next answer will not change again.
    delegate_->ApplyChanges(*changes);
    return false;
  }
  // Follows the apply, because a document's thread is looked up in the database, and a root counts
  // as complete only if the whole answer was stored.
  MarkLoadedRootChecksummed(object_id);
  changes->Log(source);
  delegate_->ApplyChanges(*changes);
  EnqueueBulkPayloads(response);
  const auto& notifications = response.payloads().notifications();
  // Where the same notifications arrive from two sources, the other one does not show them a
  // second time.
  if (source == notification_source_ && !notifications.empty()) {
    delegate_->ShowNotifications(notifications);
    LOG(DATA) << Source::Type_Name(source) << ": " << notifications.size() << " NOTIFICATION";
  }
  return true;
}

void Application::MarkLoadedRootChecksummed(const std::string& object_id) {
  if (object_id.size() != kPermanentIdSize) return;
  switch (ID::Type(object_id)) {
    case proto::id::THREAD:
    case proto::id::FOLDER:
      database_->MarkRootIdChecksummed(object_id);
      break;
    // A document is not a root itself: the mark goes to its thread, if that has a permanent id.
    case proto::id::DOCUMENT: {
      Document document;
      if (database_->LoadObject(object_id, &document, true) &&
          document.thread_id().size() == kPermanentIdSize) {
        database_->MarkRootIdChecksummed(document.thread_id());
      }
      break;
    }
    default:
      break;
  }
}

void Application::EnqueueBulkPayloads(const proto::api::SyncerResponse& response) {
  if (response.resources().empty()) return;
  LOG(INFO) << "BULK Server sent " << response.resources_size() << " bulk payloads to download";
  for (const auto& resource : response.resources()) {
    if (resource.type() == proto::api::SyncerResource::PAYLOADS) {
      bulk_download_loop_->Enqueue(resource.url());
    }
  }
}

// The answer goes through UpdateFromNetwork like the others, as CHECKSUM and without an object id.
// An empty user_action_id leaves its field unset, while the sequence is always sent.
bool Application::ChecksumObject(const std::string& root_id, bool user_initiated,
                                 const std::string& user_action_id, int user_action_sequence) {
  proto::api::ChecksumRequest request;
  database_->FillInteractiveChecksumRequest(&request, root_id);
  request.set_user_initiated(user_initiated);
  if (!user_action_id.empty()) request.set_user_action_id(user_action_id);
  request.set_user_action_sequence(user_action_sequence);
  proto::api::SyncerResponse response;
  return api_->Checksum(request, &response) && UpdateFromNetwork(response, Source::CHECKSUM);
}

bool Application::GetResourceFilePath(const std::string& element_config_id,
                                      const std::string& version, const std::string& path,
                                      std::string* out) {
  return element_resource_store_->GetLocalResourcePath(element_config_id, version, path, out);
}

void Application::ScheduleSavePayloads(double seconds) {
  // Also during a pass, which may have looked for edits already.
  save_payloads_loop_->ScheduleAgain(seconds);
}

// This and the functions below are the database's way in, as its NetworkDelegate.
void Application::ScheduleGetParcels() { parcels_loop_->ScheduleNow(); }

void Application::SchedulePendingParcels() { pending_parcels_loop_->ScheduleNow(); }

void Application::RecordMetric(const std::string& name,
                               const std::map<std::string, std::string>& arguments) {
  metrics_->Record(name, arguments);
}

void Application::RecordMetric(const std::string& name) { metrics_->Record(name); }

}  // namespace syncer
