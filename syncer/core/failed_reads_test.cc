// A read that fails, or gives a damaged record, must not decide what is written.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "api.pb.h"
#include "rollouts.pb.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/store/records.h"
#include "testing/from_text.h"
#include "testing/settable_clock.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

using proto::api::SyncerResponse;
using ::testing::ElementsAre;

const std::string kThread = TestId(proto::id::THREAD, 1);
// Has no document or sections, and shows whether a step meant for kThread touches its neighbour.
const std::string kOther = TestId(proto::id::THREAD, 2);
const std::string kDocument = TestId(proto::id::DOCUMENT, 1);
const std::string kRow = TestId(proto::id::SECTION, 1);
const std::string kColumn = TestId(proto::id::SECTION, 2);

// The checksum is the hash of the id times the version, wrapping on overflow, so it depends on
// both: version 2 carries twice the checksum of version 1.
std::string Header(const std::string& id, int version) {
  return " id: '" + id + "' sequence: " + std::to_string(version) +
         " part_checksum: " + std::to_string(std::hash<std::string>()(id) * version) + " ";
}

// The position follows the version, so a newer copy differs from the older one in its content too.
std::string ThreadText(const std::string& id, int version) {
  return "threads {" + Header(id, version) + "inbox_position: " + std::to_string(version) + "} ";
}

std::string SectionText(const std::string& id, int version, const std::string& more) {
  return "sections {" + Header(id, version) + "thread_id: '" + kThread + "' document_id: '" +
         kDocument + "' " + more + "} ";
}

// The id of a cell is built from those of its row and column, which are also its parents, in the
// same order.
std::string CellText(int version) {
  return "document_cell_sections { thread_id: '" + kThread + "' document_id: '" + kDocument +
         "' cell_sections {" + Header("s:" + kRow + ";" + kColumn, version) + "parents { ids: ['" +
         kRow + "', '" + kColumn + "'] } } } ";
}

// The key is the same for all versions, so that a manifest meets the stored one of another
// version.
std::string Manifest(int version) {
  return "parcels { type: ELEMENT_RESOURCE_MANIFEST key: 'element' data: 'x' version: '" +
         std::to_string(version) + "' } ";
}

bool Apply(TestDatabase& database, const std::string& response) {
  // New for each call, so that a step done again starts without the changes of the failed try.
  Changes changes(Changes::kServiceAnswer);
  return database->ApplySyncerResponse(FromText<SyncerResponse>(response), &changes,
                                       Source::PARTIAL);
}

// The state that most tests start from: all at version 1 but the manifest, which is at 5 to leave
// room for an older one, 4, and a newer one, 6.
void Fill(TestDatabase& database) {
  ASSERT_TRUE(Apply(database, "payloads { min_updated_usec: 1 " + ThreadText(kThread, 1) +
                                  ThreadText(kOther, 1) + SectionText(kRow, 1, "position: 'a'") +
                                  SectionText(kColumn, 1, "position: 'b'") + CellText(1) +
                                  Manifest(5) + "documents {" + Header(kDocument, 1) +
                                  "root_id: '" + kThread + "' } }"));
}

// Goes to the database directly, so a test can plant records that the code under test would not
// write.
void Put(TestDatabase& database, const std::string& key, const std::string& value) {
  ASSERT_TRUE(database.db->Put(leveldb::WriteOptions(), key, value).ok());
}

std::map<std::string, std::string> Dump(TestDatabase& database) {
  std::map<std::string, std::string> all;
  ScanPrefix(database.db, "", [&](const leveldb::Slice& key, const leveldb::Slice& value) {
    // Dumps of separate databases are compared, and the client_id must not make them differ.
    if (key != Preferences::Key("client_id")) all[key.ToString()] = value.ToString();
    return true;
  });
  return all;
}

using Step = std::function<bool(TestDatabase&)>;

Step Answer(const std::string& response) {
  // Copies the text, since the step is run after the argument, often a temporary, may be gone.
  return [=](TestDatabase& database) { return Apply(database, response); };
}

