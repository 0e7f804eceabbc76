// From a window's text to its answer, and from nothing to a window that can start. Times are in
// microseconds; what counts is the ratios.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <map>
#include <optional>
#include <semaphore>
#include <thread>
#include <vector>

#include "benchmarks/measure.h"
#include "desktop/win/application/device_version.h"
#include "desktop/win/application/host_script.h"
#include "syncer/app/handlers/handlers.h"
#include "testing/from_text.h"
#include "testing/sample_account.h"
#include "testing/signed_in_account.h"
#include "testing/test_engine.h"
#include "testing/test_host.h"

namespace syncer::testing {
namespace {

using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;
using proto::bridge::ToJs;

// Durations in microseconds. Nothing here locks, so two threads may use one object only in turn,
// with something like a semaphore or a join between them.
class Samples {
 public:
  void Add(double seconds) { microseconds_.push_back(seconds * 1e6); }

  template <typename Step>
  void Time(Step step) {
    const double start = WallSeconds();
    step();
    Add(WallSeconds() - start);
  }

  // Sorts in place, so samples can still be added afterwards. There must be at least one: of
  // 5,000, 50 gives index 2,500 and 99 gives 4,950.
  double Percentile(int percent) {
    std::ranges::sort(microseconds_);
    return microseconds_[microseconds_.size() * percent / 100];
  }

 private:
  std::vector<double> microseconds_;
};

template <typename Message>
std::string PbLite(const Message& message) {
  std::string text;
  CHECK(message.SerializePartialToPbLiteString(&text));
  return text;
}

FromJs HandlerCall(calls::Handler handler, const std::string& request_pblite) {
  FromJs message;
  message.set_op(FromJs::CALL_HANDLER);
  message.mutable_call_handler()->set_handler(handler);
  message.mutable_call_handler()->set_request_pblite(request_pblite);
  return message;
}

// The number ends the section's text, so each new number makes a real change: 7 gives 200 letters
// and then a 7. Callers count up for that reason.
FromJs Keystroke(int number) {
  auto edit = FromText<calls::UpdateFromEditor::Request>(
      NamedIds().Expand("thread_id: $thread document_id: $document "
                        "document_data { sections { id: $section sequence: 1 } }"));
  Section* const section = edit.mutable_document_data()->mutable_sections(0);
  section->mutable_content()->mutable_text()->set_text(std::string(200, 'a') +
                                                       std::to_string(number));
  return HandlerCall(calls::UPDATE_FROM_EDITOR, PbLite(edit));
}

// Takes a number only to fit Answer's make_message, which both kinds of message go through.
FromJs InboxLoad(int) {
  return FromText<FromJs>("op: LOAD_DATA load_data { bulk_loads { type: INBOX } }");
}

// A window over an engine that can also be asked directly, with an account of 1,000 objects.
struct Window {
  Window() {
    service.Put(SampleAccount(1000, Origin::kService));
    service.Put(SignedInAccount());
    CHECK(engine.application->UpdateInbox(false));
    bridge.UpdateWithHandlerChangesDelegate = [](const std::string&) {};
    bridge.ToJsMessageDelegate = [this](const std::string&, bool) {
      // The time must be there before the count changes, since Ask reads it as soon as the count
      // wakes it. Updates with a handler's changes go to the empty delegate above and don't count
      // as answers.
      answered_at = WallSeconds();
      ++answers;
      answers.notify_all();
    };
  }

  // The seconds until the answer's callback.
  double Ask(const FromJs& message) {
    // Written before the clock starts, so the window's own work stays out of the result.
    std::string text = PbLite(message);
    // Read before the message leaves: if the answer is quicker than the wait, the count already
    // differs and wait returns at once. Any answer ends the wait, so no other call may be answered
    // meanwhile.
    const int before = answers;
    const double start = WallSeconds();
    bridge.handleMessagePbLiteWithCode(std::move(text), message.op());
    answers.wait(before);
    return answered_at - start;
  }

