/*
 * Checks which metric names are accepted, what a taken request holds, how Restore affects order
 * and times, and which thread's navigation id a metric gets. Results are read by taking the
 * request, which also empties it for the next step.
 */
#include "syncer/app/metrics.h"

#include <gtest/gtest.h>

#include <thread>

#include "testing/from_text.h"
#include "testing/settable_clock.h"

namespace syncer {
namespace {

using proto::api::RecordMetricsRequest;

RecordMetricsRequest Take(Metrics* metrics) {
  RecordMetricsRequest request;
  metrics->TakeRequest(&request);
  return request;
}

TEST(MetricsTest, NamesAreChecked) {
  // The empty name is legal. The last two cases leave ASCII, one as well-formed UTF-8 and one not,
  // and both must be refused.
  const struct {
    const char* name;
    bool valid;
  } kCases[] = {{"partial_v1", true}, {"AZ09", true},     {"", true},          {"two words", false},
                {"dot.dot", false},   {"hy-phen", false}, {"\xc3\xa9", false}, {"a\xff", false}};
  Metrics metrics;
  for (const auto& test : kCases) {
    metrics.Record(test.name);
    EXPECT_EQ(Take(&metrics).metrics_size(), test.valid ? 1 : 0) << test.name;
  }
}

TEST(MetricsTest, OneRequestTakesAll) {
  SettableClock clock(5);
  Metrics metrics;
  // The arguments pass through a std::map, so b and a come out as a and b.
  metrics.Record("first", {{"b", "2"}, {"a", "1"}});
  // The time of 1 given here must give way to the clock's 5.
  metrics.AddMetric(testing::FromText<proto::metrics::Metric>("name: 'second' client_usec: 1"));
  metrics.RecordClientperf(proto::clientperf::FOLDER_PERMALINK_END_TO_END, 1.5);
  RecordMetricsRequest request;
  EXPECT_TRUE(metrics.TakeRequest(&request));
  EXPECT_EQ(request.ShortDebugString(),
            R"(metrics { name: "first" arguments { name: "a" value: "1" } )"
            R"(arguments { name: "b" value: "2" } client_usec: 5 } )"
            R"(metrics { name: "second" client_usec: 5 } )"
            R"(clientperf_metrics { metric: FOLDER_PERMALINK_END_TO_END time: 1.5 })");
  RecordMetricsRequest nothing;
  EXPECT_FALSE(metrics.TakeRequest(&nothing));

  // Those that an upload gives back come after what was recorded meanwhile.
  clock.Set(6);
  metrics.Record("third");
  metrics.Restore(request);
  const RecordMetricsRequest again = Take(&metrics);
  ASSERT_EQ(again.metrics_size(), 3);
  EXPECT_EQ(again.metrics(0).name(), "third");
  EXPECT_EQ(again.metrics(1).name(), "first");
  // Recorded at 5 and given back at 6: Restore stamps the metric anew.
  EXPECT_EQ(again.metrics(1).client_usec(), 6);
  EXPECT_EQ(again.clientperf_metrics_size(), 1);
}

TEST(MetricsTest, ANavigationMarksWhatItsThreadRecords) {
  Metrics metrics;
  metrics.SetSourceNavActionId("navigation");
  // The id is appended after the metric's own arguments, so z stands at index 0 and the id at
  // index 1.
  metrics.Record("marked", {{"z", ""}});
  metrics.Record("own", {{"source_nav_action_id", "other"}});
  // Joining at once fixes the order, so this metric is the third, and its thread has set no id.
  std::thread([&] { metrics.Record("elsewhere"); }).join();
  metrics.ClearSourceNavActionId();
  metrics.Record("after");
  const RecordMetricsRequest request = Take(&metrics);
  ASSERT_EQ(request.metrics_size(), 4);
  ASSERT_EQ(request.metrics(0).arguments_size(), 2);
  EXPECT_EQ(request.metrics(0).arguments(1).name(), "source_nav_action_id");
  EXPECT_EQ(request.metrics(0).arguments(1).value(), "navigation");
  ASSERT_EQ(request.metrics(1).arguments_size(), 1);
  EXPECT_EQ(request.metrics(1).arguments(0).value(), "other");
  EXPECT_EQ(request.metrics(2).arguments_size(), 0);
  EXPECT_EQ(request.metrics(3).arguments_size(), 0);
}

}  // namespace
}  // namespace syncer