// Fails each read of the step in turn. A step that reports it is done again, as its caller would:
// either way the store must end as if nothing had failed.
void ExpectNoReadDecides(const Step& prepare, const Step& step) {
  const SettableClock clock;
  std::map<std::string, std::string> expected;
  // The pass at -1 fails nothing: it counts the reads and takes down the expected state. If it
  // counts 3, the passes 0, 1 and 2 follow, and each fails one of them in a new store.
  for (int failing = -1, reads = 0; failing < reads; ++failing) {
    TestDatabase database;
    Fill(database);
    ASSERT_TRUE(prepare == nullptr || prepare(database));
    int count = 0;
    std::string failed_key;
    // Single reads and scans share the counter, so failing picks from both in the order in which
    // they come. The count goes on rising, so no second read fails in the same pass.
    database.db->fail_read = database.db->fail_scan = [&](const std::string& key) {
      if (count++ != failing) return false;
      failed_key = key;
      return true;
    };
    const bool done = step(database);
    // The second try and the dump must read undisturbed, and the function refers to variables that
    // end with this pass.
    database.db->fail_read = database.db->fail_scan = nullptr;
    // Without a failed read the step must succeed at once; otherwise it gets one more try.
    ASSERT_TRUE(done || (failing >= 0 && step(database))) << failed_key;
    if (failing < 0) {
      reads = count;
      expected = Dump(database);
    }
    ASSERT_EQ(Dump(database), expected) << "failed: " << failed_key;
  }
}

TEST(FailedReadsTest, OfAnEdit) {
  ExpectNoReadDecides(nullptr, [](TestDatabase& database) {
    Changes changes(Changes::kServiceAnswer);
    // The version stays at 1 while the position goes from 1 to 9, as in an edit made here and not
    // a copy from the service.
    return database->Write(FromText<Thread>(Header(kThread, 1) + "inbox_position: 9 dirty: 7"),
                           &changes);
  });
}

// Moves the row below the column.
bool EditRow(TestDatabase& database) {
  Changes changes(Changes::kServiceAnswer);
  // Fill put the row first, at 'a' against the column's 'b'. Here it gets the column as its parent
  // and comes second in the list.
  return database->storage()->UpdateFromEditor(
      kThread, kDocument,
      FromText<DocumentData>("sections { id: '" + kRow + "' sequence: 1 parents { ids: '" +
                             kColumn + "' } }"),
      &changes, {kColumn, kRow},
      FromText<proto::rollouts::RolloutState>("syncer_position_path_update: true"));
}

TEST(FailedReadsTest, OfTheEditor) { ExpectNoReadDecides(nullptr, EditRow); }

TEST(FailedReadsTest, OfAnAnswer) {
  const std::string root = "root_id: '" + kThread + "' ";
  // Newer copies of a thread and a cell, a manifest older than the stored 5, tombstones for
  // sections and for cells, a rebuild of checksums and a change of a marker.
  for (const std::string& response : {
           "payloads {" + ThreadText(kThread, 2) + CellText(2) + "}",
           "payloads {" + Manifest(4) + "}",
           "group_tombstones {" + root + "tombstone_type: ALL group_id_type: SECTION }",
           "group_tombstones {" + root + "tombstone_type: ALL group_id_type: CELL_SECTION }",
           "rebuild_checksums_for_root {" + root + "group_id_types: THREAD cell_sections: true }",
           "group_marker_updates {" + root +
               "group_data { id_type: SECTION checksum_marker_sequence: 3 } }",
       }) {
    SCOPED_TRACE(response);
    ExpectNoReadDecides(nullptr, Answer(response));
  }
}

TEST(FailedReadsTest, OfARebuildOfTheLists) {
  const Step add_stale_entry = [](TestDatabase& database) {
    // Fill stores no thread of this name, so the list starts out with an entry that has no object.
    Put(database, IndexKey("Thread/all", "", "stale"), "stale");
    return true;
  };
  ExpectNoReadDecides(add_stale_entry, [](TestDatabase& database) {
    return database->RebuildIndexesForType(proto::id::THREAD);
  });
  ExpectNoReadDecides(add_stale_entry, [](TestDatabase& database) {
    Changes changes(Changes::kLocalStep);
    return database->RebuildIndexes(&changes);
  });
}

TEST(FailedReadsTest, OfAResync) {
  ExpectNoReadDecides(nullptr, [](TestDatabase& database) {
    return database->ForceResyncForType(proto::id::THREAD);
  });
}

