/*
 * Uploads what metrics_ hands out as one request, and restores it when the upload fails or the
 * loop is stopping, so that a later pass can send it.
 */
#include "syncer/app/loops/metrics_loop.h"

#include "syncer/app/metrics.h"
#include "syncer/app/service/api.h"

namespace syncer {

void MetricsLoop::ExecuteUpdate() {
  proto::api::RecordMetricsRequest request;
  if (!metrics_->TakeRequest(&request)) {
    ScheduleAgain(10.0);
    return;
  }
  if (Stopping()) {
    metrics_->Restore(request);
    return;
  }
  proto::api::GenericResponse response;
  if (api_->RecordMetrics(request, &response)) {
    ScheduleAgain(10.0);
  } else {
    metrics_->Restore(request);
    ScheduleAgain(20.0);
  }
}

}  // namespace syncer
