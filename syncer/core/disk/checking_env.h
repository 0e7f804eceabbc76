#ifndef SYNCER_CORE_DISK_CHECKING_ENV_H_
#define SYNCER_CORE_DISK_CHECKING_ENV_H_

#include <leveldb/env.h>

#include <functional>
#include <string>

#include "syncer/core/disk/store_env.h"

namespace syncer {

// Lets leveldb read nothing from a table that isn't as it was written.
//
// Its own verify_checksums covers only the data blocks of our reads. A damaged filter or index
// would still make a record absent, and a compaction would copy damaged data under a new checksum.
// paranoid_checks covers these, but takes a damaged log for a reason to repair, and a repair
// replays the damage.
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
