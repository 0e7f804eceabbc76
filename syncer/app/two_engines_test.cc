// Two machines of one account through bad days: their users edit, the network
// and the service fail, processes are killed. Whenever it calms down, nothing
// may be lost, doubled or different.
//
// SEED picks another run and ROUNDS a longer one: each round is one storm and
// one calm.

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <deque>
#include <iostream>
#include <random>
#include <thread>

#include "syncer/core/base/id.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"
#include "testing/from_text.h"
#include "testing/random_user.h"
#include "testing/settable_clock.h"
#include "testing/test_engine.h"
#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

using Objects = std::map<std::string, std::string>;  // by id, in text form

// atoi reads what is no number as 0, so ROUNDS=x would run no round.
int Setting(const char* name, int otherwise) {
  const char* const value = std::getenv(name);
  return value != nullptr ? std::atoi(value) : otherwise;
}

// What happens to the n-th request for a path is up to the seed.
class Weather {
 public:
  explicit Weather(unsigned seed) : seed_(seed) {}

  // The generator is seeded anew from the seed, the path and the count for that path, so requests
  // for other paths that come in between don't change what this one meets. Calm returns before the
  // count goes up: only stormy requests are numbered.
  HttpServer::Reply operator()(const HttpServer::Request& request) {
    HttpServer::Reply reply;
    if (calm) return reply;
    std::seed_seq seed{seed_, static_cast<unsigned>(std::hash<std::string>()(request.path)),
                       ++counts_[request.path]};
    std::mt19937 random(seed);
    reply.held = random() % 8 == 0;
    reply.gzip = random() % 4 == 0;
    // Values 9 to 23 have no case, so 15 of 24 replies keep their status and body, though they may
    // still be held or zipped by the two draws above. The draws are made in a fixed order; another
    // one put between them would change the whole run of a seed.
    switch (random() % 24) {
      case 0:  // the connection breaks before the service has read the request
        reply.status = 0;
        reply.body = "";
        break;
      case 1:  // ... after it has done its work
      case 2:
        reply.status = 0;
        break;
      case 3:
      case 4:
        reply.cut_off = true;
        break;
      case 5:
        reply.status = 503;
        reply.body = "busy";
        break;
      case 6:
        reply.status = 500;
        break;
      case 7:  // a proxy's own page
        reply.body = "";
        break;
      case 8:
        reply.body = "<html>Please sign in to this network</html>";
        break;
    }
    return reply;
  }

  std::atomic<bool> calm{false};

 private:
  const unsigned seed_;
  std::map<std::string, unsigned> counts_;
};

// A machine: the engine, who edits on it, and the connection on which the
// service pushes.
class Device {
 public:
  // user_ gets pointers into engine_, so engine_ must stay declared before it.
  Device(std::string name, unsigned seed, LoopbackService* service)
      : seed_(seed), engine_(service), user_(std::move(name), &engine_.database, &engine_.host) {
    Restart();
  }
  // The listener uses engine_, so it has to be joined before the members go.
  ~Device() { Disconnect(); }

  // What is pushed while the machine is offline is dropped, not kept for later. It has to catch up
  // through the StartUpdating of its next WakeUp.
  void Push(const proto::api::SyncerResponse& push) {
    const Lock lock(&mutex_);
    if (!connected_) return;
    pushes_.push_back(push);
    changed_.notify_all();
  }

  void Live(int steps) {
    while (steps-- > 0) Step();
  }

  // The machine is on, and has a network and room on its disk: whatever waits
  // goes on.
  void WakeUp(bool update_inbox) {
    // A process that is to die, or is dead already, would have its writes refused from some point
    // on, so it is replaced before it is woken.
    if (write_to_die_at_ != kNever) Restart();
    asleep_steps_ = 0;
    disk_full_until_ = 0;
    engine_.application->StartUpdating(update_inbox);
    Connect();
  }

  Database& database() { return *engine_.database.database; }
  RandomUser& user() { return user_; }

  Objects Describe();
  Objects Lists();

  // The host reads all anew, or tells what it doesn't know: it heard nothing of
  // it since.
  void ShowAll();
  std::string Unheard();

