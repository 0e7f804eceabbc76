/*
 * Makes a directory with mkdtemp, which writes a unique name over the X's, and removes the tree
 * without throwing from the destructor.
 */
#include "testing/temp_directory.h"

#include <cstdlib>
#include <system_error>

#include "syncer/core/base/log.h"

namespace syncer::testing {

TempDirectory::TempDirectory() {
  std::string name = (std::filesystem::temp_directory_path() / "syncer.XXXXXX").string();
  CHECK(mkdtemp(name.data()) != nullptr);
  path_ = name;
}

TempDirectory::~TempDirectory() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

}  // namespace syncer::testing
