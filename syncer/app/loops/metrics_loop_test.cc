/*
 * Runs MetricsLoop against a loopback service, and checks by the delay after a pass and the names
 * in the last request that a failed upload loses nothing.
 */
#include "syncer/app/loops/metrics_loop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "desktop/win/application/windows_api.h"
#include "syncer/app/metrics.h"
#include "testing/loop_peer.h"
#include "testing/recording_host.h"
#include "testing/service/loopback_service.h"
#include "testing/settable_clock.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;

TEST(MetricsLoopTest, UploadsUntilItSucceeds) {
  const SettableClock clock;
  LoopbackService service;
  RecordingHost host;
  WindowsAPI api(&host, service.api_base_url(), "TOKEN", service.cdn_base_url(), "agent");
  Metrics metrics;
  MetricsLoop loop(&api, &metrics);
  loop.Start();
  // Reads the last request, so call it only after one has arrived.
  const auto uploaded = [&] {
    std::vector<std::string> names;
    proto::api::RecordMetricsRequest request;
    request.ParsePartialFromString(service.server().Requests("/2/metrics").back().body);
    for (const auto& metric : request.metrics()) names.push_back(metric.name());
    return names;
  };

  EXPECT_EQ(LoopPeer::RunPass(&loop), 10.0);
  EXPECT_TRUE(service.server().Requests("/2/metrics").empty());

  metrics.Record("first");
  service.server().Script("/2/metrics", {.status = 500});
  // The failed pass restores "first", so the next request carries it together with "second".
  EXPECT_EQ(LoopPeer::RunPass(&loop), 20.0);
  metrics.Record("second");
  EXPECT_EQ(LoopPeer::RunPass(&loop), 10.0);
  EXPECT_THAT(uploaded(), ElementsAre("first", "second"));

  EXPECT_EQ(LoopPeer::RunPass(&loop), 10.0);
  // One failed upload and one good one: a pass that has nothing to send makes no request.
  EXPECT_EQ(service.server().Requests("/2/metrics").size(), 2u);
}

}  // namespace
}  // namespace syncer::testing