 private:
  static constexpr int kNever = INT32_MAX;

  // Gives 0 to count - 1; count must be above 0.
  int Draw(int count) { return static_cast<int>(random_() % count); }
  void Step();
  void Restart();
  void Connect();
  void Disconnect();
  void Listen();

  const unsigned seed_;
  std::mt19937 random_;
  unsigned step_ = 0;
  // Steps left until the machine wakes by itself, 0 once it is awake. It starts at 1, so the first
  // step of a new machine wakes it.
  int asleep_steps_ = 1;
  std::atomic<int> write_to_die_at_{kNever};
  std::atomic<int> disk_full_until_{0};  // by number of writes

  // Guards what follows.
  Mutex mutex_;
  std::condition_variable_any changed_;
  bool connected_ = false;
  std::deque<proto::api::SyncerResponse> pushes_;

  std::thread listener_;
  TestEngine engine_;
  RandomUser user_;
  Objects shown_;
  Objects shown_lists_;
};

void Device::Step() {
  // Each step has its own generator: what an earlier one found there changes no
  // later decision.
  std::seed_seq seed{seed_, ++step_};
  // This must come before the first Draw of the step, which is the one for the sleep below.
  random_.seed(seed);
  std::this_thread::sleep_for(std::chrono::microseconds(Draw(3000)));  // people aren't that fast
  if (asleep_steps_ > 0 && --asleep_steps_ == 0) WakeUp(Draw(2) == 0);
  // Writes were refused once the count has passed the limit, so the process is taken for dead and
  // starts again. In one case of four it isn't woken at once, but stays offline until a later step
  // or Calm does that.
  if (engine_.database.db->writes() > write_to_die_at_) {
    Restart();
    if (Draw(4) > 0) WakeUp(Draw(2) == 0);
    return;
  }
  // Values 7 to 59 are edits, so 53 of 60 steps edit and the others bring or end trouble. An edit
  // doesn't ask whether the machine is asleep or offline: users go on working then.
  switch (Draw(60)) {
    case 0:
      // The process is killed soon: nothing gets to the disk from then on.
      if (write_to_die_at_ == kNever) write_to_die_at_ = engine_.database.db->writes() + Draw(40);
      return;
    case 1:
      Disconnect();
      engine_.application->StopUpdating(Draw(2) == 0, Draw(2) == 0);
      // 1 to 30 steps. Without the 1 a draw of 0 would mean awake, and the countdown would never
      // wake it.
      asleep_steps_ = 1 + Draw(30);
      return;
    case 2:
      Disconnect();
      engine_.application->StopUpdating(Draw(2) == 0, false);
      engine_.application->StartBackgroundUpdating();
      asleep_steps_ = 1 + Draw(30);
      return;
    // Only the pushes stop here; the engine isn't told to stop updating.
    case 3:
      Disconnect();
      return;
    case 4:
      disk_full_until_ = engine_.database.db->writes() + Draw(20);
      return;
    case 5:
    case 6:
      // A sleeping machine is left to its countdown.
      if (asleep_steps_ == 0) WakeUp(Draw(2) == 0);
      return;
    default:
      return user_.Edit(random_());
  }
}

// Starts the process anew on what its database holds. The listener is stopped first, so that it
// can't hand a push to an engine that is being replaced. The two limits are lifted only after
// engine_.Restart, so that they still apply to whatever is written until then.
void Device::Restart() {
  Disconnect();
  user_.Restart();
  static Mutex one_at_a_time;  // as a database is wrapped for the test by a
                               // function that all share
  const Lock lock(&one_at_a_time);
  engine_.Restart();
  write_to_die_at_ = kNever;
  disk_full_until_ = 0;
  // With write_to_die_at_ at 107, write 107 and those after it fail. With disk_full_until_ at 107,
  // writes up to 106 fail and 107 succeeds again. The function reads the members at each write, so
  // Step can change the limits without setting it again.
  engine_.database.db->fail_write = [this](int write) {
    return write >= write_to_die_at_ || write < disk_full_until_;
  };
  ShowAll();
  if (Draw(2) == 0) {
    engine_.application->set_progressive_inbox_account_id(engine_.database.user_id);
  }
}

