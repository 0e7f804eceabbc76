// Changing a folder's settings, and where its entries stand.

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/common/placements.h"
#include "syncer/app/handlers/folders/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

using proto::folders::FolderEnum;

// A folder has no settings for chats.
void CopyNotificationSettings(const proto::users::NotificationSettings& from,
                              proto::users::NotificationSettings* to) {
  // Merges instead of replacing: a setting that the request leaves out keeps its value. A folder
  // with mobile_settings ALL_ACTIVITY that is given only show_in_inbox false ends up with both.
  if (from.has_mobile_settings()) to->set_mobile_settings(from.mobile_settings());
  if (from.has_desktop_settings()) to->set_desktop_settings(from.desktop_settings());
  if (from.has_show_in_inbox()) to->set_show_in_inbox(from.show_in_inbox());
}

// Whether the folder lives in the other one, and is not just shown there. The personal folder
// shows the children of the desktop as its own.
bool LivesIn(const std::string& parent_id, const std::string& folder_id, const User& user) {
  // Both ids must be resolved already, as they are compared as plain strings.
  return parent_id == folder_id ||
         (parent_id == user.desktop_folder_id() && folder_id == user.personal_folder_id());
}

// Stars, pins and the trash have handlers of their own.
bool AllowsRemovingEntries(const Folder& folder) {
  // Refuses by default, so a folder class that isn't listed here keeps its entries until somebody
  // adds it.
  switch (folder.folder_class()) {
    case FolderEnum::STANDARD:
    case FolderEnum::DESKTOP:
    case FolderEnum::ARCHIVE:
    case FolderEnum::PERSONAL:
    case FolderEnum::COLLECTION:
      return true;
    default:
      return false;
  }
}

}  // namespace

// Changes only the fields that the request has. Each is set on the folder and then marked by its
// field number, and the marks tell which fields the edit touches.
bool Handlers::UpdateFolder(const calls::UpdateFolder::Request& request,
                            calls::UpdateFolder::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Folder* const folder = edit.Read<Folder>(request.folder_id());
  if (folder == nullptr) return false;
  // Needed for a request that gives no field at all, in which case none of the marks below would
  // be made.
  edit.Put(folder);
  if (request.has_title()) {
    // An empty title removes the field instead of storing an empty string. It is marked either
    // way, so that the removal is part of the edit too.
    folder->clear_title();
    if (!request.title().empty()) folder->set_title(request.title());
    edit.Mark(folder, Folder::kTitleFieldNumber);
  }
  if (request.has_notification_level()) {
    folder->set_notification_level(request.notification_level());
    edit.Mark(folder, Folder::kNotificationLevelFieldNumber);
  }
  if (request.has_notification_settings()) {
    CopyNotificationSettings(request.notification_settings(),
                             folder->mutable_notification_settings());
    edit.Mark(folder, Folder::kNotificationSettingsFieldNumber);
  }
  if (request.has_color()) {
    folder->set_color(request.color());
    edit.Mark(folder, Folder::kColorFieldNumber);
  }
  if (request.has_inherit_mode()) {
    folder->set_inherit_mode(request.inherit_mode());
    edit.Mark(folder, Folder::kInheritModeFieldNumber);
    // Or the user would shut themselves out along with the parent's other members.
    if (request.inherit_mode() == FolderEnum::RESET) {
      // Goes into the same edit as the new mode, and so into the same Commit.
      edit.Add(CreateFolderMember(folder->id(), user_id_));
    }
  }
  return edit.Commit();
}

