/*
 * Runs Checksum against a store whose writes can be counted and made to fail, and checks the
 * records of each level and the requests built from them. The Fold helpers build an object or a
 * row, let Checksum fill a batch and write it before they return, so that the next fold reads what
 * the last one left. Value prints a record as text, or "none" if it is missing; Root and Group do
 * so for kThread.
 */
#include "syncer/core/checksum/checksum.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <leveldb/write_batch.h>

#include "api.pb.h"
#include "syncer/core/base/id.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/types/type.h"
#include "testing/from_text.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;

const std::string kThread = TestId(proto::id::THREAD, 1);
const std::string kFolder = TestId(proto::id::FOLDER, 1, "BBB");
const std::string kMessage = TestId(proto::id::MESSAGE, 1);

class ChecksumTest : public ::testing::Test {
 protected:
  Checksum& checksum() { return *store_.checksum; }

  // Runs one operation in a batch of its own, as the store does.
  template <typename Operation>
  auto Apply(Operation operation) {
    leveldb::WriteBatch batch;
    const auto result = operation(&batch);
    // A refused operation's batch is dropped, since it must not be written; the caller learns of
    // it from the result.
    if (result) {
      EXPECT_TRUE(store_.db->Write(leveldb::WriteOptions(), &batch).ok());
    }
    return result;
  }

  // Passes no result on: a test sees from the records whether the object was folded in.
  void Fold(const Object& object) {
    Apply([&](leveldb::WriteBatch* batch) {
      return checksum().Update(batch, *Type::Get(object), object);
    });
  }

  void FoldMessage(uint64_t part_checksum, int64_t sequence) {
    syncer::Message message;
    message.set_id(kMessage);
    message.set_root_id(kThread);
    message.set_sequence(sequence);
    message.set_part_checksum(part_checksum);
    Fold(message);
  }

  void FoldThread(uint64_t part_checksum, const std::string& more = "") {
    // The extra fields are parsed first, so the id, sequence and checksum set below win over them.
    Thread thread = FromText<Thread>(more);
    thread.set_id(kThread);
    thread.set_sequence(1);
    thread.set_part_checksum(part_checksum);
    Fold(thread);
  }

  // A row with cells of the given checksums.
  void FoldRow(const std::string& row_id, const std::vector<uint64_t>& checksums,
               int64_t sequence = 1) {
    CellChunk chunk;
    chunk.set_thread_id(kThread);
    CellChunk::Row* const row = chunk.add_rows();
    row->set_row_id(row_id);
    for (const uint64_t part_checksum : checksums) {
      Section* const cell = row->add_cells()->mutable_cell_section();
      cell->set_id("s:" + row_id + ";COLUMN");
      cell->set_part_checksum(part_checksum);
      cell->set_sequence(sequence);
    }
    Apply([&](leveldb::WriteBatch* batch) { return checksum().UpdateCellChunk(batch, chunk); });
  }

  std::string Value(const std::string& key) {
    const auto value = store_.Get(key);
    if (!value) return "none";
    ChecksumValue parsed;
    EXPECT_TRUE(parsed.ParsePartialFromString(*value));
    return parsed.ShortDebugString();
  }
  std::string Root() { return Value(RootChecksumKey(kThread)); }
  std::string Group(int type) { return Value(GroupChecksumKey(kThread, type)); }

  TestStore store_;
};

TEST_F(ChecksumTest, EachLevelHoldsTheXorOfWhatIsBelow) {
  FoldThread(0b0001);
  FoldMessage(0b0110, 7);
  EXPECT_EQ(Value(ObjectChecksumKey(kMessage)), "hash: 6");
  EXPECT_EQ(Group(proto::id::MESSAGE), "hash: 6 sequence: 7");
  EXPECT_EQ(Group(proto::id::THREAD), "hash: 1 sequence: 1");
  EXPECT_EQ(Root(), "hash: 7");

  // The same message again with another checksum: 6 comes out and 8 goes in, so the root is 7 ^ 6
  // ^ 8 = 9. The group keeps the highest sequence it has seen, 7, although this one is 5.
  FoldMessage(0b1000, 5);
  EXPECT_EQ(Group(proto::id::MESSAGE), "hash: 8 sequence: 7");
  EXPECT_EQ(Root(), "hash: 9");

  const std::string row = TestId(proto::id::SECTION, 1);
  // A row counts as the XOR of its cells, 48 ^ 16 = 32, which takes the root from 9 to 41.
  FoldRow(row, {0b0110000, 0b0010000}, 3);
  EXPECT_EQ(Group(proto::id::CELL_SECTION), "hash: 32 sequence: 3");
  EXPECT_EQ(Root(), "hash: 41");
  // Folding the row again replaces its sum: 41 ^ 32 ^ 16 = 25. The lower sequence of 1 does not
  // replace the 3.
  FoldRow(row, {0b0010000});
  EXPECT_EQ(Group(proto::id::CELL_SECTION), "hash: 16 sequence: 3");
  EXPECT_EQ(Root(), "hash: 25");
}

