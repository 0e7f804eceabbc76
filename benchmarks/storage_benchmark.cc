// What the replica's writes cost, beside plain leveldb that writes the same keys and values. An
// edit should cost at most 3 times as much, and an object no more where there are many of them.

#include <benchmark/benchmark.h>
#include <leveldb/filter_policy.h>
#include <leveldb/write_batch.h>

#include <algorithm>

#include "api.pb.h"
#include "benchmarks/measure.h"
#include "rollouts.pb.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"
#include "testing/faulty_db.h"
#include "testing/sample_account.h"
#include "testing/service/loopback_service.h"
#include "testing/temp_directory.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

std::unique_ptr<leveldb::DB> OpenPlainDb(const std::string& path) {
  leveldb::Options options;
  options.create_if_missing = true;
  options.max_open_files = 20;
  // leveldb keeps just the raw pointer from the options and does not own the filter. Being static,
  // it outlives every store opened here, and they all share it.
  static const leveldb::FilterPolicy* const filter = leveldb::NewBloomFilterPolicy(10);
  options.filter_policy = filter;
  leveldb::DB* db = nullptr;
  CHECK(leveldb::DB::Open(options, path, &db).ok());
  // leveldb hands its caller the ownership of the opened store, so the raw pointer goes into a
  // unique_ptr at once.
  return std::unique_ptr<leveldb::DB>(db);
}

// A started database, and a plain leveldb to compare it with.
class ComparedDatabase {
 public:
  ComparedDatabase() {
    // The wrapper has to be in place before Open, which is when the leveldb gets wrapped and its
    // batches begin to reach written_.
    Database::SetDbWrapper([this](std::unique_ptr<leveldb::DB> opened) {
      return std::make_unique<RecordingDb>(std::move(opened), &written_);
    });
    CHECK(database_.Open(TestId(proto::id::USER, 0), directory_.path(), "", false, true, nullptr,
                         nullptr));
    // The wrapper is set on the class, not on this object, and it holds this. It is taken away
    // here so that a database opened later does not record into this one's list.
    Database::SetDbWrapper(nullptr);
    CHECK(database_.InitializeAll());
  }

  Database* operator->() { return &database_; }

  struct Times {
    double own_us;
    double plain_us;
  };
  // Runs the step, then lets the plain leveldb write all that the database wrote.
  Times Measure(const std::function<void()>& step, double (*clock)() = ThreadSeconds) {
    // Drops what was recorded by the start or by writes between two measurements. The plain store
    // gets just the batches of this step, and never those dropped here.
    written_.clear();
    const double start = clock();
    step();
    const double middle = clock();
    for (leveldb::WriteBatch& batch : written_) {
      CHECK(plain_db_->Write(leveldb::WriteOptions(), &batch).ok());
    }
    // The first time covers the whole step: the work above leveldb, leveldb's own write and the
    // copy that RecordingDb makes. The second covers the replay of the same batches. A step from
    // 2.0000 s to 2.0003 s gives 300 us.
    return {(middle - start) * 1e6, (clock() - middle) * 1e6};
  }

  Times Apply(const proto::api::SyncerResponse& response) {
    return Measure([&] {
      Changes changes(Changes::kServiceAnswer);
      CHECK(database_.ApplySyncerResponse(response, &changes, Source::PARTIAL));
    });
  }

 private:
  class RecordingDb : public FaultyDb {
   public:
    RecordingDb(std::unique_ptr<leveldb::DB> db, std::vector<leveldb::WriteBatch>* written)
        : FaultyDb(std::move(db)), written_(written) {}

    leveldb::Status Write(const leveldb::WriteOptions& options,
                          leveldb::WriteBatch* batch) override {
      // A full copy, since the caller's batch may be gone by the time Measure replays it. It is
      // kept whether or not the write below succeeds.
      written_->push_back(*batch);
      return FaultyDb::Write(options, batch);
    }

   private:
    std::vector<leveldb::WriteBatch>* const written_;
  };

  const TempDirectory directory_;
  const TempDirectory plain_directory_;
  // Members are built in the order of their declaration, so the directory has to stand above the
  // store that opens in it. In the reverse order the store then closes before its directory goes.
  const std::unique_ptr<leveldb::DB> plain_db_ = OpenPlainDb(plain_directory_.path());
  // Has to stay above database_: the recording store inside it holds a pointer to this list, and
  // must be destroyed first.
  std::vector<leveldb::WriteBatch> written_;
  Database database_;
};

