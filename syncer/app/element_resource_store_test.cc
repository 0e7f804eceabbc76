/*
 * Tests the resource store on a real database and directory, into which each test puts manifest
 * records and files. A store sets itself up once, on its first call, so what it should find must
 * be there by then, and a second look needs a new store. The files left afterwards show what the
 * cleanup deleted.
 */
#include "syncer/app/element_resource_store.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "syncer/core/store/keys.h"
#include "testing/from_text.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

using ::testing::UnorderedElementsAre;

Parcel MakeManifest(const std::string& element_config_id, const std::string& manifest) {
  Parcel parcel;
  parcel.set_type(Parcel::ELEMENT_RESOURCE_MANIFEST);
  parcel.set_key(element_config_id);
  parcel.set_data(FromText<ElementResourceManifest>(manifest).SerializeAsString());
  return parcel;
}

class ElementResourceStoreTest : public ::testing::Test {
 protected:
  void SetUp() override { std::filesystem::create_directory(directory_); }

  void StoreManifest(const std::string& element_config_id, const std::string& manifest) {
    StoreRecord(element_config_id, MakeManifest(element_config_id, manifest).SerializeAsString());
  }

  // Takes raw bytes, so a test can store a record that doesn't parse.
  void StoreRecord(const std::string& element_config_id, const std::string& record) {
    const std::string key = ParcelKey(Parcel::ELEMENT_RESOURCE_MANIFEST, element_config_id);
    ASSERT_TRUE(database_.db->Put(leveldb::WriteOptions(), key, record).ok());
  }

  void AddFile(const std::string& name) { std::ofstream(directory_ + "/" + name) << name; }

  std::vector<std::string> Files() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(directory_)) {
      names.push_back(entry.path().filename());
    }
    return names;
  }

  // The order matters: directory_ lies under the database's directory, and store_ takes both.
  TestDatabase database_;
  const std::string directory_ = database_.directory.path() + "/resources";
  ElementResourceStore store_{database_.database.get(), directory_};
};

TEST_F(ElementResourceStoreTest, FindsTheFilesOfStoredManifests) {
  StoreManifest("one", R"(resources_sequence: 7
                          js_files { name: 'a.js' hash: 'h1' }
                          localized_js_files { name: 'a-fr.js' hash: 'h2' }
                          css_files { name: 'a.js' hash: 'h3' }
                          other_resources { name: 'no hash' }
                          other_resources { name: 'missing' hash: 'h4' })");
  // Without a resources_sequence the version is 0, so the key is 0:b.css.
  StoreManifest("two", "css_files { name: 'b.css' hash: 'h1' }");
  // one-h3 will go because a.js already has h1 in version 7, and two-h2 because only the other
  // element lists h2.
  for (const char* name : {"one-h1", "one-h2", "one-h3", "two-h1", "two-h2"}) AddFile(name);
  // A directory that no manifest names, which the cleanup leaves in place.
  std::filesystem::create_directory(directory_ + "/folder");

  // Versions are compared as text, so 07 doesn't find 7.
  const struct {
    const char* element_config_id;
    const char* version;
    const char* path;
    const char* file;
  } kCases[] = {
      {"one", "7", "a.js", "one-h1"},  // the first of that name counts
      {"one", "7", "a-fr.js", "one-h2"}, {"two", "0", "b.css", "two-h1"},
      {"one", "07", "a.js", nullptr},    {"one", "7", "no hash", nullptr},
      {"one", "7", "missing", nullptr},  {"three", "7", "a.js", nullptr},
  };
  for (const auto& test : kCases) {
    // Stays empty when the lookup fails. The first lookup also runs the cleanup.
    std::string file;
    EXPECT_EQ(store_.GetLocalResourcePath(test.element_config_id, test.version, test.path, &file),
              test.file != nullptr);
    EXPECT_EQ(file, test.file == nullptr ? "" : directory_ + "/" + test.file) << test.path;
  }
  EXPECT_THAT(Files(), UnorderedElementsAre("one-h1", "one-h2", "two-h1", "folder"));
}

// What it names may be among the files.
TEST_F(ElementResourceStoreTest, AnUnreadableManifestKeepsAllFiles) {
  StoreManifest("good", "js_files { name: 'a.js' hash: 'h1' }");
  AddFile("good-h1");
  AddFile("bad-h1");
  Parcel damaged = MakeManifest("bad", "");
  damaged.set_data("\xff");
  // The first record is a good parcel around a broken manifest; the second isn't even a readable
  // parcel. Either way bad-h1 must stay, and good-h1 must still be found.
  for (const std::string& record : {damaged.SerializeAsString(), std::string("\xff")}) {
    StoreRecord("bad", record);
    ElementResourceStore store(database_.database.get(), directory_);
    std::string file;
    EXPECT_TRUE(store.GetLocalResourcePath("good", "0", "a.js", &file));
    EXPECT_THAT(Files(), UnorderedElementsAre("good-h1", "bad-h1"));
  }
}

TEST_F(ElementResourceStoreTest, WithoutADirectoryItStaysEmpty) {
  EXPECT_FALSE(ElementResourceStore(database_.database.get(), "").Initialize());
  // Only the last level is ever created, so the missing parent makes this fail.
  ElementResourceStore store(database_.database.get(), directory_ + "/none/resources");
  EXPECT_FALSE(store.Initialize());
  std::filesystem::create_directory(directory_ + "/none");
  // The parent exists now, but the first failure was kept.
  EXPECT_FALSE(store.Initialize());
}

}  // namespace
}  // namespace syncer::testing