TEST_F(ChecksumTest, ARootKeepsTheFlagsOfItsOwnObject) {
  FoldThread(1, "is_guest: true");
  EXPECT_EQ(Root(), "hash: 1 is_guest: true");
  // The checksum is unchanged, so the hash stays 1, but the flags follow the new thread: is_guest
  // goes and deleted comes. The message then adds its 2 and leaves the flags alone.
  FoldThread(1, "deleted: true");
  FoldMessage(2, 1);
  EXPECT_EQ(Root(), "hash: 3 deleted: true");
  // A thread with neither flag clears them, while the message's 2 stays in the hash.
  FoldThread(1);
  EXPECT_EQ(Root(), "hash: 3");
}

TEST_F(ChecksumTest, WhatCannotBeFoldedInIsLeftOut) {
  // The first is kept out by its temporary id, the second by its sequence of 0, the third by its
  // root_id.
  const char* const threads[] = {
      "id: 'temp:Athread' sequence: 1 part_checksum: 1",
      "id: 'AAAAA000001' sequence: 0 part_checksum: 1",
      "id: 'AAAAA000001' sequence: 1 part_checksum: 1 root_id: ''",
  };
  for (const char* const thread : threads) Fold(FromText<Thread>(thread));
  FoldRow("", {1});
  // Equal cells cancel out, 5 ^ 5 = 0, so this row has nothing to add.
  FoldRow(TestId(proto::id::SECTION, 1), {5, 5});
  // The checksum is 1, but a cell with a sequence of 0 does not count.
  FoldRow(TestId(proto::id::SECTION, 1), {1}, 0);
  EXPECT_EQ(Root(), "none");
  EXPECT_EQ(checksum().CombinedRootChecksum(), 0u);
}

TEST_F(ChecksumTest, RowsShareRecords) {
  struct Case {
    const char* row_id;
    const char* group_id;
  };
  // The seventh character picks one of four records.
  for (const Case& c : {Case{"XyzAHAb3kLm", "XyzAHAb3QAA"}, Case{"XyzAHAA3kLm", "XyzAHAA3AAA"},
                        Case{"XyzAHAP3kLm", "XyzAHAP3AAA"}, Case{"XyzAHAv3kLm", "XyzAHAv3gAA"},
                        Case{"XyzAHA93kLm", "XyzAHA93wAA"}, Case{"XyzAHAb", "XyzAHAbQAA"},
                        Case{"XyzAHA-3kLm", "XyzAHA-3AAA"}, Case{"Xyz", "XyzAAA"}}) {
    // The key keeps at most eight characters of the row id and ends in A, Q, g or w, followed by
    // AA. The seventh character b picks Q, so XyzAHAb3kLm and XyzAHAb3nop share a record; an id
    // too short to have a seventh, such as Xyz, gets A.
    EXPECT_EQ(RowGroupChecksumKey("T", c.row_id), "checksum/row/T/" + std::string(c.group_id));
  }

  FoldRow("XyzAHAb3kLm", {1});
  FoldRow("XyzAHAb3nop", {2});
  // Finds the entry of the first fold and replaces its 1 by 4, so the record ends with two entries
  // and not three.
  FoldRow("XyzAHAb3kLm", {4});
  RowChecksums rows;
  ASSERT_TRUE(
      rows.ParseFromString(store_.Get(RowGroupChecksumKey(kThread, "XyzAHAb3kLm")).value()));
  EXPECT_EQ(rows.ShortDebugString(),
            "checksums { row_id: \"XyzAHAb3kLm\" checksum: 4 sequence: 1 } "
            "checksums { row_id: \"XyzAHAb3nop\" checksum: 2 sequence: 1 }");
}

