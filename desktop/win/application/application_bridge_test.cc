/*
 * Runs the bridge as a host would, against a loopback service, and checks what such a host can
 * observe: return values, files on disk, and the callbacks in their order. BridgeStartTest begins
 * with a host that isn't open, so each of its tests chooses how to start, fail or restart. The
 * tests on BridgeFixture begin with an open bridge and push frames or script the service's
 * answers. Work that may not run on the main thread goes through the host's background helpers,
 * and results of the engine's own threads are polled for. The death tests cover calls on the wrong
 * thread or in the wrong state.
 */
#include "desktop/win/application/application_bridge.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "syncer/core/base/timestamp.h"
#include "syncer/core/database.h"
#include "testing/bridge_fixture.h"
#include "testing/faulty_db.h"
#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

using proto::api::SyncerResponse;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::Pair;
using InitStatus = ApplicationBridge::InitStatus;

// Writes fail while the flag is set, in the stores that are opened while this lives.
class FailingDisk {
 public:
  // The wrapper is set for the whole process and applies to stores opened from now on, so this
  // object must exist before the bridge under test opens its store. The flag is read at each
  // write, which lets a test open a healthy store and break it later.
  FailingDisk() {
    Database::SetDbWrapper([this](std::unique_ptr<leveldb::DB> opened) {
      auto db = std::make_unique<FaultyDb>(std::move(opened));
      db->fail_write = [this](int) { return fails.load(); };
      return db;
    });
  }
  // Ends the wrapping of later stores only. One that is already wrapped keeps a hook that reads
  // the flag in this object.
  ~FailingDisk() { Database::SetDbWrapper(nullptr); }

  // Atomic, because a test sets it on its own thread while the engine may be writing on another.
  std::atomic<bool> fails = false;
};

class BridgeStartTest : public ::testing::Test {
 protected:
  std::string StorePath() const { return host_.directory.path() + "/" + host_.user_id + ".2.0"; }

  LoopbackService service_;
  // Declared after the service it points to, so it is destroyed first.
  TestHost host_{&service_};
};

TEST_F(BridgeStartTest, KeepsTheReplicaUntilItIsWiped) {
  service_.Put(SignedInAccount());
  host_.Open();
  EXPECT_FALSE(host_->InitializeIndexes());
  EXPECT_TRUE(host_->DatabaseIsEmpty());
  EXPECT_THAT(host_.heard(), IsEmpty());
  host_.StartUpdating();
  EXPECT_FALSE(host_->DatabaseIsEmpty());
  // The added "/." spells the same directory differently, and the wipe must still notice that the
  // replica is open.
  EXPECT_FALSE(ApplicationBridge::WipeDatabase(host_.user_id, host_.directory.path() + "/."));

  host_->Destroy();  // stops the loops itself
  // A repeat must do no harm, since the destructor runs Destroy once more.
  host_->Destroy();
  host_.Open();
  // Nothing was synced since the bridge was opened again, and a fresh replica was empty after Open
  // above, so this content can only come from the disk.
  EXPECT_FALSE(host_->DatabaseIsEmpty());

  host_.Close();
  EXPECT_TRUE(ApplicationBridge::WipeDatabase(host_.user_id, host_.directory.path()));
  EXPECT_FALSE(std::filesystem::exists(StorePath()));
}

TEST_F(BridgeStartTest, HostDataReplacesTheAddressesAndMayBeTriedAgain) {
  // Both bytes say that another one follows, so the record breaks off within its first number and
  // can't be parsed. No store exists afterwards: the host data is read before anything opens,
  // which is why Initialize may follow again without a Destroy.
  EXPECT_EQ(host_.Initialize("\xff\xff"), InitStatus::HOST_READ_ERROR);
  EXPECT_FALSE(std::filesystem::exists(StorePath()));
  const auto record = FromText<Host>("api_base_url: 'a' cdn_base_url: 'c' elements_base_host: 'e'");
  ASSERT_EQ(host_.Initialize(record.SerializeAsString()), InitStatus::OK);
  // The record names no web_base_url, and the dictionary still lists it, as an empty string.
  // ElementsAre can fix the order because the map sorts by key.
  EXPECT_THAT(host_->GetHostDictionary(),
              ElementsAre(Pair("api_base_url", "a"), Pair("cdn_base_url", "c"),
                          Pair("elements_base_host", "e"), Pair("web_base_url", "")));
}

