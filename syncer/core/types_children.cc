// An object made here got its real id: what belongs to it follows.

#include <leveldb/db.h>

#include <set>

#include "syncer/core/changes.h"
#include "syncer/core/id.h"
#include "syncer/core/index_store.h"
#include "syncer/core/keys.h"
#include "syncer/core/storage.h"
#include "syncer/core/types.h"

namespace syncer::types {
namespace {

// Moves the entries of lists named after the old id to lists named after the new one. With the
// family Message, the entries of Message/old go to Message/new. It all goes into the caller's
// batch, so lists and records change together when that is written.
void MoveLists(leveldb::WriteBatch* batch, Storage* storage, const std::string& old_id,
               const std::string& new_id, const std::vector<const char*>& families,
               Changes* changes) {
  IndexStore(storage->db()).MoveChildEntries(batch, old_id, new_id, families, changes);
}

}  // namespace

// Works in two halves, as the other types here do: the lists that have the thread's id in their
// name, then the unsent records that hold it in a field. Doing one without the other would leave
// lists and records disagreeing about the id.
void Thread::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                            const std::string& old_id, const std::string& new_id,
                            Changes* changes) const {
  MoveLists(
      batch, storage, old_id, new_id,
      {"Message", "Message/message", "ThreadMember", "InvitedThreadMember", "FolderObject/object"},
      changes);
  // The field names serve all the types given, though a type need not have each of them: a folder
  // object refers to the thread by object_id, a message by thread_id.
  storage->RepointDirtyChildren(
      batch, old_id, new_id,
      {proto::id::MESSAGE, proto::id::DOCUMENT, proto::id::SECTION, proto::id::THREAD_MEMBER,
       proto::id::INVITED_THREAD_MEMBER, proto::id::FOLDER_OBJECT},
      {"thread_id", "root_id", "object_id"});
}

void Document::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                              const std::string& old_id, const std::string& new_id,
                              Changes* changes) const {
  MoveLists(batch, storage, old_id, new_id, {"Section"}, changes);
  storage->RepointDirtyChildren(batch, old_id, new_id, {proto::id::SECTION}, {"document_id"});
}

void Folder::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                            const std::string& old_id, const std::string& new_id,
                            Changes* changes) const {
  MoveLists(batch, storage, old_id, new_id,
            {"FolderObject/folder", "FolderMember", "InvitedFolderMember", "Workgroup",
             "FolderWorkgroup/folder"},
            changes);
  // FOLDER is among its own children, because a folder can be the parent of another.
  storage->RepointDirtyChildren(
      batch, old_id, new_id,
      {proto::id::FOLDER_OBJECT, proto::id::FOLDER_MEMBER, proto::id::INVITED_FOLDER_MEMBER,
       proto::id::FOLDER_WORKGROUP, proto::id::FOLDER},
      {"folder_id", "root_id", "object_id", "full_path", "parent_id"});
}

void Workgroup::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                               const std::string& old_id, const std::string& new_id,
                               Changes* changes) const {
  MoveLists(batch, storage, old_id, new_id, {"WorkgroupMember", "FolderWorkgroup/workgroup"},
            changes);
  storage->RepointDirtyChildren(
      batch, old_id, new_id,
      {proto::id::WORKGROUP, proto::id::WORKGROUP_MEMBER, proto::id::FOLDER_WORKGROUP},
      {"workgroup_id", "root_id"});

  // The workgroup's own entry comes from the user's member record, which isn't written now.
  std::string value;
  // Only the entry's presence matters; its value isn't used. If there is none, the user hasn't
  // joined and there is nothing to move.
  if (storage->db()
          ->Get(leveldb::ReadOptions(), IndexKey(kJoinedWorkgroups, old_id, old_id), &value)
          .ok()) {
    // The last argument tells removal, for the old id, from adding, for the new one. The id is
    // passed twice as it serves as both sort key and object in this list.
    WriteIndexEntry(batch, changes, kJoinedWorkgroups, old_id, old_id, true);
    WriteIndexEntry(batch, changes, kJoinedWorkgroups, new_id, new_id, false);
  }
}

// Goes through the unsent children by hand, because the id sits inside nested messages: in the
// parents of a section and in the annotation of a message.
void Section::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                             const std::string& old_id, const std::string& new_id,
                             Changes* changes) const {
  MoveLists(batch, storage, old_id, new_id, {"Section/child"}, changes);
  // Only a highlight gets its annotation list moved along.
  if (Cast(object).type() == proto::section::Section::CONTROL_HIGHLIGHT_TYPE) {
    MoveLists(batch, storage, old_id, new_id, {"Message/annotation"}, changes);
  }

  storage->ForEachUnsentChild(old_id, [&](const std::string& id) {
    if (ID::Type(id) == proto::id::SECTION) {
      syncer::Section child;
      if (!storage->Read(id, &child, false)) return;
      bool changed = false;
      // Doesn't stop at the first match, and leaves other parents in their places: P, old, Q
      // becomes P, new, Q.
      for (int i = 0; i < child.parents().ids_size(); ++i) {
        if (child.parents().ids(i) != old_id) continue;
        child.mutable_parents()->set_ids(i, new_id);
        changed = true;
      }
      // A child that doesn't name the old id among its parents is not written again.
      if (changed) storage->UpdateDirtyObject(id, child, batch);
    } else if (ID::Type(id) == proto::id::MESSAGE) {
      syncer::Message message;
      // Leaves only this child out; the scan goes on with the next.
      if (!storage->Read(id, &message, false) || message.annotation().id() != old_id) return;
      message.mutable_annotation()->set_id(new_id);
      storage->UpdateDirtyObject(id, message, batch);
    }
  });
}

}  // namespace syncer::types
