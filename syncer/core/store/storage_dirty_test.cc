/*
 * Checks that unsent objects follow a parent to its real id, and how the keys of unsent rows are
 * split. The first test stores a parent with objects that name it, repoints them, writes the batch
 * and reads them back; the second puts raw keys into the database.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <leveldb/write_batch.h>

#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;

TEST(StorageDirtyTest, UnsentChildrenFollowTheirParentToItsRealId) {
  TestStore store;
  Changes changes(Changes::kServiceAnswer);
  const std::string old_id = "temp:Oparent";
  const std::string new_id = TestId(proto::id::FOLDER, 1);

  Folder parent;
  parent.set_id(old_id);
  // The parent names itself too. Were it taken for its own child, the batch would put it back
  // after the delete below.
  parent.set_parent_id(old_id);
  FolderMember member;
  member.set_id("temp:Pmember");
  member.set_folder_id(old_id);
  Section editor_section;
  editor_section.set_id("temp:C:AAAsection");
  editor_section.set_document_id(old_id);
  Section elsewhere;
  elsewhere.set_id("temp:C:AAAelsewhere");
  elsewhere.set_document_id("another");
  FolderMember uploaded;
  uploaded.set_id(TestId(proto::id::FOLDER_MEMBER, 1));
  uploaded.set_folder_id(old_id);
  parent.add_dirty(1);
  member.add_dirty(1);
  editor_section.add_dirty(1);
  elsewhere.add_dirty(1);
  uploaded.add_dirty(1);
  ASSERT_TRUE(
      store.storage->Write({&parent, &member, &editor_section, &elsewhere, &uploaded}, &changes));

  leveldb::WriteBatch batch;
  batch.Delete(ObjectKey(old_id));
  // RepointDirtyChildren checks that there is a write state, so this one has to exist before the
  // call.
  const Storage::WriteState state(store.storage.get());
  ASSERT_TRUE(store.storage->RepointDirtyChildren(&batch, old_id, new_id));
  ASSERT_TRUE(store.db->Write(leveldb::WriteOptions(), &batch).ok());

  EXPECT_FALSE(store.storage->Read(old_id, &parent, false));
  ASSERT_TRUE(store.storage->Read(member.id(), &member, false));
  EXPECT_EQ(member.folder_id(), new_id);
  ASSERT_TRUE(store.storage->Read(editor_section.id(), &editor_section, false));
  EXPECT_EQ(editor_section.document_id(), new_id);
  ASSERT_TRUE(store.storage->Read(elsewhere.id(), &elsewhere, false));
  EXPECT_EQ(elsewhere.document_id(), "another");
  ASSERT_TRUE(store.storage->Read(uploaded.id(), &uploaded, false));
  EXPECT_EQ(uploaded.folder_id(), new_id);
}

TEST(StorageDirtyTest, RowsAreNamedByThreadAndRow) {
  TestStore store;
  // Two of the four keys give a row: "dchunk/" has nothing after the prefix, and "dchunks" lies
  // outside it. The thread id ends at the first slash, so "THREAD/ROW/1" gives the row "ROW/1".
  for (const char* key : {"dchunk/THREAD/ROW/1", "dchunk/", "dchunk/damaged", "dchunks"}) {
    ASSERT_TRUE(store.db->Put(leveldb::WriteOptions(), key, "").ok());
  }
  std::vector<std::string> rows;
  store.storage->ForEachDirtyChunk([&](const leveldb::Slice& thread, const leveldb::Slice& row) {
    rows.push_back(thread.ToString() + " " + row.ToString());
  });
  EXPECT_THAT(rows, ElementsAre("THREAD ROW/1", " amaged"));
}

}  // namespace
}  // namespace syncer::testing
