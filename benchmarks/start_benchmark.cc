// Opens a filled store and gets it ready for use.

#include <benchmark/benchmark.h>
#include <sys/wait.h>
#include <unistd.h>

#include "api.pb.h"
#include "benchmarks/measure.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/store/changes.h"
#include "testing/sample_account.h"
#include "testing/temp_directory.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

// Open has to succeed before InitializeAll runs, and the && skips the second step when the first
// fails. The caller owns the result, and dropping it closes the store.
std::unique_ptr<Database> StartDatabase(const std::string& directory) {
  auto database = std::make_unique<Database>();
  CHECK(database->Open(TestId(proto::id::USER, 0), directory, "", false, true, nullptr, nullptr) &&
        database->InitializeAll());
  return database;
}

void Fill(const std::string& directory, int objects) {
  proto::api::SyncerResponse inbox;
  *inbox.mutable_payloads() = SampleAccount(objects, Origin::kService);
  Changes changes(Changes::kServiceAnswer);
  // The database is a temporary that is gone at the end of this statement. That frees the
  // directory for the next line, as leveldb lets just one holder at a time open it.
  CHECK(StartDatabase(directory)->ApplySyncerResponse(inbox, &changes, Source::PARTIAL));
  StartDatabase(directory);  // moves what is still in the log to the tables
}

void Start(benchmark::State& state, const std::string& directory) {
  for (auto _ : state) {
    const PeakMemory memory;
    const double start = ThreadSeconds();
    const std::unique_ptr<Database> database = StartDatabase(directory);
    // Both counters are set while the database is still open, so closing it at the end of the
    // iteration is in neither.
    state.counters["ms"] = (ThreadSeconds() - start) * 1e3;
    state.counters["peak_MB"] = memory.megabytes();
  }
}

}  // namespace
}  // namespace syncer::testing

int main(int argc, char** argv) {
  syncer::testing::LogErrorsOnly();
  const syncer::testing::TempDirectory directory;
  for (const int objects : {10000, 100000}) {
    const std::string path = directory.path() + "/" + std::to_string(objects);
    std::filesystem::create_directory(path);
    // In a process of its own: what it leaves of its memory would slow down the start.
    const pid_t filler = fork();
    if (filler == 0) {
      syncer::testing::Fill(path, objects);
      // _exit runs no destructors, so the child leaves alone the directory object it shares with
      // the parent, which still needs the filled store.
      _exit(0);
    }
    int status = -1;
    // A status of 0 means a normal exit with code 0, so a child that a failed CHECK aborts stops
    // the parent too.
    CHECK(waitpid(filler, &status, 0) == filler && status == 0);
    benchmark::RegisterBenchmark(("Start/" + std::to_string(objects)).c_str(),
                                 syncer::testing::Start, path)
        ->Iterations(1);
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
