/*
 * Checks the byte budget for local snapshots: which are evicted, what a purge gives back, and how
 * a wrong total is handled. Save and Sizes speak in stored bytes, so the numbers in a test can be
 * added up directly against the capacity of 100. The clock stands still, so distinct times must
 * come from Storage itself.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/core/base/timestamp.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "testing/settable_clock.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class StorageSnapshotsTest : public ::testing::Test {
 protected:
  // The record takes so many bytes, from 2 on.
  bool Save(const std::string& document_id, int size) {
    LocalDocumentSnapshot snapshot;
    // Tag and length take one byte each before the text: 38 characters make a record of 40. This
    // holds up to 129, as a length above 127 needs a second byte.
    snapshot.set_dom(std::string(size - 2, 'x'));
    return store_.storage->SaveLocalDocumentSnapshot(document_id, snapshot, "1", &changes_);
  }

  std::vector<int> Sizes(const std::string& document_id) {
    LocalDocumentSnapshots snapshots;
    EXPECT_TRUE(store_.storage->LoadLocalDocumentSnapshots(document_id, &snapshots));
    std::vector<int> sizes;
    int64_t last_time = 0;
    for (const LocalDocumentSnapshot& snapshot : snapshots.snapshots()) {
      sizes.push_back(static_cast<int>(snapshot.dom().size()) + 2);
      // Strictly rising times show two things: no two snapshots share one, and they are loaded
      // oldest first.
      EXPECT_GT(snapshot.snapshot_time_usec(), last_time);
      last_time = snapshot.snapshot_time_usec();
    }
    return sizes;
  }

  std::string Total() { return store_.Get(kSnapshotStorageSizeKey).value_or("none"); }

  const SettableClock clock_;  // stands still: no snapshot may hide another
  TestStore store_{100};
  Changes changes_{Changes::kServiceAnswer};
};

TEST_F(StorageSnapshotsTest, TheOldestMakeRoom) {
  EXPECT_TRUE(Save("DOC", 40));
  EXPECT_TRUE(Save("DOC2", 50));
  // 40 + 50 leaves too little for 30, so the oldest goes, although it is of the same document: 50
  // + 30 = 80.
  EXPECT_TRUE(Save("DOC", 30));
  EXPECT_THAT(Sizes("DOC"), ElementsAre(30));
  EXPECT_THAT(Sizes("DOC2"), ElementsAre(50));
  EXPECT_EQ(Total(), "80");

  // One byte over the capacity is refused before anything is evicted. Exactly 100 is accepted, and
  // clears out all the rest.
  EXPECT_FALSE(Save("DOC", 101));
  EXPECT_THAT(Sizes("DOC"), ElementsAre(30));
  EXPECT_TRUE(Save("DOC", 100));
  EXPECT_THAT(Sizes("DOC"), ElementsAre(100));
  EXPECT_THAT(Sizes("DOC2"), IsEmpty());
  EXPECT_EQ(Total(), "100");
}

TEST_F(StorageSnapshotsTest, APurgeGivesAllTheRoomBack) {
  EXPECT_TRUE(Save("DOC", 90));
  EXPECT_TRUE(store_.storage->PurgeLocalDocumentSnapshots());
  EXPECT_THAT(Sizes("DOC"), IsEmpty());
  EXPECT_TRUE(Save("DOC", 50));
  EXPECT_TRUE(Save("DOC", 50));
  // Two of 50 fill the capacity exactly, so both stay only if the purged 90 no longer count.
  EXPECT_THAT(Sizes("DOC"), ElementsAre(50, 50));
}

TEST_F(StorageSnapshotsTest, AWrongTotalIsCountedAnew) {
  EXPECT_TRUE(Save("DOC", 40));
  // Nothing, no number, and one beyond 64 bits. Each forces a new count, so the total goes 40, 50,
  // 60, 70.
  for (const char* wrong : {"", "many", "99999999999999999999"}) {
    ASSERT_TRUE(store_.db->Put(leveldb::WriteOptions(), kSnapshotStorageSizeKey, wrong).ok());
    EXPECT_TRUE(Save("DOC", 10));
  }
  EXPECT_EQ(Total(), "70");
  // One that is too high costs the old snapshots, but never the room for good.
  ASSERT_TRUE(store_.db->Put(leveldb::WriteOptions(), kSnapshotStorageSizeKey, "95").ok());
  EXPECT_TRUE(Save("DOC", 20));
  // 95 is over the room of 80, so the 40 goes although the real 70 would have fitted. The total
  // becomes 55 + 20 = 75.
  EXPECT_THAT(Sizes("DOC"), ElementsAre(10, 10, 10, 20));
  // One that is too low ends at nothing.
  ASSERT_TRUE(store_.db->Put(leveldb::WriteOptions(), kSnapshotStorageSizeKey, "9").ok());
  EXPECT_TRUE(Save("DOC", 95));
  // The room is 5. Dropping one snapshot of 10 takes the recorded 9 to 0, which ends the eviction,
  // so three old ones stay beside the new one.
  EXPECT_EQ(Sizes("DOC").size(), 4u);
  EXPECT_EQ(Total(), "95");
}

}  // namespace
}  // namespace syncer::testing
