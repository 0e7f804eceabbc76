/*
 * Finds the local file of an embedded application's resource through the hashes its manifests
 * list. The first lookup or Initialize call loads the stored manifests into hashes_by_element_,
 * and may then delete leftover files. Lookups copy an element's hashes under mutex_ and check the
 * disk after letting go of it. Nothing here writes the resource files themselves.
 */
#include "syncer/app/element_resource_store.h"

#include <filesystem>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "syncer.pb.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"

namespace syncer {
namespace {

// Whether a text from the service may be part of a file's name.
bool IsSafeInFileName(const std::string& text) {
  // The length is given because the third character is a NUL, at which a plain literal would end.
  return text.find_first_of(std::string_view("/\\\0", 3)) == std::string::npos;
}

}  // namespace

ElementResourceStore::ElementResourceStore(Database* database, std::string resource_directory)
    : database_(database), resource_directory_(std::move(resource_directory)) {}

bool ElementResourceStore::Initialize() {
  {
    const Lock lock(&mutex_);
    if (init_state_ != INIT_NONE) return init_state_ == INIT_SUCCESS;
    std::error_code error;
    if (!resource_directory_.empty()) {
      // Makes the last level only, so a missing parent is an error, while a directory that is
      // already there is not.
      std::filesystem::create_directory(resource_directory_, error);
      if (error) {
        LOG(ERROR) << "Couldn't create resource directory: " << resource_directory_;
      }
    }
    if (resource_directory_.empty() || error) {
      // A failure is kept: later calls return false even if the directory could be made by then.
      init_state_ = INIT_FAILED;
      return false;
    }
  }
  std::vector<Parcel> parcels;
  database_->ReadElementResourceManifests(&parcels);

  const Lock lock(&mutex_);
  // The mutex was free during the database read, so another thread may have finished the setup;
  // its result stands.
  if (init_state_ != INIT_NONE) return init_state_ == INIT_SUCCESS;
  init_state_ = INIT_SUCCESS;
  // Without manifests it ends before the cleanup, and files already there stay.
  if (parcels.empty()) return true;
  std::map<std::string, Hashes> hashes_by_element;
  bool all_read = true;
  // ExtractHashes stands before all_read in the condition, so one bad manifest doesn't keep the
  // later ones from being read.
  for (const Parcel& parcel : parcels) {
    // A damaged record has lost its type.
    all_read = parcel.type() == Parcel::ELEMENT_RESOURCE_MANIFEST &&
               ExtractHashes(parcel, &hashes_by_element[parcel.key()]) && all_read;
  }
  // MergeHashes locks mutex_ again on this thread, so Mutex has to let its holder do that.
  MergeHashes(hashes_by_element);
  // The files of an unread manifest are unknown and would look like leftovers, so nothing is
  // deleted; the store still works with the rest.
  if (!all_read) return true;

  std::set<std::string> keep;
  for (const auto& [element_config_id, hashes] : hashes_by_element_) {
    for (const auto& [resource, hash] : hashes) {
      keep.insert(GetHashFilePath(element_config_id, hash));
    }
  }
  CleanPlatform(resource_directory_, keep);
  return true;
}

bool ElementResourceStore::ExtractHashes(const Parcel& parcel, Hashes* hashes) const {
  CHECK(parcel.type() == Parcel::ELEMENT_RESOURCE_MANIFEST);
  CHECK(hashes);
  if (!IsSafeInFileName(parcel.key())) {
    LOG(ERROR) << "Refused a resource manifest whose key can't name a file: " << parcel.key();
    return false;
  }
  ElementResourceManifest manifest;
  if (!manifest.ParseFromString(parcel.data())) {
    LOG(ERROR) << "Encountered error when parsing parcel data for " << parcel.key();
    return false;
  }
  // emplace keeps the first hash of a key, so the order of the lists decides: in version 7 a
  // script a.js wins over a style a.js, both being 7:a.js.
  for (const auto* resources : {&manifest.js_files(), &manifest.localized_js_files(),
                                &manifest.css_files(), &manifest.other_resources()}) {
    for (const auto& resource : *resources) {
      if (resource.hash().empty() || !IsSafeInFileName(resource.hash())) continue;
      hashes->emplace(std::to_string(manifest.resources_sequence()) + ":" + resource.name(),
                      resource.hash());
    }
  }
  return true;
}

void ElementResourceStore::MergeHashes(const std::map<std::string, Hashes>& hashes_by_element) {
  const Lock lock(&mutex_);
  CHECK(init_state_ == INIT_SUCCESS);
  for (const auto& [element_config_id, hashes] : hashes_by_element) {
    hashes_by_element_[element_config_id].insert(hashes.begin(), hashes.end());
  }
}

bool ElementResourceStore::GetLocalResourcePath(const std::string& element_config_id,
                                                const std::string& version, const std::string& path,
                                                std::string* out) {
  if (!Initialize()) return false;
  Hashes hashes;
  GetHashes(element_config_id, &hashes);
  // An unknown key gives an empty hash, and the entry this adds is only in the local copy.
  const std::string hash = hashes[version + ":" + path];
  if (!hash.empty() && ResourceFileExists(element_config_id, hash)) {
    *out = GetHashFilePath(element_config_id, hash);
    return true;
  }
  LOG(ERROR) << "Element Resource(" << element_config_id << " v" << version
             << "): Unable to find file for path " << path << " with hash: " << hash;
  return false;
}

std::string ElementResourceStore::GetHashFilePath(const std::string& element_config_id,
                                                  const std::string& hash) const {
  return resource_directory_ + "/" + element_config_id + "-" + hash;
}

bool ElementResourceStore::ResourceFileExists(const std::string& element_config_id,
                                              const std::string& hash) const {
  std::error_code error;
  return std::filesystem::exists(GetHashFilePath(element_config_id, hash), error);
}

void ElementResourceStore::GetHashes(const std::string& element_config_id, Hashes* out) const {
  const Lock lock(&mutex_);
  const auto hashes = hashes_by_element_.find(element_config_id);
  if (hashes != hashes_by_element_.end()) out->insert(hashes->second.begin(), hashes->second.end());
}

void CleanPlatform(const std::string& directory, const std::set<std::string>& keep) {
  std::error_code error;
  std::filesystem::directory_iterator entry(directory, error);
  if (error) {
    LOG(INFO) << "Skipping element cleanup. No such directory.";
    return;
  }
  // Collected first, so that the directory doesn't change while it is being read.
  std::vector<std::string> unknown;
  for (; entry != std::filesystem::directory_iterator(); entry.increment(error)) {
    // Built the way GetHashFilePath builds its paths, since they are compared as text.
    const std::string path = directory + "/" + entry->path().filename().string();
    if (keep.count(path) == 0) unknown.push_back(path);
  }
  for (const std::string& path : unknown) {
    const bool is_directory = std::filesystem::is_directory(path, error);
    // remove would also delete an empty directory, so directories are told apart and left, with a
    // warning.
    if (is_directory || !std::filesystem::remove(path, error)) {
      LOG(WARN) << "Could not remove: " << path;
    }
  }
}

}  // namespace syncer