TEST_F(ChecksumTest, ATombstoneTakesOutWhatTheServiceConfirmed) {
  FoldThread(1);
  FoldMessage(2, 9);
  const auto tombstone = [&](const std::string& id) {
    syncer::Message message;
    message.set_id(id);
    message.set_root_id(kThread);
    return Apply([&](leveldb::WriteBatch* batch) {
      return checksum().Tombstone(batch, *Type::Get(message), message).ok();
    });
  };
  EXPECT_FALSE(tombstone("temp:Dmessage"));
  // Well formed, but never folded in: there is no stored checksum to take out.
  EXPECT_FALSE(tombstone(TestId(proto::id::MESSAGE, 2)));
  // The message passed in carries no checksum, so the 2 to take out comes from its stored record:
  // the root goes from 3 to 1. The group's sequence stays at 9.
  EXPECT_TRUE(tombstone(kMessage));
  EXPECT_EQ(Value(ObjectChecksumKey(kMessage)), "none");
  EXPECT_EQ(Group(proto::id::MESSAGE), "hash: 0 sequence: 9");
  EXPECT_EQ(Root(), "hash: 1");
  // The record went with the first tombstone; a second one must not XOR the 2 back in.
  EXPECT_FALSE(tombstone(kMessage));
}

TEST_F(ChecksumTest, RowsGoInPasses) {
  FoldThread(1);
  // Three records of sixty rows each.
  for (int i = 0; i < 180; ++i) {
    // The seventh character, A, Q or g, sends each run of sixty rows to a record of its own.
    const std::string row_id =
        "AAAACA" + std::string(1, "AQg"[i / 60]) + "x" + std::to_string(100 + i % 60);
    // Each row of a record has its own bit, from 2 to 61, clear of the thread's bit 0. The three
    // records have equal sums, which leave one of them over and not 0.
    FoldRow(row_id, {uint64_t{1} << (i % 60 + 2)});
  }
  std::vector<std::pair<size_t, bool>> passes;
  for (bool more = true; more;) {
    std::set<std::string> row_ids;
    ASSERT_TRUE(Apply([&](leveldb::WriteBatch* batch) {
      return checksum().TombstoneCellChunks(batch, kThread, &row_ids, &more).ok();
    }));
    passes.emplace_back(row_ids.size(), more);
  }
  // Records are taken out whole: the first pass gets past a hundred with its second record, 60 +
  // 60 = 120, and the next takes the last 60.
  EXPECT_THAT(passes, ElementsAre(Pair(120, true), Pair(60, false)));
  EXPECT_EQ(Group(proto::id::CELL_SECTION), "hash: 0 sequence: 1");
  EXPECT_EQ(Root(), "hash: 1");
}

TEST_F(ChecksumTest, RootsAreChecksummedOnceAllMatched) {
  FoldThread(1);
  EXPECT_FALSE(checksum().IsRootIdChecksummed(kThread));
  Changes changes(Changes::kLocalStep);
  // While writes fail, neither call may leave a root counted as checksummed in memory.
  store_.db->fail_write = [](int) { return true; };
  EXPECT_FALSE(checksum().PromoteFreshRootIds(&changes));
  EXPECT_FALSE(checksum().MarkRootIdChecksummed(kFolder));
  EXPECT_FALSE(checksum().IsRootIdChecksummed(kThread) || checksum().IsRootIdChecksummed(kFolder));
  store_.db->fail_write = nullptr;

  EXPECT_TRUE(checksum().PromoteFreshRootIds(&changes));
  EXPECT_TRUE(checksum().MarkRootIdChecksummed(kFolder));
  EXPECT_FALSE(checksum().MarkRootIdChecksummed("temp:Athread"));
  // The second round asks after the store was reopened, so the marks must have been written and
  // not just remembered.
  for (const bool restart : {false, true}) {
    if (restart) store_.Reopen();
    EXPECT_TRUE(checksum().IsRootIdChecksummed(kThread) && checksum().IsRootIdChecksummed(kFolder));
  }
  EXPECT_FALSE(checksum().IsRootIdOpened(kThread));
  EXPECT_TRUE(checksum().MarkRootIdOpened(kThread));
  EXPECT_TRUE(checksum().IsRootIdOpened(kThread));

  // Nothing is left to promote.
  const int writes = store_.db->writes();
  EXPECT_TRUE(checksum().PromoteFreshRootIds(&changes));
  EXPECT_EQ(store_.db->writes(), writes);
}

