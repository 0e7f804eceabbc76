#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <leveldb/write_batch.h>

#include "syncer/core/store/cell_chunk.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

const std::string kTempCol = "temp:Ccol";

Section MakeCell(const std::string& row_id, const std::string& col_id, int64_t sequence) {
  Section cell;
  cell.set_id("s:" + row_id + ";" + col_id);
  cell.set_sequence(sequence);
  return cell;
}

class StorageCellsTest : public ::testing::Test {
 protected:
  // Writes the cells as they are, and returns what became of each: "=" an existing cell, "+" a new
  // one, then its column.
  std::vector<std::string> Apply(const std::string& thread_id, const std::string& row_id,
                                 const std::vector<Section>& cells) {
    std::vector<std::string> log;
    leveldb::WriteBatch batch;
    std::vector<const Section*> pointers;
    for (const Section& cell : cells) pointers.push_back(&cell);
    const auto apply = [&](const char* kind) {
      return [&log, kind](const Section& incoming, Section* stored) {
        log.push_back(kind + CellColId(incoming));
        *stored = incoming;
      };
    };
    read_ = store_.storage->ApplyCellSectionsToRow(
        thread_id, "DOCUMENT", "SHEET", row_id, pointers, apply("="), apply("+"),
        [&](CellChunk* chunk) {
          store_.storage->WriteCellChunk(thread_id, row_id, *chunk, &batch, &changes_);
        });
    EXPECT_TRUE(store_.db->Write(leveldb::WriteOptions(), &batch).ok());
    return log;
  }

  std::vector<std::string> Columns(const std::string& thread_id, const std::string& row_id) {
    std::vector<std::string> columns;
    CellChunk chunk;
    if (!store_.storage->ReadCellChunk(&chunk, false, thread_id, row_id)) return columns;
    for (const CellChunk::Cell& cell : chunk.rows(0).cells()) columns.push_back(cell.col_id());
    return columns;
  }

  TestStore store_;
  Changes changes_{Changes::kServiceAnswer};
  bool read_ = false;
};

TEST_F(StorageCellsTest, CellsKeepTheirPlacesWhenIdsBecomeReal) {
  EXPECT_THAT(Apply("THREAD", "ROW", {MakeCell("ROW", kTempCol, 0), MakeCell("ROW", "OTHER", 0)}),
              ElementsAre("+OTHER", "+" + kTempCol));
  ASSERT_TRUE(store_.db->Put(leveldb::WriteOptions(), TempIdKey(kTempCol), "COL").ok());
  EXPECT_THAT(Apply("THREAD", "ROW", {MakeCell("ROW", "COL", 1), MakeCell("ROW", "ANEW", 1)}),
              ElementsAre("=COL", "+ANEW"));
  // The editor may still name the temporary column.
  EXPECT_THAT(Apply("THREAD", "ROW", {MakeCell("ROW", kTempCol, 2)}), ElementsAre("=" + kTempCol));
  EXPECT_THAT(Columns("THREAD", "ROW"), ElementsAre("OTHER", "COL", "ANEW"));
}

TEST_F(StorageCellsTest, ARowThatCannotBeReadIsNotTakenForEmpty) {
  Apply("THREAD", "ROW", {MakeCell("ROW", "A", 1)});
  store_.db->fail_read = [](const std::string& key) { return key == ChunkKey("THREAD", "ROW"); };
  EXPECT_THAT(Apply("THREAD", "ROW", {MakeCell("ROW", "B", 1)}), IsEmpty());
  EXPECT_FALSE(read_);
  store_.db->fail_read = nullptr;
  EXPECT_THAT(Columns("THREAD", "ROW"), ElementsAre("A"));
}

TEST_F(StorageCellsTest, OnlySettledRowsAreChecksummed) {
  Section cell = MakeCell("ROW", "A", 1);
  cell.set_part_checksum(6);
  cell.add_pending(Section::kContentFieldNumber);
  Apply("THREAD", "ROW", {cell});
  EXPECT_EQ(store_.Get(DirtyChunkKey("THREAD", "ROW")), "");
  EXPECT_EQ(store_.checksum->GetRootChecksum("THREAD"), 0u);

  cell.clear_pending();
  Apply("THREAD", "ROW", {cell});
  EXPECT_EQ(store_.Get(DirtyChunkKey("THREAD", "ROW")), std::nullopt);
  EXPECT_EQ(store_.checksum->GetRootChecksum("THREAD"), 6u);
}

}  // namespace
}  // namespace syncer::testing