TEST(FailedReadsTest, OfAManifestThatIsDone) {
  const Parcel parcel = FromText<Payload>(Manifest(5)).parcels(0);
  ExpectNoReadDecides(
      [](TestDatabase& database) {
        // The store holds version 6 by the time version 5 is reported as done, so a failed read of
        // the newer record must not change the outcome.
        Put(database, ParcelKey(Parcel::ELEMENT_RESOURCE_MANIFEST, "element"),
            FromText<Payload>(Manifest(6)).parcels(0).SerializeAsString());
        return true;
      },
      [&](TestDatabase& database) {
        Changes changes(Changes::kServiceAnswer);
        database->FinalizeParcels(parcel, &changes);
        // The step takes its result from changes, so that a failure noted there leads to a second
        // try.
        return !changes.leveldb_write_error();
      });
}

TEST(FailedReadsTest, OfASecondSnapshotAtOneTime) {
  const Step save = [](TestDatabase& database) {
    Changes changes(Changes::kLocalStep);
    return database->storage()->SaveLocalDocumentSnapshot(kDocument, {}, "", &changes);
  };
  // The first save, as preparation, runs undisturbed; the second finds its snapshot there, and
  // only its reads fail.
  ExpectNoReadDecides(save, save);
}

// An edit, claimed for an upload.
bool Claim(TestDatabase& database, proto::api::SavePayloadsRequest* request) {
  database.Store(FromText<Thread>(Header(kThread, 1) + "dirty: 7 secret_path: 'secret'"));
  Changes changes(Changes::kLocalStep);
  return database->FillSavePayloadsRequest(request, &changes);
}

TEST(FailedReadsTest, OfTheEndOfAnUpload) {
  proto::api::SavePayloadsRequest request;
  const Step claim = [&](TestDatabase& database) {
    // All passes share one request, and each claims anew, so what the last pass left must go
    // first.
    request.Clear();
    return Claim(database, &request);
  };
  // Here the upload ends without an answer; below it ends with one that brings version 2 of the
  // thread and the cell.
  ExpectNoReadDecides(claim,
                      [](TestDatabase& database) { return database->RestorePendingObjects(); });
  ExpectNoReadDecides(claim, [&](TestDatabase& database) {
    Changes changes(Changes::kServiceAnswer);
    return database->ApplySavePayloadsResponse(
        request,
        FromText<SyncerResponse>("payloads {" + ThreadText(kThread, 2) + CellText(2) + "}"),
        &changes);
  });
}

TEST(FailedReadsTest, NoUploadGoesWithoutItsSecretPath) {
  TestDatabase database;
  Fill(database);
  ASSERT_TRUE(EditRow(database));
  // The edit is in a section, but the secret path belongs to the thread, and only the thread's
  // record can't be read.
  database.db->fail_read = [](const std::string& key) { return key == ObjectKey(kThread); };
  proto::api::SavePayloadsRequest request;
  Changes changes(Changes::kLocalStep);
  EXPECT_FALSE(database->FillSavePayloadsRequest(&request, &changes));
  // The edit must still be waiting, so that a later upload can take it.
  EXPECT_TRUE(database->IsDirty());
}

TEST(FailedReadsTest, AOneTimeStepWaitsForTheNextStart) {
  TestDatabase database;
  Fill(database);
  Changes changes(Changes::kLocalStep);
  ASSERT_TRUE(database->storage()->SaveLocalDocumentSnapshot(kDocument, {}, "", &changes));
  const auto before = Dump(database);
  database.Open();
  // Set between Open and Start, so that the start itself can't read the preferences. It must
  // succeed all the same and leave the store as it was.
  database.db->fail_read = [](const std::string& key) {
    return key.starts_with(kPreferencePrefix);
  };
  EXPECT_TRUE(database.Start());
  EXPECT_EQ(Dump(database), before);

  const std::string marker = Preferences::Key("parcels_initialized");
  Put(database, marker, "");
  database.Open();
  // The scan breaks off at the document. The marker, emptied above, must stay empty, or the step
  // would count as done.
  database.db->fail_scan = [](const std::string& key) { return key == ObjectKey(kDocument); };
  database->EnableThumbnailParcels();
  EXPECT_EQ(database.Get(marker), "");
}

