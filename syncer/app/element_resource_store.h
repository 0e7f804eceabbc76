#ifndef SYNCER_APP_ELEMENT_RESOURCE_STORE_H_
#define SYNCER_APP_ELEMENT_RESOURCE_STORE_H_

#include <map>
#include <set>
#include <string>

#include "syncer/core/base/mutex.h"

namespace syncer {

class Database;
class Parcel;

// The files of embedded applications: scripts, styles and others, as their manifests list them. One
// directory holds them all, each named by its element's id and the hash of its content. The
// service's text never leads out of it.
class ElementResourceStore {
 public:
  // By resource: the manifest's version, ":" and the resource's path.
  using Hashes = std::map<std::string, std::string>;

  ElementResourceStore(Database* database, std::string resource_directory);

  // The first call prepares the directory, reads the stored manifests and deletes the files that
  // none of them names. Every call tells how that went.
  bool Initialize();

  // Adds what one manifest lists. False when it can't be read, or its element's id can't name a
  // file.
  bool ExtractHashes(const Parcel& parcel, Hashes* hashes) const;
  // By element id. Nothing is forgotten while the store lives. Needs a successful Initialize.
  void MergeHashes(const std::map<std::string, Hashes>& hashes_by_element);

  // The file of a resource, if it is here.
  bool GetLocalResourcePath(const std::string& element_config_id, const std::string& version,
                            const std::string& path, std::string* out);
  std::string GetHashFilePath(const std::string& element_config_id, const std::string& hash) const;
  bool ResourceFileExists(const std::string& element_config_id, const std::string& hash) const;
  // Adds to out.
  void GetHashes(const std::string& element_config_id, Hashes* out) const;

 private:
  enum InitState { INIT_NONE = 0, INIT_FAILED = 1, INIT_SUCCESS = 2 };

  Database* const database_;
  const std::string resource_directory_;
  mutable Mutex mutex_;
  InitState init_state_ = INIT_NONE;
  std::map<std::string, Hashes> hashes_by_element_;
};

// Deletes every file of the directory whose path isn't to be kept.
void CleanPlatform(const std::string& directory, const std::set<std::string>& keep);

}  // namespace syncer

#endif  // SYNCER_APP_ELEMENT_RESOURCE_STORE_H_
