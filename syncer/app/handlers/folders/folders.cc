// Making folders, and taking them away.

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/members.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/common/placements.h"
#include "syncer/app/handlers/folders/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

using proto::folders::FolderEnum;

// The record joins the edit before it is complete: callers go on filling it in through the
// returned pointer until they commit.
Folder* AddFolder(LocalEdit* edit, const std::string& creator_id, FolderEnum::Type type,
                  FolderEnum::Class folder_class) {
  Folder* const folder = edit->Add(NewRecord<Folder>(proto::id::FOLDER));
  folder->set_creator_id(creator_id);
  folder->set_updated_usec(timestamp());
  folder->set_created_usec(timestamp());
  folder->set_folder_type(type);
  folder->set_folder_class(folder_class);
  return folder;
}

// Type and class are recorded as their enum numbers, so an ordinary private folder gives
// folder_type=0 and folder_class=0.
void RecordCreation(Metrics* metrics, const Folder& folder) {
  metrics->Record("create_folder", {{"folder_id", folder.id()},
                                    {"folder_type", std::to_string(folder.folder_type())},
                                    {"folder_class", std::to_string(folder.folder_class())}});
}

}  // namespace

bool Handlers::CreateChildFolder(const calls::CreateChildFolder::Request& request,
                                 calls::CreateChildFolder::Response* response, Changes* changes) {
  LocalEdit edit(database_, changes);
  const Folder* const parent = edit.Read<Folder>(request.parent_id());
  if (parent == nullptr || parent->folder_class() == FolderEnum::WORKGROUP) return false;

  // The class counts as well as the type: a child of a shared TRASH folder is private.
  const bool shared =
      parent->folder_type() == FolderEnum::SHARED && parent->folder_class() == FolderEnum::STANDARD;
  Folder* const folder = AddFolder(
      &edit, user_id_, shared ? FolderEnum::SHARED : FolderEnum::PRIVATE, FolderEnum::STANDARD);
  if (request.has_color()) folder->set_color(request.color());
  if (request.has_title()) folder->set_title(request.title());
  // Takes the id from the record that was read, as the request may name the parent by a replaced
  // one. No path is set here, so until one arrives the folder's place is known only by its parent.
  folder->set_parent_id(parent->id());
  AddPlacement(&edit, parent->id(), folder->id(), request.at_end());

  response->set_folder_id(folder->id());
  RecordCreation(metrics_, *folder);
  return edit.Commit();
}

bool Handlers::CreateSharedFolder(const calls::CreateSharedFolder::Request& request,
                                  calls::CreateSharedFolder::Response* response, Changes* changes) {
  LocalEdit edit(database_, changes);
  if (!edit.Get<User>(user_id_)) return false;
  // With a link to no workgroup, the folder's members could never be changed.
  const std::string workgroup_id = edit.RealId(request.workgroup_id());
  // An empty id means no workgroup and is let through; any other id must be of the workgroup type.
  if (!workgroup_id.empty() && ID::Type(workgroup_id) != proto::id::WORKGROUP) return false;

  Folder* const folder = AddFolder(&edit, user_id_, FolderEnum::SHARED, FolderEnum::STANDARD);
  if (request.has_title()) folder->set_title(request.title());
  if (request.has_color()) folder->set_color(request.color());
  // The folder is a root, so its path is its own id alone, unlike that of a child, whose path is
  // left unset.
  folder->set_full_path(folder->id());
  if (!workgroup_id.empty()) edit.Add(CreateFolderWorkgroup(folder->id(), workgroup_id));

  response->set_folder_id(folder->id());
  RecordCreation(metrics_, *folder);
  return edit.Commit();
}