TEST_F(ChecksumTest, RequestsTellWhatTheServiceAskedFor) {
  FoldThread(1);
  FoldMessage(2, 3);
  Fold(FromText<Folder>("id: '" + kFolder + "' sequence: 1 part_checksum: 8"));
  const std::string guest = TestId(proto::id::THREAD, 1, "CCC");
  // A guest's root has a record, but it appears neither in the full request nor in the combined
  // checksum.
  Fold(FromText<Thread>("id: '" + guest + "' sequence: 1 part_checksum: 16 is_guest: true"));

  const auto full_request = [&] {
    proto::api::ChecksumRequest request;
    checksum().FillChecksumRequest(&request);
    std::vector<std::string> roots;
    for (const auto& root : request.root_data()) roots.push_back(root.ShortDebugString());
    return roots;
  };
  const std::string thread_root = "root_id: \"" + kThread + "\" checksum: 3";
  const std::string folder_root = "root_id: \"" + kFolder + "\" checksum: 8";
  // The thread's 3 is its own 1 ^ the message's 2. The folder has not matched either, but the flag
  // is for threads only.
  EXPECT_THAT(full_request(), ElementsAre(thread_root + " never_matched: true", folder_root));
  EXPECT_EQ(checksum().CombinedRootChecksum(), 11u);
  checksum().MarkRootIdChecksummed(kThread);
  EXPECT_THAT(full_request(), ElementsAre(thread_root, folder_root));

  proto::api::SyncerResponse response;
  for (const std::string& id : {kThread, guest, std::string("AAAAA999999")}) {
    response.add_root_ids_to_sync(id);
  }
  // The guest and the id without a record were absent from the full request already, so only the
  // thread drops out and the folder's 8 remains.
  checksum().AddDestroyedRootIds(response.root_ids_to_sync());
  EXPECT_THAT(full_request(), ElementsAre(folder_root));
  EXPECT_EQ(checksum().CombinedRootChecksum(), 8u);

  // What the service names gets an answer whatever else is known of it.
  proto::api::ChecksumRequest request;
  checksum().FillPartialChecksumRequest(&request, response);
  ASSERT_EQ(request.root_data_size(), 3);
  EXPECT_TRUE(request.partial_request());
  EXPECT_EQ(request.root_data(0).ShortDebugString(),
            thread_root +
                " group_data { id_type: THREAD group_checksum: 1 max_sequence: 1 }"
                " group_data { id_type: MESSAGE group_checksum: 2 max_sequence: 3 }");
  EXPECT_EQ(request.root_data(1).checksum(), 16u);
  EXPECT_EQ(request.root_data(2).ShortDebugString(), "root_id: \"AAAAA999999\" checksum: 0");

  checksum().RemoveDestroyedRootIds(response.root_ids_to_sync());
  EXPECT_THAT(full_request(), ElementsAre(thread_root, folder_root));

  proto::api::ObjectRequest object_request;
  checksum().FillObjectRequest(kMessage, &object_request);
  EXPECT_EQ(object_request.ShortDebugString(), "id: \"" + kMessage + "\"");

  google::protobuf::RepeatedPtrField<std::string> ids;
  *ids.Add() = "s:" + kMessage + ";COLUMN";
  *ids.Add() = kMessage;
  *ids.Add() = TestId(proto::id::MESSAGE, 5);
  std::map<std::string, uint64_t> hashes;
  checksum().GetObjectChecksums(ids, &hashes);
  // The cell's id is skipped, and the message that was never folded in gets no entry.
  EXPECT_THAT(hashes, ElementsAre(Pair(kMessage, 2)));
}

TEST_F(ChecksumTest, GroupsComeInTheOrderOfTheirKeys) {
  FoldThread(1);
  Fold(FromText<FolderObject>("id: 'AAAAQ000001' sequence: 1 part_checksum: 1 root_id: '" +
                              kThread + "'"));
  FoldMessage(2, 3);
  proto::api::ObjectRequest request;
  checksum().FillObjectRequest(kThread, &request);
  std::vector<int> types;
  for (const auto& group : request.group_data()) types.push_back(group.id_type());
  // Keys hold the type as decimal text, so they sort as text: 16 comes before 3.
  EXPECT_THAT(types, ElementsAre(0, 16, 3));
}

}  // namespace
}  // namespace syncer::testing