// Does nothing when connected. Otherwise listener_ has been joined by Disconnect, as it must be:
// assigning to a thread that is still joinable ends the program. For the same reason Connect and
// Disconnect of one device must not run at the same time.
void Device::Connect() {
  const Lock lock(&mutex_);
  if (connected_) return;
  connected_ = true;
  listener_ = std::thread([this] { Listen(); });
}

// Returns once a push that is being handled is done; those still queued are dropped. The lock ends
// before the join, since Listen needs the mutex to see that connected_ is false, and would
// otherwise never end.
void Device::Disconnect() {
  {
    const Lock lock(&mutex_);
    if (!connected_) return;
    connected_ = false;
    pushes_.clear();
    changed_.notify_all();
  }
  listener_.join();
}

void Device::Listen() {
  while (true) {
    proto::api::SyncerResponse push;
    {
      const Lock lock(&mutex_);
      // The wait is given the Mutex itself rather than the Lock. It unlocks it while it sleeps and
      // has locked it again when it returns, so the Lock still has something to release.
      changed_.wait(mutex_, [this] { return !connected_ || !pushes_.empty(); });
      if (!connected_) return;
      push.Swap(&pushes_.front());
      pushes_.pop_front();
    }
    // Handled after the lock is gone, so that Push needn't wait for the engine. As one thread
    // takes them from the front, pushes are applied one by one in the order they came.
    engine_.application->UpdateFromNetwork(push, Source::LISTEN);
  }
}

// Without what the client keeps for itself.
std::string Describe(const Object& object) {
  // Fields are cleared in a copy, as the object belongs to the caller. The descriptors describe
  // the type, so those listed from the original fit the copy as well. Field 199 stays, field 200
  // goes.
  const std::unique_ptr<Object> shared(object.New());
  shared->CopyFrom(object);
  std::vector<const google::protobuf::FieldDescriptor*> fields;
  object.GetReflection()->ListFields(object, &fields);
  for (const auto* field : fields) {
    if (field->number() >= 200) object.GetReflection()->ClearField(shared.get(), field);
  }
  auto* const section = dynamic_cast<Section*>(shared.get());
  if (section != nullptr && ID::IsCellSectionId(section->id())) section->clear_thread_id();
  return shared->ShortDebugString();
}

// The free function needs its namespace here, because the member of the same name hides it.
Objects Device::Describe() {
  Objects objects;
  database().storage()->ReadAllObjects(
      [&](const Type&, const leveldb::Slice& id, const Object& object) {
        objects[id.ToString()] = testing::Describe(object);
      },
      "");
  return objects;
}

// Only the keys matter. Each is stored as its own value too, so that Difference can compare lists
// as it does objects.
Objects Device::Lists() {
  Objects lists;
  ScanPrefix(engine_.database.db, kIndexPrefix,
             [&](const leveldb::Slice& entry, const leveldb::Slice&) {
               lists[entry.ToString()] = entry.ToString();
               return true;
             });
  return lists;
}

void Device::ShowAll() {
  // Forgetting comes first. A change that arrives during the reading is then at worst both shown
  // and heard, which does no harm. The other way round, one that came after the reading would be
  // forgotten, and Unheard would report it.
  engine_.host.Forget();
  shown_ = Describe();
  shown_lists_ = Lists();
}

