// What the replica's writes cost, beside plain leveldb that writes the same keys and values, and
// what its start costs. Times are those of the calling thread. An edit should cost at most 3 times
// plain leveldb, and an object no more where there are many of them.

#include <benchmark/benchmark.h>
#include <leveldb/filter_policy.h>
#include <leveldb/write_batch.h>

#include <algorithm>

#include "api.pb.h"
#include "rollouts.pb.h"
#include "syncer/core/changes.h"
#include "syncer/core/database.h"
#include "syncer/core/log.h"
#include "syncer/core/storage.h"
#include "syncer/core/type.h"
#include "testing/faulty_db.h"
#include "testing/loopback_service.h"
#include "testing/measure.h"
#include "testing/sample_account.h"
#include "testing/temp_directory.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

std::unique_ptr<leveldb::DB> OpenPlainDb(const std::string& path) {
  leveldb::Options options;
  options.create_if_missing = true;
  options.max_open_files = 20;
  // Leveldb holds only a pointer to the filter and never frees it, so it must outlive each
  // database opened with it. One static filter, shared by all calls, does that.
  static const leveldb::FilterPolicy* const filter = leveldb::NewBloomFilterPolicy(10);
  options.filter_policy = filter;
  leveldb::DB* db = nullptr;
  CHECK(leveldb::DB::Open(options, path, &db).ok());
  return std::unique_ptr<leveldb::DB>(db);
}

// A started database that writes everything to a plain leveldb too.
class MirroredDatabase {
 public:
  // The wrapper is a setting of the Database class, not of one object, so it is set just around
  // Open and cleared again. Left in place, it would mirror databases opened later into this
  // object, and keep a pointer to it after its end.
  MirroredDatabase() {
    Database::SetDbWrapper([this](std::unique_ptr<leveldb::DB> opened) {
      return std::make_unique<MirroredDb>(std::move(opened), this);
    });
    CHECK(database_.Open(TestId(proto::id::USER, 0), directory_.path(), "", false, true, nullptr,
                         nullptr));
    Database::SetDbWrapper(nullptr);
    CHECK(database_.InitializeAll());
  }

  Database* operator->() { return &database_; }

  // Goes the way of a service answer, with a Changes of its own for each call. A response that is
  // not applied ends the run.
  void Apply(const Payload& payload) {
    proto::api::SyncerResponse response;
    *response.mutable_payloads() = payload;
    Changes changes(Source::PARTIAL);
    CHECK(database_.ApplySyncerResponse(response, &changes, Source::PARTIAL));
  }

  struct Times {
    double own_us;
    double plain_us;
  };
  // Runs the step and splits its time in two. The plain writes happen inside the step, where
  // MirroredDb::Write adds their time to plain_seconds_, so they are taken off the total: a step
  // of 50 us with 12 us of plain writes gives 38 and 12. This holds for writes made on the calling
  // thread, since the total counts no other.
  Times Measure(const std::function<void()>& step) {
    plain_seconds_ = 0;
    const double start = ThreadSeconds();
    step();
    const double seconds = ThreadSeconds() - start;
    return {(seconds - plain_seconds_) * 1e6, plain_seconds_ * 1e6};
  }

 private:
  class MirroredDb : public FaultyDb {
   public:
    MirroredDb(std::unique_ptr<leveldb::DB> db, MirroredDatabase* owner)
        : FaultyDb(std::move(db)), owner_(owner) {}

    // Gives the same batch to plain leveldb first, under its own clock, and then to the database's
    // real store. Only the first write is booked as plain; the second stays in the step's own
    // time.
    leveldb::Status Write(const leveldb::WriteOptions& options,
                          leveldb::WriteBatch* batch) override {
      const double start = ThreadSeconds();
      CHECK(owner_->plain_db_->Write(options, batch).ok());
      owner_->plain_seconds_ += ThreadSeconds() - start;
      return FaultyDb::Write(options, batch);
    }

   private:
    MirroredDatabase* const owner_;
  };

  const TempDirectory directory_;
  const TempDirectory plain_directory_;
  // The order of these members matters. The plain database needs its directory's path when it is
  // made, and database_ comes last so that it is destroyed first: a write during its shutdown
  // still finds plain_db_ and plain_seconds_ alive.
  const std::unique_ptr<leveldb::DB> plain_db_ = OpenPlainDb(plain_directory_.path());
  double plain_seconds_ = 0;
  Database database_;
};

// Tells the time for each object.
void Report(benchmark::State& state, const MirroredDatabase::Times& times, int objects) {
  // Counters are assigned, not added up, so a later iteration replaces an earlier one. With 1,000
  // objects, 38,000 us of its own and 12,000 us plain, this shows 38, 12 and a ratio of about 3.2;
  // the ratio does not depend on the number of objects.
  state.counters["object_us"] = times.own_us / objects;
  state.counters["plain_us"] = times.plain_us / objects;
  state.counters["ratio"] = times.own_us / times.plain_us;
}

