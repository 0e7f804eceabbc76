/*
 * Runs ParcelsLoop and PendingParcelsLoop against a LoopbackService, with a TestEngine that
 * supplies the database, the application and the host. The tests look at the delay after a pass,
 * at the number of requests for a path, and at whether the database has a parcel in the expected
 * version. Two fixtures start one loop each and run it pass by pass; the last test leaves the work
 * to the application and waits for the outcome.
 */
#include "syncer/app/loops/parcels_loops.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "syncer/app/element_resource_store.h"
#include "testing/from_text.h"
#include "testing/loop_peer.h"
#include "testing/settable_clock.h"
#include "testing/test_engine.h"
#include "testing/wait_until.h"

namespace syncer::testing {
namespace {

const std::string kGetParcels = "/2/get-parcels";

class ParcelsLoopsTest : public ::testing::Test {
 protected:
  static Parcel MakeManifest(const std::string& element_config_id, const std::string& version,
                             const std::string& manifest) {
    // Takes the manifest in protobuf's text format and puts it into the parcel in binary form,
    // which needs no reserializing in the loop.
    Parcel parcel;
    parcel.set_type(Parcel::ELEMENT_RESOURCE_MANIFEST);
    parcel.set_key(element_config_id);
    parcel.set_version(version);
    parcel.set_data(FromText<ElementResourceManifest>(manifest).SerializeAsString());
    return parcel;
  }

  // As when the service pushes it.
  void Receive(const Parcel& parcel) {
    Payload payload;
    *payload.add_parcels() = parcel;
    ASSERT_TRUE(engine_.application->UpdateFromNetwork(service_.Put(payload), Source::LISTEN));
  }

  // Whether the manifest was put to use.
  bool IsInUse(const Parcel& parcel) {
    Parcel stored;
    // The version counts too: an older manifest may be stored under the same key.
    return engine_.database->ReadParcel(parcel.type(), parcel.key(), &stored) &&
           stored.version() == parcel.version();
  }

  size_t Requests(const std::string& path) const { return service_.server().Requests(path).size(); }

  const SettableClock clock_;
  // Declared before the engine, which is built with its address and so must be destroyed first.
  // Mutable for the const Requests().
  mutable LoopbackService service_;
  TestEngine engine_{&service_};
};

class ParcelsLoopTest : public ParcelsLoopsTest {
 protected:
  ParcelsLoopTest() { loop_.Start(); }

  // Uses objects of engine_, which belongs to the base class and so is destroyed after the loop.
  ParcelsLoop loop_{engine_.api.get(), engine_.database.database.get(), &engine_.host};
};

class PendingParcelsLoopTest : public ParcelsLoopsTest {
 protected:
  PendingParcelsLoopTest() { loop_.Start(); }

  PendingParcelsLoop loop_{engine_.api.get(), engine_.database.database.get(), &engine_.host,
                           engine_.application->element_resource_store()};
};

TEST_F(ParcelsLoopTest, AsksUntilTheParcelIsStored) {
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60.0);
  EXPECT_EQ(Requests(kGetParcels), 0u);

  Document document;
  document.set_id(TestId(proto::id::DOCUMENT, 0));
  document.set_updated_usec(9);
  // The document alone makes the database list its thumbnail for download: the pass before this
  // sent no request, the next one does.
  engine_.database.Store(document);
  Parcel thumbnail;
  thumbnail.set_type(Parcel::THUMBNAIL);
  thumbnail.set_key(document.id());
  thumbnail.set_version("9");
  thumbnail.set_data("image");
  Payload payload;
  *payload.add_parcels() = thumbnail;
  service_.Put(payload);

  service_.server().Script(kGetParcels, {.status = 500});
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 10.0);
  service_.server().Script(kGetParcels, {.body = ""});  // says nothing of the parcel
  // The answer is applied but leaves the list as it was, so the loop waits 10 seconds and doesn't
  // ask again at once.
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 10.0);
  engine_.disk_fails = true;
  // Here the answer has the thumbnail, but it can't be stored.
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 10.0);
  engine_.disk_fails = false;
  EXPECT_EQ(Requests(kGetParcels), 3u);
  EXPECT_FALSE(IsInUse(thumbnail));

  // The pass that stores the thumbnail asks for another at once. That one finds an empty list,
  // sends nothing and waits 60 seconds, so the count rises by one only.
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60.0);
  EXPECT_EQ(Requests(kGetParcels), 4u);
  EXPECT_TRUE(IsInUse(thumbnail));
  EXPECT_EQ(engine_.host.heard().changes.back().data().parcels(0).data(), "image");
}

