/*
 * Checks SavePayloadsLoop against a LoopbackService whose replies can be scripted: failed, empty
 * or held back. The fixture runs a loop of its own on the engine's database, and the tests compare
 * the delay after a pass, what the host heard, the recorded error metrics and what the database
 * and the service hold. The last test uses the application's own uploads and restarts the engine
 * at awkward moments. Edits have arrived when the service has them once and the database no longer
 * knows their temporary ids.
 */
#include "syncer/app/loops/save_payloads_loop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rollouts.pb.h"
#include "syncer/app/metrics.h"
#include "testing/from_text.h"
#include "testing/loop_peer.h"
#include "testing/settable_clock.h"
#include "testing/test_engine.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

constexpr char kPath[] = "/2/save-payloads";
// Temporary ids, as objects have before the service knows them. Saving replaces them, so a
// database that still has kThread hasn't merged the answer.
const std::string kThread = "temp:A:XYZ0123456789abcdef0123456789abcdef";
const std::string kDocument = "temp:B0123456789abcdef0123456789abcdef";
const std::string kMessage = "temp:D0123456789abcdef0123456789abcdef";
const std::string kRow = "temp:C:XYZrow";
const std::string kColumn = "temp:C:XYZcolumn";

// What a person makes offline: a document with a spreadsheet's cell, and a message.
void WriteOffline(Database* database) {
  Changes changes(Changes::kServiceAnswer);
  const auto thread = FromText<Thread>("id: '" + kThread + "' document_id: '" + kDocument +
                                       "' title: 'Plans' dirty: 6 dirty: 10");
  const auto document = FromText<Document>("id: '" + kDocument + "' thread_id: '" + kThread +
                                           "' root_id: '" + kThread + "' dirty: 6");
  const auto message = FromText<syncer::Message>("id: '" + kMessage + "' thread_id: '" + kThread +
                                                 "' root_id: '" + kThread + "' dirty: 6");
  ASSERT_TRUE(database->Write({&thread, &document, &message}, &changes));
  const std::string row_and_column = "ids: '" + kRow + "' ids: '" + kColumn + "'";
  // The cell names its row and column as parents, and its own id joins theirs with a semicolon.
  const auto edit = FromText<DocumentData>(
      "sections { id: '" + kRow + "' position: 'a' } sections { id: '" + kColumn +
      "' position: 'b' } sections { id: 'temp:s:" + kRow + ";" + kColumn + "' parents { " +
      row_and_column + " } content { text { text: 'Cell' } } }");
  ASSERT_TRUE(database->storage()->UpdateFromEditor(kThread, kDocument, edit, &changes, {}, {}));
}

class SavePayloadsLoopTest : public ::testing::Test {
 protected:
  SavePayloadsLoopTest() { loop_.Start(); }

  std::vector<std::string> FailedStatuses() {
    proto::api::RecordMetricsRequest request;
    // Takes the metrics out, so a second call would give only what was recorded since.
    engine_.application->metrics()->TakeRequest(&request);
    std::vector<std::string> statuses;
    for (const auto& metric : request.metrics()) {
      if (metric.name() == "save_payloads_error") {
        statuses.push_back(metric.arguments(0).value());
      }
    }
    return statuses;
  }

  SettableClock clock_;
  LoopbackService service_;
  TestEngine engine_{&service_};
  TestDatabase& database_ = engine_.database;
  // Declared last, so that it stops before the engine whose objects it uses is destroyed.
  SavePayloadsLoop loop_{engine_.api.get(), database_.database.get(), &engine_.host,
                         engine_.application->metrics()};
};

TEST_F(SavePayloadsLoopTest, NothingToSend) {
  // The host hears nothing at all: saving is announced only once there is a request to send.
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60);
  EXPECT_THAT(service_.server().Requests(kPath), IsEmpty());
  EXPECT_THAT(engine_.host.heard().saving, IsEmpty());
  EXPECT_THAT(engine_.host.heard().changes, IsEmpty());
}

