// What the service sends meets what is stored.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <leveldb/write_batch.h>

#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/types/type.h"
#include "testing/from_text.h"
#include "testing/settable_clock.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

const std::string kThread = TestId(proto::id::THREAD, 1);
const std::string kMessage = TestId(proto::id::MESSAGE, 1);
const std::string kRow = TestId(proto::id::SECTION, 1);
const std::string kColumn = TestId(proto::id::SECTION, 2);

// Most cell tests apply this first, because a cell is dropped unless both its row and its column
// are stored.
std::string RowAndColumn() {
  return "sections { id: '" + kRow + "' thread_id: '" + kThread +
         "' sequence: 1 } sections { id: '" + kColumn + "' thread_id: '" + kThread +
         "' sequence: 1 }";
}

// The row has to be the first parent and the column the second, as ApplyNetworkCells groups cells
// by the first.
std::string CellOf(const std::string& column_id, const std::string& fields) {
  return "cell_sections { id: 's:" + kRow + ";" + column_id + "' parents { ids: '" + kRow +
         "' ids: '" + column_id + "' } " + fields + " }";
}

// The changes are never cleared, so within one test they add up over all calls of Apply.
class StorageNetworkTest : public ::testing::Test {
 protected:
  bool Apply(const std::string& payload) {
    return store_.storage->UpdateFromNetwork(FromText<Payload>(payload), &changes_);
  }

  template <typename Kind>
  bool Has(const std::string& id) const {
    Kind object;
    return store_.storage->Read(id, &object, false);
  }

  TestStore store_;
  Changes changes_{Changes::kServiceAnswer};
};

// Runs each case twice over, as a plain section and as a cell in a row's chunk, because the two
// take different paths through the code but must follow the same rule.
TEST_F(StorageNetworkTest, LocalEditsAndNewerVersionsStay) {
  struct Case {
    const char* stored;
    const char* incoming;
    bool replaced;
  };
  // With equal sequences the modality decides: 1 against 1 stays, 1 against 2 is replaced. A dirty
  // or pending mark holds even against the higher sequence 6.
  const Case cases[] = {
      {"sequence: 5", "sequence: 4", false},
      {"sequence: 5", "sequence: 6", true},
      {"sequence: 5 modality: 1", "sequence: 5 modality: 1", false},
      {"sequence: 5 modality: 1", "sequence: 5 modality: 2", true},
      {"sequence: 5 dirty: 12", "sequence: 6", false},
      {"sequence: 5 pending: 12", "sequence: 6", false},
  };
  ASSERT_TRUE(Apply(RowAndColumn()));
  for (const Case& c : cases) {
    SCOPED_TRACE(c.stored + std::string(" meets ") + c.incoming);
    const std::string section_id = TestId(proto::id::SECTION, 3);
    Section section = FromText<Section>(c.stored);
    // The same section serves first as the cell, under an id made of row and column, and further
    // down as a plain section under its own id.
    section.set_id("s:" + kRow + ";" + kColumn);
    CellChunk row;
    row.set_thread_id(kThread);
    row.add_rows()->set_row_id(kRow);
    row.mutable_rows(0)->add_cells()->set_col_id(kColumn);
    *row.mutable_rows(0)->mutable_cells(0)->mutable_cell_section() = section;
    leveldb::WriteBatch batch;
    // Written straight to the store and not through a payload, so each case starts from its own
    // stored text although the ids are the same every time.
    store_.storage->WriteCellChunk(kThread, kRow, row, &batch, &changes_);
    ASSERT_TRUE(store_.db->Write(leveldb::WriteOptions(), &batch).ok());
    section.set_id(section_id);
    ASSERT_TRUE(store_.storage->Write(section, &changes_));

    // The stored text has no position, so its presence afterwards tells that the incoming version
    // won.
    const std::string incoming = c.incoming + std::string(" position: 'incoming'");
    ASSERT_TRUE(Apply("sections { id: '" + section_id + "' " + incoming + " }" +
                      "document_cell_sections { thread_id: '" + kThread + "' " +
                      CellOf(kColumn, incoming) + " }"));
    ASSERT_TRUE(store_.storage->Read(section_id, &section, false));
    EXPECT_EQ(section.has_position(), c.replaced);
    ASSERT_TRUE(store_.storage->ReadCellChunk(&row, false, kThread, kRow));
    ASSERT_EQ(row.rows(0).cells_size(), 1);
    EXPECT_EQ(row.rows(0).cells(0).cell_section().has_position(), c.replaced);
  }
}