TEST_F(BridgeStartTest, ADamagedStoreIsCorruptOnlyWhereRepairFails) {
  host_.Open();
  host_.Close();
  std::ofstream(StorePath() + "/CURRENT") << "damaged";
  // LevelDB's repair writes a new CURRENT by way of this temporary file. A directory of that name,
  // with something in it, blocks the repair, so the damage to CURRENT stays.
  const std::string in_the_way = StorePath() + "/000001.dbtmp";
  std::filesystem::create_directories(in_the_way + "/of the repair");
  EXPECT_EQ(host_.Initialize(), InitStatus::CORRUPT);
  host_.Close();
  std::filesystem::remove_all(in_the_way);
  // CURRENT is as damaged as before, but with the way clear the repair succeeds, and the host sees
  // a plain OK.
  EXPECT_EQ(host_.Initialize(), InitStatus::OK);
}

TEST_F(BridgeStartTest, ASecondBridgeOfTheUserIsRefusedHoweverItSpellsTheDirectory) {
  host_.Open();
  TestHost second(&service_);
  for (const char* suffix : {"", "/."}) {
    // Uses the first host's directory and user id, but the callbacks of the second.
    EXPECT_EQ(second->Initialize(host_.directory.path() + suffix, host_.user_id, "token", "agent",
                                 "", 0, "", "", "", "", ""),
              InitStatus::IO_ERROR);
    // A bridge whose Initialize failed this way must be destroyed before the next attempt.
    second->Destroy();
  }
  // The attempts have not cost the first its lock, as another process would find.
  const int descriptor = open((StorePath() + "/LOCK").c_str(), O_RDWR);
  // Zeroed fields ask about the whole file, and the query for open file description locks demands
  // a process id of zero.
  struct flock lock = {};
  lock.l_type = F_WRLCK;
  // A process doesn't conflict with its own ordinary record locks, but a query for an open file
  // description lock does see them, as another process would. The kernel then writes the type of
  // the lock in the way, F_WRLCK; had the lock been lost, the type would come back as F_UNLCK.
  EXPECT_EQ(fcntl(descriptor, F_OFD_GETLK, &lock), 0);
  EXPECT_EQ(lock.l_type, F_WRLCK);
  // Closing any descriptor of a file drops the process's ordinary record locks on it, so this must
  // come after the query.
  close(descriptor);
}

TEST_F(BridgeStartTest, AUserIdThatIsAPathOpensNothing) {
  // The user id becomes part of file names, so this one would lead out of the host's directory.
  TestHost host(&service_, "../other");
  EXPECT_EQ(host.Initialize(), InitStatus::OTHER);
}

