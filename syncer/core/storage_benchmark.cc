// One typing edit of the document editor, in a store of 100,000 sections, beside plain leveldb that
// writes the same keys and values.

#include <benchmark/benchmark.h>
#include <leveldb/filter_policy.h>
#include <leveldb/write_batch.h>

#include <chrono>

#include "rollouts.pb.h"
#include "syncer/core/changes.h"
#include "syncer/core/checksum.h"
#include "syncer/core/local_indexes.h"
#include "syncer/core/log.h"
#include "syncer/core/presence.h"
#include "syncer/core/storage.h"
#include "testing/faulty_db.h"
#include "testing/temp_directory.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

constexpr int kDocuments = 1000;
constexpr int kSectionsPerDocument = 100;

std::unique_ptr<leveldb::DB> OpenDb(const TempDirectory& directory) {
  leveldb::Options options;
  options.create_if_missing = true;
  options.max_open_files = 20;
  static const leveldb::FilterPolicy* const filter = leveldb::NewBloomFilterPolicy(10);
  options.filter_policy = filter;
  leveldb::DB* db = nullptr;
  CHECK(leveldb::DB::Open(options, directory.path(), &db).ok());
  return std::unique_ptr<leveldb::DB>(db);
}

// Writes everything to a second database too, and tells how long that took.
class MirroredDb : public FaultyDb {
 public:
  MirroredDb(const TempDirectory& directory, const TempDirectory& mirror_directory)
      : FaultyDb(OpenDb(directory)), mirror_(OpenDb(mirror_directory)) {}

  leveldb::Status Write(const leveldb::WriteOptions& options, leveldb::WriteBatch* batch) override {
    const auto start = std::chrono::steady_clock::now();
    CHECK(mirror_->Write(options, batch).ok());
    mirror_time += std::chrono::steady_clock::now() - start;
    return FaultyDb::Write(options, batch);
  }

  std::chrono::duration<double, std::micro> mirror_time{};

 private:
  const std::unique_ptr<leveldb::DB> mirror_;
};

Section MakeSection(int number) {
  const int document = number / kSectionsPerDocument;
  Section section;
  section.set_id(TestId(proto::id::SECTION, number));
  section.set_sequence(1);
  section.set_part_checksum(number + 1);
  section.set_thread_id(TestId(proto::id::THREAD, document));
  section.set_document_id(TestId(proto::id::DOCUMENT, document));
  section.set_position_path(std::to_string(number));
  section.mutable_content()->mutable_text()->set_text(std::string(200, 'a'));
  return section;
}

void Fill(Storage* storage) {
  Changes changes(Source::PARTIAL);
  for (int i = 0; i < kDocuments; ++i) {
    std::vector<Section> sections;
    std::vector<const Object*> objects;
    for (int j = 0; j < kSectionsPerDocument; ++j) {
      sections.push_back(MakeSection(i * kSectionsPerDocument + j));
    }
    for (const Section& section : sections) objects.push_back(&section);
    CHECK(storage->Write(objects, &changes));
  }
}

double Percentile(std::vector<double>* times, double part) {
  const auto at = times->begin() + static_cast<int64_t>(part * (times->size() - 1));
  std::nth_element(times->begin(), at, times->end());
  return *at;
}

void TypingEdit(benchmark::State& state) {
  const TempDirectory directory;
  const TempDirectory mirror_directory;
  MirroredDb db(directory, mirror_directory);
  Checksum checksum(&db);
  LocalIndexes local_indexes(TestId(proto::id::USER, 0));
  Presence presence(local_indexes.user_id());
  Storage storage(&db, &checksum, &local_indexes, &presence);
  Fill(&storage);

  const proto::rollouts::RolloutState rollouts;
  std::vector<double> edit_times;
  std::vector<double> plain_times;
  int number = 0;
  for (auto _ : state) {
    number = (number + 7919) % (kDocuments * kSectionsPerDocument);
    Section section = MakeSection(number);
    section.mutable_content()->mutable_text()->mutable_text()->push_back('b');
    DocumentData edit;
    Section* const typed = edit.add_sections();
    typed->set_id(section.id());
    typed->set_sequence(1);
    *typed->mutable_content() = section.content();

    db.mirror_time = {};
    const auto start = std::chrono::steady_clock::now();
    Changes changes(Source::PARTIAL);
    CHECK(storage.UpdateFromEditor(section.thread_id(), section.document_id(), edit, &changes, {},
                                   rollouts));
    const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
    plain_times.push_back(db.mirror_time.count());
    edit_times.push_back((time - db.mirror_time).count());
  }
  for (const auto& [name, part] : {std::pair("p50", 0.5), std::pair("p99", 0.99)}) {
    const double edit = Percentile(&edit_times, part);
    const double plain = Percentile(&plain_times, part);
    state.counters[std::string(name) + "_us"] = edit;
    state.counters[std::string(name) + "_plain_us"] = plain;
    state.counters[std::string(name) + "_ratio"] = edit / plain;
  }
}
BENCHMARK(TypingEdit)->Iterations(20000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace syncer::testing

BENCHMARK_MAIN();
