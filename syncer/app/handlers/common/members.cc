/*
 * Looks up memberships and workgroup links in stored lists, which are named by a prefix and the
 * group's real id. The three public Find functions share FindMember and give copies that can be
 * edited. The functions that take a ReplicaReader only read, following a folder's parents or its
 * root's links.
 */
#include "syncer/app/handlers/common/members.h"

#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

template <typename Member>
Member* FindMember(LocalEdit* edit, const std::string& list_prefix, const std::string& group_id,
                   const std::string& user_id) {
  // Searches the store, so a member added to the edit but not yet committed isn't found.
  const std::optional<Member> found =
      edit->Find<Member>(list_prefix + edit->RealId(group_id), ListEnd::kFirst,
                         [&](const Member& member) { return member.user_id() == user_id; });
  // What was found is a loose value. Read gives the copy that the edit owns, with any changes
  // already made to it.
  return found ? edit->Read<Member>(found->id()) : nullptr;
}

}  // namespace

ThreadMember* FindThreadMember(LocalEdit* edit, const std::string& thread_id,
                               const std::string& user_id) {
  return FindMember<ThreadMember>(edit, lists::kMembersOfThread, thread_id, user_id);
}

FolderMember* FindFolderMember(LocalEdit* edit, const std::string& folder_id,
                               const std::string& user_id) {
  return FindMember<FolderMember>(edit, lists::kMembersOfFolder, folder_id, user_id);
}

WorkgroupMember* FindWorkgroupMember(LocalEdit* edit, const std::string& workgroup_id,
                                     const std::string& user_id) {
  return FindMember<WorkgroupMember>(edit, lists::kMembersOfWorkgroup, workgroup_id, user_id);
}

std::set<std::string> CollectFolderMemberUserIds(ReplicaReader* reader,
                                                 const std::string& folder_id) {
  std::set<std::string> user_ids;
  std::set<std::string> visited;  // moves on two machines can leave a cycle of parents
  // Real ids throughout, or a folder met under both its ids would pass for two.
  std::string id = reader->RealId(folder_id);
  while (visited.insert(id).second) {
    for (const FolderMember& member : reader->GetList<FolderMember>(lists::kMembersOfFolder + id)) {
      user_ids.insert(member.user_id());
    }
    const std::optional<Folder> folder = reader->Get<Folder>(id);
    // Asked only after the folder's own members are in, so a folder that doesn't inherit still
    // gives those. A folder that can't be read ends the walk with the ids gathered so far.
    if (!folder || !folder->has_parent_id() ||
        folder->inherit_mode() != proto::folders::FolderEnum::INHERIT)
      break;
    id = reader->RealId(folder->parent_id());
  }
  return user_ids;
}

bool GetRootFolderWorkgroups(ReplicaReader* reader, const Folder& folder,
                             std::vector<Workgroup>* workgroups) {
  const std::string& path = folder.full_path();
  // The path "A,B,C" gives A. Without a comma, find returns npos and substr takes the whole path.
  const std::string root_id = reader->RealId(path.substr(0, path.find(',')));
  for (const std::string& id : reader->Ids(lists::kLinksOfFolder + root_id)) {
    const std::optional<FolderWorkgroup> link = reader->Get<FolderWorkgroup>(id);
    // On failure the workgroups appended so far stay in the caller's vector.
    if (!link) return false;
    std::optional<Workgroup> workgroup = reader->Get<Workgroup>(link->workgroup_id());
    if (!workgroup) return false;
    workgroups->push_back(std::move(*workgroup));
  }
  // Tells a root without workgroups, which is a success, from a list that couldn't be read.
  return reader->ok();
}

bool WholeCompanyMayEdit(const Workgroup& workgroup, const User& user) {
  const proto::teams::CompanyPrivacySettings& settings = workgroup.company_privacy_settings();
  return workgroup.company_id() == user.company_id() &&
         settings.privacy_type() == proto::teams::WorkgroupEnum::OPEN &&
         settings.company_mode() == proto::teams::WorkgroupEnum::EDIT;
}

}  // namespace syncer