// Makes the folder a root that belongs to this workgroup alone.
bool Handlers::SetFolderWorkgroup(const calls::SetFolderWorkgroup::Request& request,
                                  calls::SetFolderWorkgroup::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  const Workgroup* const workgroup = edit.Read<Workgroup>(request.workgroup_id());
  Folder* const folder = edit.Read<Folder>(request.folder_id());
  if (workgroup == nullptr || folder == nullptr) return false;

  bool is_linked = false;
  for (FolderWorkgroup* const link :
       edit.ReadList<FolderWorkgroup>(lists::kLinksOfFolder + folder->id())) {
    // A link may still hold an id that has since been replaced. Compared without RealId, the right
    // link would be deleted and a second one added.
    if (edit.RealId(link->workgroup_id()) == workgroup->id()) {
      is_linked = true;
    } else {
      link->set_deleted(true);
      edit.Mark(link, FolderWorkgroup::kDeletedFieldNumber);
    }
  }
  // Adds nothing when a link was found, so repeating the call leaves the links alone.
  if (!is_linked) edit.Add(CreateFolderWorkgroup(folder->id(), workgroup->id()));

  // A folder that is a root already keeps its inherit_mode, whatever it is. Fields are marked only
  // where they change, so a repeated call has nothing to write.
  if (folder->has_parent_id()) {
    folder->clear_parent_id();
    edit.Mark(folder, Folder::kParentIdFieldNumber);
    if (folder->inherit_mode() != FolderEnum::INHERIT) {
      folder->set_inherit_mode(FolderEnum::INHERIT);
      edit.Mark(folder, Folder::kInheritModeFieldNumber);
    }
  }
  return edit.Commit();
}

// Takes the entry out of its old folder, places the object in the new one and, for a folder,
// adjusts its parent. All this is gathered in the edit and written by Commit alone, so the late
// returns of false leave the store as it was.
bool Handlers::MoveFolderObject(const calls::MoveFolderObject::Request& request,
                                calls::MoveFolderObject::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  FolderObject* const entry = edit.Read<FolderObject>(request.folder_object_id());
  const std::string to_id = edit.RealId(request.new_folder_id());
  // Looks only at the kind of id. A target folder that isn't stored is accepted.
  if (entry == nullptr || !IsFolderId(to_id)) return false;
  const std::string from_id = edit.RealId(entry->folder_id());
  // Both ids are resolved, so a target given by its replaced id is recognised as the same folder.
  // Going on would delete the entry and then place the object anew. ok() is returned so that
  // trouble in the edit so far isn't reported as success.
  if (to_id == from_id) return edit.ok();
  const std::optional<User> user = edit.Get<User>(user_id_);
  if (!user) return false;

  RemovePlacementKeepingPosition(&edit, entry);
  // A target that lists the object already keeps its own entry, and the move comes down to the
  // removal above.
  if (!FindListedEntry(&edit, to_id, entry->object_id()) &&
      !AddPlacement(&edit, to_id, entry->object_id(), false)) {
    return false;
  }
  if (entry->object_type() == proto::folders::FolderObjectEnum::FOLDER) {
    // A folder's place is held twice, in the entry and in its own parent_id, so both have to be
    // considered.
    Folder* const folder = edit.Read<Folder>(entry->object_id());
    // Below itself it would be out of everybody's reach.
    if (folder == nullptr || IsWithinFolder(&edit, to_id, folder->id())) return false;
    // Tested against the old folder. A folder that was merely shown there, such as a shared one
    // with no parent, keeps its parent_id and only its entry moves.
    if (LivesIn(edit.RealId(folder->parent_id()), from_id, *user)) {
      folder->set_parent_id(to_id);
      edit.Mark(folder, Folder::kParentIdFieldNumber);
    }
  }
  return edit.Commit();
}

bool Handlers::UpdateFolderObject(const calls::UpdateFolderObject::Request& request,
                                  calls::UpdateFolderObject::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  FolderObject* const entry = edit.Read<FolderObject>(request.folder_object_id());
  if (entry == nullptr) return false;
  edit.Put(entry);
  if (request.has_position()) {
    // Stored as given. Entries are ordered by this string, so the caller has to choose one that
    // sorts between the intended neighbours.
    entry->set_position(request.position());
    edit.Mark(entry, FolderObject::kPositionFieldNumber);
  }
  return edit.Commit();
}

bool Handlers::DeleteFolderObject(const calls::DeleteFolderObject::Request& request,
                                  calls::DeleteFolderObject::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  FolderObject* const entry = edit.Read<FolderObject>(request.folder_object_id());
  if (entry == nullptr) return false;
  // The class of the folder that holds the entry decides, so an entry whose folder can't be read
  // is not removed.
  const Folder* const folder = edit.Read<Folder>(entry->folder_id());
  if (folder == nullptr || !AllowsRemovingEntries(*folder)) return false;
  // Marks the entry's position along with its deletion, unlike the removal in MoveFolderObject,
  // which keeps the position.
  RemovePlacement(&edit, entry);
  return edit.Commit();
}

}  // namespace syncer