// Another client of the user hears of an upload before this one, which made it, has the answer.
TEST_F(StorageNetworkTest, AnObjectMadeHereWaitsForItsAnswer) {
  // The case without marks must be last: it stores the message under its real id, where Has would
  // find it in any later round.
  for (const char* const marks : {"dirty: 8", "pending: 8", ""}) {
    SCOPED_TRACE(marks);
    ASSERT_TRUE(store_.storage->Write(
        FromText<syncer::Message>("id: 'temp:Dhere' " + std::string(marks)), &changes_));
    ASSERT_TRUE(Apply("messages { id: '" + kMessage + "' temp_id: 'temp:Dhere' sequence: 1 }"));
    // Compares the text, not the pointers. Only the unmarked copy lets the incoming message in.
    EXPECT_EQ(Has<syncer::Message>(kMessage), marks == std::string());
  }
}

TEST_F(StorageNetworkTest, ObjectsThatDoNotFitTheirIdsAreLeftOut) {
  const std::string user = TestId(proto::id::USER, 1);
  // Objects with a wrong id are skipped and logged without failing the payload. A user id, an
  // unknown kind and a cell id can't name a thread. The message stays, although its temp_id is a
  // thread's id: that is no temporary id, so no local copy is looked for.
  EXPECT_TRUE(Apply("threads { id: '" + user + "' sequence: 1 } threads { id: 'no such kind' } " +
                    "threads { id: '" + kThread + "' sequence: 1 } threads { id: 's:ROW;COL' } " +
                    "messages { id: '" + kMessage + "' sequence: 1 temp_id: '" + kThread + "' }"));
  std::vector<std::string> stored;
  store_.storage->ReadAllObjects([&](const Type&, const leveldb::Slice& id,
                                     const Object&) { stored.push_back(id.ToString()); },
                                 "");
  // ElementsAre also proves that nothing else was stored.
  EXPECT_THAT(stored, ElementsAre(kThread, kMessage));
}

TEST_F(StorageNetworkTest, CellsComeAfterTheirRowAndColumn) {
  ASSERT_TRUE(Apply(RowAndColumn()));
  const std::string unknown = TestId(proto::id::SECTION, 9);
  // One cell with an unknown column, one that is complete, and one whose id doesn't have the form
  // of a cell id. Only the second can be stored at first.
  const std::string cells = "document_cell_sections { thread_id: '" + kThread + "' " +
                            CellOf(unknown, "sequence: 1") + CellOf(kColumn, "sequence: 1") +
                            "cell_sections { id: 's:nowhere' } }";
  // Each call sends the same cells again, as the service would, and then lists the columns in the
  // row's chunk.
  const auto columns = [&] {
    EXPECT_TRUE(Apply(cells));
    CellChunk row;
    EXPECT_TRUE(store_.storage->ReadCellChunk(&row, false, kThread, kRow));
    std::vector<std::string> ids;
    for (const CellChunk::Cell& cell : row.rows(0).cells()) ids.push_back(cell.col_id());
    return ids;
  };
  EXPECT_THAT(columns(), ElementsAre(kColumn));
  ASSERT_TRUE(Apply("sections { id: '" + unknown + "' sequence: 1 }"));
  // With its column stored, the cell that was dropped before is now accepted. The other has the
  // same sequence as its stored copy and stays as it was.
  EXPECT_THAT(columns(), ElementsAre(kColumn, unknown));
}

TEST_F(StorageNetworkTest, AThreadThatIsNotNewsMayStillCountAsChecksummed) {
  const std::string thread = "threads { id: '" + kThread + "' sequence: 1 ";
  ASSERT_TRUE(Apply(thread + "}"));
  // The same sequence again is not news, and without the flag it marks nothing. The third payload
  // is no newer either, but its flag is honoured before the object is passed over.
  ASSERT_TRUE(Apply(thread + "}"));
  EXPECT_FALSE(store_.checksum->IsRootIdChecksummed(kThread));
  ASSERT_TRUE(Apply(thread + "force_root_id_has_checksummed: true }"));
  EXPECT_TRUE(store_.checksum->IsRootIdChecksummed(kThread));
}

TEST_F(StorageNetworkTest, WhatCannotBeReadIsNotReplaced) {
  ASSERT_TRUE(Apply(RowAndColumn()));
  const std::string temp_id = "temp:Dhere";
  // Unsent edits under both ids: a failed read taken for a missing record would let the incoming
  // message overwrite or duplicate them.
  for (const std::string& id : {kMessage, temp_id}) {
    ASSERT_TRUE(store_.storage->Write(
        FromText<syncer::Message>("id: '" + id + "' author_id: 'here' dirty: 9"), &changes_));
  }
  struct Case {
    std::string unreadable;
    std::string payload;
  };
  // Each case breaks a different read: the object itself, its copy under the temporary id, the row
  // that a cell names, and the chunk that the cell would be merged into.
  const Case cases[] = {
      {ObjectKey(kMessage), "messages { id: '" + kMessage + "' sequence: 1 }"},
      {ObjectKey(temp_id),
       "messages { id: '" + TestId(proto::id::MESSAGE, 2) + "' temp_id: '" + temp_id + "' }"},
      {ObjectKey(kRow), "document_cell_sections { " + CellOf(kColumn, "") + " }"},
      {ChunkKey(kThread, kRow),
       "document_cell_sections { thread_id: '" + kThread + "' " + CellOf(kColumn, "") + " }"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.unreadable);
    const int writes = store_.db->writes();
    store_.db->fail_read = [&](const std::string& key) { return key == c.unreadable; };
    EXPECT_FALSE(Apply(c.payload));
    store_.db->fail_read = nullptr;
    // The failure must show before anything is written, not just in the result.
    EXPECT_EQ(store_.db->writes(), writes);
  }
}

