/*
 * Checks the group records that marker updates and rebuilds leave behind, by reading them back
 * from the store as text. One thread is the root throughout: Mark sends an update for it, PutGroup
 * plants a record and Group prints what is stored. The steps within a test build on each other,
 * since they share the fixture's store.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "api.pb.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "testing/from_text.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using Types = std::set<proto::id::Type>;

const std::string kThread = TestId(proto::id::THREAD, 1);

class ChecksumMarkersTest : public ::testing::Test {
 protected:
  // The update's root metadata is told by its modality.
  bool Mark(int modality, const std::string& group_data) {
    proto::api::RootData update = FromText<proto::api::RootData>(group_data);
    update.set_root_id(kThread);
    update.add_root_metadata()->set_modality(modality);
    return store_.checksum->UpdateGroupMarkers(update, &changes_);
  }

  std::string Group(int type) {
    ChecksumValue value;
    value.ParsePartialFromString(store_.Get(GroupChecksumKey(kThread, type)).value_or(""));
    return value.ShortDebugString();
  }

  // Writes past the checksum code, so that a test can start from hashes which no stored object
  // accounts for.
  void PutGroup(int type, const std::string& value) {
    ASSERT_TRUE(store_.db
                    ->Put(leveldb::WriteOptions(), GroupChecksumKey(kThread, type),
                          FromText<ChecksumValue>(value).SerializeAsString())
                    .ok());
  }

  TestStore store_;
  Changes changes_{Changes::kLocalStep};
};

TEST_F(ChecksumMarkersTest, MetadataLivesWhileAMarkerRefersToIt) {
  PutGroup(proto::id::MESSAGE, "hash: 5 sequence: 6");
  PutGroup(proto::id::CELL_SECTION, "hash: 7 sequence: 8");
  EXPECT_TRUE(Mark(1, ""));
  EXPECT_EQ(Group(proto::id::THREAD), "");

  // Both marks come with the same metadata, so it is stored once, under index 0 in the thread's
  // own group. The groups' hashes and sequences are left alone.
  EXPECT_TRUE(Mark(1,
                   "group_data { id_type: MESSAGE load_object_marker_sequence: 11 }"
                   "group_data { id_type: CELL_SECTION load_object_marker_sequence: 12 }"));
  EXPECT_EQ(Group(proto::id::THREAD), "root_metadata { modality: 1 metadata_index: 0 }");
  EXPECT_EQ(Group(proto::id::MESSAGE),
            "hash: 5 sequence: 6 load_object_marker_sequence: 11 load_object_metadata_index: 0");
  EXPECT_EQ(Group(proto::id::CELL_SECTION),
            "hash: 7 sequence: 8 load_object_marker_sequence: 12 load_object_metadata_index: 0");

  // The message group moves on to index 1, but the cell sections still refer to 0, which keeps the
  // first entry alive.
  EXPECT_TRUE(Mark(2, "group_data { id_type: MESSAGE load_object_marker_sequence: 13 }"));
  EXPECT_EQ(Group(proto::id::THREAD),
            "root_metadata { modality: 1 metadata_index: 0 } "
            "root_metadata { modality: 2 metadata_index: 1 }");

  // The last reference to the first goes, and its place is free again.
  EXPECT_TRUE(Mark(2, "group_data { id_type: CELL_SECTION load_object_marker_sequence: 14 }"));
  EXPECT_EQ(Group(proto::id::THREAD), "root_metadata { modality: 2 metadata_index: 1 }");
  // Modality 3 is new and takes 0, the lowest free index, although 1 is in use. The document group
  // had no record, so it now has a mark but no hash.
  EXPECT_TRUE(Mark(3, "group_data { id_type: DOCUMENT checksum_marker_sequence: 15 }"));
  EXPECT_EQ(Group(proto::id::DOCUMENT), "checksum_marker_sequence: 15 checksum_metadata_index: 0");
}

TEST_F(ChecksumMarkersTest, BothKindsOfMarkersInOneUpdateAreRefused) {
  const int writes = store_.db->writes();
  EXPECT_FALSE(Mark(1,
                    "group_data { id_type: MESSAGE load_object_marker_sequence: 1 }"
                    "group_data { id_type: THREAD checksum_marker_sequence: 1 }"));
  // The refusal comes before any write and does not count as a database error.
  EXPECT_EQ(store_.db->writes(), writes);
  EXPECT_FALSE(changes_.leveldb_write_error());

  // With writes failing, the result is false as for a refusal; only the flag in the changes tells
  // the two apart.
  store_.db->fail_write = [](int) { return true; };
  EXPECT_FALSE(Mark(1, "group_data { id_type: MESSAGE load_object_marker_sequence: 1 }"));
  EXPECT_TRUE(changes_.leveldb_write_error());
}

TEST_F(ChecksumMarkersTest, ARebuildWritesAllLevelsAnew) {
  PutGroup(proto::id::MESSAGE, "hash: 5 sequence: 6 load_object_marker_sequence: 1");
  PutGroup(proto::id::DOCUMENT, "hash: 5 sequence: 4 checksum_marker_sequence: 1");
  ASSERT_TRUE(store_.db
                  ->Put(leveldb::WriteOptions(), RootChecksumKey(kThread),
                        FromText<ChecksumValue>("hash: 99 is_guest: true").SerializeAsString())
                  .ok());
  const std::string row = "AAAACAb3";  // two rows of one record
  EXPECT_TRUE(store_.checksum->ApplyObjectChecksums(
      kThread, Types{proto::id::MESSAGE, proto::id::DOCUMENT},
      {{"AAAAD000001", 1}, {"AAAAD000002", 2}}, {{row + "aaa", 4}, {row + "bbb", 8}}, false,
      &changes_));
  // 1 ^ 2 = 3 replaces the planted 5; the sequence and the mark stay, as clearing was not asked
  // for.
  EXPECT_EQ(Group(proto::id::MESSAGE), "hash: 3 sequence: 6 load_object_marker_sequence: 1");
  // Listed without any object, so the hash falls to 0.
  EXPECT_EQ(Group(proto::id::DOCUMENT), "hash: 0 sequence: 4 checksum_marker_sequence: 1");
  // Not listed, but the rows bring it in: 4 ^ 8 = 12.
  EXPECT_EQ(Group(proto::id::CELL_SECTION), "hash: 12");
  // 3 ^ 0 ^ 12 = 15; the planted 99 plays no part.
  EXPECT_EQ(store_.checksum->GetRootChecksum(kThread), 15u);
  EXPECT_EQ(store_.checksum->CombinedRootChecksum(), 0u) << "a guest's root stays one";
  RowChecksums rows;
  rows.ParseFromString(store_.Get(RowGroupChecksumKey(kThread, row + "aaa")).value_or(""));
  EXPECT_EQ(rows.checksums_size(), 2);

  // Only the message group is listed now, so only its mark is cleared.
  EXPECT_TRUE(store_.checksum->ApplyObjectChecksums(kThread, Types{proto::id::MESSAGE}, {}, {},
                                                    true, &changes_));
  EXPECT_EQ(Group(proto::id::MESSAGE), "hash: 0 sequence: 6");
  EXPECT_EQ(Group(proto::id::DOCUMENT), "hash: 0 sequence: 4 checksum_marker_sequence: 1");
}

}  // namespace
}  // namespace syncer::testing