// One typing edit of the document editor, in a store of 100,000 sections.
void TypingEdit(benchmark::State& state) {
  constexpr int kSections = 100000;
  MirroredDatabase database;
  // The loop picks sections by numbers up to 99,999, so the account must hold at least kSections
  // of them.
  const Payload account = SampleAccount(2 * kSections, Origin::kService);
  database.Apply(account);

  const proto::rollouts::RolloutState rollouts;
  std::vector<MirroredDatabase::Times> edits;
  int number = 0;
  for (auto _ : state) {
    // 7919 shares no factor with 100,000, so no section comes twice within 100,000 steps, and
    // neighbours in time lie far apart in the store: 7919, 15838 and so on to 95028, then 2947.
    number = (number + 7919) % kSections;
    const Section& section = account.sections(number);
    DocumentData edit;
    Section* const typed = edit.add_sections();
    typed->set_id(section.id());
    typed->set_sequence(section.sequence());
    *typed->mutable_content() = section.content();
    // The edit is the applied content with one letter more. It is built before the clock starts,
    // so copying the section is not counted.
    typed->mutable_content()->mutable_text()->mutable_text()->push_back('b');
    edits.push_back(database.Measure([&] {
      Changes changes(Source::PARTIAL);
      CHECK(database->storage()->UpdateFromEditor(section.thread_id(), section.document_id(), edit,
                                                  &changes, {}, rollouts));
    }));
  }
  // Selects the value at a rank without sorting fully: of 20,000 edits, p50 is the one at index
  // 9,999 and p99 the one at 19,799. It reorders edits, which does no harm because each call
  // selects afresh. There must be at least one edit.
  const auto percentile = [&](double MirroredDatabase::Times::*time, double part) {
    const auto at = edits.begin() + static_cast<int64_t>(part * (edits.size() - 1));
    std::nth_element(edits.begin(), at, edits.end(),
                     [&](const auto& a, const auto& b) { return a.*time < b.*time; });
    return (*at).*time;
  };
  for (const auto& [name, part] : {std::pair("p50", 0.5), std::pair("p99", 0.99)}) {
    const double edit = percentile(&MirroredDatabase::Times::own_us, part);
    const double plain = percentile(&MirroredDatabase::Times::plain_us, part);
    state.counters[std::string(name) + "_us"] = edit;
    state.counters[std::string(name) + "_plain_us"] = plain;
    // This divides two percentiles that were selected separately, so they may come from different
    // edits. It is not the percentile of the edits' ratios.
    state.counters[std::string(name) + "_ratio"] = edit / plain;
  }
}
BENCHMARK(TypingEdit)->Iterations(20000)->Unit(benchmark::kMicrosecond);

// The sample is made once, outside the loop, but each iteration gets a new store, since a second
// Apply would meet objects already stored. Opening the store counts in the benchmark's own time,
// not in the counters, which cover just what Measure runs.
void ApplyObjects(benchmark::State& state) {
  const int objects = static_cast<int>(state.range(0));
  const Payload account = SampleAccount(objects, Origin::kService);
  for (auto _ : state) {
    MirroredDatabase database;
    Report(state, database.Measure([&] { database.Apply(account); }), objects);
  }
}
// The sizes grow tenfold, so object_us can be compared between them: it should stay about level.
BENCHMARK(ApplyObjects)->Arg(1000)->Arg(10000)->Arg(100000)->Iterations(1);

// Each of them is its own root.
void ApplyContacts(benchmark::State& state) {
  const int objects = static_cast<int>(state.range(0));
  Payload payload;
  for (int i = 0; i < objects; ++i) {
    Contact* const contact = payload.add_contacts();
    contact->set_id(TestId(proto::id::CONTACT, i));
    contact->set_user_id(TestId(proto::id::USER, i));
    contact->set_sequence(1);
    // Starts at 1, so that each contact has its own checksum and none is zero.
    contact->set_part_checksum(i + 1);
    contact->set_affinity(i);
  }
  for (auto _ : state) {
    MirroredDatabase database;
    Report(state, database.Measure([&] { database.Apply(payload); }), objects);
  }
}
BENCHMARK(ApplyContacts)->Arg(500)->Arg(5000)->Arg(50000)->Iterations(1);