bool Handlers::CreateCollection(const calls::CreateCollection::Request& request,
                                calls::CreateCollection::Response* response, Changes* changes) {
  LocalEdit edit(database_, changes);
  if (!edit.Get<User>(user_id_)) return false;
  const Folder* const parent = edit.Read<Folder>(request.parent_id());
  if (parent == nullptr || parent->folder_class() != FolderEnum::STARRED) return false;

  Folder* const collection =
      AddFolder(&edit, user_id_, parent->folder_type(), FolderEnum::COLLECTION);
  collection->set_parent_id(parent->id());
  if (request.has_title()) collection->set_title(request.title());
  collection->set_full_path(collection->id());
  edit.Add(CreateFolderMember(collection->id(), user_id_));
  // The collection gets its own entry among the stars; the entries made in the loop below lie
  // inside the collection.
  FolderObject* const own_entry = edit.Add(CreateFolderObject(parent->id(), collection->id()));
  if (request.has_position()) own_entry->set_position(request.position());

  // The service gives the new entries their positions.
  for (const std::string& id : request.folder_object_ids()) {
    FolderObject* const entry = edit.Read<FolderObject>(id);
    // Returning before Commit drops the whole edit, so one bad id among several leaves neither the
    // new folder nor the entries already moved.
    if (entry == nullptr) return false;
    // The star is moved, not copied: its old entry is removed and a new one for the same object is
    // added to the collection.
    RemovePlacementKeepingPosition(&edit, entry);
    if (!edit.Add(CreateFolderObject(collection->id(), edit.RealId(entry->object_id())))) {
      return false;
    }
  }
  response->set_folder_id(collection->id());
  return edit.Commit();
}

// What the folder holds is left to the service.
bool Handlers::DeleteFolder(const calls::DeleteFolder::Request& request,
                            calls::DeleteFolder::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Folder* const folder = edit.Read<Folder>(request.folder_id());
  if (folder == nullptr) return false;
  folder->set_deleted(true);
  // Setting the field changes the local record; the mark is what gets it sent.
  edit.Mark(folder, Folder::kDeletedFieldNumber);
  metrics_->Record("delete_folder", {{"folder_id", folder->id()}});
  // The entries that show the folder are removed only after its own deletion is committed, so a
  // failed commit leaves them in place.
  return edit.Commit() && DeleteFolderObjectsForObject(&edit, folder->id(), "");
}

// Takes a shared folder from everybody else, and keeps it in the user's archive alone.
bool Handlers::FolderDeleteAndArchive(const calls::FolderDeleteAndArchive::Request& request,
                                      calls::FolderDeleteAndArchive::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  const std::optional<User> user = edit.Get<User>(user_id_);
  // A user record without an archive folder is refused here, before anything is changed.
  if (!user || !IsFolderId(user->archive_folder_id())) return false;
  // This refers into the local copy of the user, which therefore has to outlive each use below.
  const std::string& archive_id = user->archive_folder_id();
  // A replaced id is not followed here, so a folder asked for by its earlier id is refused.
  Folder* const folder = edit.Read<Folder>(request.folder_id(), TempIds::kDontFollow);
  if (folder == nullptr || folder->folder_type() != FolderEnum::SHARED) return false;

  // Archiving twice must not list the folder twice, so an entry already there is kept.
  if (!FindListedEntry(&edit, archive_id, folder->id())) {
    AddPlacement(&edit, archive_id, folder->id(), false);
  }
  folder->set_remove_from_workgroup(true);
  folder->set_delete_and_archive(true);
  edit.Mark(folder, Folder::kRemoveFromWorkgroupFieldNumber);
  // Marks the parent only if it changes. A second call for an archived folder therefore writes
  // just the removal from the workgroup.
  if (folder->parent_id() != archive_id) {
    folder->set_parent_id(archive_id);
    edit.Mark(folder, Folder::kParentIdFieldNumber);
  }

  for (FolderObject* const entry : ReadPlacements(&edit, folder->id())) {
    // The archive's entry, which may have been added just above, is among these and has to stay.
    if (entry->folder_id() != archive_id) RemovePlacementKeepingPosition(&edit, entry);
  }
  for (FolderMember* const member :
       edit.ReadList<FolderMember>(lists::kMembersOfFolder + folder->id())) {
    // The user's own membership stays, as the folder is kept for this user alone. Invitations,
    // below, go without exception.
    if (member->user_id() == user_id_) continue;
    member->set_deleted(true);
    edit.Mark(member, FolderMember::kDeletedFieldNumber);
  }
  for (InvitedFolderMember* const invitation :
       edit.ReadList<InvitedFolderMember>(lists::kInvitedMembersOfFolder + folder->id())) {
    RemoveMember(&edit, invitation);
  }
  // Everything is committed at once, so the folder does not reach the archive with its former
  // members still in place.
  return edit.Commit();
}

}  // namespace syncer
