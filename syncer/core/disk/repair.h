#ifndef SYNCER_CORE_DISK_REPAIR_H_
#define SYNCER_CORE_DISK_REPAIR_H_

#include <leveldb/options.h>
#include <leveldb/status.h>

#include <string>

namespace syncer {

// Moves the sound records of a store's logs to tables, and drops the damaged ones, which a repair
// would replay. A log that can't be read or removed is an error, and stays.
leveldb::Status SalvageLogs(const std::string& path, leveldb::Options options);

// Makes a store that opens out of what is sound in a damaged one, or fails and leaves the files as
// they were. leveldb's own repair puts aside whatever it could not copy, as on a full disk, and
// reports success.
leveldb::Status RepairOrLeave(const std::string& path, leveldb::Options options);

}  // namespace syncer

#endif  // SYNCER_CORE_DISK_REPAIR_H_
