/*
 * Checks, against a test database, what group tombstones and checksum rebuilds remove from the
 * store and from memory. Tests first store objects or rows, then feed a response in protobuf text
 * format through ApplySyncerResponse. Apply does this and returns the ids reported as tombstoned;
 * what is left is read back from lists, records or chunk keys. The order of the setup matters: a
 * copy without edits is stored before an edited one, as an edited object alone would not enter the
 * checksums that a tombstone consults.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <leveldb/write_batch.h>

#include "api.pb.h"
#include "autocomplete.pb.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "testing/from_text.h"
#include "testing/settable_clock.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

using proto::api::SyncerResponse;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Begins with AAA. The scan under a root looks for the first three characters of its id, which is
// how it finds temp:C:AAAeditor below.
const std::string kThread = TestId(proto::id::THREAD, 1);

// The type is the enum value's name, as text format takes it. The space at the end lets several
// results be joined into one response.
std::string Tombstone(const std::string& root_id, const std::string& type) {
  return "group_tombstones { root_id: '" + root_id +
         "' tombstone_type: ALL group_id_type: " + type + " } ";
}

class StorageTombstoneTest : public ::testing::Test {
 protected:
  // Returns what the user interface is told to forget.
  std::set<std::string> Apply(const std::string& response) {
    // New for each response, so that the returned ids are those of this one alone.
    Changes changes(Changes::kServiceAnswer);
    EXPECT_TRUE(database_->ApplySyncerResponse(FromText<SyncerResponse>(response), &changes,
                                               Source::PARTIAL));
    return changes.tombstoned_rows();
  }

  void StoreRow(const std::string& row_id, const std::string& cell_fields) {
    CellChunk row;
    row.set_thread_id(kThread);
    row.add_rows()->set_row_id(row_id);
    CellChunk::Cell* const cell = row.mutable_rows(0)->add_cells();
    *cell->mutable_cell_section() = FromText<Section>(cell_fields);
    // Set last, as the assignment above replaces the whole section, its id included.
    cell->mutable_cell_section()->set_id("s:" + row_id + ";COLUMN");
    leveldb::WriteBatch batch;
    Changes changes(Changes::kServiceAnswer);
    database_->storage()->WriteCellChunk(kThread, row_id, row, &batch, &changes);
    EXPECT_TRUE(database_.db->Write(leveldb::WriteOptions(), &batch).ok());
  }

  std::vector<std::string> Rows() const {
    std::vector<std::string> ids;
    // The callback gets what follows the prefix in the key, here the row id, in the key order of
    // leveldb.
    ScanPrefix(database_.db, ChunkKeyPrefix(kThread),
               [&](const leveldb::Slice& row_id, const leveldb::Slice&) {
                 ids.push_back(row_id.ToString());
                 return true;
               });
    return ids;
  }

  // Declared before the database, so it is set up first and outlives it.
  const SettableClock clock_;
  TestDatabase database_;
};

TEST_F(StorageTombstoneTest, OnlyWhatTheServiceKnowsOfTheRootGoes) {
  const auto section = [&](const std::string& id, const std::string& thread_id,
                           const std::string& fields) {
    // The position repeats the id, so the lists expected below are in the order of ids.
    database_.Store(FromText<Section>("id: '" + id + "' thread_id: '" + thread_id +
                                      "' document_id: 'D' position_path: '" + id +
                                      "' part_checksum: 1 " + fields));
    return id;
  };
  const std::string older = section(TestId(proto::id::SECTION, 1), kThread, "sequence: 9");
  const std::string same = section(TestId(proto::id::SECTION, 2), kThread, "sequence: 10");
  const std::string elsewhere =
      section(TestId(proto::id::SECTION, 3), TestId(proto::id::THREAD, 2), "sequence: 9");
  const std::string edited = section(TestId(proto::id::SECTION, 4), kThread, "sequence: 9");
  // Stored a second time, now with an edit. The first copy brought it into the checksums, so it is
  // the edit that keeps it, not a missing checksum.
  section(edited, kThread, "sequence: 9 dirty: 12");
  const std::string of_editor = section("temp:C:AAAeditor", kThread, "sequence: 9");
  // Its sequence of 0 is below 10, yet it stays: the checksums don't know it, and TombstoneObject
  // gives up on NotFound.
  const std::string unsent = section("temp:C:AAAunsent", kThread, "");
  // Behind neither scanned prefix, AAA or temp:C:AAA, so the walk doesn't reach it.
  const std::string made_here = section("temp:Csection", kThread, "dirty: 12");
  ASSERT_EQ(database_.Ids("Section/D").size(), 7u);

  // Without the type ALL the sequences decide: 9 is below 10 and goes, 10 is not and stays.
  EXPECT_THAT(
      Apply("group_tombstones { root_id: '" + kThread + "' group_id_type: SECTION sequence: 10 }"),
      ElementsAre(older, of_editor));
  EXPECT_THAT(database_.Ids("Section/D"), ElementsAre(same, elsewhere, edited, unsent, made_here));
  // ALL ignores the sequence, so the section with 10 goes too. Edits, unknown checksums and other
  // roots still protect the rest.
  EXPECT_THAT(Apply(Tombstone(kThread, "SECTION")), ElementsAre(same));
  EXPECT_THAT(database_.Ids("Section/D"), ElementsAre(elsewhere, edited, unsent, made_here));
  EXPECT_EQ(database_.Get(ObjectKey(same)), std::nullopt);
  // A kind of which no objects are stored.
  EXPECT_THAT(Apply(Tombstone(kThread, "USER_SESSION")), IsEmpty());
}

TEST_F(StorageTombstoneTest, RowsGoWithoutTheirEdits) {
  StoreRow("ROW1", "sequence: 1 part_checksum: 1");
  StoreRow("ROW2", "sequence: 1 part_checksum: 2");
  // The edit comes on top of a confirmed row, as for the section above.
  StoreRow("ROW2", "sequence: 1 part_checksum: 2 dirty: 12");
  Apply("group_tombstones { root_id: '" + kThread + "' group_id_type: CELL_SECTION sequence: 9 }");
  EXPECT_THAT(Rows(), ElementsAre("ROW1", "ROW2")) << "rows have no sequence of their own";

  // The walk ends where it can't write, and reports it.
  database_.db->fail_write = [](int) { return true; };
  // Apply expects success, so the failing response goes to the database directly.
  Changes changes(Changes::kServiceAnswer);
  EXPECT_FALSE(database_->ApplySyncerResponse(
      FromText<SyncerResponse>(Tombstone(kThread, "CELL_SECTION")), &changes, Source::PARTIAL));
  database_.db->fail_write = nullptr;
  // The failed batch removed nothing, so the repeated tombstone still finds ROW1. ROW2 is kept by
  // its marker for unsent edits.
  Apply(Tombstone(kThread, "CELL_SECTION"));
  EXPECT_THAT(Rows(), ElementsAre("ROW2"));
}

// The service lost track of an upload: its text is only here.
TEST_F(StorageTombstoneTest, ARebuildDoesNotConfirmWhatTheServiceNeverSaw) {
  const auto section = [&](const std::string& id, const std::string& fields) {
    database_.Store(FromText<Section>("id: '" + id + "' thread_id: '" + kThread +
                                      "' document_id: 'D' " + fields));
    return id;
  };
  section("temp:C:AAAknown", "sequence: 1 part_checksum: 1");
  const std::string unseen = section("temp:C:AAAunseen", "");
  StoreRow("ROW1", "sequence: 1 part_checksum: 2");
  StoreRow("ROW2", "");
  Apply("rebuild_checksums_for_root { root_id: '" + kThread +
        "' group_id_types: SECTION cell_sections: true }");
  // Made of the 1 of the known section and the 2 of ROW1. The other two have no sequence, and the
  // rebuild takes only sequences above 0.
  EXPECT_EQ(database_->CombinedRootChecksum(), 3u);
  Apply(Tombstone(kThread, "SECTION") + Tombstone(kThread, "CELL_SECTION"));
  EXPECT_THAT(database_.Ids("Section/D"), ElementsAre(unseen));
  EXPECT_THAT(Rows(), ElementsAre("ROW2"));
}

// What is kept in memory: lists, search and counters.
TEST_F(StorageTombstoneTest, NothingRemindsOfWhatIsGone) {
  const auto id = [](proto::id::Type type) { return "id: '" + TestId(type, 1) + "' sequence: 1 "; };
  Apply("payloads { threads { " + id(proto::id::THREAD) +
        "thread_class: GROUP_CHAT unread_count: 1 inbox_position: 1 inbox_record { "
        "effective_title: 'Plan' sidebar_read_state: UNREAD } } folders { " +
        id(proto::id::FOLDER) + "title: 'Plan' } signals { " + id(proto::id::SIGNAL) +
        "unseen_usec: 1 unread_usec: 1 } contacts { " + id(proto::id::CONTACT) +
        "last_direct_message_usec: 1500000000000000 } company_members { " +
        id(proto::id::COMPANY_MEMBER) + "user_id: 'U' company_id: 'C' } workgroup_members { " +
        id(proto::id::WORKGROUP_MEMBER) + "user_id: 'U' } workgroups { " +
        id(proto::id::WORKGROUP) + "name: 'Plan' } }");
  // A snapshot of the state in memory, so that before and after can each be compared in one step.
  struct Memory {
    size_t found, recent_contacts, unread_signals;
    uint32_t unread_chats, unseen_signals;
    bool company_member, workgroup_member;
    bool operator==(const Memory&) const = default;
  };
  const auto memory = [&] {
    LocalIndexes* const indexes = database_->local_indexes();
    autocomplete::Results results;
    indexes->autocomplete()->Search("plan", &results, ~uint32_t{autocomplete::WITH_TABLE});
    size_t found = 0;
    for (const auto& group : results.results()) found += group.entries_size();
    std::string member_id;
    return Memory{found,
                  database_.Ids("Contact/recent").size(),
                  database_.Ids("Signal/unread").size(),
                  indexes->NumUnreadChats(),
                  indexes->SignalsNumUnseen(),
                  indexes->IsCompanyMember("U", "C"),
                  indexes->GetWorkgroupMemberIdForUser("U", &member_id)};
  };
  // The three found are the thread by its effective title, the folder by its title and the
  // workgroup by its name.
  EXPECT_EQ(memory(), (Memory{3, 1, 1, 1, 1, true, true}));
  std::string tombstones;
  for (const proto::id::Type type :
       {proto::id::THREAD, proto::id::FOLDER, proto::id::SIGNAL, proto::id::CONTACT,
        proto::id::COMPANY_MEMBER, proto::id::WORKGROUP_MEMBER, proto::id::WORKGROUP}) {
    // Each of these objects is its own root, so its id serves as the root id of its tombstone.
    tombstones += Tombstone(TestId(type, 1), proto::id::Type_Name(type));
  }
  EXPECT_EQ(Apply(tombstones).size(), 7u);
  // Memory() is value-initialized: all counts are 0 and both memberships false.
  EXPECT_EQ(memory(), Memory());
}

}  // namespace
}  // namespace syncer::testing
