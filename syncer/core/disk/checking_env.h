#ifndef SYNCER_CORE_DISK_CHECKING_ENV_H_
#define SYNCER_CORE_DISK_CHECKING_ENV_H_

#include <leveldb/env.h>

#include <functional>
#include <string>

#include "syncer/core/disk/store_env.h"

namespace syncer {

// Lets leveldb read nothing from a table that isn't as it was written.
//
// Its own checks, verify_checksums and paranoid_checks, tell only the one who reads, and of a
// damaged filter nobody: the next start would not know that the store needs a repair.
class CheckingEnv : public leveldb::EnvWrapper {
 public:
  // on_damage hears of each failed read of a table, on any thread.
  explicit CheckingEnv(std::function<void()> on_damage)
      : EnvWrapper(StoreEnv()), on_damage_(std::move(on_damage)) {}

  leveldb::Status NewRandomAccessFile(const std::string& name,
                                      leveldb::RandomAccessFile** file) override;

 private:
  const std::function<void()> on_damage_;
};

}  // namespace syncer

#endif  // SYNCER_CORE_DISK_CHECKING_ENV_H_