TEST_F(BridgeStartTest, AfterAFailureOperationsDoNothing) {
  FailingDisk disk;
  // Set before the start, so the store itself opens and the engine's writes to it fail, which
  // makes this a LOAD_ERROR and not an IO_ERROR.
  disk.fails = true;
  EXPECT_EQ(host_.Initialize(), InitStatus::LOAD_ERROR);

  EXPECT_FALSE(host_->InitializeIndexes());
  EXPECT_EQ(host_->CreateNativeBridge(1), nullptr);
  EXPECT_FALSE(host_->DatabaseIsEmpty());
  EXPECT_FALSE(host_->HasUnseenSignals());
  EXPECT_FALSE(host_->GetCompanyName());
  EXPECT_FALSE(host_->ShouldOpenObjectInMole(TestId(proto::id::THREAD, 1)));
  // On a working bridge empty parameters throw; the null result shows that the state is checked
  // before they are read.
  EXPECT_FALSE(host_->GetElementFrame({}));
  EXPECT_THAT(host_->GetHostDictionary(), IsEmpty());
  EXPECT_EQ(host_->GetLinkedAccountInitializationData(false), "");
  EXPECT_EQ(host_->GetElementResourcesDirectory(), "");
  EXPECT_EQ(host_->GetElementResourceFilePath("a", "1", "b"), "");
  host_->WebsocketDisconnected();
  // The thread is checked before the state, so even on a bridge that does nothing these calls must
  // come from the background.
  host_.InBackground([&] {
    host_->StartUpdating(true);
    host_->StartBackgroundUpdating();
    EXPECT_FALSE(host_->UpdateInbox());
    // A working bridge answers true to an empty frame, so this false comes from the failed start
    // alone.
    EXPECT_FALSE(host_->UpdateFromWebsocket("", false));
  });
  EXPECT_THAT(host_.heard(), IsEmpty());
}

TEST_F(BridgeStartTest, AMissingCallbackIsFoundBeforeAnythingOpens) {
  host_->WarnDatabaseWriteErrorDelegate = nullptr;
  EXPECT_THROW(host_.Initialize(), std::invalid_argument);
  // With no store on disk, the callbacks must have been checked before the replica was opened.
  EXPECT_FALSE(std::filesystem::exists(StorePath()));
}

TEST_F(BridgeStartTest, StoppingOnTheMainThreadOnlyWarns) {
  host_.Open();
  host_.StartUpdating();
  const LogTail log;
  host_->StopUpdating(false, false);
  EXPECT_THAT(log.text(), HasSubstr("WARN StopUpdating called on the main thread."));
}

TEST_F(BridgeStartTest, AFailedWriteIsToldByTheBridgeThatMetIt) {
  FailingDisk disk;
  service_.Put(SignedInAccount());
  host_.Open();
  host_.InBackground([&] { host_->UpdateInbox(); });
  TestWindow& window = host_.OpenWindow();
  // Only now, with the inbox stored and a window open, do writes start to fail.
  disk.fails = true;

  host_.Forget();
  const NamedIds ids;
  EXPECT_FALSE(host_.Push(service_.Put(FromText<Payload>(ids.Expand("users { id: $friend }")))));
  // The windows hear of the change although the write fails, and the warning follows. Push still
  // returns false, so the host knows that the frame wasn't stored.
  EXPECT_THAT(host_.heard(),
              ElementsAre(ids.Expand("ToJsMessage(op 70, $me)"), "WarnDatabaseWriteError()"));

  host_.Forget();
  const auto message = FromText<proto::handlers::SendMessage::Request>(
      ids.Expand("message { thread_id: $chat text: 'Yes' }"));
  const int id = window.StartCall(proto::handlers::SEND_MESSAGE, message);
  EXPECT_FALSE(window.AwaitAnswer(id).has_call_handler());
  // The same failure met by a window's call: the handler's changes go out first, then the warning,
  // and last an answer that says the call failed.
  EXPECT_THAT(host_.heard(),
              ElementsAre("UpdateWithHandlerChanges(op 71)", "WarnDatabaseWriteError()",
                          "ToJsMessage(answer 1, false)"));
  // Closes the store while the disk is still alive, because the hook in the store reads its flag.
  host_.Close();
}

// The process of a death test runs this before its main, which marks the main thread.
constexpr char kAskEarly[] = "BRIDGE_TEST_ASKS_FOR_THE_MAIN_THREAD_EARLY";
// In an ordinary run the variable isn't set and && skips the call, which would otherwise end the
// process before any test ran.
[[maybe_unused]] const bool asked_early =
    std::getenv(kAskEarly) != nullptr && ApplicationBridge::IsMainThread();