  LoopbackService service;
  TestEngine engine{&service};
  std::atomic<int> answers = 0;
  std::atomic<double> answered_at = 0;
  const Host host;
  // Last, because it is built from the engine and the host, and so also the first to go, before
  // the counters that its delegate writes to.
  NativeBridge bridge{engine.database.database.get(), engine.application.get(), "", "", 0, &host};
};

// What no bridge can do without: the engine's work, and the writing of the scripts.
void AskDirectly(Handlers* handlers, const FromJs& message, Samples* engine, Samples* scripts) {
  Changes changes(Changes::kLocalStep);
  FromJsResponse answer;
  std::string script;
  if (message.op() == FromJs::LOAD_DATA) {
    calls::LoadData::Request request;
    *request.mutable_load_data_request() = message.load_data();
    calls::LoadData::Response response;
    engine->Time([&] { CHECK(handlers->LoadData(request, &response, &changes)); });
    // Between the two timings, and a swap, so neither pays for a copy.
    answer.mutable_load_data()->Swap(response.mutable_load_data_response());
    scripts->Time([&] { CHECK(HostScript(0, answer, &script)); });
    return;
  }
  engine->Time([&] {
    CHECK(handlers->Call(message.call_handler().handler(), message.call_handler().request_pblite(),
                         answer.mutable_call_handler()->mutable_response_pblite(), &changes, true));
  });
  // A handler call leads to two scripts, one with the changes and one with the answer that carries
  // them too. The swap empties data, so the first script has to be written before it.
  scripts->Time([&] {
    ToJs update;
    ChangesData* const data = update.mutable_update_from_handler()->mutable_changes();
    changes.SerializeForJs(data);
    CHECK(HostScript(update, &script));
    answer.mutable_call_handler()->mutable_changes()->Swap(data);
    CHECK(HostScript(0, answer, &script));
  });
}

// The aim: added_to_allowed is at most 1. Allowed are three hand-overs and the scripts.
void Answer(benchmark::State& state, FromJs (*make_message)(int)) {
  Window window;
  std::binary_semaphore done(0);
  platform::ThreadPool waiting_thread(1);
  Samples whole, engine, scripts, hand_over;
  int number = 0;
  for (auto _ : state) {
    // The bridge and the direct way take turns within a pass, each with a number of its own, so
    // the second edit doesn't repeat the first.
    whole.Add(window.Ask(make_message(++number)));

    // On a thread that has just woken up, as the bridge's has.
    const FromJs message = make_message(++number);
    const double start = WallSeconds();
    waiting_thread.Post([&] {
      hand_over.Add(WallSeconds() - start);
      AskDirectly(window.engine.application->handlers(), message, &engine, &scripts);
      done.release();
    });
    // Keeps message and start alive while the other thread uses them, and lets only one thread at
    // a time touch the samples.
    done.acquire();
  }
  state.counters["p50"] = whole.Percentile(50);
  state.counters["p99"] = whole.Percentile(99);
  state.counters["engine"] = engine.Percentile(50);
  state.counters["scripts"] = scripts.Percentile(50);
  state.counters["hand_over"] = hand_over.Percentile(50);
  // With a p50 of 240, an engine of 150, scripts of 30 and a hand-over of 20, this is 90 / (60 +
  // 30) = 1.
  state.counters["added_to_allowed"] = (whole.Percentile(50) - engine.Percentile(50)) /
                                       (3 * hand_over.Percentile(50) + scripts.Percentile(50));
}
BENCHMARK_CAPTURE(Answer, Keystroke, Keystroke)->Iterations(5000);
BENCHMARK_CAPTURE(Answer, InboxLoad, InboxLoad)->Iterations(5000);

// The aim: held_to_idle is at most 2. The two take turns, so that both meet the same machine.
void LoadBesideHeldCalls(benchmark::State& state) {
  constexpr int kHeld = 32;
  Window window;
  HttpServer& server = window.service.server();
  const FromJs load = InboxLoad(0);
  const std::string search = PbLite(HandlerCall(
      calls::FULL_TEXT_SEARCH, PbLite(FromText<calls::FullTextSearch::Request>("query: 'a'"))));
  Samples idle, held;
  size_t searches = 0;
  for (auto _ : state) {
    for (int i = 0; i < 200; ++i) idle.Add(window.Ask(load));
    for (int i = 0; i < kHeld; ++i) {
      server.Script("/2/search", {.held = true});
      window.bridge.handleMessagePbLiteWithCode(search, FromJs::CALL_HANDLER);
    }
    // The count runs over all passes: 32, then 64, then 96. Waiting here makes sure that the
    // searches have arrived before the second series of loads begins.
    server.WaitForRequests("/2/search", searches += kHeld);
    for (int i = 0; i < 200; ++i) held.Add(window.Ask(load));
    // Taken while the searches are still held, so it counts the loads alone: 400 answers in the
    // first pass make a goal of 432. After Release it might already include some searches.
    const int all = window.answers + kHeld;
    server.Release();
    // Late answers would end the next pass's Ask too early, so all 32 must be in. The count is
    // read anew after each wake-up, as one wake-up may stand for several answers.
    for (int answers; (answers = window.answers) < all;) window.answers.wait(answers);
  }
  state.counters["idle_p50"] = idle.Percentile(50);
  state.counters["idle_p99"] = idle.Percentile(99);
  state.counters["held_p50"] = held.Percentile(50);
  state.counters["held_p99"] = held.Percentile(99);
  state.counters["held_to_idle"] = held.Percentile(99) / idle.Percentile(99);
}
BENCHMARK(LoadBesideHeldCalls)->Iterations(25);

// One answer of the service: 2,000 documents of 50 objects.
proto::api::SyncerResponse LargeAnswer() {
  proto::api::SyncerResponse answer;
  Payload* const payload = answer.mutable_payloads();
  for (int number = 0; number < 2000; ++number) {
    // The three letters are the digits of number in base 26, so the roots differ: 0 gives aaa, 27
    // gives abb and 1999 gives cyx.
    const std::string root = {static_cast<char>('a' + number / 676),
                              static_cast<char>('a' + number / 26 % 26),
                              static_cast<char>('a' + number % 26)};
    const std::string thread_id = TestId(proto::id::THREAD, 0, root);
    const auto add_header = [&](proto::id::Type type, int index, auto* record) {
      record->set_id(TestId(type, index, root));
      record->set_root_id(thread_id);
      record->set_sequence(1);
      record->set_part_checksum(std::hash<std::string>()(record->id()));
      return record;
    };
    Document* const document = add_header(proto::id::DOCUMENT, 0, payload->add_documents());
    document->set_thread_id(thread_id);
    add_header(proto::id::THREAD, 0, payload->add_threads())->set_document_id(document->id());
    // With the document and the thread this makes 50 objects, and 100,000 in the whole answer.
    for (int i = 0; i < 48; ++i) {
      Section* const section = add_header(proto::id::SECTION, i, payload->add_sections());
      section->set_thread_id(thread_id);
      section->set_document_id(document->id());
      section->mutable_content()->mutable_text()->set_text(std::string(200, 'a'));
    }
  }
  return answer;
}

// The aim: worst_to_sync is at most 0.02.
void KeystrokeDuringSync(benchmark::State& state) {
  const proto::api::SyncerResponse answer = LargeAnswer();
  Samples keystrokes, worst, sync;
  int number = 0;
  for (auto _ : state) {
    // A new window for each pass, since a second sync of the same answer into one account would
    // find its objects there already.
    Window window;
    std::atomic<bool> done = false;
    // Declared after window and done, so it is joined before they go.
    const std::jthread network([&] {
      sync.Time(
          [&] { CHECK(window.engine.application->UpdateFromNetwork(answer, Source::PARTIAL)); });
      done = true;
    });
    double longest = 0;
    while (!done) {
      const double seconds = window.Ask(Keystroke(++number));
      keystrokes.Add(seconds);
      longest = std::max(longest, seconds);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    // One value a pass, so the median below is the middle one of five.
    worst.Add(longest);
  }
  state.counters["p50"] = keystrokes.Percentile(50);
  state.counters["worst"] = worst.Percentile(50);
  state.counters["sync"] = sync.Percentile(50);
  state.counters["worst_to_sync"] = worst.Percentile(50) / sync.Percentile(50);
}
BENCHMARK(KeystrokeDuringSync)->Iterations(5);

// The aim: per_object doesn't rise with the account.
void Start(benchmark::State& state) {
  const int objects = static_cast<int>(state.range(0));
  LoopbackService service;
  TestHost host(&service);
  host.Open();
  {
    proto::api::SyncerResponse account;
    *account.mutable_payloads() = SampleAccount(objects, Origin::kService);
    account.MergeFrom(service.Put(SignedInAccount()));
    CHECK(host.Push(account));
  }
  host.Close();
  host.Forget();
  host.Open();  // moves what is still in the log to the tables
  host.Close();

  std::map<std::string, Samples> steps;
  for (auto _ : state) {
    // Thread time, so work that the steps leave to other threads isn't in it.
    const double start = ThreadSeconds();
    CHECK(host.Initialize() == ApplicationBridge::InitStatus::OK);
    const double initialized = ThreadSeconds();
    CHECK(host->InitializeIndexes());
    const double indexed = ThreadSeconds();
    CHECK(!host.OpenWindow()->InitOptions(std::nullopt, std::nullopt, false, false).empty());
    const double end = ThreadSeconds();
    steps["initialize"].Add(initialized - start);
    steps["indexes"].Add(indexed - initialized);
    steps["options"].Add(end - indexed);
    // Half a second for 100,000 objects comes to 5, as Add turns seconds into microseconds.
    steps["per_object"].Add((end - start) / objects);
    host.Close();
  }
  for (auto& [name, samples] : steps) state.counters[name] = samples.Percentile(50);
}
BENCHMARK(Start)->Arg(1000)->Arg(10000)->Arg(100000)->Iterations(5);

}  // namespace
}  // namespace syncer::testing

int main(int argc, char** argv) {
  // Before any thread starts, as setenv may not run beside a reader of the environment. It keeps
  // requests to the local service away from a proxy.
  setenv("no_proxy", "127.0.0.1", 1);
  syncer::testing::LogErrorsOnly();
  ApplicationBridge::SetMainThread();
  DeviceVersion::Init("1.0", 1, "benchmark", "");
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  // Workers have to end before main returns and static objects are destroyed.
  ApplicationBridge::WaitForWorkers();
}
