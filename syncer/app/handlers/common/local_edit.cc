/*
 * Gathers changed records, each once and in the order first put, and writes them as one batch.
 */
#include "syncer/app/handlers/common/local_edit.h"

#include "syncer/core/database.h"
#include "syncer/core/store/storage.h"

namespace syncer {

LocalEdit::LocalEdit(Database* database, Changes* changes)
    : ReplicaReader(database),
      storage_(database->storage()),
      changes_(changes),
      lock_(storage_->mutex()) {}

void LocalEdit::Put(const Object* record) {
  if (listed_.insert(record).second) to_write_.push_back(record);
}

bool LocalEdit::Commit() {
  // Both are emptied before the outcome is known, so a failed commit isn't tried again.
  listed_.clear();
  const std::vector<const Object*> records = std::exchange(to_write_, {});
  return ok() && (records.empty() || storage_->Write(records, changes_));
}

}  // namespace syncer
