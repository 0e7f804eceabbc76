#ifndef SYNCER_APP_LOOPS_APPLY_H_
#define SYNCER_APP_LOOPS_APPLY_H_

#include "syncer/core/store/changes.h"

namespace proto::api {
class SyncerResponse;
}

namespace syncer {

class Database;
class Delegate;

// Applies an answer of the service to the replica, and tells the log and the host what changed.
// False when the replica could not take all of it. The host hears of the rest all the same: it will
// not be new when the answer comes again.
bool ApplyAndReport(Database* database, Delegate* delegate,
                    const proto::api::SyncerResponse& response, Changes::Source source);

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_APPLY_H_
