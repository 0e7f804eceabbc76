/*
 * Runs an Application with its real loops against a LoopbackService and judges it by the loops
 * that run, the requests the service received and what the database holds. ApplicationPeer, a
 * friend of the class, opens the private loops to the tests. What a loop does in the background is
 * awaited with WaitUntil, whose condition often calls StartUpdating again to set the loops going.
 * The last test builds its own parts, since it needs a host that makes an edit at a chosen moment.
 */
#include "syncer/app/application.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/app/loops/backlog_loop.h"
#include "syncer/app/loops/bulk_download_loop.h"
#include "syncer/app/loops/checksum_loop.h"
#include "syncer/app/loops/metrics_loop.h"
#include "syncer/app/loops/parcels_loops.h"
#include "syncer/app/loops/save_payloads_loop.h"
#include "syncer/core/base/id.h"
#include "syncer/core/store/storage.h"
#include "testing/from_text.h"
#include "testing/loop_peer.h"
#include "testing/settable_clock.h"
#include "testing/test_engine.h"
#include "testing/wait_until.h"

namespace syncer {

class ApplicationPeer {
 public:
  static std::vector<std::string> RunningLoops(const Application& application) {
    std::vector<std::string> names;
    // The names come out in this order, not in that of starting, and the ElementsAre checks rely
    // on it. The type is spelled out because the pointers are to different classes.
    for (Loop* const loop : std::initializer_list<Loop*>{
             application.save_payloads_loop_.get(), application.checksum_loop_.get(),
             application.metrics_loop_.get(), application.parcels_loop_.get(),
             application.pending_parcels_loop_.get(), application.bulk_download_loop_.get(),
             application.backlog_loop_.get()}) {
      if (LoopPeer::IsRunning(loop)) names.push_back(LoopPeer::Name(*loop));
    }
    return names;
  }
  static Loop* bulk_download_loop(const Application& application) {
    return application.bulk_download_loop_.get();
  }
  static Loop* save_payloads_loop(const Application& application) {
    return application.save_payloads_loop_.get();
  }
  static Loop* backlog_loop(const Application& application) {
    return application.backlog_loop_.get();
  }
};

namespace testing {
namespace {

using proto::api::SyncerResponse;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

std::string ThreadId(int number) {
  return TestId(proto::id::THREAD, number, ID::FifteenBitsToString(number));
}

std::string ThreadText(const std::string& id) { return "threads { id: '" + id + "' } "; }

class ApplicationTest : public ::testing::Test {
 protected:
  std::vector<std::string> RunningLoops() const {
    return ApplicationPeer::RunningLoops(*engine_.application);
  }

  // Announces a bulk payload with the thread.
  SyncerResponse BulkPush(int number) {
    SyncerResponse response;
    auto* const resource = response.add_resources();
    resource->set_type(proto::api::SyncerResource::PAYLOADS);
    // The push carries the address alone; the thread reaches the database when the bulk download
    // loop has fetched it.
    resource->set_url(service_.AddBulkPayload(FromText<Payload>(ThreadText(ThreadId(number)))));
    return response;
  }