TEST(BridgeDeathTest, MisuseEndsTheProcess) {
  // In this style the child process runs the test binary anew instead of going on from a fork.
  // That suits a test that starts threads, and it runs the static initializers again, which the
  // last check here depends on.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // What ends the process would leave its directory behind; this one can't be opened at all.
  const auto initialize = [](ApplicationBridge* bridge) {
    // Takes any arguments, so one lambda serves callbacks of different signatures.
    const auto ignore = [](const auto&...) {};
    bridge->ToJsMessageDelegate = bridge->UpdateLinkedAccountDelegate = ignore;
    bridge->UpdateUnsavedChangesDelegate = ignore;
    bridge->SignOutDelegate = ignore;
    bridge->NotificationDelegate = ignore;
    bridge->WarnDatabaseWriteErrorDelegate = ignore;
    return bridge->Initialize("/dev/null", "user", "", "", "", 0, "", "", "", "", "");
  };
  // Not initialized for the checks that follow, which shows that the thread is checked before the
  // state.
  ApplicationBridge bridge;
  EXPECT_DEATH(ApplicationBridge::SetMainThread(), "CHECK failed: !once");
  constexpr char kOnMain[] = "CHECK failed: !IsMainThread\\(\\)";
  EXPECT_DEATH(bridge.StartUpdating(false), kOnMain);
  EXPECT_DEATH(bridge.StartBackgroundUpdating(), kOnMain);
  EXPECT_DEATH(bridge.UpdateInbox(), kOnMain);
  EXPECT_DEATH(bridge.UpdateFromWebsocket("", false), kOnMain);
  constexpr char kOffMain[] = "CHECK failed: IsMainThread\\(\\)";
  EXPECT_DEATH(std::thread([&] { bridge.HasUnseenSignals(); }).join(), kOffMain);
  EXPECT_DEATH(std::thread(initialize, &bridge).join(), kOffMain);
  EXPECT_EQ(initialize(&bridge), InitStatus::IO_ERROR);
  // The failed attempt left a database in the bridge, and starting again without Destroy ends the
  // process.
  EXPECT_DEATH(initialize(&bridge), "CHECK failed: !database_");

  setenv(kAskEarly, "1", 1);
  // The child inherits the variable and dies in the initializer of asked_early, before it reaches
  // the statement, which can therefore be empty. The variable is removed afterwards so that no
  // later child dies the same way.
  EXPECT_DEATH({}, "CHECK failed: main_thread_");
  unsetenv(kAskEarly);
}

class ApplicationBridgeTest : public BridgeFixture {
 protected:
  // timestamp() counts microseconds and a session's time is in milliseconds.
  static std::string Now() { return std::to_string(timestamp() / 1000); }

  // Expects a linked-account script.
  LinkedAccountData Account(const std::string& script) const {
    // Wraps the script in a HostCall to use its decoder. The script must already be out of base64,
    // which the getter's result is not.
    const HostCall call{0, "", script};
    return call.update().update_linked_account_data().changes().data().linked_account_data(0);
  }
};

