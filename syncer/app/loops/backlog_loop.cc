/*
 * Requests the backlog, applies the answer and schedules its own next pass, without which the loop
 * would sleep until someone else woke it.
 */
#include "syncer/app/loops/backlog_loop.h"

#include "syncer/app/loops/apply.h"
#include "syncer/app/service/api.h"
#include "syncer/core/database.h"

namespace syncer {

void BacklogLoop::ExecuteUpdate() {
  constexpr double kDefaultSeconds = 60.0;
  proto::api::BacklogRequest request;
  database_->FillBacklogRequest(&request);
  proto::api::SyncerResponse response;
  if (!api_->Backlog(request, &response) ||
      !ApplyAndReport(database_, delegate_, response, Source::BACKLOG)) {
    ScheduleAgain(kDefaultSeconds);
    return;
  }
  const Payload& payload = response.payloads();
  // Zero counts as an interval and means another pass at once; a missing or negative one falls
  // back to 60 seconds.
  const bool has_interval = payload.has_next_backlog_ms() && payload.next_backlog_ms() >= 0;
  ScheduleAgain(has_interval ? payload.next_backlog_ms() / 1000 : kDefaultSeconds);
}

}  // namespace syncer
