#ifndef SYNCER_CORE_DISK_STORE_ENV_H_
#define SYNCER_CORE_DISK_STORE_ENV_H_

namespace leveldb {
class Env;
}

namespace syncer {

// leveldb's own environment, with a lock that keeps out every second opener of a store. leveldb's
// lock belongs to the process: a second attempt from within it is refused, but lets go of the lock
// for all other processes, and one that spells the path differently isn't even refused.
leveldb::Env* StoreEnv();

}  // namespace syncer

#endif  // SYNCER_CORE_DISK_STORE_ENV_H_