// Writes the objects as a user's offline work, and sends them.
void UploadObjects(benchmark::State& state, const Payload& edited, LoopbackService* service,
                   MirroredDatabase* database) {
  std::vector<const Object*> objects;
  ForEachObject(edited, [&](const std::string&, const Type&, const Object& object) {
    // The pointers lead into edited, which must stay alive and unchanged until the write below is
    // done.
    objects.push_back(&object);
    return true;
  });
  Changes written(Source::PARTIAL);
  // The offline write only prepares the upload and is left out of the times.
  CHECK((*database)->Write(objects, &written));

  proto::api::SavePayloadsRequest request;
  Changes changes(Source::SAVE_PAYLOADS);
  const auto claim =
      database->Measure([&] { CHECK((*database)->FillSavePayloadsRequest(&request, &changes)); });
  // The service's work lies between the two measured steps, so its time is not charged to the
  // replica.
  const proto::api::SyncerResponse answer = service->Put(request.payloads());
  const auto merge = database->Measure(
      [&] { CHECK((*database)->ApplySavePayloadsResponse(request, answer, &changes)); });
  // One round must have sent and settled everything. Otherwise the times would cover fewer objects
  // than they are divided by.
  CHECK(!(*database)->IsDirty());
  Report(state, {claim.own_us + merge.own_us, claim.plain_us + merge.plain_us},
         static_cast<int>(objects.size()));
}

void UploadEdited(benchmark::State& state) {
  for (auto _ : state) {
    LoopbackService service;
    MirroredDatabase database;
    // The replica gets the payloads that the service answered with, not the sample itself, so both
    // sides start from the same state. The objects are marked as edited only after Apply, so they
    // are stored without marks first.
    Payload account = service.Put(SampleAccount(state.range(0), Origin::kService)).payloads();
    database.Apply(account);
    MarkAllObjects(&account);
    UploadObjects(state, account, &service, &database);
  }
}
BENCHMARK(UploadEdited)->Arg(500)->Arg(5000)->Iterations(1);

void UploadCreated(benchmark::State& state) {
  for (auto _ : state) {
    LoopbackService service;
    MirroredDatabase database;
    // Nothing is applied beforehand: the store first meets these objects in the upload's offline
    // write. The temporary sample lives until the call returns, which the pointers in
    // UploadObjects rely on.
    UploadObjects(state, SampleAccount(state.range(0), Origin::kHere), &service, &database);
  }
}
BENCHMARK(UploadCreated)->Arg(500)->Arg(5000)->Iterations(1);

// A new signal, beside so many unread ones.
void WriteSignal(benchmark::State& state) {
  constexpr int kWrites = 1000;
  const int unread = static_cast<int>(state.range(0));
  std::vector<Payload> signals(2);
  for (int i = 0; i < unread + kWrites; ++i) {
    // With 10 unread signals, numbers 0 to 9 fill the first payload and 10 to 1,009 the second, so
    // no id is in both.
    Signal* const signal = signals[i < unread ? 0 : 1].add_signals();
    signal->set_id(TestId(proto::id::SIGNAL, i));
    signal->set_sequence(1);
    signal->set_part_checksum(i + 1);
    signal->set_display_usec(i + 1);
    signal->set_unread_usec(i + 1);
  }
  for (auto _ : state) {
    MirroredDatabase database;
    database.Apply(signals[0]);
    // Each signal is a write of its own, with its own Changes, so the time per object holds the
    // whole cost of a write. The store grows meanwhile: the smaller case runs from 10 signals to
    // 1,010.
    const auto write_each = [&] {
      for (const Signal& signal : signals[1].signals()) {
        Changes changes(Source::PARTIAL);
        CHECK(database->Write(signal, &changes));
      }
    };
    Report(state, database.Measure(write_each), kWrites);
  }
}
BENCHMARK(WriteSignal)->Arg(10)->Arg(10000)->Iterations(1);

// Opens a filled store and gets it ready for use.
void Start(benchmark::State& state) {
  const TempDirectory directory;
  // The caller owns the database returned. Where the result is dropped, it is closed at the end of
  // that statement, which lets the next call open the same directory: leveldb allows one open
  // database for each.
  const auto start = [&] {
    auto database = std::make_unique<Database>();
    CHECK(database->Open(TestId(proto::id::USER, 0), directory.path(), "", false, true, nullptr,
                         nullptr) &&
          database->InitializeAll());
    return database;
  };
  {
    proto::api::SyncerResponse response;
    *response.mutable_payloads() = SampleAccount(state.range(0), Origin::kService);
    Changes changes(Source::PARTIAL);
    CHECK(start()->ApplySyncerResponse(response, &changes, Source::PARTIAL));
  }
  start();  // what the last process left in the log is moved to the tables
  for (auto _ : state) {
    // Made anew before each start, and read once the database is closed again. The counter shows
    // the last iteration's value.
    const PeakMemory memory;
    start();
    state.counters["peak_MB"] = memory.megabytes();
  }
}
BENCHMARK(Start)->Arg(10000)->Arg(100000)->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace syncer::testing

int main(int argc, char** argv) {
  syncer::testing::LogErrorsOnly();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
