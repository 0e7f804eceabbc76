#include <benchmark/benchmark.h>
#include <curl/curl.h>

#include <cstdlib>
#include <thread>

#include "benchmarks/measure.h"
#include "desktop/win/application/device_version.h"
#include "desktop/win/application/windows_api.h"
#include "syncer/app/service/http_request.h"
#include "testing/service/http_server.h"

// The time of one small call, beside the same exchange by the HTTP library alone. The argument says
// whether connections are used again.

namespace {

using syncer::testing::HttpServer;

int AnswerNothing(const HttpServer::Request&, std::string*) { return 200; }

void BM_Client(benchmark::State& state) {
  HttpServer server(AnswerNothing);
  server.set_keep_alive(state.range(0) != 0);
  syncer::WindowsAPI api(nullptr, server.url(), "TOKEN", "", "agent");
  for (auto _ : state) {
    proto::api::GenericResponse response;
    if (!api.RecordMetrics({}, &response)) state.SkipWithError("failed");
  }
}
BENCHMARK(BM_Client)->Arg(1)->Arg(0)->UseRealTime();

void BM_Library(benchmark::State& state) {
  HttpServer server(AnswerNothing);
  server.set_keep_alive(state.range(0) != 0);
  const std::string url = server.url() + "/2/metrics";
  const std::string body(23, 'x');
  CURL* const handle = curl_easy_init();
  curl_easy_setopt(handle, CURLOPT_URL, url.c_str());
  curl_easy_setopt(handle, CURLOPT_CUSTOMREQUEST, "PUT");
  curl_easy_setopt(handle, CURLOPT_POSTFIELDS, body.data());
  curl_easy_setopt(handle, CURLOPT_POSTFIELDSIZE, static_cast<long>(body.size()));
  for (auto _ : state) {
    if (curl_easy_perform(handle) != CURLE_OK) state.SkipWithError("failed");
  }
  curl_easy_cleanup(handle);
}
BENCHMARK(BM_Library)->Arg(1)->Arg(0)->UseRealTime();

// Each call of the client starts one: where the machine is busy, that is most of its time.
void BM_Thread(benchmark::State& state) {
  for (auto _ : state) std::thread([] {}).join();
}
BENCHMARK(BM_Thread)->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
  setenv("no_proxy", "127.0.0.1", 1);
  syncer::testing::LogErrorsOnly();
  DeviceVersion::Init("1.0", 1, "benchmark", "");
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  syncer::HttpRequest::WaitForWorkers();
}