proto::api::SyncerResponse Response(Payload payload) {
  proto::api::SyncerResponse response;
  // The payload came by value, so swapping it in spares a second copy. A caller that passes a
  // temporary pays for none at all.
  response.mutable_payloads()->Swap(&payload);
  return response;
}

// Tells the time for each object.
void Report(benchmark::State& state, const ComparedDatabase::Times& times, int objects) {
  // For 1000 objects, 50000 us of own time and 20000 us of plain time give 50 us and 20 us an
  // object, and a ratio of 2.5. The step has to write something, or the ratio has next to nothing
  // to divide by.
  state.counters["object_us"] = times.own_us / objects;
  state.counters["plain_us"] = times.plain_us / objects;
  state.counters["ratio"] = times.own_us / times.plain_us;
}

// Typing in the document editor, in a store of 100,000 objects. People write a few words in one
// place before they go on in another.
void TypingEdit(benchmark::State& state) {
  constexpr int kEditsInOnePlace = 10;
  ComparedDatabase database;
  const Payload account = SampleAccount(100000, Origin::kService);
  database.Apply(Response(account));

  const proto::rollouts::RolloutState rollouts;
  // Its size is also the number of edits so far, from which the loop derives the place and the
  // length of the text.
  std::vector<ComparedDatabase::Times> edits;
  DocumentData edit;
  // The one section of the edit, filled anew in each round, so building the message costs no
  // growing list and stays outside the measured step.
  Section* const typed = edit.add_sections();
  for (auto _ : state) {
    // Edits 0 to 9 get place 0, edits 10 to 19 place 1, and so on.
    const int place = static_cast<int>(edits.size()) / kEditsInOnePlace;
    // The large step spreads the places over the account, so that neighbours in time are far apart
    // in the list. The 20000 iterations reach place 1999, and 1999 * 7919 = 15830081 still fits an
    // int.
    const Section& section = account.sections(place * 7919 % account.sections_size());
    typed->set_id(section.id());
    typed->set_sequence(section.sequence());
    // The length runs from 200 to 209 within a place, so each edit there differs from the one
    // before it and is a real change.
    typed->mutable_content()->mutable_text()->set_text(
        std::string(200 + edits.size() % kEditsInOnePlace, 'b'));
    edits.push_back(database.Measure(
        [&] {
          Changes changes(Changes::kServiceAnswer);
          CHECK(database->storage()->UpdateFromEditor(section.thread_id(), section.document_id(),
                                                      edit, &changes, {}, rollouts));
        },
        WallSeconds));
  }
  // Takes the member to sort by, so one function serves both times. nth_element reorders edits,
  // which does no harm once the loop is over. Of 20000 edits, p50 takes index 9999 (from 9999.5)
  // and p99 index 19799 (from 19799.01).
  const auto percentile = [&](double ComparedDatabase::Times::*time, double part) {
    const auto at = edits.begin() + static_cast<int64_t>(part * (edits.size() - 1));
    std::nth_element(edits.begin(), at, edits.end(),
                     [&](const auto& a, const auto& b) { return a.*time < b.*time; });
    return (*at).*time;
  };
  for (const auto& [name, part] : {std::pair("p50", 0.5), std::pair("p99", 0.99)}) {
    const double edit = percentile(&ComparedDatabase::Times::own_us, part);
    const double plain = percentile(&ComparedDatabase::Times::plain_us, part);
    state.counters[std::string(name) + "_us"] = edit;
    state.counters[std::string(name) + "_plain_us"] = plain;
    // The two percentiles are picked separately and may come from different edits: this compares
    // the two distributions, and is not the percentile of the ratios.
    state.counters[std::string(name) + "_ratio"] = edit / plain;
  }
}
BENCHMARK(TypingEdit)->Iterations(20000)->Unit(benchmark::kMicrosecond);

void ApplyObjects(benchmark::State& state) {
  const int objects = static_cast<int>(state.range(0));
  // Built once and outside the loop, so making the sample is in no measured time.
  const auto account = Response(SampleAccount(objects, Origin::kService));
  for (auto _ : state) {
    // A new pair of stores for each iteration, so the objects are new to both.
    ComparedDatabase database;
    Report(state, database.Apply(account), objects);
  }
}
BENCHMARK(ApplyObjects)->Arg(1000)->Arg(10000)->Arg(100000)->Iterations(1);

