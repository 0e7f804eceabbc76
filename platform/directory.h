#ifndef PLATFORM_DIRECTORY_H_
#define PLATFORM_DIRECTORY_H_

#include <cstdint>
#include <string>
#include <vector>

namespace platform {

struct DirectoryEntry {
  std::string name;
  bool is_directory = false;
  int64_t size = 0;
};

struct DirectoryListing {
  // In the file system's order, with "." and "..". A link counts as what it leads to.
  std::vector<DirectoryEntry> entries;
  // The errno that ended the listing early, or 0.
  int error = 0;
};

DirectoryListing ReadDirectory(const std::string& path);

}  // namespace platform

#endif  // PLATFORM_DIRECTORY_H_
