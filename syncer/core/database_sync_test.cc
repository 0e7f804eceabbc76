/*
 * Feeds a test database service responses written as text, then checks what its store holds and
 * which requests it builds from that. The fixture parses a response, applies it with a fresh
 * change record and hands back the database's verdict; the tests then read objects, preferences,
 * lists or request messages. Some tests make writes fail through the store's hook, and some
 * restart the database before reading, so that the answer has to come from what was stored.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "api.pb.h"
#include "syncer/core/search/autocomplete.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/preferences.h"
#include "testing/from_text.h"
#include "testing/settable_clock.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

using proto::api::SyncerResponse;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

const std::string kThread = TestId(proto::id::THREAD, 1);
const std::string kSheet = TestId(proto::id::SECTION, 1);
const std::string kRow = TestId(proto::id::SECTION, 2);
const std::string kColumn = TestId(proto::id::SECTION, 3);
// A cell's id is made of the ids of its row and its column, in the same order in which the
// responses below list them as parents.
const std::string kCell = "s:" + kRow + ";" + kColumn;

// Message n gets the checksum 1 << n, so that each has a bit of its own in the XOR of its root:
// message 1 adds 2, message 3 adds 8. The shift is done in int, so the number has to stay below
// 31.
std::string Message(int number, int sequence) {
  return "messages { id: '" + TestId(proto::id::MESSAGE, number) + "' root_id: '" + kThread +
         "' sequence: " + std::to_string(sequence) +
         " part_checksum: " + std::to_string(1 << number) + " }";
}

class DatabaseSyncTest : public ::testing::Test {
 protected:
  // The default source matters for positions: a first min_updated_usec is taken from PARTIAL but
  // not from BACKLOG.
  bool Apply(const std::string& response, Source_Type source = Source::PARTIAL) {
    return Apply(FromText<SyncerResponse>(response), source);
  }
  // Each call gets its own Changes, so nothing noted for one response can carry over into the
  // next.
  bool Apply(const SyncerResponse& response, Source_Type source) {
    Changes changes(source);
    return database_->ApplySyncerResponse(response, &changes, source);
  }

  std::string Preference(const std::string& name) const {
    return database_->preferences()->Get(name);
  }

  // GoogleTest builds a new fixture for each test, so no test sees what another one stored.
  TestDatabase database_;
};

// Refuses one write of the response after another, each time on a fresh database. Whatever write
// is lost, the database must not report success or store a position unless all objects of the
// response are there. The next request starts from the stored position, so one that ran ahead
// would leave the missing objects out for good.
TEST(DatabasePositionsTest, NoPositionRunsAheadOfItsObjects) {
  const std::string setup = "payloads { threads { id: '" + kThread +
                            "' sequence: 1 part_checksum: 1 } " + Message(1, 1) + Message(2, 1) +
                            " }";
  // The tombstone at sequence 2 takes away messages 1 and 2, which the setup stored at sequence 1,
  // while message 3 comes with sequence 2 and stays. The response also holds a checksum rebuild, a
  // cell and a parcel, so that the different kinds of writes all get their turn to fail.
  const auto response = FromText<SyncerResponse>(
      "group_tombstones { root_id: '" + kThread + "' group_id_type: MESSAGE sequence: 2 }" +
      "rebuild_checksums_for_root { root_id: '" + kThread + "' group_id_types: THREAD " +
      "group_id_types: MESSAGE group_id_types: SECTION cell_sections: true } payloads { " +
      Message(3, 2) + " sections { id: '" + kRow + "' thread_id: '" + kThread +
      "' sequence: 2 part_checksum: 16 } sections { id: '" + kColumn + "' thread_id: '" + kThread +
      "' sequence: 2 part_checksum: 32 } " + "document_cell_sections { thread_id: '" + kThread +
      "' cell_sections { id: '" + kCell + "' parents { ids: '" + kRow + "' ids: '" + kColumn +
      "' } sequence: 2 part_checksum: 64 } }" +
      "parcels { type: THUMBNAIL key: 'parcel' version: '1' data: 'image' } " +
      "min_updated_usec: 7 backlog_updated_usec: 8 }");

  // The number of writes isn't known beforehand: 1 lets the first pass run, and each pass then
  // counts anew. If the passes count 3 writes, the loop tries 0, 1 and 2 and ends.
  for (int failing = 0, writes = 1; failing < writes; ++failing) {
    SCOPED_TRACE(failing);
    TestDatabase database;
    const auto apply = [&](const SyncerResponse& applied) {
      Changes changes(Changes::kServiceAnswer);
      return database->ApplySyncerResponse(applied, &changes, Source::PARTIAL);
    };
    // Asks for the whole outcome at once: the old messages gone, the new objects and the parcel
    // there, and the stored checksums in agreement with the objects.
    const auto holds_everything = [&] {
      syncer::Message message;
      Section section;
      Parcel parcel;
      return !database->LoadObject(TestId(proto::id::MESSAGE, 1), &message, false) &&
             !database->LoadObject(TestId(proto::id::MESSAGE, 2), &message, false) &&
             database->LoadObject(TestId(proto::id::MESSAGE, 3), &message, false) &&
             database->LoadCellSection(kCell, &section) &&
             database->ReadParcel(Parcel::THUMBNAIL, "parcel", &parcel) &&
             database->VerifyChecksums(nullptr, "");
    };
    ASSERT_TRUE(apply(FromText<SyncerResponse>(setup)));

    // Taken after the setup, so that only writes of the response are counted and refused. With a
    // start of 4, the pass for 2 refuses the write numbered 6.
    const int start = database.db->writes();
    database.db->fail_write = [&](int write) { return write == start + failing; };
    const bool applied = apply(response);
    // The hook has to go before the response is repeated below, since that second attempt must be
    // able to write.
    database.db->fail_write = nullptr;
    writes = database.db->writes() - start;
    const bool has_position = !database->preferences()->Get("min_updated_usec").empty() ||
                              !database->preferences()->Get("backlog_updated_usec").empty();
    // Reads as: if anything is missing, then neither success nor a position may have been given. A
    // failed write that cost nothing the response brought is allowed.
    EXPECT_TRUE(holds_everything() || !(applied || has_position));

    // The service repeats itself, and nothing is missing in the end.
    EXPECT_TRUE(apply(response));
    EXPECT_TRUE(holds_everything());
    // Both positions are there only now in the passes that held them back, which shows that a
    // failure delays them but doesn't lose them.
    EXPECT_EQ(database->preferences()->Get("min_updated_usec"), "7");
    EXPECT_EQ(database->preferences()->Get("backlog_updated_usec"), "8");
  }
}

// A position from the backlog is dropped while there is none from the inbox, and the database
// still counts as empty. Once the inbox has set 6, the backlog may move it on to 7 and add its own
// position, 4.
TEST_F(DatabaseSyncTest, OnlyTheInboxSetsTheFirstPosition) {
  EXPECT_TRUE(database_->Empty());
  EXPECT_TRUE(Apply("payloads { min_updated_usec: 5 }", Source::BACKLOG));
  EXPECT_TRUE(database_->Empty());
  proto::api::PartialRequest request;
  database_->FillPartialRequest(&request);
  // The whole text is compared, so that a position set to any value, even zero, would show.
  EXPECT_EQ(request.ShortDebugString(), "use_recipe3: true");

  EXPECT_TRUE(Apply("payloads { min_updated_usec: 6 }", Source::PARTIAL));
  EXPECT_TRUE(Apply("payloads { min_updated_usec: 7 backlog_updated_usec: 4 }", Source::BACKLOG));
  // The positions have to be read back from the store, not from memory.
  database_.Restart();
  EXPECT_FALSE(database_->Empty());
  database_->FillPartialRequest(&request);
  EXPECT_EQ(request.min_updated_usec(), 7);
  proto::api::BacklogRequest backlog_request;
  database_->FillBacklogRequest(&backlog_request);
  EXPECT_EQ(backlog_request.backlog_updated_usec(), 4);
}

// A root counts as checksummed when the XOR of its parts equals what the service said of it. All
// three threads come to 9, so only the first matches; 8 and 0 don't.
TEST_F(DatabaseSyncTest, ARootThatMatchesTheServiceIsChecksummed) {
  const auto thread = [](int number, const std::string& service_checksum) {
    return "payloads { threads { id: '" + TestId(proto::id::THREAD, number) +
           "' sequence: 1 part_checksum: 9 recipe3_root_checksum: " + service_checksum + " } }";
  };
  EXPECT_TRUE(Apply(thread(1, "9")));
  EXPECT_TRUE(Apply(thread(2, "8")));
  EXPECT_TRUE(Apply(thread(3, "0")));
  EXPECT_TRUE(database_->IsRootIdChecksummed(TestId(proto::id::THREAD, 1)));
  EXPECT_FALSE(database_->IsRootIdChecksummed(TestId(proto::id::THREAD, 2)));
  EXPECT_FALSE(database_->IsRootIdChecksummed(TestId(proto::id::THREAD, 3)));
  // The service's checksum can also come without objects. It replaces the 8 from before, and the 9
  // already stored now matches.
  EXPECT_TRUE(Apply("root_checksums { id: '" + TestId(proto::id::THREAD, 2) +
                    "' recipe3_root_checksum: 9 }"));
  EXPECT_TRUE(database_->IsRootIdChecksummed(TestId(proto::id::THREAD, 2)));
}

// A match is believed only for a time. An earlier answer of 8 doesn't count as one, and the 9 that
// follows does.
TEST_F(DatabaseSyncTest, WhatTheServiceSaidOfARootIsForgottenInTime) {
  constexpr int64_t kSecond = 1000000;
  // Set up before the first response, so that the times noted with the answers come from this
  // clock too.
  SettableClock clock;
  EXPECT_TRUE(Apply("payloads { threads { id: '" + kThread + "' sequence: 1 part_checksum: 9 } }"));
  EXPECT_FALSE(database_->RootIdIsChecksummed(kThread));
  EXPECT_TRUE(Apply("root_checksums { id: '" + kThread + "' recipe3_root_checksum: 8 }"));
  EXPECT_FALSE(database_->RootIdIsChecksummed(kThread));
  EXPECT_TRUE(Apply("root_checksums { id: '" + kThread + "' recipe3_root_checksum: 9 }"));
  EXPECT_TRUE(database_->RootIdIsChecksummed(kThread));
  clock.Advance(300 * kSecond);
  // An empty response brings nothing about the root, so a change in the result can come only from
  // the time that has passed.
  EXPECT_TRUE(Apply(""));
  EXPECT_TRUE(database_->RootIdIsChecksummed(kThread));
  clock.Advance(60 * kSecond);  // too soon to look again
  EXPECT_TRUE(Apply(""));
  EXPECT_TRUE(database_->RootIdIsChecksummed(kThread));
  // It is now 361 seconds since the match and 61 since the response at 300 seconds, so the
  // database looks again and drops the answer.
  clock.Advance(1 * kSecond);
  EXPECT_TRUE(Apply(""));
  EXPECT_FALSE(database_->RootIdIsChecksummed(kThread));
}

TEST_F(DatabaseSyncTest, ChecksumsDifferUntilTheServicesIsTheSame) {
  EXPECT_FALSE(database_->ChecksumsDiffer());
  EXPECT_TRUE(Apply("payloads { threads { id: '" + kThread + "' sequence: 1 part_checksum: 9 } }"));
  EXPECT_TRUE(database_->ChecksumsDiffer());
  EXPECT_TRUE(Apply("compound_recipe3_checksum: 9"));
  EXPECT_FALSE(database_->ChecksumsDiffer());
  // Zero stands for no answer here and must not replace the 9 that is stored.
  EXPECT_TRUE(Apply("compound_recipe3_checksum: 0"));
  EXPECT_EQ(Preference("compound_recipe3_checksum"), "9");
  // The largest number is one too.
  EXPECT_TRUE(Apply("compound_recipe3_checksum: 18446744073709551615"));
  EXPECT_TRUE(database_->ChecksumsDiffer());
  // A root that the service destroyed counts no more.
  EXPECT_TRUE(Apply("root_ids_to_destroy: '" + kThread + "'"));
  EXPECT_EQ(database_->CombinedRootChecksum(), 0u);
  // No payload comes with this response, so the 9 is what the store had kept: destroying a root
  // takes it out of the sum without erasing its checksum. An id that is in both lists counts
  // again.
  EXPECT_TRUE(Apply("root_ids_to_destroy: '" + kThread + "' root_ids_to_sync: '" + kThread + "'"));
  EXPECT_EQ(database_->CombinedRootChecksum(), 9u);
}

// The request names the secret path of each thread that the uploaded objects touch, once per
// thread, and none for a thread that has no path.
TEST_F(DatabaseSyncTest, AnUploadCarriesTheLinksThatGaveAccess) {
  const std::string linked = TestId(proto::id::THREAD, 2, "BBB");
  EXPECT_TRUE(Apply("payloads { threads { id: '" + kThread + "' secret_path: 'one' sequence: 1 }" +
                    "threads { id: '" + linked + "' secret_path: 'two' sequence: 1 }" +
                    "threads { id: 'CCCAA000001' sequence: 1 } }"));
  proto::api::SavePayloadsRequest request;
  Changes changes(Source::SAVE_PAYLOADS);
  // Nothing is dirty yet, so there is nothing to upload and the call says so.
  EXPECT_FALSE(database_->FillSavePayloadsRequest(&request, &changes));
  // Two sections of the same thread, which must still give one path.
  for (const int number : {1, 2}) {
    database_.Store(FromText<Section>("id: '" + TestId(proto::id::SECTION, number) +
                                      "' thread_id: '" + kThread + "' dirty: 12"));
  }
  database_.Store(FromText<Section>("id: 'CCCAC000001' thread_id: 'CCCAA000001' dirty: 12"));
  // The folder object reaches its thread through object_id and not thread_id, and that thread's
  // link has to be found as well.
  database_.Store(FromText<FolderObject>("id: '" + TestId(proto::id::FOLDER_OBJECT, 1, "DDD") +
                                         "' object_id: '" + linked +
                                         "' object_type: THREAD dirty: 7"));
  request.Clear();
  EXPECT_TRUE(database_->FillSavePayloadsRequest(&request, &changes));
  std::vector<std::string> paths;
  for (const auto& path : request.secret_paths()) {
    paths.push_back(path.thread_id() + " " + path.secret_path());
  }
  EXPECT_THAT(paths, ElementsAre(kThread + " one", linked + " two"));
  EXPECT_TRUE(request.compress_request());
  EXPECT_EQ(request.client_sequence_id().size(), 32u);
}

// The request carries the service's sequence plus one, as 2 becomes 3 in a later test. At
// 2147483647 one more would overflow an int32, so the number stays. The thread isn't in the store
// and gets its entry all the same.
TEST_F(DatabaseSyncTest, AnActionsSequenceStopsAtTheLargestNumber) {
  const auto response =
      FromText<SyncerResponse>("root_ids_to_sync: '" + kThread + "' load_object_states { id: '" +
                               kThread + "' user_action_sequence: 2147483647 }");
  proto::api::ChecksumRequest request;
  database_->FillSyncRootsChecksumRequest(&request, response, response.load_object_states());
  ASSERT_EQ(request.root_data_size(), 1);
  EXPECT_EQ(request.root_data(0).user_action_sequence(), INT32_MAX);
}

TEST_F(DatabaseSyncTest, AnUploadOfCellsAloneCarriesTheLink) {
  EXPECT_TRUE(
      Apply("payloads { threads { id: '" + kThread + "' secret_path: 'one' sequence: 1 } }"));
  Changes changes(Source::SAVE_PAYLOADS);
  // Neither the row nor the column named in the cell's id is stored, so the link has to be found
  // from the edited cell and its thread alone.
  ASSERT_TRUE(database_->storage()->UpdateFromEditor(
      kThread, TestId(proto::id::DOCUMENT, 1),
      FromText<DocumentData>("sections { id: '" + kCell + "' content {} }"), &changes, {}, {}));
  proto::api::SavePayloadsRequest request;
  ASSERT_TRUE(database_->FillSavePayloadsRequest(&request, &changes));
  ASSERT_EQ(request.secret_paths_size(), 1);
  EXPECT_EQ(request.secret_paths(0).secret_path(), "one");
}

// For a root to sync, the request answers the service's challenge with the checksums of the
// objects it names. The parts have the checksums 1, 2, 4, 8 and 16, so that each can be told apart
// in a sum.
TEST_F(DatabaseSyncTest, RequestsForRootsProveWhatTheServiceChallenges) {
  EXPECT_TRUE(Apply(
      "payloads { threads { id: '" + kThread + "' secret_path: 'path' sequence: 1 " +
      "part_checksum: 1 } " + Message(1, 1) + " sections { id: '" + kRow + "' thread_id: '" +
      kThread + "' sequence: 1 part_checksum: 4 } sections { id: '" + kColumn + "' thread_id: '" +
      kThread + "' sequence: 1 part_checksum: 8 } " + "document_cell_sections { thread_id: '" +
      kThread + "' cell_sections { id: '" + kCell + "' parents { ids: '" + kRow + "' ids: '" +
      kColumn + "' } sequence: 1 part_checksum: 16 } } }"));
  // One challenged id is not in the store, and the state for 'unasked' belongs to no root in
  // root_ids_to_sync. Both must be left out of the request.
  const auto response = FromText<SyncerResponse>(
      "root_ids_to_sync: '" + kThread + "' load_object_states { id: '" + kThread +
      "' user_action_id: 'action' user_action_sequence: 2 challenge_ids: '" + kCell +
      "' challenge_ids: '" + TestId(proto::id::MESSAGE, 1) + "' challenge_ids: 'AAAAD999999' }" +
      "load_object_states { id: 'unasked' }");
  proto::api::ChecksumRequest request;
  database_->FillSyncRootsChecksumRequest(&request, response, response.load_object_states());
  ASSERT_EQ(request.root_data_size(), 1);
  EXPECT_EQ(request.root_data(0).user_action_id(), "action");
  EXPECT_EQ(request.root_data(0).user_action_sequence(), 3);
  std::vector<std::string> elements;
  for (const auto& element : request.root_data(0).element_data()) {
    elements.push_back(element.ShortDebugString());
  }
  // The message comes before the cell although the challenge named the cell first, so the order
  // isn't that of challenge_ids.
  EXPECT_THAT(elements,
              ElementsAre("id: \"" + TestId(proto::id::MESSAGE, 1) + "\" part_checksum: 2",
                          "id: \"" + kCell + "\" part_checksum: 16"));

  proto::api::ChecksumRequest interactive;
  database_->FillInteractiveChecksumRequest(&interactive, kThread);
  EXPECT_TRUE(interactive.interactive_request());
  EXPECT_EQ(interactive.secret_path(), "path");
  // The XOR is 31, with thread, message, row, column and cell counted once each. An object counted
  // twice would cancel its own bit.
  EXPECT_EQ(interactive.root_data(0).checksum(), 1u ^ 2u ^ 4u ^ 8u ^ 16u);

  database_.Store(FromText<syncer::Message>("id: '" + TestId(proto::id::MESSAGE, 9) +
                                            "' thread_id: '" + kThread + "'"));
  // Only the message's id is given, so the path has to be found through the thread that the
  // message belongs to.
  proto::api::RestoreVersionRequest restore;
  database_->FillRestoreVersionRequest(&restore, TestId(proto::id::MESSAGE, 9));
  EXPECT_EQ(restore.secret_path(), "path");
  EXPECT_TRUE(restore.revert_to_previous());
}

// A marker tells how far a group was loaded, so it must not be stored when the objects it speaks
// for were not.
TEST_F(DatabaseSyncTest, MarkersComeAfterTheObjects) {
  const std::string markers = "group_marker_updates { root_id: '" + kThread +
                              "' root_metadata { modality: 1 } group_data { id_type: MESSAGE " +
                              "load_object_marker_sequence: 5 } }";
  database_.db->fail_write = [](int) { return true; };
  EXPECT_FALSE(Apply("payloads { " + Message(1, 1) + " } " + markers));
  database_.db->fail_write = nullptr;
  EXPECT_EQ(database_.Get(GroupChecksumKey(kThread, proto::id::MESSAGE)), std::nullopt);
  EXPECT_TRUE(Apply("payloads { " + Message(1, 1) + " } " + markers));
  ChecksumValue group;
  group.ParseFromString(*database_.Get(GroupChecksumKey(kThread, proto::id::MESSAGE)));
  // The hash from message 1 and the marker sit in one record, so writing either must keep the
  // other.
  EXPECT_EQ(group.hash(), 2u);
  EXPECT_EQ(group.load_object_marker_sequence(), 5);
}

// Two contacts stand for the same person and thread, with affinities 1 and 2. When the stronger
// one goes, lookups and score must pass to the one that is left, and when that goes too, to
// nothing.
TEST_F(DatabaseSyncTest, AContactThatGoesLeavesItsPersonToTheOtherOne) {
  const std::string person = TestId(proto::id::USER, 1);
  const std::string ids[] = {TestId(proto::id::CONTACT, 1), TestId(proto::id::CONTACT, 2)};
  const auto contact = [&](int i) {
    return "contacts { id: '" + ids[i] + "' user_id: '" + person + "' thread_id: '" + kThread +
           "' sequence: 1 part_checksum: 1 affinity: " + std::to_string(i + 1) + " }";
  };
  ASSERT_TRUE(Apply("payloads { users { id: '" + person +
                    "' name: 'Ann' sequence: 1 part_checksum: 1 }" + contact(0) + contact(1) +
                    "}"));
  // After this the autocomplete data has to come from the stored contacts and not from the
  // response just applied.
  database_.Restart();
  const auto remove = [&](const std::string& id) {
    EXPECT_TRUE(Apply("group_tombstones { root_id: '" + id +
                      "' group_id_type: CONTACT tombstone_type: ALL }"));
    // The tuple starts with empty strings and zero, so a lookup that finds nothing shows as just
    // that.
    std::tuple<std::string, std::string, double> left;
    database_->autocomplete()->GetContactIdForUserId(person, &std::get<0>(left));
    database_->autocomplete()->GetContactIdForThreadId(kThread, &std::get<1>(left));
    EXPECT_TRUE(database_->autocomplete()->GetEntryScore(person, &std::get<2>(left)));
    return left;
  };
  EXPECT_THAT(remove(ids[1]), ::testing::FieldsAre(ids[0], ids[0], 1));
  EXPECT_THAT(remove(ids[0]), ::testing::FieldsAre("", "", 0));
}

// An object that was uploaded but isn't in the service's answer counts as refused, and the lists
// made from it must let it go.
TEST_F(DatabaseSyncTest, WhatTheServiceRefusedLeavesItsLists) {
  const std::string contact = "temp:" + TestId(proto::id::CONTACT, 1).substr(4);
  database_.Store(FromText<User>("id: '" + database_.user_id + "' company_data { id: 'C' }"));
  database_.Store(FromText<Contact>("id: '" + contact + "' affinity: 1 dirty: 1"));
  database_.Store(FromText<WorkgroupMember>(
      "id: 'temp:" + TestId(proto::id::WORKGROUP_MEMBER, 1).substr(4) + "' user_id: '" +
      database_.user_id + "' workgroup_id: 'W' dirty: 1"));
  EXPECT_THAT(database_.Ids("Contact/sharing"), ElementsAre(contact));
  // This list holds the id of the workgroup, not that of the member object that put it there.
  EXPECT_THAT(database_.Ids("Workgroup/joined"), ElementsAre("W"));
  Changes changes(Source::SAVE_PAYLOADS);
  proto::api::SavePayloadsRequest request;
  ASSERT_TRUE(database_->FillSavePayloadsRequest(&request, &changes));
  // The request is handed back with the answer so that the two can be compared. The empty payloads
  // return neither the contact nor the member.
  ASSERT_TRUE(database_->ApplySavePayloadsResponse(request, FromText<SyncerResponse>("payloads {}"),
                                                   &changes));
  EXPECT_THAT(database_.Ids("Contact/sharing"), IsEmpty());
  EXPECT_THAT(database_.Ids("Workgroup/joined"), IsEmpty());
}

}  // namespace
}  // namespace syncer::testing
