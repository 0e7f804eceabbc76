/*
 * Checks how Storage asks for parcels, takes them in and gives them up again. Each test gets a new
 * TestStore and Changes. Put lays records straight into the database, as if they had come earlier,
 * then a call on Storage acts on them. What came of it is read back through Storage, through the
 * request list that RequestedVersions flattens, or from the delegate's call counter.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "testing/test_store.h"

namespace syncer::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

Parcel MakeParcel(Parcel_Type type, const std::string& key, const std::string& version) {
  Parcel parcel;
  parcel.set_type(type);
  parcel.set_key(key);
  parcel.set_version(version);
  return parcel;
}

class StorageParcelsTest : public ::testing::Test {
 protected:
  // Goes around Storage, so the key and the parcel's own fields may disagree. ASSERT_TRUE leaves
  // only this helper: a failed write marks the test as failed, but the test runs on.
  void Put(const std::string& key, const Parcel& parcel) {
    ASSERT_TRUE(
        store_.db->Put(leveldb::WriteOptions(), key, parcel.SerializePartialAsString()).ok());
  }

  // A request is known by its version alone here, which is enough because each document in these
  // tests has its own updated_usec.
  std::vector<std::string> RequestedVersions() {
    google::protobuf::RepeatedPtrField<Parcel> requests;
    store_.storage->ReadParcelDownloads(&requests);
    std::vector<std::string> versions;
    for (const Parcel& request : requests) versions.push_back(request.version());
    return versions;
  }

  TestStore store_;
  Changes changes_{Changes::kServiceAnswer};
};

TEST_F(StorageParcelsTest, ADocumentsThumbnailFollowsIt) {
  store_.storage->EnableThumbnailParcels();
  Document document;
  document.set_id(TestId(proto::id::DOCUMENT, 1));
  document.set_updated_usec(9);
  ASSERT_TRUE(store_.storage->Write(document, &changes_));
  // The version asked for is the document's updated_usec in decimal: 9 becomes "9".
  EXPECT_THAT(RequestedVersions(), ElementsAre("9"));
  EXPECT_EQ(store_.delegate.get_parcels, 1);

  // It arrived; an unchanged document asks for nothing, a newer one for the newer thumbnail.
  ASSERT_TRUE(store_.db
                  ->Delete(leveldb::WriteOptions(),
                           ParcelDownloadKey(Parcel::THUMBNAIL, document.id(), "9"))
                  .ok());
  // Stored with an empty key on purpose; the check of thumbnail.key() below relies on it.
  Put(ParcelKey(Parcel::THUMBNAIL, document.id()), MakeParcel(Parcel::THUMBNAIL, "", "9"));
  ASSERT_TRUE(store_.storage->Write(document, &changes_));
  EXPECT_THAT(RequestedVersions(), IsEmpty());
  document.set_updated_usec(12);
  ASSERT_TRUE(store_.storage->Write(document, &changes_));
  EXPECT_THAT(RequestedVersions(), ElementsAre("12"));
  Parcel thumbnail;
  // The thumbnail of version 9 stays readable while version 12 is on request. Its key was stored
  // empty, so the document's id can only come from ReadParcel, which fills it in from the
  // argument.
  ASSERT_TRUE(store_.storage->ReadParcel(Parcel::THUMBNAIL, &thumbnail, document.id()));
  EXPECT_EQ(thumbnail.key(), document.id());

  // Deletion must clear both records: the open request for "12" and the thumbnail already stored.
  document.set_deleted(true);
  ASSERT_TRUE(store_.storage->Write(document, &changes_));
  EXPECT_THAT(RequestedVersions(), IsEmpty());
  EXPECT_FALSE(store_.storage->ReadParcel(Parcel::THUMBNAIL, &thumbnail, document.id()));
}

TEST_F(StorageParcelsTest, StoredDocumentsAskForTheirThumbnailsOnce) {
  Document documents[3];
  for (int i = 0; i < 3; ++i) {
    documents[i].set_id(TestId(proto::id::DOCUMENT, i));
    documents[i].set_updated_usec(i);
  }
  documents[1].set_deleted(true);
  ASSERT_TRUE(store_.storage->Write({&documents[0], &documents[1], &documents[2]}, &changes_));
  // Written before thumbnails are enabled, so the writes themselves leave no requests.
  // RequestDocumentParcels has to find the documents in the store.
  EXPECT_THAT(RequestedVersions(), IsEmpty());
  store_.storage->EnableThumbnailParcels();
  ASSERT_TRUE(store_.storage->RequestDocumentParcels(&changes_));
  // Document 1 is deleted and is passed over. The two requests reach the delegate in a single
  // call.
  EXPECT_THAT(RequestedVersions(), ElementsAre("0", "2"));
  EXPECT_EQ(store_.delegate.get_parcels, 1);
}

TEST_F(StorageParcelsTest, AProcessedManifestGivesWayToANewerOne) {
  constexpr Parcel_Type kManifest = Parcel::ELEMENT_RESOURCE_MANIFEST;
  Put(ParcelPendingKey(kManifest, "config"), MakeParcel(kManifest, "config", "10"));
  // Version 9 was processed while version 10 was already pending. Finalizing must fail and leave
  // the pending record, or the newer manifest would be lost.
  EXPECT_FALSE(store_.storage->FinalizeParcels(MakeParcel(kManifest, "config", "9"), &changes_));
  std::vector<Parcel> parcels;
  EXPECT_TRUE(store_.storage->ReadPendingParcels(&parcels));

  // Now the version matches the pending one: the parcel moves from pending to stored and is
  // reported once in the changes.
  EXPECT_TRUE(store_.storage->FinalizeParcels(MakeParcel(kManifest, "config", "10"), &changes_));
  EXPECT_EQ(changes_.data().parcels_size(), 1);
  parcels.clear();
  EXPECT_FALSE(store_.storage->ReadPendingParcels(&parcels));
  ASSERT_TRUE(store_.storage->ReadDataParcels(kManifest, &parcels));
  EXPECT_EQ(parcels[0].version(), "10");
}

TEST_F(StorageParcelsTest, UnreadableManifestsGo) {
  constexpr Parcel_Type kManifest = Parcel::ELEMENT_RESOURCE_MANIFEST;
  Parcel damaged = MakeParcel(kManifest, "damaged", "1");
  damaged.set_data("\x0a");
  // The same damaged manifest lies under both kinds of key, so the migration has to clean the
  // pending records as well as the stored ones. The good one has no data at all, and must stay.
  Put(ParcelPendingKey(kManifest, "damaged"), damaged);
  Put(ParcelKey(kManifest, "damaged"), damaged);
  Put(ParcelKey(kManifest, "good"), MakeParcel(kManifest, "good", "1"));
  ASSERT_TRUE(store_.storage->MigrateResourceParcels());
  std::vector<Parcel> parcels;
  EXPECT_FALSE(store_.storage->ReadPendingParcels(&parcels));
  ASSERT_TRUE(store_.storage->ReadDataParcels(kManifest, &parcels));
  ASSERT_EQ(parcels.size(), 1u);
  EXPECT_EQ(parcels[0].key(), "good");
}

TEST_F(StorageParcelsTest, AParcelOfAnUnknownTypeIsAbsent) {
  // The cast lets any int through as a Parcel_Type. Both reads check the number before they build
  // a key from it.
  for (const int number : {-1, 1, 26, INT32_MAX}) {
    const auto type = static_cast<Parcel_Type>(number);
    Parcel parcel;
    EXPECT_FALSE(store_.storage->ReadParcel(type, &parcel, "key"));
    EXPECT_FALSE(store_.storage->ReadPendingParcel(type, "key", &parcel));
  }
}

}  // namespace
}  // namespace syncer::testing