// Each of them is its own root.
void ApplyContacts(benchmark::State& state) {
  const int objects = static_cast<int>(state.range(0));
  proto::api::SyncerResponse contacts;
  for (int i = 0; i < objects; ++i) {
    Contact* const contact = contacts.mutable_payloads()->add_contacts();
    contact->set_id(TestId(proto::id::CONTACT, i));
    contact->set_user_id(TestId(proto::id::USER, i));
    contact->set_sequence(1);
    contact->set_part_checksum(i + 1);
    contact->set_affinity(i);
  }
  for (auto _ : state) {
    ComparedDatabase database;
    Report(state, database.Apply(contacts), objects);
  }
}
BENCHMARK(ApplyContacts)->Arg(500)->Arg(5000)->Arg(50000)->Iterations(1);

// Writes the objects as a user's offline work, and sends them.
void UploadObjects(benchmark::State& state, const Payload& edited, LoopbackService* service,
                   ComparedDatabase* database) {
  // These point into edited, which has to stay alive and unchanged until the last use below. A
  // temporary argument does, as it lives to the end of the caller's statement.
  std::vector<const Object*> objects;
  ForEachObject(edited, [&](const std::string&, const Type&, const Object& object) {
    objects.push_back(&object);
    return true;
  });
  Changes written(Changes::kServiceAnswer);
  // The user's own writes are not measured. The next Measure drops their batches, so the plain
  // store never sees them.
  CHECK((*database)->Write(objects, &written));

  proto::api::SavePayloadsRequest request;
  Changes changes(Source::SAVE_PAYLOADS);
  const auto claim =
      database->Measure([&] { CHECK((*database)->FillSavePayloadsRequest(&request, &changes)); });
  // Runs between the two measurements, so the service's work counts for neither.
  const proto::api::SyncerResponse answer = service->Put(request.payloads());
  const auto merge = database->Measure(
      [&] { CHECK((*database)->ApplySavePayloadsResponse(request, answer, &changes)); });
  // One request has to carry everything. If it left an object behind, the store would still be
  // dirty and the time for each object would be divided by too many.
  CHECK(!(*database)->IsDirty());
  // For 500 objects, 2000 us to fill the request and 3000 us to merge the answer make 10 us an
  // object.
  Report(state, {claim.own_us + merge.own_us, claim.plain_us + merge.plain_us},
         static_cast<int>(objects.size()));
}

void UploadEdited(benchmark::State& state) {
  for (auto _ : state) {
    LoopbackService service;
    ComparedDatabase database;
    auto account = service.Put(SampleAccount(state.range(0), Origin::kService));
    database.Apply(account);
    // Comes after Apply, so the store holds the service's version first and the upload then
    // carries edits of objects it already has.
    MarkAllObjects(account.mutable_payloads());
    UploadObjects(state, account.payloads(), &service, &database);
  }
}
BENCHMARK(UploadEdited)->Arg(500)->Arg(5000)->Iterations(1);

void UploadCreated(benchmark::State& state) {
  for (auto _ : state) {
    LoopbackService service;
    ComparedDatabase database;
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
    // With 10 unread signals, numbers 0 to 9 go to the first payload and 10 to 1009 to the second.
    // The count runs on, so no written signal has the id of one already in the store.
    Signal* const signal = signals[i < unread ? 0 : 1].add_signals();
    signal->set_id(TestId(proto::id::SIGNAL, i));
    signal->set_sequence(1);
    signal->set_part_checksum(i + 1);
    signal->set_display_usec(i + 1);
    signal->set_unread_usec(i + 1);
  }
  for (auto _ : state) {
    ComparedDatabase database;
    database.Apply(Response(signals[0]));
    const auto write_each = [&] {
      for (const Signal& signal : signals[1].signals()) {
        // Each signal gets a Changes and a Write of its own, as if they came one by one; a single
        // call for all would hide the cost of one write.
        Changes changes(Changes::kServiceAnswer);
        CHECK(database->Write(signal, &changes));
      }
    };
    // Divided by the signals written, not by those unread, so the results for 10 and for 10000
    // unread can be compared directly.
    Report(state, database.Measure(write_each), kWrites);
  }
}
BENCHMARK(WriteSignal)->Arg(10)->Arg(10000)->Iterations(1);

}  // namespace
}  // namespace syncer::testing

int main(int argc, char** argv) {
  syncer::testing::LogErrorsOnly();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
