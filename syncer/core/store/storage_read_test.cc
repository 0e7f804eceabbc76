/*
 * Checks single reads and scans of Storage on a small store. The single reads cover ids without a
 * record, an object of the wrong class and a failing database. The last test builds up one store
 * step by step, and its later counts depend on the records that the earlier steps left behind.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <leveldb/write_batch.h>

#include "syncer/core/base/id.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/types/type.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

Thread MakeThread(const std::string& id) {
  Thread thread;
  thread.set_id(id);
  return thread;
}

TEST(StorageReadTest, IdsThatNameNoStoredObject) {
  TestStore store;
  Thread out;
  // The store is empty, so false is the only right answer. What counts is that odd forms, with
  // temporary ids followed, are turned away quietly.
  for (const char* id : {"", "abc", "navigation:", "navigation:inbox", "s:ROW;COL",
                         "temp:s:ROW;COL", "AAAAAAAAAAAAAAAAAAAA"}) {
    EXPECT_FALSE(store.storage->Read(id, &out, true)) << id;
  }
}

TEST(StorageReadTest, NoRecordIsReadAsAnotherClass) {
  TestStore store;
  Changes changes(Changes::kServiceAnswer);
  const std::string id = TestId(proto::id::THREAD, 1);
  ASSERT_TRUE(store.storage->Write(MakeThread(id), &changes));
  User user;
  // The record exists, but the id is that of a thread and the target a User. FitsId refuses before
  // anything is parsed.
  EXPECT_TRUE(store.storage->ReadStatus(id, &user).IsNotFound());
}

TEST(StorageReadTest, AFailedReadIsNotAnAbsentObject) {
  TestStore store;
  const std::string id = TestId(proto::id::THREAD, 1);
  Thread out;
  EXPECT_TRUE(store.storage->ReadStatus(id, &out).IsNotFound());
  // From here on every read fails. The thread is as absent as before, yet ReadStatus must now say
  // IOError; Read gives false in both cases.
  store.db->fail_read = [](const std::string&) { return true; };
  EXPECT_TRUE(store.storage->ReadStatus(id, &out).IsIOError());
  EXPECT_FALSE(store.storage->Read(id, &out, true));
}

TEST(StorageReadTest, ScansSeeOneStateAndSkipWhatIsDamaged) {
  TestStore store;
  Changes changes(Changes::kServiceAnswer);
  const std::string first = TestId(proto::id::THREAD, 1);
  const std::string second = TestId(proto::id::THREAD, 2);
  const std::string other_root = TestId(proto::id::THREAD, 3, "BBB");
  // Written in reverse, so the order expected below can only come from the keys.
  const Thread threads[] = {MakeThread(other_root), MakeThread(second), MakeThread(first)};
  ASSERT_TRUE(store.storage->Write({&threads[0], &threads[1], &threads[2]}, &changes));

  std::vector<std::string> ids;
  store.storage->ReadType(proto::id::THREAD, [&](const leveldb::Slice& id, const Object&) {
    ids.push_back(id.ToString());
    // A write in the middle of the scan. The new thread must not turn up in ids, but it is in the
    // store afterwards.
    store.storage->Write(MakeThread(TestId(proto::id::THREAD, 9)), &changes);
  });
  EXPECT_THAT(ids, ElementsAre(first, second, other_root));

  // Cut off in the middle of a field.
  const std::string damaged = TestId(proto::id::THREAD, 9);
  // Overwrites the thread that the visitor wrote above, so the store still holds four thread
  // records.
  ASSERT_TRUE(store.db
                  ->Put(leveldb::WriteOptions(), ObjectKey(damaged),
                        "\x0a\x0b"
                        "AA")
                  .ok());
  Payload payload;
  store.storage->LoadType(proto::id::THREAD, &payload);
  // Three sound threads and the damaged one: LoadType adds an object for each id before it parses
  // the record.
  EXPECT_EQ(payload.threads_size(), 4);

  CellChunk chunk;
  CellChunk::Row* const row = chunk.add_rows();
  row->set_row_id("ROW");
  // The cell has no thread id, and the same chunk goes under two threads. The thread_id that the
  // visitor sees must therefore come from the key.
  row->add_cells()->mutable_cell_section()->set_id("s:ROW;COL");
  leveldb::WriteBatch batch;
  store.storage->WriteCellChunk(first, "ROW", chunk, &batch, &changes);
  store.storage->WriteCellChunk(other_root, "ROW", chunk, &batch, &changes);
  ASSERT_TRUE(store.db->Write(leveldb::WriteOptions(), &batch).ok());

  std::vector<std::string> visited;
  store.storage->ReadAllObjects(
      [&](const Type& type, const leveldb::Slice& id, const Object& object) {
        visited.push_back(id.ToString());
        if (type.type() == proto::id::CELL_SECTION) {
          EXPECT_EQ(static_cast<const Section&>(object).thread_id(), first);
        }
      },
      "AAA");
  // The damaged thread is left out here, and the prefix "AAA" shuts out other_root together with
  // its cell. Cells come after all the objects.
  EXPECT_THAT(visited, ElementsAre(first, second, "s:ROW;COL"));

  visited.clear();
  store.storage->ReadType(proto::id::CELL_SECTION, [&](const leveldb::Slice& id, const Object&) {
    visited.push_back(id.ToString());
  });
  // Cells are stored in the store at this point, but not as records of their own, so ReadType
  // visits nothing.
  EXPECT_THAT(visited, IsEmpty());
}

}  // namespace
}  // namespace syncer::testing