TEST_F(SavePayloadsLoopTest, BacksOffAndTellsWhatIsUnsaved) {
  // Neither a thread that is gone nor a message that the service has is unsaved work.
  const std::string old_thread = TestId(proto::id::THREAD, 1);
  database_.Store(FromText<Thread>("id: '" + old_thread + "'"));
  database_.Store(FromText<Thread>("id: 'BBBAA000001' deleted: true"));
  Changes changes(Changes::kServiceAnswer);
  const auto edited = FromText<Section>("id: '" + TestId(proto::id::SECTION, 1) + "' thread_id: '" +
                                        old_thread + "' dirty: 12");
  // Its id isn't temporary, so the report below leaves it out although it is dirty.
  const auto known = FromText<syncer::Message>("id: '" + TestId(proto::id::MESSAGE, 1) +
                                               "' thread_id: '" + old_thread + "' dirty: 6");
  const auto gone = FromText<Section>("id: 'BBBAC000001' thread_id: 'BBBAA000001' dirty: 12");
  ASSERT_TRUE(database_->Write({&edited, &known, &gone}, &changes));
  WriteOffline(database_.database.get());

  service_.server().Script(kPath, {.status = 0});
  // With the reply above this makes seven failures, one more than there are steps in the delay
  // table: the last delay is 60 again.
  for (int i = 0; i < 6; ++i) service_.server().Script(kPath, {.status = 503, .body = ""});
  for (const int delay : {2, 4, 8, 16, 32, 60, 60}) {
    EXPECT_EQ(LoopPeer::RunPass(&loop_), delay);
    // Ignored during the back-off, so the full delay still stands.
    loop_.Schedule(0);
    EXPECT_EQ(LoopPeer::Settle(&loop_), delay);
  }
  EXPECT_THAT(FailedStatuses(), ElementsAre("0", "503", "503", "503", "503", "503", "503"));
  // A closed lid must not leave the warning standing.
  loop_.Stop();
  loop_.Start();
  // The scripted replies are used up, so this upload succeeds. The pass that follows at once finds
  // nothing to send and sets the 60 seconds.
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60);
  EXPECT_FALSE(database_->IsDirty());

  const RecordingHost::Heard heard = engine_.host.heard();
  // Told once for all the attempts, and ended when nothing was left to send.
  EXPECT_THAT(heard.saving, ElementsAre(true, false));
  // Seven failures, reported from the third on, make five reports. The sixth is the empty one
  // after the successful upload.
  ASSERT_THAT(heard.unsaved, SizeIs(6));
  // Threads and ids come sorted, as FillUnsavedChanges gathers them in a map of sets: the column
  // stands before the row. The cell isn't listed.
  const auto unsaved = FromText<UnsavedChanges>(
      "unsaved_changes { thread_id: '" + old_thread + "' section_ids: '" + edited.id() +
      "' } unsaved_changes { thread_id: '" + kThread + "' message_ids: '" + kMessage +
      "' section_ids: '" + kColumn + "' section_ids: '" + kRow +
      "' } most_recent_response_status_code: 503");
  for (int i = 0; i < 5; ++i) EXPECT_EQ(heard.unsaved[i].DebugString(), unsaved.DebugString());
  EXPECT_EQ(heard.unsaved[5].DebugString(), "");
}

// A proxy's empty page must not delete what was made offline.
TEST_F(SavePayloadsLoopTest, AnAnswerWithoutPayloadsConfirmsNothing) {
  WriteOffline(database_.database.get());
  service_.server().Script(kPath, {.body = ""});
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 2);
  EXPECT_TRUE(database_->HasObject(kMessage, false));
  // The reply itself was a good one, yet the pass counts as failed.
  EXPECT_THAT(FailedStatuses(), ElementsAre("200"));
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60);
  // The second pass sent the message again, and the service has it once.
  EXPECT_EQ(service_.Contents().messages_size(), 1);
}

TEST_F(SavePayloadsLoopTest, AFailedMergeIsAFailedPass) {
  WriteOffline(database_.database.get());
  // The first write claims the edits, the second one merges the answer.
  database_.db->fail_write = [first = database_.db->writes()](int write) {
    return write == first + 1;
  };
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 2);
  // Merge hands its changes to the host even when they couldn't be written.
  EXPECT_TRUE(engine_.host.heard().changes.back().leveldb_write_error());
  EXPECT_THAT(FailedStatuses(), ElementsAre("200"));
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60);
  EXPECT_FALSE(database_->IsDirty());
  // The service took the first upload though its answer was lost here. The repeated one adds no
  // second thread.
  EXPECT_EQ(service_.Contents().threads_size(), 1);
}