TEST_F(ApplicationBridgeTest, AFrameRaisesItsCallbacksInOrder) {
  // Must be set before the texts below are expanded, since they refer to $signal.
  ids_["signal"] = TestId(proto::id::SIGNAL, 1);
  SyncerResponse frame = service_.Put(Text<Payload>(
      "signals { id: $signal thread_id: $chat display_usec: 5 unread_usec: 5 unseen_usec: 5 }"));
  const std::string presence =
      "sessions { user_id: $friend session_id: 's' active: true now: " + Now() +
      " } presence_updates { user_id: $friend }";
  // Of the four notifications only the last may be shown: the first is of another type, the second
  // has no body and the third no title. The byte \355 at the end of its body begins a longer
  // character that never comes, so it isn't valid UTF-8.
  frame.mutable_payloads()->MergeFrom(Text<Payload>(presence + R"(
      transient_sections { user_id: $friend document_id: $document }
      notifications { type: SIGNAL title: 'Ben' body: 'of another type' }
      notifications { type: MESSAGE title: 'without a body' }
      notifications { type: MESSAGE body: 'without a title' }
      notifications { type: MESSAGE object_id: 'o' message { message_id: 'm' } title: 'Ben'
                      body: 'Lunch\355' picture_hash: 'p' recipient_id: 'r' timeout_ms: 9 })"));
  EXPECT_FALSE(host_->HasUnseenSignals());

  ASSERT_TRUE(host_.Push(frame, /*notify=*/true));
  const std::vector<HostCall> calls = host_.calls();
  // The stored signal, the new count and the notification come from applying the frame; typing
  // (75) and presence (70) follow from the bridge. The two scripts with op 70 differ: the first
  // carries the ids of changed records, the last the presence itself. 'THVuY2jvv70=' is "Lunch"
  // followed by U+FFFD for the broken byte.
  ExpectHeard({"ToJsMessage(op 70, $me)", "UpdateLinkedAccount(op 77, $me)",
               "Notification('bw==', 'bQ==', 'QmVu', 'THVuY2jvv70=', 'cA==', 'cg==', 9)",
               "ToJsMessage(op 75, $me)", "ToJsMessage(op 70, $me)"});
  ASSERT_EQ(calls.size(), 5u);
  EXPECT_THAT(calls[0].update().update_from_network().changes().ids(), Contains(ids_["signal"]));
  EXPECT_EQ(Account(calls[1].data).unseen_signals_count(), 1);
  ExpectRecord(calls[3].update().receive_transient_sections(),
               "user_id: $friend document_id: $document");
  ExpectRecord(calls[4].update().update_from_network().changes(), "data { " + presence + " }");

  EXPECT_TRUE(host_->HasUnseenSignals());
  for (const bool clear : {false, true}) {
    const int64_t before = timestamp();
    LinkedAccountData account =
        Account(Base64Decode(host_->GetLinkedAccountInitializationData(clear)));
    // The record is stamped with the time of the call, so only a lower bound can be tested; the
    // stamp is then cleared to compare the rest exactly.
    EXPECT_GE(account.data_usec(), before);
    account.clear_data_usec();
    // The negated flag prints as 1 for the real count and as 0 for the cleared one.
    ExpectRecord(account, "user_id: $me unseen_signals_count: " + std::to_string(!clear));
  }
}

TEST_F(ApplicationBridgeTest, FramesForwardOnlyWhatIsNews) {
  // In order: the user's own typing is dropped, typing without a user id counts as someone else's,
  // a presence update needs no session beside it, and a notification is ignored when the frame
  // wasn't pushed as one.
  const struct {
    std::string payload;
    std::vector<std::string> heard;
  } kCases[] = {
      {"transient_sections { user_id: $me }", {}},
      {"transient_sections { document_id: $document }", {"ToJsMessage(op 75, $me)"}},
      {"presence_updates { user_id: $friend }", {"ToJsMessage(op 70, $me)"}},
      {"notifications { type: MESSAGE title: 'no' body: 'notification push' }", {}},
  };
  for (const auto& [payload, heard] : kCases) {
    SCOPED_TRACE(payload);
    EXPECT_TRUE(host_.Push(Text<SyncerResponse>("payloads { " + payload + " }")));
    ExpectHeard(heard);
  }
  host_.InBackground([&] {
    // An empty frame counts as applied, while bytes that can't be parsed do not; neither raises a
    // callback.
    EXPECT_TRUE(host_->UpdateFromWebsocket("", true));
    EXPECT_FALSE(host_->UpdateFromWebsocket("\xff\xff garbage", true));
  });
  ExpectHeard({});
}

TEST_F(ApplicationBridgeTest, ADroppedWebsocketTellsOfThoseWhoWerePresent) {
  ASSERT_TRUE(host_.Push(Text<SyncerResponse>(
      "payloads { sessions { user_id: $friend session_id: 's' active: true now: " + Now() + "}}")));
  ExpectHeard({"ToJsMessage(op 70, $me)"});
  host_->WebsocketDisconnected();
  host_->WebsocketDisconnected();
  // Two calls but one script, because the second finds no sessions left to clear.
  ASSERT_EQ(host_.calls().size(), 1u);
  EXPECT_THAT(host_.calls()[0].update().update_from_network().changes().presence_ids(),
              Contains(HasSubstr(ids_["friend"])));
}

TEST_F(ApplicationBridgeTest, OnlyAnInvalidTokenAsksToDeleteTheReplica) {
  // The first body begins with the whole of the second, so the engine has to tell them apart by
  // the ending: simple expiration must not ask for the replica to be deleted.
  for (const auto& [body, heard] :
       {std::pair("OAuth token is invalid or expired (simple expiration)", "SignOut(false)"),
        std::pair("OAuth token is invalid or expired", "SignOut(true)")}) {
    service_.server().Script("/2/partial", {.status = 401, .body = body});
    host_.InBackground([&] { EXPECT_FALSE(host_->UpdateInbox()); });
    ExpectHeard({heard});
  }
}

TEST_F(ApplicationBridgeTest, UploadsThatKeepFailingAreToldUntilOneWorks) {
  ASSERT_TRUE(window_->Call<proto::handlers::SendMessage>(
      proto::handlers::SEND_MESSAGE,
      Text<proto::handlers::SendMessage::Request>("message { thread_id: $chat text: 'Yes' }")));
  for (int i = 0; i < 3; ++i) {
    service_.server().Script("/2/save-payloads", {.status = 503, .body = ""});
  }
  std::vector<UnsavedChanges> told;
  ASSERT_TRUE(WaitUntil([&] {
    // Each start tries at once, without the pause after a failure.
    host_.InBackground([&] { host_->StartBackgroundUpdating(); });
    // calls() still holds the earlier callbacks, so the list is built anew in each round instead
    // of growing by repeats.
    told.clear();
    for (const HostCall& call : host_.calls()) {
      if (call.text != ids_.Expand("UpdateUnsavedChanges(op 87, $me)")) continue;
      told.push_back(call.update().update_unsaved_changes().unsaved_changes());
    }
    // Three uploads fail, yet only two scripts are expected: one for the run of failures, and one
    // without unsaved changes once an upload works.
    return told.size() == 2;
  }));
  EXPECT_EQ(told[0].most_recent_response_status_code(), 503);
  EXPECT_EQ(told[0].unsaved_changes(0).thread_id(), ids_["chat"]);
  ExpectRecord(told[1], "");
}

TEST_F(ApplicationBridgeTest, AStopKeepsWhatEachFlagNames) {
  const auto was_asked = [&](const std::string& path) {
    return WaitUntil([&] { return !service_.server().Requests(path).empty(); });
  };
  host_.StartUpdating(false);
  // The message below is sent after the stop, so its upload shows that saving went on.
  host_.InBackground([&] { host_->StopUpdating(/*continue_saving_payloads=*/true, false); });
  ASSERT_TRUE(window_->Call<proto::handlers::SendMessage>(
      proto::handlers::SEND_MESSAGE,
      Text<proto::handlers::SendMessage::Request>("message { thread_id: $chat text: 'Yes' }")));
  ASSERT_TRUE(was_asked("/2/save-payloads"));

  host_.StartUpdating(false);
  // The other flag alone: a resource announced after the stop is still fetched.
  host_.InBackground([&] { host_->StopUpdating(false, /*continue_background_loops=*/true); });
  ids_["url"] = service_.AddBulkPayload(Payload());
  ASSERT_TRUE(host_.Push(Text<SyncerResponse>("resources { type: PAYLOADS url: $url }")));
  EXPECT_TRUE(was_asked("/bulk/0"));
}

TEST_F(ApplicationBridgeTest, TellsACompanyWithoutANameFromNone) {
  EXPECT_EQ(host_->GetCompanyName(), std::nullopt);
  Arrive("users { id: $me company_data { name: '' } }");
  EXPECT_EQ(host_->GetCompanyName(), "");
  // The byte \377 can't occur in UTF-8 and comes back as U+FFFD.
  Arrive(R"(users { id: $me company_data { name: 'Lind\377' } })");
  EXPECT_EQ(host_->GetCompanyName(), "Lind\uFFFD");
}

TEST_F(ApplicationBridgeTest, OnlyStoredChatsOpenInMoles) {
  // The chat is already stored, so this false is due to the rollout alone.
  EXPECT_FALSE(host_->ShouldOpenObjectInMole(ids_["chat"]));
  ASSERT_TRUE(host_.Push(Text<SyncerResponse>("payloads { rollout_state { chat_moles: true } }")));
  EXPECT_TRUE(host_->ShouldOpenObjectInMole(ids_["chat"]));
  // With the rollout on, these still fail: a thread that is no chat, an id that isn't a thread's,
  // a thread that isn't stored, and an empty id.
  for (const std::string& id :
       {ids_["thread"], ids_["message"], TestId(proto::id::THREAD, 7), std::string()}) {
    EXPECT_FALSE(host_->ShouldOpenObjectInMole(id)) << id;
  }
}

class ElementFrameTest : public BridgeFixture {
 protected:
  ElementFrameTest() {
    ids_["element"] = TestId(proto::id::ELEMENT_CONFIG, 1);
    params_["element_config_id"] = ids_["element"];
    auto frame = service_.Put(Text<Payload>("element_configs { id: $element }"));
    Parcel* const manifest = frame.mutable_payloads()->add_parcels();
    *manifest = Text<Parcel>("type: ELEMENT_RESOURCE_MANIFEST key: $element version: '1'");
    // The sequence 7 differs from the parcel's version 1 on purpose: a resource is later looked up
    // under "7".
    manifest->set_data(Text<ElementResourceManifest>(R"(resources_sequence: 7
        js_files { name: 'a.js' hash: 'h' })")
                           .SerializePartialAsString());
    service_.AddFile("h", "code");
    // CHECK, because the ASSERT macros can't be used in a constructor.
    CHECK(host_.Push(frame));
    // A manifest counts once its files are here.
    host_.StartUpdating(false);
    // The file is fetched in the background, so the frame is polled for until the manifest counts.
    CHECK(WaitUntil([&] { return host_->GetElementFrame(params_).has_value(); }));
  }

  // Filled before the constructor's body runs, which then adds the element's id. The language is
  // left out, so every test also covers a request without one.
  std::map<std::string, std::optional<std::string>> params_ = {
      {"dev_base_href", std::nullopt},
      {"elements_js_url", "api.js"},
      {"elements_ancillary_js_url", "more.js"},
      {"elements_css_url", "api.css"},
      {"cdn_base_url", "https://cdn"},
      {"base_href", "https://base"},
      {"img_src", "https://a,https://b"},
      {"extra_domains", "https://c,https://d"},
      {"frame_type", "view-frame"},
  };
};

TEST_F(ElementFrameTest, EachParameterFindsItsPlace) {
  auto frame = host_->GetElementFrame(params_);
  ASSERT_TRUE(frame);
  EXPECT_THAT(frame->first, HasSubstr("<base href='https://base/-/element/resource/"));
  EXPECT_THAT(frame->first, HasSubstr("href='api.css?"));
  // The first half of the pair is the page and the second its policy. The lists given with commas
  // appear there joined by spaces, in their order.
  EXPECT_THAT(frame->second, HasSubstr("'self' https://cdn https://c https://d"));
  EXPECT_THAT(frame->second, HasSubstr("https://a https://b"));

  params_["dev_base_href"] = "https://dev/";
  EXPECT_THAT(host_->GetElementFrame(params_).value().first, HasSubstr("href='https://dev/'"));
  params_["frame_type"] = "controller-frame";
  // In a controller frame the ancillary script must come before the main one.
  EXPECT_THAT(host_->GetElementFrame(params_).value().first,
              ::testing::ContainsRegex("'more.js.*data-api-ancillary.*'api.js"));
  params_["frame_type"] = "another";
  EXPECT_FALSE(host_->GetElementFrame(params_));
  // Restored, so that the unknown element id is the only thing wrong in the next request. Like an
  // unknown type of frame, it gives null and doesn't throw.
  params_["frame_type"] = "view-frame";
  params_["element_config_id"] = TestId(proto::id::ELEMENT_CONFIG, 2);
  EXPECT_FALSE(host_->GetElementFrame(params_));

  const std::string directory = host_.directory.path() + "/" + host_.user_id + ".staticResources";
  // On disk the file is named after the element and the content's hash, not after its name in the
  // manifest. A name that the manifest lacks gives an empty path.
  EXPECT_EQ(host_->GetElementResourceFilePath(ids_["element"], "7", "a.js"),
            directory + "/" + ids_["element"] + "-h");
  EXPECT_EQ(host_->GetElementResourceFilePath(ids_["element"], "7", "b.js"), "");
}

TEST_F(ElementFrameTest, MissingParametersAreArgumentErrors) {
  for (const auto& [key, value] : params_) {
    SCOPED_TRACE(key);
    auto params = params_;
    // Each key is tried twice, first as null and then missing. Two of them may be null, but none
    // in this map may be missing.
    params[key] = std::nullopt;
    if (key == "dev_base_href" || key == "extra_domains") {
      EXPECT_TRUE(host_->GetElementFrame(params));
    } else {
      EXPECT_THROW(host_->GetElementFrame(params), std::invalid_argument);
    }
    params.erase(key);
    EXPECT_THROW(host_->GetElementFrame(params), std::invalid_argument);
  }
  // The language is the reverse case: it may be missing but not null.
  params_["language"] = std::nullopt;
  EXPECT_THROW(host_->GetElementFrame(params_), std::invalid_argument);
}

TEST(BridgeThreadsTest, TwoAccountsInOneProcessStayApart) {
  LoopbackService services[2];
  TestHost first(&services[0], TestId(proto::id::USER, 1));
  TestHost second(&services[1], TestId(proto::id::USER, 2));
  TestHost* const hosts[] = {&first, &second};
  std::string session_ids[2];
  for (int i = 0; i < 2; ++i) {
    TestHost& host = *hosts[i];
    services[i].Put(FromText<Payload>("users { id: '" + host.user_id + "' company_data { name: '" +
                                      std::to_string(i) + "' } }"));
    host.Open();
    host.StartUpdating();
    host.OpenWindow().Send(FromText<proto::bridge::FromJs>("op: SEND_PRESENCE"));
  }
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ((*hosts[i])->GetCompanyName(), std::to_string(i));
    // Neither host may hear a callback that mentions the other's user.
    EXPECT_THAT(hosts[i]->heard(), Not(Contains(HasSubstr(hosts[1 - i]->user_id))));
    for (const HostCall& call : hosts[i]->calls()) {
      Session session;
      // The presence sent through the window reaches the host as a serialised session, which
      // carries the bridge's session id.
      if (call.window == 1 && session.ParseFromString(call.data)) {
        session_ids[i] = session.session_id();
      }
    }
  }
  // Also fails where no session was found, since both ids would then be empty and equal.
  EXPECT_NE(session_ids[0], session_ids[1]);
}

}  // namespace
}  // namespace syncer::testing