// Compares what the host was last shown with what is stored now, and names each difference that no
// change since then has announced. The result is empty when there is none. What was heard is read
// before the database, so a change stored in between may be reported for a moment; callers have to
// try again.
std::string Device::Unheard() {
  const RecordingHost::Heard heard = engine_.host.heard();
  std::set<std::string> ids;
  std::set<std::string> lists;
  for (const Changes& changes : heard.changes) {
    ChangesData data;
    changes.Serialize(&data);
    ids.insert(data.ids().begin(), data.ids().end());
    // Covers the object that vanishes under its temporary id. The real id isn't added, so the new
    // object must be announced by itself.
    for (const auto& temp_id : data.temp_ids()) ids.insert(temp_id.temp_id());
    for (const auto& index : data.indexes()) {
      // A change in place is no news of entries that came or went, so it doesn't excuse such a
      // difference.
      if (!index.in_place()) lists.insert(index.index_id() + "/");
    }
    for (const auto& temp_id : data.index_temp_ids()) {
      lists.insert({temp_id.temp_id() + "/", temp_id.real_id() + "/"});
    }
    for (const auto& cells : data.cell_sections()) {
      // Changed cells are announced by their row. That is why the lookup below uses "R" for a cell
      // "s:R;C".
      for (const auto& row : cells.changed_rows()) ids.insert(row.row_id());
    }
  }
  const Objects stored = Describe();
  Objects all = stored;
  // insert doesn't replace what is there, so an object in both is printed as stored, and a deleted
  // one as it was last shown.
  all.insert(shown_.begin(), shown_.end());
  std::string text;
  for (const auto& [id, object] : all) {
    const auto shown = shown_.find(id);
    const auto now = stored.find(id);
    if (shown != shown_.end() && now != stored.end() && shown->second == now->second) continue;
    if (ids.count(ID::IsCellSectionId(id) ? ID::GetRowId(id) : id) == 0) text += object + "\n";
  }
  const Objects stored_lists = Lists();
  Objects entries = stored_lists;
  entries.insert(shown_lists_.begin(), shown_lists_.end());
  for (const auto& [entry, unused] : entries) {
    if (shown_lists_.count(entry) == stored_lists.count(entry)) continue;
    // The slash that was added to the list's id keeps a list "ab" from answering for the entries
    // of "abc".
    if (std::none_of(lists.begin(), lists.end(),
                     [&](const std::string& list) { return entry.starts_with(list); })) {
      text += "list " + entry + "\n";
    }
  }
  if (!heard.saving.empty() && heard.saving.back()) text += "that edits are uploaded\n";
  if (!heard.unsaved.empty() && heard.unsaved.back().unsaved_changes_size() > 0) {
    text += "that nothing is unsaved\n";
  }
  return text;
}

// Two equal maps give "\n", not an empty text, and Check compares with that.
std::string Difference(const Objects& ours, const Objects& theirs) {
  std::string text = "\n";
  for (const auto& [id, object] : ours) {
    const auto their = theirs.find(id);
    if (their == theirs.end()) {
      text += "only here: " + object + "\n";
    } else if (their->second != object) {
      text += "here:    " + object + "\nservice: " + their->second + "\n";
    }
  }
  for (const auto& [id, object] : theirs) {
    if (ours.count(id) == 0) text += "only at the service: " + object + "\n";
  }
  return text;
}

// Runs the machines against one service. Each round calls Storm, Calm and Check in this order, as
// Check expects the agreement that Calm waits for. The order of the members matters: devices_ goes
// before service_, which its engines use, and service_ goes before weather_, to which it holds a
// reference.
class TwoEngines {
 public:
  explicit TwoEngines(unsigned seed) : weather_(seed), random_(seed) {
    service_.Put(FromText<Payload>("users { id: '" + TestId(proto::id::USER, 0) + "' }"));
    service_.set_chunk_size(20);
    service_.server().set_default_reply(std::ref(weather_));
    weather_.calm = true;
    Join("a");
    Join("b");
  }
  // The listener holds plain pointers to the devices, so it must be gone before they are.
  ~TwoEngines() { service_.set_listener(nullptr); }

  // Another machine signs in.
  void Join(const std::string& name) {
    devices_.push_back(std::make_unique<Device>(name, random_(), &service_));
    std::vector<Device*> devices;
    for (const auto& device : devices_) devices.push_back(device.get());
    // The listener has its own copy of the pointers, so it never looks into devices_ while that
    // grows. Each Join replaces it by one that knows the new device too, and its count of pushes
    // starts again at 0. Pushes 4, 8, 12 and so on travel as a link.
    service_.set_listener([this, devices, pushes = 0](proto::api::SyncerResponse push) mutable {
      // What is large is only named, to be downloaded.
      if (++pushes % 4 == 0) {
        push.add_resources()->set_url(service_.AddBulkPayload(push.payloads()));
        push.clear_payloads();
      }
      for (Device* const device : devices) device->Push(push);
    });
  }

