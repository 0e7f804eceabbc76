// Searches an index of 100,000 objects as somebody types: an account as large as they come.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "autocomplete.pb.h"
#include "benchmarks/measure.h"
#include "syncer.pb.h"
#include "syncer/core/search/autocomplete.h"

namespace syncer {
namespace {

constexpr int kNumObjects = 100000;
constexpr uint32_t kAllKinds = 0xFFFFFFFF & ~autocomplete::WITH_TABLE;

// Titles made of 20,000 words, of which few are common and most are rare, as in any language: the
// commonest is every fiftieth word.
class Titles {
 public:
  Titles() {
    for (int i = 0; i < 20000; ++i) {
      std::string word;
      for (int syllables = 1 + random_() % 4; syllables > 0; --syllables) {
        // The commonest letter begins every ninth word.
        const double x = std::pow(random_() / 4294967296.0, 1.5);
        // x stays below 1, so the index stays within the 26 letters. The power favours the front
        // of the list: its last letter gets about one syllable in 39.
        word += "strcpmbdafhlgenwivokujyqzx"[static_cast<int>(26 * x)];
        word += "aeiou"[random_() % 5];
      }
      words_.push_back(word + "nrst"[random_() % 4]);
    }
  }

  const std::string& Word() {
    const double x = random_() / 4294967296.0;
    // For 20,000 words this is 5 * (4001^x - 1): x = 0 gives word 0 and x = 0.5 word 311, so half
    // of the draws fall on the first 312 words. As x stays below 1, the index stays below 20,000.
    return words_[static_cast<size_t>(5 * (std::pow(1 + words_.size() / 5, x) - 1))];
  }

  std::string Title(int words) {
    std::string title = Word();
    for (int i = 1; i < words; ++i) title += " " + Word();
    return title;
  }

  uint32_t Random() { return random_(); }

 private:
  // The fixed seed gives every Titles the same sequence. Words, titles and Random() share it, so
  // one more draw anywhere changes all that follow.
  std::mt19937 random_{1};
  std::vector<std::string> words_;
};

std::vector<std::string> Fill(Autocomplete* index, Titles* titles) {
  std::vector<std::string> all;
  for (int i = 0; i < kNumObjects; ++i) {
    const std::string id = "AAAAAA" + std::to_string(10000 + i);
    if (i % 10 < 6) {
      Thread thread;
      thread.set_id(id);
      thread.set_inbox_position(titles->Random());
      all.push_back(titles->Title(1 + titles->Random() % 6));
      thread.mutable_inbox_record()->set_effective_title(all.back());
      index->UpdateThread(thread);
    } else if (i % 10 < 8) {
      User user;
      user.set_id(id);
      all.push_back(titles->Title(2));
      user.set_name(all.back());
      index->UpdateUser(user, 0);
    } else {
      Folder folder;
      folder.set_id(id);
      all.push_back(titles->Title(1 + titles->Random() % 3));
      folder.set_title(all.back());
      index->UpdateFolder(folder);
    }
  }
  return all;
}

size_t AllocatedBytes() {
  const auto info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

void BM_Fill(benchmark::State& state) {
  for (auto _ : state) {
    Titles titles;
    // Taken once the vocabulary exists, so that the difference holds the index and the titles; the
    // loop below subtracts the titles. A string of 20 characters counts for its object and 20
    // more, one of up to 15 for its object alone, where its characters lie.
    const size_t before = AllocatedBytes();
    Autocomplete index("self");
    const std::vector<std::string> all = Fill(&index, &titles);
    size_t held = AllocatedBytes() - before;
    for (const std::string& title : all)
      held -= sizeof(title) + (title.size() > 15 ? title.size() : 0);
    state.counters["MB"] = held / 1e6;
  }
}
BENCHMARK(BM_Fill)->Unit(benchmark::kMillisecond);

// The first letters of each of the first words of a title; empty where it has too few words.
std::string Query(const std::string& title, const std::vector<int>& letters) {
  std::string query;
  std::istringstream words(title);
  for (const int count : letters) {
    std::string word;
    if (!(words >> word)) return "";
    // With letters {2, 1}, "strap bolon" gives "st b" and the single word "strap" gives an empty
    // query.
    query += (query.empty() ? "" : " ") + word.substr(0, count);
  }
  return query;
}

void BM_Search(benchmark::State& state, const std::vector<int>& letters) {
  // The four searches below share one index, filled at the first call and outside the timed loop.
  // Fill needs the two objects declared before its result, so their order matters.
  static Titles titles;
  static Autocomplete index("self");
  static const std::vector<std::string> all = Fill(&index, &titles);

  std::vector<double> times;
  size_t found = 0;
  for (auto _ : state) {
    std::string query;
    // An empty list of letters asks for the empty query, which without the first condition would
    // be drawn forever.
    while (!letters.empty() && query.empty()) {
      query = Query(all[titles.Random() % all.size()], letters);
    }
    autocomplete::Results results;
    double quickest = std::numeric_limits<double>::infinity();
    // Keeping the quickest of three drops a run that something slowed down. Clear stays outside
    // the clock.
    for (int i = 0; i < 3; ++i) {
      results.Clear();
      const double start = testing::ThreadSeconds();
      index.Search(query, &results, kAllKinds);
      quickest = std::min(quickest, testing::ThreadSeconds() - start);
    }
    times.push_back(quickest);
    for (const auto& group : results.results()) found += group.entries_size();
  }
  std::sort(times.begin(), times.end());
  // The indexes need sorted times. Of 1,000, these are the 501st and the 991st; of 100, p99 is the
  // slowest.
  state.counters["p50_us"] = times[times.size() / 2] * 1e6;
  state.counters["p99_us"] = times[times.size() * 99 / 100] * 1e6;
  state.counters["found"] = static_cast<double>(found) / times.size();
}
BENCHMARK_CAPTURE(BM_Search, empty, std::vector<int>{})->Iterations(100);
BENCHMARK_CAPTURE(BM_Search, one_letter, std::vector<int>{1})->Iterations(1000);
BENCHMARK_CAPTURE(BM_Search, three_letters, std::vector<int>{3})->Iterations(10000);
BENCHMARK_CAPTURE(BM_Search, two_words, std::vector<int>{2, 1})->Iterations(10000);

}  // namespace
}  // namespace syncer

BENCHMARK_MAIN();
