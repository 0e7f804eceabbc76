// An object made here got its real id: what belongs to it follows.

#include <leveldb/db.h>

#include "syncer/core/base/id.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/list_names.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/types.h"

namespace syncer::types {
namespace {

// Moves the child lists, and puts the new id into the unsent children. The families must be all
// whose lists are named after such a parent: a child is looked for under the id that it holds.
bool MoveChildren(leveldb::WriteBatch* batch, Storage* storage, const std::string& old_id,
                  const std::string& new_id, const std::vector<const char*>& families,
                  Changes* changes) {
  return IndexStore(storage->db()).MoveChildEntries(batch, old_id, new_id, families, changes) &&
         storage->RepointDirtyChildren(batch, old_id, new_id);
}

// A folder that became a new workgroup's names it without a mark, so it is no unsent child.
bool RepointFolder(leveldb::WriteBatch* batch, Storage* storage, const std::string& folder_id,
                   const std::string& old_id, const std::string& new_id) {
  if (ID::Type(folder_id) != proto::id::FOLDER) return true;
  syncer::Folder folder;
  const leveldb::Status status = storage->ReadStatus(folder_id, &folder);
  if (status.ok() && folder.workgroup_id() == old_id) {
    folder.set_workgroup_id(new_id);
    storage->UpdateDirtyObject(folder_id, folder, batch);
  }
  return status.ok() || status.IsNotFound();
}

}  // namespace

bool Thread::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                            const std::string& old_id, const std::string& new_id,
                            Changes* changes) const {
  return MoveChildren(
      batch, storage, old_id, new_id,
      {lists::kMessagesOfThread, lists::kTextMessagesOfThread, lists::kMembersOfThread,
       lists::kInvitedMembersOfThread, lists::kEntriesForObject},
      changes);
}

bool Document::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                              const std::string& old_id, const std::string& new_id,
                              Changes* changes) const {
  return MoveChildren(batch, storage, old_id, new_id, {lists::kSectionsOfDocument}, changes);
}

bool Folder::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                            const std::string& old_id, const std::string& new_id,
                            Changes* changes) const {
  return MoveChildren(
      batch, storage, old_id, new_id,
      {lists::kEntriesOfFolder, lists::kEntriesForObject, lists::kMembersOfFolder,
       lists::kInvitedMembersOfFolder, lists::kWorkgroupsOfFolder, lists::kLinksOfFolder},
      changes);
}

bool Workgroup::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                               const std::string& old_id, const std::string& new_id,
                               Changes* changes) const {
  // The workgroup's own entry comes from the user's member record, which isn't written now.
  std::string value;
  const leveldb::Status status = storage->db()->Get(
      leveldb::ReadOptions(), IndexKey(lists::kJoinedWorkgroups, old_id, old_id), &value);
  if (status.ok()) {
    WriteIndexEntry(batch, changes, lists::kJoinedWorkgroups, old_id, old_id, true);
    WriteIndexEntry(batch, changes, lists::kJoinedWorkgroups, new_id, new_id, false);
  } else if (!status.IsNotFound()) {
    return false;
  }
  return RepointFolder(batch, storage, Cast(object).folder_id(), old_id, new_id) &&
         MoveChildren(batch, storage, old_id, new_id,
                      {lists::kMembersOfWorkgroup, lists::kLinksOfWorkgroup}, changes);
}

bool Section::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                             const std::string& old_id, const std::string& new_id,
                             Changes* changes) const {
  return MoveChildren(batch, storage, old_id, new_id,
                      {lists::kChildrenOfSection, lists::kMessagesOfAnnotation}, changes);
}

}  // namespace syncer::types
