/*
 * Lists a directory's entries, with the kind and size of each.
 */
#include "platform/directory.h"

#include <dirent.h>
#include <sys/stat.h>

#include <cerrno>
#include <memory>

namespace platform {

DirectoryListing ReadDirectory(const std::string& path) {
  DirectoryListing listing;
  const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(path.c_str()), closedir);
  while (directory != nullptr) {
    errno = 0;  // all that tells the end from a failure
    const dirent* const found = readdir(directory.get());
    if (found == nullptr) break;
    DirectoryEntry& entry = listing.entries.emplace_back();
    entry.name = found->d_name;
    struct stat status;
    // An entry whose status can't be read, such as a link that leads nowhere, stays in the list as
    // no directory and with size 0.
    if (fstatat(dirfd(directory.get()), found->d_name, &status, 0) != 0) continue;
    entry.is_directory = S_ISDIR(status.st_mode);
    entry.size = status.st_size;
  }
  // Holds opendir's errno if the loop never ran, otherwise that of the last readdir, which is 0 at
  // the plain end.
  listing.error = errno;
  return listing;
}

}  // namespace platform
