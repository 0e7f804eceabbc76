/*
 * Provides one environment for the whole process that leaves all but locking to leveldb's default
 * one. LockFile opens the file anew at each call and takes a lock tied to that opening, so a
 * second attempt in this process is refused just like one from another. The lock object owns the
 * descriptor, and UnlockFile deletes it to release both.
 */
#include "syncer/core/disk/store_env.h"

#include <fcntl.h>
#include <leveldb/env.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <memory>

namespace syncer {
namespace {

leveldb::Status LockError(const std::string& path, int error) {
  // The file is created if absent, so ENOENT means that its directory is missing.
  return error == ENOENT ? leveldb::Status::NotFound("lock " + path, std::strerror(error))
                         : leveldb::Status::IOError("lock " + path, std::strerror(error));
}

// A lock that belongs to one opening of the file. It also holds against leveldb's own kind.
class OpenFileLock : public leveldb::FileLock {
 public:
  explicit OpenFileLock(int descriptor) : descriptor_(descriptor) {}
  ~OpenFileLock() override {
    Set(F_UNLCK);  // a child process may share the descriptor
    close(descriptor_);
  }

  bool Set(short type) {
    // Zeros for start and length cover the whole file, however long it gets, and this kind of lock
    // requires l_pid to be 0.
    struct flock whole_file = {};
    whole_file.l_type = type;
    return fcntl(descriptor_, F_OFD_SETLK, &whole_file) == 0;
  }

 private:
  const int descriptor_;
};

class Env : public leveldb::EnvWrapper {
 public:
  Env() : EnvWrapper(leveldb::Env::Default()) {}

  leveldb::Status LockFile(const std::string& path, leveldb::FileLock** out) override {
    *out = nullptr;
    const int descriptor = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
    if (descriptor < 0) return LockError(path, errno);
    auto lock = std::make_unique<OpenFileLock>(descriptor);
    if (!lock->Set(F_WRLCK)) return LockError(path, errno);
    *out = lock.release();
    return leveldb::Status::OK();
  }

  leveldb::Status UnlockFile(leveldb::FileLock* lock) override {
    delete lock;
    return leveldb::Status::OK();
  }
};

}  // namespace

leveldb::Env* StoreEnv() {
  static Env* const env = new Env;
  return env;
}

}  // namespace syncer
