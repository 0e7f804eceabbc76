// What a click costs: each handler beside what it is compared with, taking turns, as medians.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "benchmarks/measure.h"
#include "rollouts.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/order.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/types/type.h"
#include "testing/from_text.h"
#include "testing/signed_in_account.h"
#include "testing/signed_in_user.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

using Work = std::function<void()>;

// A signed-in user's replica, without a service.
class Account {
 public:
  Account() { Store(signed_in); }

  void Store(const Payload& payload) {
    // Nothing is copied here: the pointers lead into payload, which must stay as it is until Write
    // returns.
    std::vector<const Object*> objects;
    ForEachObject(payload, [&](const std::string&, const Type&, const Object& object) {
      objects.push_back(&object);
      return true;
    });
    Changes changes(Changes::kServiceAnswer);
    CHECK(database->Write(objects, &changes));
  }

  // Stores many records that are like the one in the text. Each has its own id.
  template <typename Record>
  void StoreMany(int count, proto::id::Type type, const std::string& text,
                 const std::function<void(int number, Record* record)>& vary) {
    const Record model = FromText<Record>(ids.Expand(text));
    Payload payload;
    for (int i = 0; i < count; ++i) {
      const std::string id = TestId(type, i);
      // Record must be the class that belongs to type, as the cast doesn't check it. The copy of
      // the model overwrites the whole record, so the id and the rest are set after it, and vary
      // comes last and can replace them.
      Record* const record = static_cast<Record*>(AddObjectForId(&payload, id));
      *record = model;
      record->set_id(id);
      record->set_sequence(1);
      record->set_part_checksum(std::hash<std::string>()(id));
      vary(i, record);
    }
    Store(payload);
  }

  // From text to text.
  template <typename Messages>
  Work Call(const std::string& request) {
    // Made once here, so that a run's time begins with reading the text and ends with writing the
    // answer's. Each run gets its own Changes and response. The result holds a pointer to this
    // account, which must outlive it.
    std::string text;
    CHECK(FromText<typename Messages::Request>(ids.Expand(request))
              .SerializePartialToPbLiteString(&text));
    return [this, text, handler = HandlerNumber(*Messages::descriptor())] {
      Changes changes(Changes::kLocalStep);
      std::string response;
      CHECK(handlers_.Call(handler, text, &response, &changes, true));
    };
  }

  // With the sequences and checksums that a service gives.
  const Payload signed_in = LoopbackService().Put(SignedInAccount()).payloads();
  NamedIds ids;
  TestDatabase database;

 private:
  // After database, from which it is initialized: members are made in the order of their
  // declaration.
  Handlers handlers_{database.database.get(), nullptr};
};

// The preparation, where there is one, comes before each turn and isn't timed.
void Compare(benchmark::State& state, const Work& work, const Work& compared,
             const Work& prepare = {}) {
  std::vector<double> times[2];
  for (auto _ : state) {
    if (prepare) prepare();
    // Taking turns within each pass lets a slow spell of the machine hit both sides alike. What a
    // run leaves in the account is still there for the next, unless prepare undoes it.
    for (const int which : {0, 1}) {
      const double start = WallSeconds();
      (which == 0 ? work : compared)();
      times[which].push_back(1e6 * (WallSeconds() - start));
    }
  }
  // Each side is sorted by itself, so ratio compares two medians and isn't the median of the
  // passes' ratios. Both have the same number of times, so one middle serves both: index 1 of 3,
  // 50 of 100.
  for (std::vector<double>& all : times) std::sort(all.begin(), all.end());
  const size_t middle = times[0].size() / 2;
  state.counters["us"] = times[0][middle];
  state.counters["compared_us"] = times[1][middle];
  state.counters["ratio"] = times[0][middle] / times[1][middle];
}

// In a chat of 100,000 messages, and in one of 100.
struct Chats {
  Chats() {
    for (const auto& [account, count] : {std::pair(&large, 100000), std::pair(&small, 100)}) {
      account->StoreMany<Message>(count, proto::id::MESSAGE,
                                  "root_id: $chat thread_id: $chat text: 'Hello'",
                                  [](int number, Message* message) {
                                    // Times and sequences rise from 1 with the number, so message
                                    // 0 is the oldest.
                                    message->set_created_usec(number + 1);
                                    message->set_sent_sequence(number + 1);
                                  });
    }
  }