  // Declared first, so that it outlives the engine that uses it.
  LoopbackService service_;
  TestEngine engine_{&service_};
};

using ApplicationThreadsTest = ApplicationTest;

TEST_F(ApplicationTest, FetchesTheInboxTakesPushesAndUploadsEdits) {
  service_.Put(FromText<Payload>(ThreadText(ThreadId(1))));
  engine_.application->StartUpdating(true);
  // No wait is needed: StartUpdating fetches the inbox before it returns. The database was empty,
  // which makes this a zero-partial; the next fetch is a partial.
  EXPECT_TRUE(engine_.database->HasObject(ThreadId(1), false));
  EXPECT_THAT(service_.server().Requests("/2/zero-partial"), SizeIs(1));
  EXPECT_TRUE(engine_.application->UpdateInbox(true));
  EXPECT_THAT(service_.server().Requests("/2/partial"), SizeIs(1));

  SyncerResponse push = service_.Put(FromText<Payload>(ThreadText(ThreadId(2))));
  push.mutable_payloads()->add_notifications();
  EXPECT_TRUE(engine_.application->UpdateFromNetwork(push, Source::LISTEN));
  // The same push is applied twice. This engine shows notifications from NOTIFY, so the answer
  // marked LISTEN is stored but stays quiet.
  EXPECT_THAT(engine_.host.heard().notifications, IsEmpty());
  EXPECT_TRUE(engine_.application->UpdateFromNetwork(push, Source::NOTIFY));
  EXPECT_THAT(engine_.host.heard().notifications, SizeIs(1));
  EXPECT_TRUE(engine_.database->HasObject(ThreadId(2), false));

  const std::string temp_id = "temp:A:CCC0123456789abcdef0123456789abcdef";
  engine_.database.Store(FromText<Thread>("id: '" + temp_id + "' title: 'Plans' dirty: 6"));
  std::map<std::string, std::string> real_ids;
  // A repeated StartUpdating schedules the loops at once instead of leaving them to their timers.
  // The changes heard so far are read anew in each round, and merge skips the ids it already has.
  ASSERT_TRUE(WaitUntil([&] {
    engine_.application->StartUpdating(false);
    for (const Changes& step : engine_.host.heard().changes)
      real_ids.merge(std::map(step.temp_ids()));
    return !real_ids.empty();
  }));
  const Payload contents = service_.Contents();
  // Two threads were put there; the third is the upload, the one with a title.
  ASSERT_THAT(contents.threads(), SizeIs(3));
  const auto uploaded = std::find_if(contents.threads().begin(), contents.threads().end(),
                                     [](const Thread& thread) { return thread.has_title(); });
  EXPECT_THAT(real_ids, ElementsAre(std::pair(temp_id, uploaded->id())));
  EXPECT_TRUE(engine_.database->HasObject(uploaded->id(), false));
  EXPECT_FALSE(engine_.database->IsDirty());
}

TEST_F(ApplicationTest, EachStateHasItsLoops) {
  const SettableClock clock;
  Application* const application = engine_.application.get();
  EXPECT_THAT(RunningLoops(), IsEmpty());
  application->StartUpdating(false);
  EXPECT_THAT(RunningLoops(), ElementsAre("SavePayloadsLoop", "ChecksumLoop", "MetricsLoop",
                                          "ParcelsLoop", "PendingParcelsLoop", "BulkDownloadLoop"));
  // Until it has found nothing to download it may wake the checksum loop.
  LoopPeer::Settle(ApplicationPeer::bulk_download_loop(*application));
  application->StopUpdating(true, true);
  EXPECT_THAT(RunningLoops(), ElementsAre("SavePayloadsLoop", "ParcelsLoop", "PendingParcelsLoop",
                                          "BulkDownloadLoop", "BacklogLoop"));
  // The seconds until its next pass, which are kFirstBacklogSeconds.
  EXPECT_EQ(LoopPeer::Settle(ApplicationPeer::backlog_loop(*application)), 60);
  // There is no start in between: the second stop ends the loops that the first let run.
  application->StopUpdating(true, false);
  EXPECT_THAT(RunningLoops(), ElementsAre("SavePayloadsLoop"));
  application->StopUpdating(false, false);
  EXPECT_THAT(RunningLoops(), IsEmpty());
  application->StartBackgroundUpdating();
  EXPECT_THAT(RunningLoops(), ElementsAre("SavePayloadsLoop", "BacklogLoop"));
}

TEST_F(ApplicationTest, AStopKeepsTheBulkQueue) {
  engine_.application->StartUpdating(false);
  // The first download hangs, so the stop finds it under way with the other two announced behind
  // it. All three must arrive later, the interrupted one too.
  service_.server().Script("/bulk/0", {.held = true});
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(engine_.application->UpdateFromNetwork(BulkPush(i), Source::LISTEN));
  }
  // Otherwise the stop could come before the download began.
  service_.server().WaitForRequests("/bulk/0", 1);
  engine_.application->StopUpdating(true, true);
  EXPECT_TRUE(WaitUntil([&] {
    engine_.application->StartUpdating(false);
    for (int i = 0; i < 3; ++i) {
      if (!engine_.database->HasObject(ThreadId(i), false)) return false;
    }
    return true;
  }));
}

TEST_F(ApplicationTest, ALoadedObjectCompletesItsRoot) {
  // The id has the 11 characters of a permanent one, without which no root would be marked.
  const std::string document = "documents { id: 'AAAAB000001' thread_id: '" + ThreadId(3) + "' }";
  // A thread's id marks the thread, a document's id marks the thread it belongs to, and an empty
  // id leaves the stored thread unmarked.
  const struct {
    std::string payloads;
    std::string object_id;
    std::string root_id;
    bool checksummed;
  } kCases[] = {
      {ThreadText(ThreadId(1)), ThreadId(1), ThreadId(1), true},
      {ThreadText(ThreadId(2)), "", ThreadId(2), false},
      {ThreadText(ThreadId(3)) + document, "AAAAB000001", ThreadId(3), true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.root_id);
    Changes changes(Changes::kServiceAnswer);
    EXPECT_TRUE(engine_.application->UpdateFromNetwork(
        FromText<SyncerResponse>("payloads { " + test.payloads + " }"), Source::PARTIAL,
        test.object_id, &changes));
    EXPECT_EQ(engine_.database->IsRootIdChecksummed(test.root_id), test.checksummed);
  }
}

TEST_F(ApplicationTest, HealsOneRootOnRequest) {
  service_.Put(FromText<Payload>(ThreadText(ThreadId(1)) + ThreadText(ThreadId(2))));
  // Only the root that was asked for may arrive, though the service holds two.
  EXPECT_TRUE(engine_.application->ChecksumObject(ThreadId(2), true, "action", 3));
  EXPECT_FALSE(engine_.database->HasObject(ThreadId(1), false));
  EXPECT_TRUE(engine_.database->HasObject(ThreadId(2), false));
  proto::api::ChecksumRequest request;
  request.ParsePartialFromString(service_.server().Requests("/2/checksum").at(0).body);
  EXPECT_TRUE(request.interactive_request());
  EXPECT_EQ(request.user_action_id(), "action");
  EXPECT_EQ(request.user_action_sequence(), 3);
}

// Nothing waits before the check, so a stop must be complete when it returns. Many rounds give the
// bulk download loop the chance to start the checksum loop in the middle of a stop.
TEST_F(ApplicationThreadsTest, NoLoopOutlivesAStop) {
  for (int i = 0; i < 200; ++i) {
    engine_.application->StartUpdating(false);
    engine_.application->StopUpdating(false, false);
    ASSERT_THAT(RunningLoops(), IsEmpty());
  }
}

TEST_F(ApplicationThreadsTest, StartsAndStopsLoseNoWork) {
  constexpr int kCount = 200;
  std::thread pushes([this] {
    for (int i = 0; i < kCount; ++i) {
      EXPECT_TRUE(engine_.application->UpdateFromNetwork(BulkPush(i), Source::LISTEN));
    }
  });
  std::thread edits([this] {
    for (int i = 0; i < kCount; ++i) {
      engine_.database.Store(FromText<Thread>("id: 'temp:A:" + ID::FifteenBitsToString(i) +
                                              std::to_string(i) + "' title: 'Plans' dirty: 6"));
    }
  });
  for (int i = 0; i < kCount; ++i) {
    engine_.application->StartUpdating(i % 8 == 0);
    // Four rounds go through the four pairs of flags: (true, true), (false, true), (true, false),
    // (false, false).
    engine_.application->StopUpdating(i % 2 == 0, i % 4 < 2);
  }
  pushes.join();
  edits.join();
  EXPECT_TRUE(WaitUntil([&] {
    engine_.application->StartUpdating(false);
    for (int i = 0; i < kCount; ++i) {
      if (!engine_.database->HasObject(ThreadId(i), false)) return false;
    }
    return !engine_.database->IsDirty();
  }));
  // Edits alone count here, so one that was sent twice would make more than 200. In the database
  // the 200 bulk threads come on top; a temporary thread left beside its permanent one would
  // exceed the 400.
  EXPECT_THAT(service_.Contents().threads(), SizeIs(kCount));
  Payload stored;
  engine_.database->storage()->LoadType(proto::id::THREAD, &stored);
  EXPECT_THAT(stored.threads(), SizeIs(2 * kCount));
}

// Every upload ends in a pass that finds nothing.
TEST(ApplicationUploadTest, AnEditDuringAnEmptyPassDoesNotWait) {
  struct EditingHost : RecordingHost {
    void SavingPayloadsChanged(bool saving) override {
      // The callback is cleared before it runs, so it makes one edit and not one per pass.
      if (!saving && edit) std::exchange(edit, nullptr)();
    }
    std::function<void()> edit;
  } host;
  const SettableClock clock;
  LoopbackService service;
  TestDatabase database;
  WindowsAPI api(&host, service.api_base_url(), "TOKEN", service.cdn_base_url(), "agent");
  Application application(&api, database.database.get(), &host, database.directory.path() + "/r");
  Loop* const loop = ApplicationPeer::save_payloads_loop(application);
  const auto edit = [&](int number) {
    database.Store(FromText<Thread>("id: '" + ThreadId(number) + "' title: 'Plans' dirty: 6"));
  };
  edit(1);
  host.edit = [&] { edit(2); };
  loop->Start();
  // Thread 1 goes up; when saving ends, the host stores thread 2, which must go up in the same run
  // rather than wait. Hence the two requests, and 60 is the wait after both.
  EXPECT_EQ(LoopPeer::RunPass(loop), 60);
  EXPECT_THAT(service.server().Requests("/2/save-payloads"), SizeIs(2));
  EXPECT_FALSE(database->IsDirty());

  // A back-off still holds against edits.
  service.server().Script("/2/save-payloads", {.status = 503, .body = ""});
  // This upload is answered with 503, which sets a wait of 2.
  edit(3);
  EXPECT_EQ(LoopPeer::Settle(loop), 2);
  // Another edit must not shorten that wait, so the result stays at 2.
  edit(4);
  EXPECT_EQ(LoopPeer::Settle(loop), 2);
}

}  // namespace
}  // namespace testing
}  // namespace syncer
