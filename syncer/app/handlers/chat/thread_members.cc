// Who a thread is shared with: people, and the folders and workgroups that hold it.

#include <algorithm>

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/members.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/common/placements.h"
#include "syncer/app/handlers/folders/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

using proto::folders::FolderEnum;

// A folder that cannot be read counts as not shared, so it neither makes a move nor ends a
// thread's being personal.
bool IsSharedFolder(ReplicaReader* reader, const std::string& folder_id) {
  const std::optional<Folder> folder = reader->Get<Folder>(folder_id);
  return folder && folder->folder_type() == FolderEnum::SHARED;
}

// Whether the thread goes from one shared folder to another, which the service is told.
bool IsMove(ReplicaReader* reader, const calls::UpdateThreadMembers::Request& request) {
  // Exactly one folder on each side, both shared: from $personal to a shared folder is no move.
  // Workgroups in the request play no part in the answer.
  return request.add_folder_ids_size() == 1 && request.remove_folder_ids_size() == 1 &&
         IsSharedFolder(reader, request.add_folder_ids(0)) &&
         IsSharedFolder(reader, request.remove_folder_ids(0));
}

// The user's own membership stays as it is.
void RemoveFromOwnFolders(LocalEdit* edit, const std::string& thread_id,
                          const std::string& user_id) {
  // Shared folders keep the thread even if this user created them, and so do private folders of
  // other people.
  for (FolderObject* const entry : ReadPlacements(edit, thread_id)) {
    const std::optional<Folder> folder = edit->Get<Folder>(entry->folder_id());
    if (folder && folder->folder_type() == FolderEnum::PRIVATE && folder->creator_id() == user_id) {
      RemovePlacement(edit, entry);
    }
  }
}

void RemoveFromFolder(LocalEdit* edit, const std::string& thread_id, const std::string& folder_id,
                      bool is_move) {
  for (FolderObject* const entry : ReadPlacements(edit, thread_id)) {
    // An entry may still hold an id that has since been replaced, so its real id is compared;
    // callers must pass a real id too. The loop goes on after a match, because one folder can hold
    // the thread twice.
    if (edit->RealId(entry->folder_id()) != folder_id) continue;
    entry->set_move_context(is_move);
    RemovePlacementKeepingPosition(edit, entry);
  }
}

// A workgroup has no entry of its own for a thread. It holds the thread through shared folders
// linked to it, so the thread's entries are followed to their folders and from there to the
// folders' links. Entries in folders without such a link stay.
void RemoveFromWorkgroup(LocalEdit* edit, const std::string& thread_id,
                         const std::string& workgroup_id, bool is_move) {
  for (FolderObject* const entry : ReadPlacements(edit, thread_id)) {
    const std::string folder_id = edit->RealId(entry->folder_id());
    if (!IsSharedFolder(edit, folder_id)) continue;
    for (const auto& link : edit->GetList<FolderWorkgroup>(lists::kLinksOfFolder + folder_id)) {
      if (edit->RealId(link.workgroup_id()) != workgroup_id) continue;
      entry->set_move_context(is_move);
      RemovePlacement(edit, entry);
    }
  }
}

}  // namespace

bool Handlers::UpdateThreadMembers(const calls::UpdateThreadMembers::Request& request,
                                   calls::UpdateThreadMembers::Response*, Changes* changes) {
  // A move to what is no folder would leave the thread filed nowhere.
  if (!std::all_of(request.add_folder_ids().begin(), request.add_folder_ids().end(), IsFolderId)) {
    return false;
  }
  LocalEdit edit(database_, changes);
  Thread* const thread = edit.Read<Thread>(request.thread_id());
  if (thread == nullptr || !edit.Get<User>(user_id_)) return false;
  // The id of the record that was read, which can differ from the requested one after a temporary
  // id was replaced. Everything below uses this one.
  const std::string& thread_id = thread->id();
  const auto record_metric = [&](const std::string& name, const std::string& user_id) {
    metrics_->Record(name, {{"thread_id", thread_id}, {"user_id", user_id}});
  };
  // Decided once for the whole request, so that the entries added and those removed carry the same
  // mark.
  const bool is_move = IsMove(&edit, request);

  // People and contacts count as sharing at once, a folder only if it is shared. Workgroups are
  // added further down and leave the personal flag alone.
  bool shares = !request.add_user_ids().empty() || !request.add_contacts().empty();
  for (const std::string& user_id : request.add_user_ids()) {
    edit.Add(CreateThreadMember(thread_id, user_id));
    record_metric("add_thread_member", user_id);
  }
  for (const auto& contact : request.add_contacts()) {
    edit.Add(CreateInvitedThreadMember(thread_id, contact));
  }
  for (const std::string& folder_id : request.add_folder_ids()) {
    FolderObject* const entry = AddPlacement(&edit, folder_id, thread_id, false);
    // Returning before Commit drops the additions made so far as well, so a request is applied
    // whole or not at all.
    if (entry == nullptr) return false;
    entry->set_move_context(is_move);
    shares = shares || IsSharedFolder(&edit, folder_id);
  }
  // Only a thread that is personal is changed and marked; on others there is nothing to upload for
  // this field.
  if (shares && thread->personal()) {
    thread->set_personal(false);
    edit.Mark(thread, Thread::kPersonalFieldNumber);
  }

  for (const std::string& user_id : request.remove_user_ids()) {
    // For the user themselves only the folders change, while other people lose their membership.
    // Someone who is not a member, or no longer one, is passed over without a metric.
    if (user_id == user_id_) {
      RemoveFromOwnFolders(&edit, thread_id, user_id);
      record_metric("remove_own_thread_member", user_id);
    } else if (ThreadMember* const member = FindThreadMember(&edit, thread_id, user_id)) {
      RemoveMember(&edit, member);
      record_metric("remove_thread_member", user_id);
    }
  }
  // An id in this list that is no invitation, such as that of a membership, changes nothing.
  WithdrawInvitations<InvitedThreadMember>(&edit, request.remove_invited_member_ids());
  for (const std::string& folder_id : request.remove_folder_ids()) {
    RemoveFromFolder(&edit, thread_id, edit.RealId(folder_id), is_move);
  }

  for (const std::string& workgroup_id : request.add_workgroup_ids()) {
    const std::optional<Workgroup> workgroup = edit.Get<Workgroup>(workgroup_id);
    // An id that gives no workgroup is skipped, but a workgroup without a usable folder refuses
    // the whole request below.
    if (!workgroup) continue;
    const std::string folder_id = edit.RealId(workgroup->folder_id());
    FolderObject* const entry = edit.Add(CreateFolderObject(folder_id, thread_id));
    // The entry has already been added to the edit when the folder id is checked. That is harmless
    // only because nothing is committed on this path.
    if (entry == nullptr || !IsFolderId(folder_id)) return false;
    entry->set_move_context(is_move);
  }
  for (const std::string& workgroup_id : request.remove_workgroup_ids()) {
    RemoveFromWorkgroup(&edit, thread_id, edit.RealId(workgroup_id), is_move);
  }
  return edit.Commit();
}

}  // namespace syncer