TEST_F(PendingParcelsLoopTest, AManifestWaitsForItsFiles) {
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60.0);
  const Parcel lacking = MakeManifest("a", "1", R"(js_files { name: 'x' hash: 'here' }
                                                   js_files { name: 'y' hash: 'late' })");
  const Parcel complete = MakeManifest("b", "1", "css_files { name: 'x' hash: 'here' }");
  service_.AddFile("here", "x");
  Receive(lacking);
  Receive(complete);
  // The service doesn't have "late" yet. The manifest that needs it waits, but doesn't hold up the
  // other one.
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60.0);
  EXPECT_FALSE(IsInUse(lacking));
  EXPECT_TRUE(IsInUse(complete));

  service_.AddFile("late", "y");
  engine_.disk_fails = true;
  // The missing file arrives in this pass, but finalizing fails, so the manifest still waits.
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60.0);
  EXPECT_FALSE(IsInUse(lacking));
  engine_.disk_fails = false;
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60.0);
  EXPECT_TRUE(IsInUse(lacking));
  EXPECT_EQ(Requests("/cdn/here"), 2u);  // once for each element
  // Once when the service lacked it and once in the pass whose write failed. The third pass found
  // the file on disk.
  EXPECT_EQ(Requests("/cdn/late"), 2u);
}

TEST_F(PendingParcelsLoopTest, TheServicesTextNamesNoFileOutside) {
  const std::string root = engine_.database.directory.path();
  // Where a path leads through them, these must exist.
  std::filesystem::create_directories(engine_.resource_directory() + "/config-");
  std::filesystem::create_directories(engine_.resource_directory() + "/config-\\..");
  service_.AddFile("hash", "content");
  // The raw string leaves the escapes to the text parser, which makes one backslash of each pair
  // and a zero byte of \000.
  const Parcel manifest = MakeManifest("config", "1", R"(
      js_files { name: 'a' hash: '/../../outside' }
      js_files { name: 'b' hash: '\\..\\..\\outside' }
      js_files { name: 'c' hash: 'hash\000' }
      js_files { name: 'd' hash: 'hash' })");
  const Parcel hostile = MakeManifest("../outside", "1", "js_files { name: 'a' hash: 'hash' }");
  Receive(hostile);
  Receive(manifest);
  EXPECT_EQ(LoopPeer::RunPass(&loop_), 60.0);
  EXPECT_TRUE(IsInUse(manifest));
  EXPECT_FALSE(IsInUse(hostile));
  // A file's name is the key, a dash and the hash. Taken literally, "config-/../../outside" and
  // "../outside-hash" would both lead to the resource directory's parent.
  EXPECT_FALSE(std::filesystem::exists(root + "/outside"));
  EXPECT_FALSE(std::filesystem::exists(root + "/outside-hash"));
  ElementResourceStore::Hashes hashes;
  engine_.application->element_resource_store()->GetHashes("config", &hashes);
  // The odd hashes are dropped and don't hold up the rest: the manifest is in use with its last
  // file alone.
  EXPECT_EQ(hashes, (ElementResourceStore::Hashes{{"0:d", "hash"}}));
}

// The engine at work: what a push names is fetched, and cleaned up when nothing names it any more.
TEST_F(ParcelsLoopsTest, FilesComeAndGoWithTheirManifest) {
  // Receives a manifest and waits until it is in use, calling StartUpdating again in each poll.
  const auto use = [&](const Parcel& manifest) {
    Receive(manifest);
    return WaitUntil([&] {
      engine_.application->StartUpdating(false);
      return IsInUse(manifest);
    });
  };
  // Gives an empty string when the version has no such file. Reading stops at white space, which
  // the scripts here don't contain.
  const auto read = [&](const std::string& version) {
    std::string path;
    std::string content;
    if (engine_.application->GetResourceFilePath("config", version, "a.js", &path)) {
      std::ifstream(path) >> content;
    }
    return content;
  };
  service_.AddFile("old", "old-script");
  service_.AddFile("new", "new-script");
  Parcel first = MakeManifest("config", "1", "");
  // Some versions of the service send text.
  ASSERT_TRUE(FromText<ElementResourceManifest>(
                  "js_files { name: 'a.js' hash: 'old' } resources_sequence: 1")
                  .SerializePartialToPbLiteString(first.mutable_data()));
  ASSERT_TRUE(use(first));
  EXPECT_EQ(read("1"), "old-script");
  ASSERT_TRUE(use(MakeManifest("config", "2", R"(js_files { name: 'a.js' hash: 'new' }
                                                 resources_sequence: 2)")));
  EXPECT_EQ(read("2"), "new-script");
  EXPECT_EQ(read("1"), "old-script");  // a frame may still show it

  const std::string old_file = engine_.resource_directory() + "/config-old";
  EXPECT_TRUE(std::filesystem::exists(old_file));
  // The second manifest alone left the old file in place; it is gone after the restart, when
  // version 2 is the one in use.
  engine_.Restart();
  EXPECT_EQ(read("2"), "new-script");
  EXPECT_FALSE(std::filesystem::exists(old_file));
}

}  // namespace
}  // namespace syncer::testing
