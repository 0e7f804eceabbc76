/*
 * Runs leveldb's recovery and its repair on a damaged store so that failures which leveldb would
 * pass over are reported. Both functions put an UndoableEnv between leveldb and the given
 * environment; it keeps the first failure and from then on refuses new files and renames.
 * SalvageLogs just opens and closes the store. RepairOrLeave lets RepairDB run, then asks for the
 * failure and, if there is one, has the renames turned back and the created files removed.
 */
#include "syncer/core/disk/repair.h"

#include <leveldb/db.h>
#include <leveldb/env.h>

#include <memory>
#include <utility>
#include <vector>

namespace syncer {
namespace {

// Ends a repair at the first failure that isn't damage, and knows how to take it back. leveldb
// passes over many such failures: from then on it can write and rename nothing.
class UndoableEnv : public leveldb::EnvWrapper {
 public:
  using EnvWrapper::EnvWrapper;

  const leveldb::Status& failure() const { return failure_; }

  leveldb::Status NewSequentialFile(const std::string& name,
                                    leveldb::SequentialFile** file) override {
    // Any failure counts here, NotFound and corruption included, while opening for random access,
    // sizes, listings and removals note only I/O errors.
    const leveldb::Status status = Note(target()->NewSequentialFile(name, file));
    if (status.ok()) *file = new Input(this, std::unique_ptr<leveldb::SequentialFile>(*file));
    return status;
  }

  leveldb::Status NewRandomAccessFile(const std::string& name,
                                      leveldb::RandomAccessFile** file) override {
    return NoteIoError(target()->NewRandomAccessFile(name, file));
  }

  leveldb::Status NewWritableFile(const std::string& name, leveldb::WritableFile** file) override {
    // Either way failure_ is set by the time it is returned: it was before, or Note has just
    // stored it.
    if (!failure_.ok() || !Note(target()->NewWritableFile(name, file)).ok()) return failure_;
    *file = new Output(this, std::unique_ptr<leveldb::WritableFile>(*file));
    created_.push_back(name);
    return leveldb::Status::OK();
  }

  leveldb::Status GetFileSize(const std::string& name, uint64_t* size) override {
    return NoteIoError(target()->GetFileSize(name, size));
  }

  leveldb::Status GetChildren(const std::string& path, std::vector<std::string>* names) override {
    return NoteIoError(target()->GetChildren(path, names));
  }

  leveldb::Status RemoveFile(const std::string& name) override {
    return NoteIoError(target()->RemoveFile(name));
  }

  leveldb::Status RenameFile(const std::string& from, const std::string& to) override {
    if (!failure_.ok()) return failure_;
    const leveldb::Status status = target()->RenameFile(from, to);
    if (status.ok()) renamed_.emplace_back(from, to);
    return NoteIoError(status);
  }

  void Undo() {
    // Backwards, since a later rename may use a name that an earlier one set free: after a to b
    // and c to a, the second must be turned back before b can become a again. It calls target()
    // because RenameFile here refuses once a failure is noted.
    for (; !renamed_.empty(); renamed_.pop_back()) {
      // The copies are all there is of what can't be put back.
      if (!target()->RenameFile(renamed_.back().second, renamed_.back().first).ok()) return;
    }
    // A created file that was renamed later has its first name back by now, so the names listed
    // here find it.
    for (const std::string& name : created_) target()->RemoveFile(name);
  }

 private:
  class Input : public leveldb::SequentialFile {
   public:
    Input(UndoableEnv* env, std::unique_ptr<leveldb::SequentialFile> file)
        : env_(env), file_(std::move(file)) {}

    leveldb::Status Read(size_t size, leveldb::Slice* result, char* scratch) override {
      return env_->Note(file_->Read(size, result, scratch));
    }
    leveldb::Status Skip(uint64_t size) override { return env_->Note(file_->Skip(size)); }

   private:
    UndoableEnv* const env_;
    const std::unique_ptr<leveldb::SequentialFile> file_;
  };

  class Output : public leveldb::WritableFile {
   public:
    Output(UndoableEnv* env, std::unique_ptr<leveldb::WritableFile> file)
        : env_(env), file_(std::move(file)) {}

    leveldb::Status Append(const leveldb::Slice& data) override {
      return env_->Note(file_->Append(data));
    }
    leveldb::Status Flush() override { return env_->Note(file_->Flush()); }
    leveldb::Status Sync() override { return env_->Note(file_->Sync()); }
    leveldb::Status Close() override { return env_->Note(file_->Close()); }

   private:
    UndoableEnv* const env_;
    const std::unique_ptr<leveldb::WritableFile> file_;
  };

  leveldb::Status Note(const leveldb::Status& status) {
    // Only the first failure is kept; later ones, which may follow from it, are just passed on.
    if (failure_.ok()) failure_ = status;
    return status;
  }

  // For what may be absent or damaged.
  leveldb::Status NoteIoError(const leveldb::Status& status) {
    return status.IsIOError() ? Note(status) : status;
  }

  leveldb::Status failure_;
  std::vector<std::string> created_;
  std::vector<std::pair<std::string, std::string>> renamed_;
};

}  // namespace

leveldb::Status SalvageLogs(const std::string& path, leveldb::Options options) {
  // Nothing needs undoing: the logs go only once a new one is begun, which fails after any failure.
  UndoableEnv env(options.env);
  options.env = &env;
  options.paranoid_checks = false;
  leveldb::DB* db = nullptr;
  const leveldb::Status status = leveldb::DB::Open(options, path, &db);
  // The database uses env, so it must go before env does. After a failed open db is null, which
  // delete accepts.
  delete db;
  // It also succeeds where a damaged log could not be removed.
  return status.ok() ? env.failure() : status;
}

leveldb::Status RepairOrLeave(const std::string& path, leveldb::Options options) {
  UndoableEnv env(options.env);
  options.env = &env;
  options.paranoid_checks = true;
  leveldb::Status status = leveldb::RepairDB(path, options);
  // What was noted wins over the result of RepairDB, which can be OK in spite of it.
  if (!env.failure().ok()) status = env.failure();
  if (!status.ok()) env.Undo();
  return status;
}

}  // namespace syncer
