#ifndef SYNCER_APP_HANDLERS_COMMON_MEMBERS_H_
#define SYNCER_APP_HANDLERS_COMMON_MEMBERS_H_

#include <set>
#include <string>
#include <vector>

#include "syncer.pb.h"
#include "syncer/app/handlers/common/local_edit.h"

// Who belongs to a thread, a folder or a workgroup.
namespace syncer {

// The user's active membership; null where there is none.
ThreadMember* FindThreadMember(LocalEdit* edit, const std::string& thread_id,
                               const std::string& user_id);
FolderMember* FindFolderMember(LocalEdit* edit, const std::string& folder_id,
                               const std::string& user_id);
WorkgroupMember* FindWorkgroupMember(LocalEdit* edit, const std::string& workgroup_id,
                                     const std::string& user_id);

// The folder's members, and those of the ancestors that it inherits from.
std::set<std::string> CollectFolderMemberUserIds(ReplicaReader* reader,
                                                 const std::string& folder_id);

// Appends the workgroups that the folder's root, the first id of its path, belongs to. False when
// one of them isn't stored.
bool GetRootFolderWorkgroups(ReplicaReader* reader, const Folder& folder,
                             std::vector<Workgroup>* workgroups);

// Whether the workgroup lets everybody in the user's company edit, members or not.
bool WholeCompanyMayEdit(const Workgroup& workgroup, const User& user);

// Ends a membership, or withdraws an invitation, of any kind.
template <typename Member>
void RemoveMember(LocalEdit* edit, Member* member) {
  // All kinds share one scale of levels.
  member->set_level(
      static_cast<decltype(member->level())>(proto::folders::FolderMemberEnum::REMOVED));
  edit->Mark(member, Member::kLevelFieldNumber);
}

// Withdraws those of the invitations that are stored.
template <typename Invitation>
void WithdrawInvitations(LocalEdit* edit,
                         const google::protobuf::RepeatedPtrField<std::string>& ids) {
  for (const std::string& id : ids) {
    if (Invitation* const invitation = edit->Read<Invitation>(id)) RemoveMember(edit, invitation);
  }
}

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_COMMON_MEMBERS_H_