  // Each turn finds the chat as the first did: the service would have confirmed what was sent.
  void Reset() {
    for (Account* const account : {&large, &small}) {
      // Storing the first threads again undoes what the handlers did to them.
      Payload payload;
      *payload.mutable_threads() = account->signed_in.threads();
      // Walks from the list's last end and stops at the first id that isn't temporary, so it
      // doesn't go through all 100,000 messages to find the few that were sent.
      account->database->index_store()->Walk(
          "Message/" + account->ids["chat"], ListEnd::kLast, [&](const std::string& id) {
            if (!ID::IsTempId(id)) return false;
            Message* const message = payload.add_messages();
            CHECK(account->database->LoadObject(id, message, false));
            // The time of the oldest message, so that by its time a sent one is no longer the
            // newest.
            message->set_created_usec(1);
            return true;
          });
      // Written once the walk is over, so the list doesn't change under it.
      account->Store(payload);
    }
  }

  Account large;
  Account small;
};

// What Reset overwrites stays in leveldb's memory, where each later turn must step over it. So the
// chats are made anew after three turns, of which the first is cold. Read the median's line.
void OnFreshChats(benchmark::internal::Benchmark* benchmark) {
  // Each repetition calls the benchmark's function again, which is what makes new chats; its
  // counters are then the second of three sorted times.
  benchmark->Iterations(3)->Repetitions(9)->ReportAggregatesOnly();
}

template <typename Messages>
void InLongChat(benchmark::State& state, const std::string& request) {
  // Outlives the calls made from it, which hold pointers to its accounts.
  Chats chats;
  Compare(state, chats.large.Call<Messages>(request), chats.small.Call<Messages>(request),
          [&] { chats.Reset(); });
}

void SendMessage(benchmark::State& state) {
  InLongChat<calls::SendMessage>(state, "message { thread_id: $chat text: 'Hi' }");
}
BENCHMARK(SendMessage)->Apply(OnFreshChats);

void ThreadMarkAsRead(benchmark::State& state) {
  InLongChat<calls::ThreadMarkAsRead>(state, "thread_id: $chat");
}
BENCHMARK(ThreadMarkAsRead)->Apply(OnFreshChats);

void GetMessagingPresence(benchmark::State& state) {
  InLongChat<calls::GetMessagingPresence>(state, "thread_id: $chat is_messaging: true");
}
BENCHMARK(GetMessagingPresence)->Apply(OnFreshChats);

// In a folder of 10,000 entries, and in one of 100.
template <typename Messages>
void InFullFolder(benchmark::State& state, const std::string& request) {
  Account large;
  Account small;
  for (const auto& [account, count] : {std::pair(&large, 10000), std::pair(&small, 100)}) {
    // Kept between records: each position is generated after the one before, so the entries stand
    // in the order of their numbers.
    std::string position;
    account->template StoreMany<FolderObject>(
        count, proto::id::FOLDER_OBJECT, "root_id: $personal folder_id: $personal",
        [&](int number, FolderObject* entry) {
          entry->set_object_id(TestId(proto::id::THREAD, number));
          position = Order::Generate(position, "");
          entry->set_position(position);
        });
  }
  Compare(state, large.Call<Messages>(request), small.Call<Messages>(request));
}

void CreateDocument(benchmark::State& state) {
  InFullFolder<calls::CreateDocument>(state, "folder_id: $personal");
}
BENCHMARK(CreateDocument)->Iterations(100);

void CreateChildFolder(benchmark::State& state) {
  InFullFolder<calls::CreateChildFolder>(state, "parent_id: $personal at_end: true");
}
BENCHMARK(CreateChildFolder)->Iterations(100);

const std::string kParagraph = "content { text { text: '" + std::string(200, 'a') + "' } }";

void StoreLongDocument(Account* account) {
  account->StoreMany<Section>(
      5000, proto::id::SECTION,
      "root_id: $thread thread_id: $thread document_id: $document " + kParagraph,
      [](int number, Section* section) {
        // Five digits each, from 10000 to 14999, so that sorting as text is sorting by number;
        // without the offset 10 would come before 9.
        section->set_position(std::to_string(10000 + number));
        section->set_position_path(section->position());
      });
  CHECK(account->database->MarkRootIdChecksummed(account->ids["thread"]));
}

