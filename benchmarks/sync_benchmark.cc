// The sync engine against a service in the same process: a first sync, an upload and a comparison
// of checksums. The time for an object should not grow with their number.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <future>

#include "api.pb.h"
#include "benchmarks/measure.h"
#include "desktop/win/application/device_version.h"
#include "desktop/win/application/windows_api.h"
#include "syncer/app/application.h"
#include "syncer/app/delegate.h"
#include "syncer/app/loops/checksum_loop.h"
#include "syncer/app/loops/save_payloads_loop.h"
#include "syncer/app/metrics.h"
#include "syncer/app/service/http_request.h"
#include "syncer/core/base/log.h"
#include "syncer/core/types/type.h"
#include "testing/sample_account.h"
#include "testing/service/http_server.h"
#include "testing/service/loopback_service.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

// Waits until the engine has reported so many changes.
class Host : public Delegate {
 public:
  // Has to be at least 1. From 0 the first report would count down to -1, and Wait would never
  // return.
  explicit Host(int reports) : reports_(reports) {}

  void ApplyChanges(const Changes&) override {
    // Just the report that reaches zero sets the value. Later ones go below zero and pass by,
    // since setting a promise twice throws. The clock is read here, on the reporting thread,
    // because Wait runs on another one.
    if (--reports_ == 0) seconds_.set_value(ThreadSeconds());
  }
  void ClientShouldSignOut(proto::api::SignOutReason_Code) override {}

  // How long the thread of the last report had worked by then: for a loop that is all of its work.
  double Wait() { return seconds_.get_future().get(); }

 private:
  int reports_;
  // A promise gives out its future once, so Wait can be called just once for each Host.
  std::promise<double> seconds_;
};

// The whole way, beside the store that applies the same objects.
void FirstSync(benchmark::State& state) {
  const int objects = static_cast<int>(state.range(0));
  proto::api::SyncerResponse inbox;
  *inbox.mutable_payloads() = SampleAccount(objects, Origin::kService);
  // The answer is serialized once, before the server starts, and every request gets the same
  // bytes. Serializing is therefore not part of the sync's time.
  const HttpServer server(
      [answer = inbox.SerializePartialAsString()](const HttpServer::Request&, std::string* body) {
        *body = answer;
        return 200;
      });
  // Nothing waits on this host: the return of UpdateInbox ends the measurement.
  Host host(1);
  WindowsAPI api(&host, server.url(), "TOKEN", "", "agent");
  for (auto _ : state) {
    TestDatabase alone;
    Changes changes(Changes::kServiceAnswer);
    double start = WallSeconds();
    CHECK(alone->ApplySyncerResponse(inbox, &changes, Source::PARTIAL));
    const double apply_seconds = WallSeconds() - start;
    // Closed before the clock starts again, so its closing counts neither as apply time nor as
    // sync time.
    alone.Close();

    TestDatabase replica;
    Application application(&api, replica.database.get(), &host, replica.directory.path());
    const PeakMemory memory;
    start = WallSeconds();
    CHECK(application.UpdateInbox(false));
    const double seconds = WallSeconds() - start;
    state.counters["objects/s"] = objects / seconds;
    state.counters["store_objects/s"] = objects / apply_seconds;
    // A sync of 2 s beside an apply of 0.5 s gives 4: the whole way costs four times the store's
    // part.
    state.counters["ratio"] = seconds / apply_seconds;
    state.counters["peak_MB"] = memory.megabytes();
  }
}
BENCHMARK(FirstSync)->Arg(5000)->Arg(50000)->Iterations(1);

void Upload(benchmark::State& state) {
  const int objects = static_cast<int>(state.range(0));
  for (auto _ : state) {
    const LoopbackService service;
    const Payload account = SampleAccount(objects, Origin::kHere);
    TestDatabase replica;
    // The objects are stored before the loop exists, so that is not in the measured time.
    ForEachObject(account, [&](const std::string&, const Type&, const Object& object) {
      replica.Store(object);
      return true;
    });
    Host host(1);
    Metrics metrics;
    WindowsAPI api(&host, service.api_base_url(), "TOKEN", "", "agent");
    // Declared after all that it points to, so it is destroyed first, while the service, the
    // store, the host and the metrics still exist.
    SavePayloadsLoop loop(&api, replica.database.get(), &host, &metrics);
    const double start = WallSeconds();
    loop.Start();
    loop.ScheduleNow();
    const double own_seconds = host.Wait();
    state.counters["objects/s"] = objects / (WallSeconds() - start);
    state.counters["own_object_us"] = own_seconds / objects * 1e6;
    // Host waits for one report, so everything has to be uploaded by then. An object still waiting
    // would make the rates above too good.
    CHECK(!replica->IsDirty());
  }
}
BENCHMARK(Upload)->Arg(1000)->Arg(10000)->Iterations(1);

// One pass where nothing differs.
void ChecksumPass(benchmark::State& state) {
  const int roots = static_cast<int>(state.range(0));
  proto::api::SyncerResponse inbox;
  uint64_t checksum = 0;
  for (int i = 0; i < roots; ++i) {
    Thread* const thread = inbox.mutable_payloads()->add_threads();
    thread->set_id(TestId(proto::id::THREAD, i));
    thread->set_sequence(1);
    thread->set_part_checksum(std::hash<int>()(i + 1));
    // XOR makes the sum independent of the order of the threads. Where std::hash returns its
    // argument, as in libstdc++, three roots give 1 ^ 2 ^ 3 = 0.
    checksum ^= thread->part_checksum();
  }
  inbox.set_compound_recipe3_checksum(checksum);
  TestDatabase replica;
  Changes changes(Changes::kServiceAnswer);
  CHECK(replica->ApplySyncerResponse(inbox, &changes, Source::PARTIAL));

  proto::api::SyncerResponse match;
  match.set_filter_base_checksum_found(true);
  // The same sum as the inbox carried, so the service agrees with the store and the pass finds
  // nothing to repair.
  match.set_compound_recipe3_checksum(checksum);
  // Refers to match instead of copying it, so match has to be declared before the server and
  // outlive it.
  const HttpServer server([&](const HttpServer::Request&, std::string* body) {
    return match.SerializePartialToString(body) ? 200 : 500;
  });
  for (auto _ : state) {
    Host host(3);  // the match before, the answer, the match after
    Metrics metrics;
    WindowsAPI api(&host, server.url(), "TOKEN", "", "agent");
    ChecksumLoop loop(&api, replica.database.get(), &host, &metrics);
    loop.Start();
    loop.ScheduleNow();
    const double own_seconds = host.Wait();
    state.counters["own_ms"] = own_seconds * 1e3;
    // 0.02 s for 1000 roots gives 20 us. Each iteration overwrites the counters, so the last of
    // the three is the one shown.
    state.counters["own_root_us"] = own_seconds / roots * 1e6;
  }
}
BENCHMARK(ChecksumPass)->Arg(1000)->Arg(10000)->Arg(100000)->Iterations(3);

}  // namespace
}  // namespace syncer::testing

int main(int argc, char** argv) {
  setenv("no_proxy", "127.0.0.1", 1);  // a proxy must not get the calls to the service
  syncer::testing::LogErrorsOnly();
  DeviceVersion::Init("1.0", 1, "benchmark", "");
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  // Returning from main destroys the static objects, so the request threads have to be done before
  // that.
  syncer::HttpRequest::WaitForWorkers();
}
