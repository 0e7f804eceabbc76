/*
 * Runs the verification against a small real store and checks that it fails for damage and passes
 * for sound data. The fixture stores a thread, a message and a row with one cell through the
 * storage, which keeps the checksums alongside. One test then overwrites or deletes single
 * checksum values directly in leveldb and restores each afterwards. The other removes objects by
 * tombstones and expects the remaining checksums to hold at every step.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <leveldb/write_batch.h>

#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "testing/from_text.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

const std::string kThread = TestId(proto::id::THREAD, 1);
const std::string kMessage = TestId(proto::id::MESSAGE, 1);
const std::string kRow = TestId(proto::id::SECTION, 1);

class ChecksumVerifyTest : public ::testing::Test {
 protected:
  ChecksumVerifyTest() {
    // The part checksums 1, 2 and 4 are separate bits, so each subset of the objects XORs to a
    // different value and none can cancel out another.
    Write(FromText<Thread>("id: '" + kThread + "' sequence: 5 part_checksum: 1"));
    Write(FromText<syncer::Message>("id: '" + kMessage + "' root_id: '" + kThread +
                                    "' sequence: 6 part_checksum: 2"));
    // Neither has a checksum.
    Write(FromText<Thread>("id: 'temp:Athread'"));
    Write(FromText<ElementConfig>("id: '" + TestId(proto::id::ELEMENT_CONFIG, 1) + "'"));
    WriteRow("sequence: 7 part_checksum: 4");
  }

  void Write(const Object& object) { EXPECT_TRUE(store_.storage->Write(object, &changes_)); }
  // The cell has the same id in every call, so a second call rewrites the row. The storage only
  // fills the batch; nothing is stored until the write below.
  void WriteRow(const std::string& cell) {
    CellChunk chunk;
    chunk.set_thread_id(kThread);
    chunk.add_rows()->set_row_id(kRow);
    *chunk.mutable_rows(0)->add_cells()->mutable_cell_section() =
        FromText<Section>("id: 's:" + kRow + ";COLUMN' " + cell);
    leveldb::WriteBatch batch;
    store_.storage->WriteCellChunk(kThread, kRow, chunk, &batch, &changes_);
    EXPECT_TRUE(store_.db->Write(leveldb::WriteOptions(), &batch).ok());
  }

  bool Verify() {
    combined_ = 0;
    return store_.checksum->Verify(store_.storage.get(), &combined_, "");
  }

  // Goes past the storage, so no other level is adjusted to match. A failed ASSERT here leaves
  // only this method, not the test that called it.
  void Put(const std::string& key, const std::string& value) {
    ASSERT_TRUE(
        store_.db
            ->Put(leveldb::WriteOptions(), key, FromText<ChecksumValue>(value).SerializeAsString())
            .ok());
  }

  TestStore store_;
  Changes changes_{Changes::kLocalStep};
  uint64_t combined_ = 0;
};

TEST_F(ChecksumVerifyTest, EveryDifferenceIsFound) {
  ASSERT_TRUE(Verify());
  // 1 ^ 2 ^ 4, from the thread, the message and the cell.
  EXPECT_EQ(combined_, 7u);
  struct Case {
    std::string key;
    const char* damage;  // null: the value is gone
  };
  const std::string other_thread = TestId(proto::id::THREAD, 2);
  // Some cases differ in a single respect. The message group with hash 2 and sequence 5 has the
  // right hash, but its message has sequence 6; the root with hash 7 is wrong only in its deleted
  // flag.
  const Case cases[] = {
      {ObjectChecksumKey(kMessage), nullptr},
      {ObjectChecksumKey(kMessage), "hash: 3"},
      {ObjectChecksumKey(TestId(proto::id::MESSAGE, 2)), "hash: 3"},
      {RowGroupChecksumKey(kThread, kRow), nullptr},
      {GroupChecksumKey(kThread, proto::id::MESSAGE), nullptr},
      {GroupChecksumKey(kThread, proto::id::MESSAGE), "hash: 2 sequence: 5"},
      {GroupChecksumKey(kThread, proto::id::MESSAGE), "hash: 3 sequence: 6"},
      {GroupChecksumKey(kThread, proto::id::DOCUMENT), "hash: 3"},
      {GroupChecksumKey(kThread, proto::id::MESSAGE),
       "hash: 2 sequence: 6 checksum_marker_sequence: 1"},
      {RootChecksumKey(kThread), nullptr},
      {RootChecksumKey(kThread), "hash: 6"},
      {RootChecksumKey(kThread), "hash: 7 deleted: true"},
      {RootChecksumKey(other_thread), "hash: 3"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.key + " " + (c.damage != nullptr ? c.damage : "gone"));
    // Has no value for keys that were never stored, such as that of the second message. Those are
    // deleted again afterwards.
    const std::optional<std::string> sound = store_.Get(c.key);
    if (c.damage != nullptr) {
      Put(c.key, c.damage);
    } else {
      ASSERT_TRUE(store_.db->Delete(leveldb::WriteOptions(), c.key).ok());
    }
    EXPECT_FALSE(Verify());
    if (sound) {
      ASSERT_TRUE(store_.db->Put(leveldb::WriteOptions(), c.key, *sound).ok());
    } else {
      ASSERT_TRUE(store_.db->Delete(leveldb::WriteOptions(), c.key).ok());
    }
    // Shows that the restore worked, so the next case starts from a sound store.
    EXPECT_TRUE(Verify());
  }
}

// What a tombstone leaves behind is sound: sequences never sink, and roots stay.
TEST_F(ChecksumVerifyTest, TombstonesLeaveASoundTree) {
  // The same cell with a lower sequence than the 7 before: the newest computed sequence sinks to
  // 5.
  WriteRow("sequence: 5 part_checksum: 4");
  EXPECT_TRUE(Verify()) << "the newest of the row went";
  // What was edited stays, also when it is older than what goes.
  const std::string edited = "id: '" + TestId(proto::id::MESSAGE, 2) + "' root_id: '" + kThread +
                             "' sequence: 4 part_checksum: 8 ";
  // Stored first without the edit, then with it. Its checksum, 8, is a bit that no other object
  // uses.
  Write(FromText<syncer::Message>(edited));
  Write(FromText<syncer::Message>(edited + "dirty: 6"));
  google::protobuf::RepeatedPtrField<proto::id::GroupTombstone> tombstones;
  // The list is not cleared between rounds, so earlier tombstones are applied again along with the
  // new one.
  for (const char* const type : {"MESSAGE", "CELL_SECTION", "THREAD"}) {
    *tombstones.Add() = FromText<proto::id::GroupTombstone>(
        "root_id: '" + kThread + "' tombstone_type: ALL group_id_type: " + type);
    store_.storage->Tombstone(tombstones, &changes_);
    EXPECT_TRUE(Verify()) << type;
  }
  Thread thread;
  CellChunk chunk;
  EXPECT_FALSE(store_.storage->Read(kThread, &thread, false));
  EXPECT_FALSE(store_.storage->ReadCellChunk(&chunk, false, kThread, kRow));
  // Only the edited message is left: 1, 2 and 4 are gone from the root's 15.
  EXPECT_EQ(store_.checksum->CombinedRootChecksum(), 8u);
}

}  // namespace
}  // namespace syncer::testing