// Beside the store's share of it. The argument turns the update of position paths on.
void Keystroke(benchmark::State& state) {
  Account account;
  StoreLongDocument(&account);
  proto::rollouts::RolloutState rollouts;
  rollouts.set_syncer_position_path_update(state.range(0) != 0);
  Changes flags(Changes::kServiceAnswer);
  account.database->preferences()->SetRolloutState(rollouts, &flags);
  // Emptied for the direct call below, which gets the same state whatever the argument; the
  // handler has no such parameter, and the flag went into the preferences for it.
  rollouts.Clear();

  // One text serves the request and the parsed edit, so both sides do the same edit. It repeats
  // the text that section 7 already holds, so the document doesn't grow from turn to turn.
  const std::string sections =
      "sections { id: '" + TestId(proto::id::SECTION, 7) + "' sequence: 1 " + kParagraph + " }";
  const DocumentData edit = FromText<DocumentData>(sections);
  const std::string thread_id = account.ids["thread"];
  const std::string document_id = account.ids["document"];
  Compare(state,
          account.Call<calls::UpdateFromEditor>(
              "thread_id: $thread document_id: $document document_data { " + sections + " }"),
          [&] {
            Changes changes(Changes::kLocalStep);
            CHECK(account.database->storage()->UpdateFromEditor(thread_id, document_id, edit,
                                                                &changes, {}, rollouts));
          });
}
BENCHMARK(Keystroke)->Arg(0)->Arg(1)->Iterations(1000);

// The same lists and objects as the load's, read one by one and written as text.
void CompareLoad(benchmark::State& state, Account* account, const std::string& bulk_load) {
  // The ids in bulk_load are still names here; Expand puts in the account's own, both below and in
  // Call.
  const std::string request = "load_data_request { bulk_loads { " + bulk_load + " } }";
  calls::LoadData::Response answer;
  Changes changes(Changes::kLocalStep);
  // Done once and not timed, to learn which lists and objects the plain reading has to fetch.
  CHECK(Handlers(account->database.database.get(), nullptr)
            .LoadData(FromText<calls::LoadData::Request>(account->ids.Expand(request)), &answer,
                      &changes));
  // Refers into answer, and the lambda below uses it, so answer must last until Compare returns.
  const LoadData::Response& loaded = answer.load_data_response();
  std::vector<std::string> ids;
  ForEachObject(loaded.objects(), [&](const std::string& id, const Type&, const Object&) {
    ids.push_back(id);
    return true;
  });
  state.counters["objects"] = static_cast<double>(ids.size());

  Compare(state, account->Call<calls::LoadData>(request), [&] {
    LoadData::Response plain;
    for (const LoadData::Response::Index& index : loaded.indexes()) {
      std::vector<std::pair<std::string, std::string>> entries;
      account->database->ReadIndexEntries(index.name(), &entries);
      LoadData::Response::Index* const list = plain.add_indexes();
      for (const auto& [id, sort_value] : entries) {
        LoadData::Response::Index::Entry* const entry = list->add_entries();
        entry->set_object_id(id);
        // Numeric sort values are stored encoded and have to become decimal digits; the others are
        // left out.
        if (index.numeric())
          entry->set_sort_value(std::to_string(DecodeOrderedInt64(sort_value, true)));
      }
    }
    for (const std::string& id : ids)
      account->database->LoadObject(id, AddObjectForId(plain.mutable_objects(), id), false);
    std::string text;
    // The handler ends with text as well, so without this step the comparison would favour the
    // plain reading.
    CHECK(plain.SerializePartialToPbLiteString(&text));
  });
}

void LoadThread(benchmark::State& state) {
  Account account;
  // 5,000 sections of 200 characters: a megabyte of text.
  StoreLongDocument(&account);
  CompareLoad(state, &account, "type: THREAD arg0: $thread");
}
BENCHMARK(LoadThread)->Iterations(30);

void LoadInbox(benchmark::State& state) {
  Account account;
  // Every thread gets an inbox position of its own, from 1 to 10,000, so no two tie.
  account.StoreMany<Thread>(
      10000, proto::id::THREAD, "inbox_record { effective_title: 'Plans' }",
      [](int number, Thread* thread) { thread->set_inbox_position(number + 1); });
  CompareLoad(state, &account, "type: INBOX");
}
BENCHMARK(LoadInbox)->Iterations(30);

// With 10,000 unsent objects, and with one.
void DatabaseIsDirty(benchmark::State& state) {
  Account many;
  Account one;
  for (const auto& [account, count] : {std::pair(&many, 10000), std::pair(&one, 1)}) {
    // Nothing varies: the records differ just in id and checksum. A ratio near 1 would mean that
    // the time doesn't depend on their number.
    account->StoreMany<Thread>(count, proto::id::THREAD, "dirty: 6", [](int, Thread*) {});
  }
  Compare(state, many.Call<calls::DatabaseIsDirty>(""), one.Call<calls::DatabaseIsDirty>(""));
}
BENCHMARK(DatabaseIsDirty)->Iterations(1000);

}  // namespace
}  // namespace syncer::testing

int main(int argc, char** argv) {
  // First, so that what follows, the making of accounts included, logs errors alone.
  syncer::testing::LogErrorsOnly();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
