// Sharing a folder, and leaving it.

#include <algorithm>

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/members.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"

namespace syncer {
namespace {

using proto::access::FolderPermits;
using proto::folders::FolderEnum;

// Whether the user may work in the workgroup's folders without being a member of them.
bool IsOpenToColleague(const Workgroup& workgroup, const User& user) {
  // There are two ways in: either the whole company may edit, or the user is from the workgroup's
  // company and the workgroup prohibits membership in its folders.
  return WholeCompanyMayEdit(workgroup, user) || (workgroup.company_id() == user.company_id() &&
                                                  workgroup.prohibits_wg_folder_membership());
}

// Works out what access is left to a user whose membership has ended in the store.
void UpdateAccessAfterLeaving(LocalEdit* edit, Folder* folder, const User& user,
                              const std::vector<Workgroup>& workgroups) {
  // One open workgroup is enough. The user then keeps the folder with the rights listed below.
  // Otherwise it becomes inaccessible, unless the user still turns up among its collected members.
  if (std::any_of(workgroups.begin(), workgroups.end(),
                  [&](const Workgroup& workgroup) { return IsOpenToColleague(workgroup, user); })) {
    FolderPermits* const permits = folder->mutable_permits();
    // Cleared first, or the rights that came with the membership would stay alongside the new
    // ones.
    permits->clear_permits();
    for (const FolderPermits::PermitType permit :
         {FolderPermits::GUEST, FolderPermits::READ, FolderPermits::CREATE_THREAD,
          FolderPermits::CREATE_OR_MOVE_CHILD_FOLDER, FolderPermits::DELETE_OBJECT,
          FolderPermits::JOIN}) {
      permits->add_permits(permit);
    }
    permits->set_source(proto::access::COMPANY);
    edit->Mark(folder, Folder::kPermitsFieldNumber);
  } else if (!CollectFolderMemberUserIds(edit, folder->id()).contains(user.id())) {
    folder->set_inaccessible(true);
    edit->Mark(folder, Folder::kInaccessibleFieldNumber);
  }
}

}  // namespace

bool Handlers::UpdateFolderMembers(const calls::UpdateFolderMembers::Request& request,
                                   calls::UpdateFolderMembers::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Folder* const folder = edit.Read<Folder>(request.folder_id());
  const std::optional<User> user = edit.Get<User>(user_id_);
  std::vector<Workgroup> workgroups;
  // The workgroups are collected before anything is changed, since sharing clears the parent_id
  // further down.
  if (folder == nullptr || !user || !GetRootFolderWorkgroups(&edit, *folder, &workgroups)) {
    return false;
  }

  std::vector<std::string> added_ids;
  // Users in add_user_ids_without_sharing don't count here, so adding only them leaves the
  // folder's type and parent alone.
  const bool shares = !request.add_user_ids().empty() || !request.add_contacts().empty();
  if (shares && folder->folder_type() != FolderEnum::SHARED) {
    folder->set_folder_type(FolderEnum::SHARED);
    edit.Mark(folder, Folder::kFolderTypeFieldNumber);
    folder->clear_parent_id();
    edit.Mark(folder, Folder::kParentIdFieldNumber);
    // The folder is cut off from its parent here, so the user becomes a member in their own right.
    added_ids.push_back(user_id_);
  }
  for (const auto* ids : {&request.add_user_ids(), &request.add_user_ids_without_sharing()}) {
    for (const std::string& id : *ids) added_ids.push_back(edit.RealId(id));
  }
  for (const std::string& id : added_ids) edit.Add(CreateFolderMember(folder->id(), id));
  for (const proto::users::AddressBookContact& contact : request.add_contacts()) {
    edit.Add(CreateInvitedFolderMember(folder->id(), contact));
  }

  bool user_left = false;
  for (const std::string& id : request.remove_user_ids()) {
    FolderMember* const member = FindFolderMember(&edit, folder->id(), id);
    // Someone who isn't a member is passed over: no removal, no metric, and user_left stays false.
    if (member == nullptr) continue;
    if (id == user_id_) user_left = true;
    RemoveMember(&edit, member);
    metrics_->Record("remove_folder_member", {{"folder_id", folder->id()}, {"user_id", id}});
  }
  WithdrawInvitations<InvitedFolderMember>(&edit, request.remove_invited_member_ids());
  for (const std::string& id : added_ids) {
    metrics_->Record("add_folder_member", {{"folder_id", folder->id()}, {"user_id", id}});
  }
  // Has to come before UpdateAccessAfterLeaving, which expects the membership to have ended in the
  // store. Before this Commit the user could still be counted as a member and the folder would
  // stay accessible.
  if (!edit.Commit()) return false;

  if (user_left) UpdateAccessAfterLeaving(&edit, folder, *user, workgroups);
  // Writes the change of access, which was made after the first Commit.
  return edit.Commit();
}

}  // namespace syncer