TEST(FailedReadsTest, WhatCannotBeReadIsNotReportedAsNothing) {
  TestDatabase database;
  EXPECT_TRUE(Apply(database, "payloads { rollout_state { syncer_position_path_update: true } }"));
  database.Restart();
  database.db->fail_read = database.db->fail_scan = [](const std::string&) { return true; };
  // With all reads failing, each answer must be the cautious one: not verified, still dirty, not
  // empty.
  EXPECT_FALSE(database->VerifyChecksums(nullptr, ""));
  EXPECT_TRUE(database->IsDirty());
  EXPECT_FALSE(database->Empty());
  Changes changes(Changes::kLocalStep);
  EXPECT_FALSE(database->checksum()->PromoteFreshRootIds(&changes));

  proto::rollouts::RolloutState flags;
  database->preferences()->GetRolloutState(&flags);
  // The call before this had to do without the stored flag. The next one must find it, so the
  // failed read may not be remembered as the answer.
  database.db->fail_read = nullptr;
  database->preferences()->GetRolloutState(&flags);
  EXPECT_TRUE(flags.syncer_position_path_update());

  const std::string last = ParcelKey(Parcel::ELEMENT_RESOURCE_MANIFEST, "b");
  Put(database, ParcelKey(Parcel::ELEMENT_RESOURCE_MANIFEST, "a"), "");
  Put(database, last, "");
  // The scan gets as far as 'a' and fails at 'b'. The list must then come back empty, not with the
  // one manifest already read.
  database.db->fail_scan = [&](const std::string& key) { return key == last; };
  std::vector<Parcel> manifests;
  EXPECT_FALSE(database->ReadElementResourceManifests(&manifests));
  EXPECT_TRUE(manifests.empty()) << "the files of the other would be cleaned away";
}

TEST(DamagedIdTest, TheRecordHarmsNoOther) {
  const std::pair<const char*, Step> steps[] = {
      {"healing copy", Answer("payloads {" + ThreadText(kThread, 2) + "}")},
      {"tombstone", Answer("group_tombstones { root_id: '" + kThread +
                           "' tombstone_type: ALL group_id_type: THREAD }")},
      {"resync",
       [](TestDatabase& database) { return database->ForceResyncForType(proto::id::THREAD); }},
  };
  // The damaged record claims first no id at all, then that of a sound thread, whose entries a
  // step would hit if it went by the id in the record.
  for (const std::string& damaged_id : {std::string(), kOther}) {
    for (const auto& [name, step] : steps) {
      SCOPED_TRACE(name + (" '" + damaged_id + "'"));
      TestDatabase database;
      Fill(database);
      Thread thread;
      ASSERT_TRUE(database->LoadObject(kThread, &thread, false));
      thread.set_id(damaged_id);
      // The root stays right, so steps that go by the root still reach this record.
      thread.set_root_id(kThread);
      Put(database, ObjectKey(kThread), thread.SerializeAsString());
      // Gives kOther a dirty entry, which a step gone astray could clear.
      database.Store(FromText<Thread>(Header(kOther, 1) + "inbox_position: 1 dirty: 7"));

      EXPECT_TRUE(step(database));
      EXPECT_TRUE(database.Get(DirtyKey(kOther)));
      EXPECT_TRUE(database.Get(ObjectChecksumKey(kOther)));
      // The tombstone takes away kThread, by its key, and nothing else; the other steps must leave
      // both threads in the list.
      if (name == std::string("tombstone")) {
        EXPECT_THAT(database.Ids("Thread/all"), ElementsAre(kOther));
      } else {
        EXPECT_THAT(database.Ids("Thread/all"), ElementsAre(kThread, kOther));
      }
    }
  }
}

TEST(DamagedIdTest, AnEditStaysWithItsSection) {
  TestDatabase database;
  Fill(database);
  const std::optional<std::string> column = database.Get(ObjectKey(kColumn));
  // The row's key now holds a record with the column's id. An edit saved under that id would
  // overwrite the column, which must come out unchanged.
  Put(database, ObjectKey(kRow), *column);
  EXPECT_TRUE(EditRow(database));
  EXPECT_EQ(database.Get(ObjectKey(kColumn)), column);
}

}  // namespace
}  // namespace syncer::testing