  void Storm(int steps) {
    weather_.calm = false;
    std::atomic<int> living{0};
    std::vector<std::thread> lives;
    for (const auto& device : devices_) {
      // Counted before the thread starts. If the thread did it, the loop below could find 0 and
      // stop before a life has begun.
      ++living;
      lives.emplace_back([&, device = device.get()] {
        device->Live(steps);
        --living;
      });
    }
    // Time flies, now and then back, and what hangs goes on after a while.
    while (living > 0) {
      // In microseconds: mostly up to 0.2 seconds forward, and about once in 200 turns an hour
      // back. The loop must go on until the last life ends, as replies that are held wait for its
      // Release.
      clock_.Advance(random_() % 200 == 0 ? -3'600'000'000 : random_() % 200'000);
      if (random_() % 16 == 0) service_.server().Release();
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    for (std::thread& life : lives) life.join();
  }

  // Ends the trouble and waits until the machines agree with the service. Replies still held from
  // the storm are released first. If they never agree, the wait gives up without a word here, and
  // Check then shows what differs.
  void Calm() {
    weather_.calm = true;
    service_.server().Release();
    const bool update_inbox = random_() % 2 == 0;
    for (const auto& device : devices_) device->WakeUp(update_inbox);
    WaitUntil([&] {
      if (InStep()) return true;
      clock_.Advance(301'000'000);  // the checksums are left alone for five
                                    // minutes after a match
      for (const auto& device : devices_) device->WakeUp(false);
      return false;
    });
  }

  void Check() {
    const Payload contents = service_.Contents();
    const Objects at_service = Describe(contents);
    for (const auto& device : devices_) {
      EXPECT_EQ(Difference(device->Describe(), at_service), "\n");
      // It hears of a change after that is stored.
      if (!WaitUntil([&] { return device->Unheard().empty(); })) ADD_FAILURE() << device->Unheard();
      // Makes the present state the one that the next round's Unheard compares with.
      device->ShowAll();
      EXPECT_TRUE(device->database().VerifyChecksums(nullptr, ""));
      EXPECT_FALSE(device->database().IsDirty());
      // Lists are kept up to date edit by edit. Building them anew from the objects must give the
      // same entries.
      const Objects lists = device->Lists();
      Changes changes(Changes::kLocalStep);
      EXPECT_TRUE(device->database().RebuildIndexes(&changes));
      EXPECT_EQ(Difference(lists, device->Lists()), "\n");
    }
    CheckEdits(contents);
  }

 private:
  // In step means that no local change waits for upload and that the checksums are equal. Putting
  // an empty payload serves to ask the service for its present checksum.
  bool InStep() {
    return std::all_of(devices_.begin(), devices_.end(), [&](const auto& device) {
      return !device->database().IsDirty() &&
             device->database().CombinedRootChecksum() ==
                 service_.Put(Payload()).compound_recipe3_checksum();
    });
  }

  static void ForEach(const Payload& payload, const std::function<void(const Object&)>& visit) {
    ForEachObject(payload, [&](const std::string&, const Type&, const Object& object) {
      visit(object);
      return true;
    });
    for (const auto& group : payload.document_cell_sections()) {
      for (const Section& cell : group.cell_sections()) visit(cell);
    }
  }

  static Objects Describe(const Payload& payload) {
    Objects objects;
    ForEach(payload, [&](const Object& object) {
      // The qualified call runs the id function of Type itself, whatever the type that Get returns
      // may have under that name.
      objects[Type::Get(object)->Type::id(object)] = testing::Describe(object);
    });
    return objects;
  }

  // Objects are found by the name their user gave them, as a temporary id is replaced by a real
  // one. The map points into contents, which must outlive it.
  void CheckEdits(const Payload& contents) {
    std::map<std::string, const Object*> objects;
    ForEach(contents, [&](const Object& object) {
      const auto [same, is_new] = objects.emplace(RandomUser::NameOf(object), &object);
      EXPECT_TRUE(is_new) << "twice: " << object.ShortDebugString() << "\n"
                          << same->second->ShortDebugString();
    });
    // What neither edited stays as it was.
    std::map<std::pair<std::string, int>, std::set<std::string>> last_edits;
    // Several devices may have edited the same field, so a set holds the last text of each;
    // whichever of them won is right.
    for (const auto& device : devices_) {
      for (const auto& [field, text] : device->user().TakeEdits()) last_edits[field].insert(text);
    }
    for (const auto& [field, text] : last_edits) fields_.emplace(field, "");
    // If a last wrote "x" and b wrote "y", both are accepted, and the one found is kept in
    // fields_. If nobody edits the field in the next round, its set is empty and only the kept
    // text will do.
    for (auto& [field, text] : fields_) {
      std::set<std::string> expected = last_edits[field];
      if (expected.empty()) expected.insert(text);
      const auto found = objects.find(field.first);
      if (found == objects.end()) {
        ADD_FAILURE() << "lost: " << field.first << " with " << *expected.begin();
        continue;
      }
      text = RandomUser::FieldText(*found->second, field.second);
      if (!expected.contains(text) && CameAgainWith(field.first, field.second, text)) continue;
      EXPECT_EQ(expected.count(text), 1)
          << field.first << " has " << text << " but was last edited to " << *expected.begin()
          << " or " << *expected.rbegin() << Uploads(field.first);
    }
  }

  // A new object whose answer was lost is sent again, whole. That is a later edit than what the
  // other device has done to it in between.
  bool CameAgainWith(const std::string& name, int field, const std::string& text) {
    std::set<std::string> clients;
    std::vector<std::string> texts;
    ForEachUpload(name, [&](const proto::api::SavePayloadsRequest& upload, const Object& object) {
      clients.insert(upload.client_sequence_id());
      if (ID::IsTempId(Type::Get(object)->Type::id(object))) {
        texts.push_back(RandomUser::FieldText(object, field));
      }
    });
    // Say two clients uploaded the object, it was sent twice under a temporary id, last with "x",
    // and the service has "x" although the last edit was "y": this is accepted. With a single
    // client or a single such upload it isn't.
    return clients.size() > 1 && texts.size() > 1 && texts.back() == text;
  }

  // What each upload said of the object.
  std::string Uploads(const std::string& name) {
    std::string text;
    ForEachUpload(name, [&](const proto::api::SavePayloadsRequest& upload, const Object& object) {
      text += "\n" + upload.client_sequence_id().substr(0, 4) + " " +
              std::to_string(upload.client_sequence()) + " " + object.ShortDebugString();
    });
    return text;
  }

  void ForEachUpload(const std::string& name,
                     const std::function<void(const proto::api::SavePayloadsRequest& upload,
                                              const Object& object)>& visit) {
    for (const auto& request : service_.server().Requests("/2/save-payloads")) {
      proto::api::SavePayloadsRequest upload;
      // The partial form also takes a message that lacks required fields.
      upload.ParsePartialFromString(request.body);
      ForEach(upload.payloads(), [&](const Object& object) {
        if (RandomUser::NameOf(object) == name) visit(upload, object);
      });
    }
  }

  SettableClock clock_;
  Weather weather_;
  std::mt19937 random_;
  LoopbackService service_;
  std::vector<std::unique_ptr<Device>> devices_;
  RandomUser::Edits fields_;  // as of the last check
};

TEST(TwoEnginesTest, LoseNothing) {
  const int seed = Setting("SEED", 1);
  const int rounds = Setting("ROUNDS", 10);
  std::cout << "SEED=" << seed << " ROUNDS=" << rounds << std::endl;
  TwoEngines engines(seed);
  // Stops after the first round that fails, so that later ones don't bury its report.
  for (int round = 1; round <= rounds && !HasFailure(); ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    // The newcomer has no data of its own and must get in one round what the others built up in
    // all of them.
    if (round == rounds) engines.Join("c");
    engines.Storm(200);
    engines.Calm();
    engines.Check();
  }
}

}  // namespace
}  // namespace syncer::testing
