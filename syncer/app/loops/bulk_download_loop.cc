/*
 * Works through a queue of URLs, one per pass, and applies what each download brings. A finished
 * URL leads straight to another pass, and the pass that finds the queue empty restarts the
 * checksum loop, which is stopped before a download.
 */
#include "syncer/app/loops/bulk_download_loop.h"

#include "syncer/app/loops/apply.h"
#include "syncer/app/loops/checksum_loop.h"
#include "syncer/app/service/api.h"
#include "syncer/app/service/url.h"
#include "syncer/core/base/log.h"

namespace syncer {

void BulkDownloadLoop::Enqueue(const std::string& url) {
  {
    const Lock lock(&queue_mutex_);
    if (!queued_urls_.insert(url).second) return;
    queue_.push_back(url);
  }
  // Also during a pass, which may just have found the queue empty.
  ScheduleAgain(0.0);
}

void BulkDownloadLoop::ExecuteUpdate() {
  std::string url;
  {
    const Lock lock(&queue_mutex_);
    if (queue_.empty()) {
      checksum_loop_->Start();
      checksum_loop_->ScheduleNow();
      return;
    }
    url = queue_.front();
  }
  // This waits for a running checksum pass to end, so our own stop may have come meanwhile.
  checksum_loop_->Stop();
  if (Stopping()) return;
  switch (Download(url)) {
    case Result::kStopping:
      break;
    case Result::kInterrupted:
      ScheduleAgain(1.0);
      break;
    case Result::kDone:
      // Only now does the URL leave the queue: until then a second Enqueue of it is dropped, and a
      // stop or an interruption leaves it first in line.
      RemoveFront(url);
      ScheduleAgain(0.0);
      break;
  }
}

BulkDownloadLoop::Result BulkDownloadLoop::Download(const std::string& url) {
  // Read before the first attempt, so that a refusal which begins and ends during the download
  // still shows: 2 here and 4 after the failure are both even, but differ.
  const int interruptions = interruptions_;
  proto::api::SyncerResponse response;
  for (int attempt = 0; attempt < 2; ++attempt) {
    if (api_->DownloadBulkPayload(url, response.mutable_payloads())) {
      ApplyAndReport(database_, delegate_, response, Source::BULK_PAYLOAD);
      return Result::kDone;
    }
    if (Stopping()) return Result::kStopping;
    if (interruptions % 2 != 0 || interruptions_ != interruptions) return Result::kInterrupted;
  }
  LOG(WARN) << "BULK Skipping after two attempts: " << UrlForLog(url);
  return Result::kDone;
}

void BulkDownloadLoop::RemoveFront(const std::string& url) {
  const Lock lock(&queue_mutex_);
  CHECK(*queue_.begin() == url);
  queue_.pop_front();
  queued_urls_.erase(url);
}

}  // namespace syncer