TEST_F(StorageNetworkTest, ListsFollowWhatWasWrittenBeforeAFailure) {
  const SettableClock clock;
  const auto contact = [](int number) {
    return "contacts { id: '" + TestId(proto::id::CONTACT, number) +
           "' sequence: 1 last_direct_message_usec: 1500000000000000 }";
  };
  const int start = store_.db->writes();
  // Writes are numbered from start here: the first contact passes, the second is number start + 1
  // and fails, and the third is never tried. That makes two attempts in all.
  store_.db->fail_write = [&](int write) { return write > start; };
  EXPECT_FALSE(Apply(contact(1) + contact(2) + contact(3)));
  EXPECT_EQ(store_.db->writes(), start + 2);
  std::vector<std::string> recent;
  // Apply returned false, yet the list has the contact that was committed, because the indexes are
  // reloaded before the result is returned.
  EXPECT_TRUE(store_.local_indexes->GetIndex("Contact/recent", &recent));
  EXPECT_THAT(recent, ElementsAre(TestId(proto::id::CONTACT, 1)));
}

TEST_F(StorageNetworkTest, Parcels) {
  // Both requests are for version 5, which the versions in the payloads below are measured
  // against.
  ASSERT_TRUE(store_.storage->RequestParcelDownloads(
      {{Parcel::THUMBNAIL, "gone"}, {Parcel::THUMBNAIL, "there"}}, "5"));
  const auto requests = [&] {
    google::protobuf::RepeatedPtrField<Parcel> parcels;
    store_.storage->ReadParcelDownloads(&parcels);
    std::vector<std::string> keys;
    for (const Parcel& parcel : parcels) keys.push_back(parcel.key());
    return keys;
  };
  // A thumbnail that came before its request: the request stands, but what came is of use.
  ASSERT_TRUE(Apply("parcels { type: THUMBNAIL key: 'there' version: '4' data: 'old' }"));
  EXPECT_THAT(requests(), ElementsAre("gone", "there"));
  ASSERT_TRUE(
      Apply("parcels { type: THUMBNAIL key: 'gone' version: '5' } "
            "parcels { type: THUMBNAIL key: 'there' version: '5' data: 'image' }"));
  // An answer without data ends its request just as one with data does, or it would be asked for
  // again and again.
  EXPECT_THAT(requests(), IsEmpty());
  Parcel parcel;
  EXPECT_FALSE(store_.storage->ReadParcel(Parcel::THUMBNAIL, &parcel, "gone"));
  ASSERT_TRUE(store_.storage->ReadParcel(Parcel::THUMBNAIL, &parcel, "there"));
  EXPECT_EQ(parcel.data(), "image");
  // The old and the new version of 'there'. The answer for 'gone' had no data and was not
  // reported.
  ASSERT_EQ(changes_.data().parcels_size(), 2);
  EXPECT_EQ(changes_.data().parcels(1).data(), "image");

  // A manifest waits to be processed. An older one doesn't take its place.
  const std::string manifest = "parcels { type: ELEMENT_RESOURCE_MANIFEST key: 'config' ";
  ASSERT_TRUE(Apply(manifest + "version: '10' data: 'new' }"));
  // As text '9' would sort after '10', so this also shows that versions are not compared as plain
  // strings.
  ASSERT_TRUE(Apply(manifest + "version: '9' data: 'old' }"));
  ASSERT_TRUE(
      store_.storage->ReadPendingParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, "config", &parcel));
  EXPECT_EQ(parcel.data(), "new");
  // Until it has been processed, a manifest is found only under its pending key.
  EXPECT_FALSE(store_.storage->ReadParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, &parcel, "config"));
  // One for each of the two payloads, although the second left the pending record alone.
  EXPECT_EQ(store_.delegate.pending_parcels, 2);

  // Nor within one payload.
  ASSERT_TRUE(Apply(manifest + "version: '11' data: 'a' }" + manifest +
                    "version: '13' data: 'b' }" + manifest + "version: '12' data: 'c' }"));
  ASSERT_TRUE(
      store_.storage->ReadPendingParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, "config", &parcel));
  EXPECT_EQ(parcel.version(), "13");
}

}  // namespace
}  // namespace syncer::testing
