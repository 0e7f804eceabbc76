// An object made here got its real id: what belongs to it follows.

#include <leveldb/db.h>

#include <set>

#include "syncer/core/store/changes.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/types.h"

namespace syncer::types {
namespace {

// Moves the child lists, and puts the new id into the named fields of the unsent children.
bool MoveChildren(leveldb::WriteBatch* batch, Storage* storage, const std::string& old_id,
                  const std::string& new_id, const std::vector<const char*>& families,
                  const std::set<proto::id::Type>& types,
                  const std::vector<std::string>& field_names, Changes* changes) {
  return IndexStore(storage->db()).MoveChildEntries(batch, old_id, new_id, families, changes) &&
         storage->RepointDirtyChildren(batch, old_id, new_id, types, field_names);
}

}  // namespace

bool Thread::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                            const std::string& old_id, const std::string& new_id,
                            Changes* changes) const {
  return MoveChildren(
      batch, storage, old_id, new_id,
      {"Message", "Message/message", "ThreadMember", "InvitedThreadMember", "FolderObject/object"},
      {proto::id::MESSAGE, proto::id::DOCUMENT, proto::id::SECTION, proto::id::THREAD_MEMBER,
       proto::id::INVITED_THREAD_MEMBER, proto::id::FOLDER_OBJECT},
      {"thread_id", "root_id", "object_id"}, changes);
}

bool Document::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                              const std::string& old_id, const std::string& new_id,
                              Changes* changes) const {
  return MoveChildren(batch, storage, old_id, new_id, {"Section"}, {proto::id::SECTION},
                      {"document_id"}, changes);
}

bool Folder::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                            const std::string& old_id, const std::string& new_id,
                            Changes* changes) const {
  return MoveChildren(
      batch, storage, old_id, new_id,
      {"FolderObject/folder", "FolderMember", "InvitedFolderMember", "Workgroup",
       "FolderWorkgroup/folder"},
      {proto::id::FOLDER_OBJECT, proto::id::FOLDER_MEMBER, proto::id::INVITED_FOLDER_MEMBER,
       proto::id::FOLDER_WORKGROUP, proto::id::FOLDER},
      {"folder_id", "root_id", "object_id", "full_path", "parent_id"}, changes);
}

bool Workgroup::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object&,
                               const std::string& old_id, const std::string& new_id,
                               Changes* changes) const {
  // The workgroup's own entry comes from the user's member record, which isn't written now.
  std::string value;
  const leveldb::Status status = storage->db()->Get(
      leveldb::ReadOptions(), IndexKey(kJoinedWorkgroups, old_id, old_id), &value);
  if (status.ok()) {
    WriteIndexEntry(batch, changes, kJoinedWorkgroups, old_id, old_id, true);
    WriteIndexEntry(batch, changes, kJoinedWorkgroups, new_id, new_id, false);
  } else if (!status.IsNotFound()) {
    return false;
  }
  return MoveChildren(
      batch, storage, old_id, new_id, {"WorkgroupMember", "FolderWorkgroup/workgroup"},
      {proto::id::WORKGROUP, proto::id::WORKGROUP_MEMBER, proto::id::FOLDER_WORKGROUP},
      {"workgroup_id", "root_id"}, changes);
}

bool Section::UpdateChildren(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                             const std::string& old_id, const std::string& new_id,
                             Changes* changes) const {
  std::vector<const char*> families = {"Section/child"};
  if (Cast(object).type() == proto::section::Section::CONTROL_HIGHLIGHT_TYPE) {
    families.push_back("Message/annotation");
  }
  if (!IndexStore(storage->db()).MoveChildEntries(batch, old_id, new_id, families, changes)) {
    return false;
  }
  return storage->UpdateUnsentChildren(
      batch, old_id, {proto::id::SECTION, proto::id::MESSAGE}, [&](Object* child) {
        if (auto* const message = dynamic_cast<syncer::Message*>(child)) {
          if (message->annotation().id() != old_id) return false;
          message->mutable_annotation()->set_id(new_id);
          return true;
        }
        auto* const section = static_cast<syncer::Section*>(child);
        bool changed = false;
        for (int i = 0; i < section->parents().ids_size(); ++i) {
          if (section->parents().ids(i) != old_id) continue;
          section->mutable_parents()->set_ids(i, new_id);
          changed = true;
        }
        return changed;
      });
}

}  // namespace syncer::types