TEST_F(SavePayloadsLoopTest, AFullDiskDuringABackOffDoesNotEndUploads) {
  WriteOffline(database_.database.get());
  service_.server().Script(kPath, {.status = 503, .body = ""});
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 2);
  engine_.disk_fails = true;
  // The claim can't be written, so the pass ends early with ScheduleAgain. That is heard only
  // because the pass first lifted the back-off; otherwise no next pass would be set.
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60);
  EXPECT_TRUE(engine_.host.heard().changes.back().leveldb_write_error());
  engine_.disk_fails = false;
  loop_.Schedule(10);
  // An ordinary request for a sooner pass is heard again, and brings the 60 seconds down to 10.
  EXPECT_EQ(LoopPeer::Settle(&loop_), 10);
}

TEST_F(SavePayloadsLoopTest, AnAnswerThatComesDuringAStopIsDropped) {
  WriteOffline(database_.database.get());
  service_.server().Script(kPath, {.held = true});
  loop_.ScheduleNow();
  service_.server().WaitForRequests(kPath, 1);
  // On a thread of its own, as Stop() waits for the pass, and the pass waits for the held reply.
  std::thread stop([this] { loop_.Stop(); });
  // Released any sooner, the answer might be merged before the loop knows that it is stopping.
  WaitUntil([this] { return LoopPeer::IsStopping(&loop_); });
  service_.server().Release();
  stop.join();
  EXPECT_THAT(engine_.host.heard().saving, ElementsAre(true, false));
  // The answer did arrive, with a good status, but a stopping loop treats it as a failure.
  EXPECT_THAT(FailedStatuses(), ElementsAre("200"));
  EXPECT_TRUE(database_->HasObject(kThread, false));

  loop_.Start();
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60);
  EXPECT_FALSE(database_->HasObject(kThread, false));
  // Uploaded twice, once before the stop and once after it, but stored once.
  EXPECT_EQ(service_.Contents().threads_size(), 1);
}

// The process dies while edits are on their way: they arrive, and once.
TEST(SavePayloadsDeathsTest, LoseNothingAndDoubleNothing) {
  // The reply is for the first upload. Where answered is false, it is still held when the engine
  // restarts.
  const struct {
    const char* moment;
    HttpServer::Reply reply;
    bool answered;
  } kCases[] = {
      {"before the service has it", {.body = "", .held = true}, false},
      {"before the answer", {.held = true}, false},
      {"before the merge", {.held = true}, true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.moment);
    LoopbackService service;
    TestEngine engine(&service);
    WriteOffline(engine.database.database.get());
    service.server().Script(kPath, test.reply);
    engine.application->StartUpdating(false);
    service.server().WaitForRequests(kPath, 1);
    // From here on nothing more reaches the disk, so the restart finds what was stored while the
    // request was on its way.
    engine.disk_fails = true;
    if (test.answered) {
      service.server().Release();
      // The failed write shows that the answer has come as far as the merge.
      ASSERT_TRUE(WaitUntil([&] {
        const auto changes = engine.host.heard().changes;
        return !changes.empty() && changes.back().leveldb_write_error();
      }));
    }
    engine.Restart();
    // The edits are still there under their temporary ids, to be sent again.
    EXPECT_TRUE(engine.database->HasObject(kThread, false));
    engine.application->StartUpdating(false);
    ASSERT_TRUE(WaitUntil([&] { return !engine.database->IsDirty(); }));

    const Payload contents = service.Contents();
    ASSERT_THAT(contents.threads(), SizeIs(1));
    EXPECT_THAT(contents.documents(), SizeIs(1));
    EXPECT_THAT(contents.messages(), SizeIs(1));
    // The row and the column; the cell is counted apart, below.
    EXPECT_THAT(contents.sections(), SizeIs(2));
    ASSERT_THAT(contents.document_cell_sections(), SizeIs(1));
    ASSERT_THAT(contents.document_cell_sections(0).cell_sections(), SizeIs(1));
    EXPECT_EQ(contents.document_cell_sections(0).cell_sections(0).content().text().text(), "Cell");
    // The thread now goes by the service's id, and its temporary one is gone.
    EXPECT_TRUE(engine.database->HasObject(contents.threads(0).id(), false));
    EXPECT_FALSE(engine.database->HasObject(kThread, false));
  }
}

}  // namespace
}  // namespace syncer::testing
