/*
 * Writes a service answer to the database, then logs the changes and hands them to the delegate,
 * whether or not the write succeeded.
 */
#include "syncer/app/loops/apply.h"

#include "syncer/app/delegate.h"
#include "syncer/core/database.h"

namespace syncer {

bool ApplyAndReport(Database* database, Delegate* delegate,
                    const proto::api::SyncerResponse& response, Changes::Source source) {
  Changes changes(Changes::kServiceAnswer);
  const bool applied = database->ApplySyncerResponse(response, &changes, source);
  changes.Log(source);
  delegate->ApplyChanges(changes);
  return applied;
}

}  // namespace syncer
