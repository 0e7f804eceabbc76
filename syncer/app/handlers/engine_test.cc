/*
 * Exercises the calls that go through the engine to the service, or that look at the engine's own
 * state such as its dirty markers, logs and metrics. The service starts with one thread that the
 * local database lacks, so a test can tell fetched data from stored data. Requests and answers are
 * written as text in which $name stands for an entry of ids. An answer set with Script serves one
 * request; after that the service answers from its own data. Results are read from the recorded
 * requests, the database and changes.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>

#include "syncer/app/metrics.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/keys.h"
#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;
using testing::FromText;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

class EngineHandlersTest : public ::testing::Test, public testing::SignedInUser {
 protected:
  // A thread that only the service has.
  EngineHandlersTest() {
    // Has to be in ids before the Expand below, which looks up $far.
    ids["far"] = testing::TestId(proto::id::THREAD, 1, "Far");
    service.Put(FromText<Payload>(
        ids.Expand("threads { id: $far title: 'Far' secret_path: 'key' inbox_position: 1 }")));
  }

  // Reads the first request recorded for the path, so a later one to the same path goes unseen.
  // The partial parse accepts a body that lacks required fields.
  template <typename Request>
  Request Sent(const std::string& path) {
    Request request;
    EXPECT_TRUE(request.ParsePartialFromString(service.server().Requests(path).at(0).body));
    return request;
  }

  void Answer(const std::string& path, const std::string& answer) {
    service.server().Script(
        path,
        {.body = FromText<proto::api::ObjectResponse>(ids.Expand(answer)).SerializeAsString()});
  }

  // The response to DOWNLOAD_OBJECT, where the service answers like this.
  std::string Download(const std::string& request, const std::string& answer) {
    // Scripted before the call, as the answer must be waiting when the handler asks. value() then
    // insists that the call succeeds, even where the answer carries an error.
    Answer("/2/get-object", answer);
    return Call<calls::DownloadObject>(request).value().ShortDebugString();
  }
};

TEST_F(EngineHandlersTest, UpdatesTheInbox) {
  // The 500 meets the first call only. The second gets the service's own data, which is how the
  // far thread reaches the database.
  service.server().Script("/2/partial", {.status = 500});
  EXPECT_FALSE(Call<calls::UpdateInbox>("user_initiated: true"));
  EXPECT_TRUE(Sent<proto::api::PartialRequest>("/2/partial").user_initiated());
  EXPECT_TRUE(Call<calls::UpdateInbox>(""));
  EXPECT_EQ(Loaded<Thread>("far").title(), "Far");
}

TEST_F(EngineHandlersTest, AChecksumHealsARoot) {
  // Changes the thread on the service alone, so the local copy stays behind until the checksum
  // call brings the title over.
  service.Put(FromText<Payload>(ids.Expand("threads { id: $chat title: 'Missed' }")));
  ASSERT_TRUE(Call<calls::ChecksumObject>(
      "root_id: $chat user_initiated: true user_action_id: 'open' user_action_sequence: 2"));
  const auto sent = Sent<proto::api::ChecksumRequest>("/2/checksum");
  EXPECT_TRUE(sent.user_initiated());
  EXPECT_EQ(sent.user_action_id(), "open");
  EXPECT_EQ(sent.user_action_sequence(), 2);
  EXPECT_EQ(Loaded<Thread>("chat").title(), "Missed");
}

TEST_F(EngineHandlersTest, MarksRootsUpToTheFirstThatItCannot) {
  // The temporary id in the middle makes the call fail. The chat before it has been marked by then
  // and stays marked; the thread after it is not reached.
  EXPECT_FALSE(Call<calls::MarkRootIdsChecksummed>("root_ids: [$chat, 'temp:Anew', $thread]"));
  EXPECT_TRUE(engine.database->IsRootIdChecksummed(ids["chat"]));
  EXPECT_FALSE(engine.database->IsRootIdChecksummed(ids["thread"]));
  EXPECT_TRUE(Call<calls::MarkRootIdsChecksummed>("root_ids: $thread"));
  EXPECT_THAT(LoadedIds("Section/" + ids["document"]), ElementsAre(ids["section"]));
}

TEST_F(EngineHandlersTest, ARootIsChecksummedWhileItIsAsTheServiceSaid) {
  const auto is_checksummed = [&] {
    return Call<calls::RootIdIsChecksummed>("root_id: $chat").value().is_checksummed();
  };
  EXPECT_FALSE(is_checksummed());
  proto::api::SyncerResponse response;
  proto::api::RootChecksum* const root = response.add_root_checksums();
  root->set_id(ids["chat"]);
  // Taken from the local database, so that the service seems to hold exactly what is stored here.
  root->set_recipe3_root_checksum(engine.database->checksum()->GetRootChecksum(ids["chat"]));
  ASSERT_TRUE(engine.application->UpdateFromNetwork(response, Source::CHECKSUM));
  EXPECT_TRUE(is_checksummed());
  // New content gives the root another checksum, so the agreement from above no longer counts.
  Push("threads { id: $chat title: 'Changed' }");
  EXPECT_FALSE(is_checksummed());
}

TEST_F(EngineHandlersTest, TellsOfUnsentEditsByTheFirstMarker) {
  const auto is_dirty = [&] { return Call<calls::DatabaseIsDirty>("").value().is_dirty(); };
  EXPECT_FALSE(is_dirty());
  testing::FaultyDb* const db = engine.database.db;
  // Both kinds of marker key are tried, each as a pair in key order.
  for (const auto& keys : {std::array{DirtyKey("a"), DirtyKey("b")},
                           std::array{DirtyChunkKey("t", "a"), DirtyChunkKey("t", "b")}}) {
    // Called for the steps of a scan. Meeting the second key would fail the test, so the handler
    // has to stop at the first marker instead of walking through them all.
    db->fail_scan = [&](const std::string& key) {
      EXPECT_NE(key, keys[1]);
      return false;
    };
    for (const std::string& key : keys) ASSERT_TRUE(db->Put({}, key, "").ok());
    EXPECT_TRUE(is_dirty());
    // Both go, or the second round could find a marker of the first kind and prove nothing about
    // its own.
    for (const std::string& key : keys) ASSERT_TRUE(db->Delete({}, key).ok());
  }
  // When the scan itself fails the answer is dirty, so a failing disk is not mistaken for having
  // nothing left to send.
  db->fail_scan = [](const std::string&) { return true; };
  EXPECT_TRUE(is_dirty());
}

TEST_F(EngineHandlersTest, GivesTheNewestLogLinesWhateverBytesTheyHold) {
  LOG(INFO) << "first";
  // The byte \xff can't occur in UTF-8, which a protobuf string is meant to hold. The check below
  // therefore looks only at the start of the line and leaves open what becomes of the byte.
  LOG(INFO) << "second \xff";
  const auto two = Call<calls::LoadLogMessages>("max_messages: 2").value();
  ASSERT_EQ(two.messages_size(), 2);
  EXPECT_THAT(two.messages(0).message(), ::testing::StartsWith("second "));
  EXPECT_EQ(two.messages(1).message(), "first");
  // A negative maximum sets no limit of two or fewer: further log lines come back as well.
  EXPECT_GT(Call<calls::LoadLogMessages>("max_messages: -1").value().messages_size(), 2);
}

TEST_F(EngineHandlersTest, KeepsMetricsForUpload) {
  // The call succeeds although one name is refused. Only that metric is dropped, and the others
  // are kept.
  EXPECT_TRUE(Call<calls::RecordMetrics>(R"(metrics { name: "no-good" } metrics { name: "good" }
                                            clientperf_metrics { time: 2 })"));
  proto::api::RecordMetricsRequest request;
  engine.application->metrics()->TakeRequest(&request);
  ASSERT_EQ(request.metrics_size(), 1);
  EXPECT_EQ(request.metrics(0).name(), "good");
  EXPECT_EQ(request.clientperf_metrics().at(0).time(), 2);
}

TEST_F(EngineHandlersTest, DownloadsByASecretPathAlone) {
  service.server().Script("/2/get-object", {.status = 500});
  EXPECT_FALSE(Call<calls::DownloadObject>("secret_path: 'key' user_action_id: 'open'"));
  auto sent = Sent<proto::api::ObjectRequest>("/2/get-object");
  // Removed so that the exact comparison below needn't know its value.
  sent.clear_device_version();
  EXPECT_EQ(sent.ShortDebugString(),
            R"(secret_path: "key" user_initiated: false user_action_id: "open")");

  // The scripted 500 is used up, so the service now looks up the path in its own data and finds
  // the far thread.
  EXPECT_EQ(Call<calls::DownloadObject>("secret_path: 'key'").value().id(), ids["far"]);
  EXPECT_EQ(changes.data().threads().at(0).title(), "Far");
  // A downloaded root counts as checksummed at once, without a checksum call of its own.
  EXPECT_TRUE(engine.database->IsRootIdChecksummed(ids["far"]));
}

TEST_F(EngineHandlersTest, ADownloadGoesByTheAnsweredId) {
  // The request names a document and the answer a thread. The thread is what gets loaded, even
  // though id_type says FOLDER, and both ids are reported as changed.
  Download("id: $document", "id: $thread id_type: FOLDER");
  EXPECT_THAT(changes.ids(), UnorderedElementsAre(ids["thread"], ids["document"]));
  EXPECT_EQ(changes.data().threads().at(0).title(), "Travel plans");

  // None of these leads to a stored object. The last is a proper thread id, but the scripted
  // answer brings no data for it and the database doesn't have it.
  for (const std::string id : {"''", "'x'", "'s:a;b'", "'navigation:home'", "$far"}) {
    Download("id: 'y'", "id: " + id);
    EXPECT_THAT(changes.ids(), IsEmpty()) << id;
  }
  // With an error, only its message is passed on, and request_access is dropped. Without one, as
  // in the next case, request_access does reach the caller.
  EXPECT_EQ(Download("id: $chat", "error { message: 'No' } request_access: true"),
            R"(error_message: "No")");
  EXPECT_EQ(Download("id: $chat", "id: 'x' request_access: true"),
            R"(id: "x" request_access: true)");
  EXPECT_THAT(changes.ids(), IsEmpty());
}

TEST_F(EngineHandlersTest, WhatWasRefusedDoesNotCountAsLoaded) {
  const auto is_safe = [&] {
    return Call<calls::IsSafeToOpen>("object_id: $far").value().safe_to_open();
  };
  for (const std::string refusal : {"request_access: true", "error { message: 'No' }"}) {
    SCOPED_TRACE(refusal);
    Download("id: $far", "id: $far " + refusal);
    EXPECT_FALSE(is_safe());
    Answer("/2/load-object", "id: $far " + refusal);
    // The result is left unchecked, since what matters is only whether the thread counts as loaded
    // afterwards.
    Call<calls::LoadObject>("id: $far stage: COMPLETE");
    EXPECT_FALSE(is_safe());
  }
  // The field is present here but false, so it is the value that makes a refusal and not the
  // presence of the field.
  Download("id: $far", "id: $far request_access: false");
  EXPECT_TRUE(is_safe());
}

TEST_F(EngineHandlersTest, LoadsAnObjectUpToTheStage) {
  EXPECT_EQ(Call<calls::LoadObject>("id: $far stage: COMPLETE").value().object_id(), ids["far"]);
  EXPECT_EQ(changes.data().threads().at(0).title(), "Far");
  // No object on the service has this path, so the call fails.
  EXPECT_FALSE(Call<calls::LoadObject>("secret_path: 'wrong' stage: FIRST_CHUNK_APPLIED"));
}

TEST_F(EngineHandlersTest, WithoutAnApplicationOnlyTheLocalOnesWork) {
  // Has the database but a null application. The handlers that need the service must return false
  // here, while metrics and stored data still work.
  Handlers alone(engine.database.database.get(), nullptr);
  for (const auto& [handler, works] : {std::pair{calls::UPDATE_INBOX, false},
                                       {calls::CHECKSUM_OBJECT, false},
                                       {calls::DOWNLOAD_OBJECT, false},
                                       {calls::LOAD_OBJECT, false},
                                       {calls::RECORD_METRICS, true},
                                       {calls::LOAD_DATA, true}}) {
    std::string response;
    EXPECT_EQ(alone.Call(handler, "[]", &response, &changes, true), works) << handler;
  }
}

}  // namespace
}  // namespace syncer
