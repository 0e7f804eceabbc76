#ifndef TESTING_TEMP_DIRECTORY_H_
#define TESTING_TEMP_DIRECTORY_H_

#include <filesystem>
#include <string>

namespace syncer::testing {

// An empty directory that goes away, with all in it, when the object does.
class TempDirectory {
 public:
  TempDirectory();
  ~TempDirectory();
  TempDirectory(const TempDirectory&) = delete;
  TempDirectory& operator=(const TempDirectory&) = delete;

  std::string path() const { return path_.string(); }

 private:
  std::filesystem::path path_;
};

}  // namespace syncer::testing

#endif  // TESTING_TEMP_DIRECTORY_H_
