// Making, changing and dissolving workgroups.

#include "syncer/app/handlers/common/find_or_add.h"
#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/members.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/timestamp.h"

namespace syncer {

using proto::folders::FolderEnum;

// Gathers the workgroup, its members and its invitations in one edit. A return before Commit
// stores none of it, which is why the folder can be checked after the workgroup was added.
bool Handlers::CreateWorkgroup(const calls::CreateWorkgroup::Request& request,
                               calls::CreateWorkgroup::Response* response, Changes* changes) {
  if (!request.has_company_id()) return false;
  LocalEdit edit(database_, changes);
  Workgroup* const workgroup = edit.Add(NewRecord<Workgroup>(proto::id::WORKGROUP));
  if (request.has_name()) workgroup->set_name(request.name());
  if (request.has_color()) workgroup->set_color(request.color());
  workgroup->set_company_id(request.company_id());
  workgroup->set_workgroup_type(proto::teams::Enum::BUSINESS);
  if (request.has_should_make_default())
    workgroup->set_should_make_default(request.should_make_default());

  if (request.has_folder_id()) {
    Folder* const folder = edit.Read<Folder>(request.folder_id());
    // The folder must be shared, lie at the top level and belong to no workgroup yet. Any other
    // folder refuses the whole call.
    if (folder == nullptr || folder->folder_type() != FolderEnum::SHARED ||
        folder->has_parent_id() || folder->has_workgroup_id()) {
      return false;
    }
    workgroup->set_folder_id(folder->id());
    folder->set_workgroup_id(workgroup->id());
    // Put without Mark stores the link to the workgroup but leaves the folder's dirty list empty.
    // The workgroup's own folder_id tells the service about the link.
    edit.Put(folder);
  } else {
    // The service makes the folder.
    workgroup->set_folder_id(ID::NewTempId(proto::id::FOLDER));
  }

  // Ids without a local user record are passed over and do not fail the call. Two known users and
  // one unknown give two members.
  for (const std::string& user_id : request.member_user_ids()) {
    if (edit.Get<User>(user_id)) edit.Add(CreateWorkgroupMember(workgroup->id(), user_id));
  }
  // Invitations hang on the folder and not on the workgroup, so this must come after folder_id is
  // set. That holds for a temporary folder id too.
  for (const auto& contact : request.invited_contacts()) {
    edit.Add(CreateInvitedFolderMember(workgroup->folder_id(), contact));
  }
  response->set_workgroup_id(workgroup->id());
  return edit.Commit();
}

// Takes additions, removals, new invitations and withdrawn ones into a single commit. Unknown
// users and people who are not members are skipped, while a missing workgroup or folder refuses
// the call.
bool Handlers::UpdateWorkgroupMembers(const calls::UpdateWorkgroupMembers::Request& request,
                                      calls::UpdateWorkgroupMembers::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  const std::optional<Workgroup> workgroup = edit.Get<Workgroup>(request.workgroup_id());
  if (!workgroup) return false;
  // The folder is needed because the invitations are stored under its id. Its class is checked as
  // well, so a workgroup whose folder has become a STANDARD one is refused.
  const std::optional<Folder> folder = edit.Get<Folder>(workgroup->folder_id());
  if (!folder || folder->folder_class() != FolderEnum::WORKGROUP) return false;
  const auto record = [&](const char* metric, const std::string& user_id) {
    metrics_->Record(metric, {{"workgroup_id", workgroup->id()}, {"user_id", user_id}});
  };

  std::vector<std::string> added_user_ids;
  for (const std::string& user_id : request.add_user_ids()) {
    if (!edit.Get<User>(user_id)) continue;
    edit.Add(CreateWorkgroupMember(workgroup->id(), user_id));
    // Remembered for the metrics at the end, so that a user skipped above is not counted as added.
    added_user_ids.push_back(user_id);
  }
  for (const std::string& user_id : request.remove_user_ids()) {
    WorkgroupMember* const member = FindWorkgroupMember(&edit, workgroup->id(), user_id);
    // Leaves before the metric, so removing someone who is not a member records nothing.
    if (member == nullptr) continue;
    RemoveMember(&edit, member);
    record("remove_workgroup_member", user_id);
  }
  for (const auto& contact : request.invite_contacts()) {
    edit.Add(CreateInvitedFolderMember(folder->id(), contact));
  }
  WithdrawInvitations<InvitedFolderMember>(&edit, request.remove_invited_member_ids());
  // In a call that does both, the removals are therefore recorded ahead of the additions.
  for (const std::string& user_id : added_user_ids) record("add_workgroup_member", user_id);
  return edit.Commit();
}

// Changes just the fields that the request carries and marks each of them for upload. Nothing is
// stored before the Commit at the end, so a refusal halfway also drops a name or color set
// earlier.
bool Handlers::UpdateWorkgroup(const calls::UpdateWorkgroup::Request& request,
                               calls::UpdateWorkgroup::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Workgroup* const workgroup = edit.Read<Workgroup>(request.workgroup_id());
  if (workgroup == nullptr) return false;
  edit.Put(workgroup);
  if (request.has_name()) {
    workgroup->set_name(request.name());
    // An empty name means no name: the field is cleared, not kept as an empty text. It is still
    // marked below, because the removal has to reach the service too.
    if (request.name().empty()) workgroup->clear_name();
    edit.Mark(workgroup, Workgroup::kNameFieldNumber);
  }
  if (request.has_color()) {
    workgroup->set_color(request.color());
    edit.Mark(workgroup, Workgroup::kColorFieldNumber);
  }
  // Who changed the link and when is written even if the enabled value stays the same. Other
  // fields of an existing link are kept.
  if (request.has_invite_link_enabled()) {
    proto::teams::InviteLink* const link = workgroup->mutable_invite_link();
    link->set_enabled(request.invite_link_enabled());
    link->set_updated_by(user_id_);
    link->set_updated_usec(timestamp());
    edit.Mark(workgroup, Workgroup::kInviteLinkFieldNumber);
  }
  // The settings are kept twice, in the signed-in user's own member record and in the workgroup,
  // and both are marked. Someone who is not a member cannot set them.
  if (request.has_badge_settings()) {
    WorkgroupMember* const member = FindWorkgroupMember(&edit, workgroup->id(), user_id_);
    if (member == nullptr) return false;
    *member->mutable_badge_settings() = request.badge_settings();
    edit.Mark(member, WorkgroupMember::kBadgeSettingsFieldNumber);
    *workgroup->mutable_badge_settings() = request.badge_settings();
    edit.Mark(workgroup, Workgroup::kBadgeSettingsFieldNumber);
  }
  return edit.Commit();
}

// Works in two commits: the deletion, which is marked for the service, and then the folder's
// release, which is stored without a mark.
bool Handlers::PurgeWorkgroup(const calls::PurgeWorkgroup::Request& request,
                              calls::PurgeWorkgroup::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Workgroup* const workgroup = edit.Read<Workgroup>(request.workgroup_id());
  if (workgroup == nullptr) return false;
  workgroup->set_deleted(true);
  edit.Mark(workgroup, Workgroup::kDeletedFieldNumber);
  // Committed before the folder is looked up, so the deletion does not depend on the folder.
  if (!edit.Commit()) return false;

  // The service releases the folder by itself; this only shows it at once.
  Folder* const folder = edit.Read<Folder>(workgroup->folder_id());
  if (folder == nullptr) return false;
  folder->clear_workgroup_id();
  folder->set_is_root_shared_folder(true);
  edit.Put(folder);
  return edit.Commit();
}

// Keeps one observation for each workgroup in the user's record and renews its time on a repeat.
// An empty list succeeds without marking anything, provided that the user is stored.
bool Handlers::MarkWorkgroupsAsObserved(const calls::MarkWorkgroupsAsObserved::Request& request,
                                        calls::MarkWorkgroupsAsObserved::Response*,
                                        Changes* changes) {
  LocalEdit edit(database_, changes);
  User* const user = edit.Read<User>(user_id_);
  if (user == nullptr) return false;
  if (request.workgroup_ids().empty()) return true;
  // Read once, so that workgroups seen together carry the same time.
  const int64_t now = timestamp();
  for (const std::string& requested_id : request.workgroup_ids()) {
    const std::string id = edit.RealId(requested_id);
    // Both sides are compared by real id, since an entry may still hold the temporary id from
    // before the upload. Without that, the same workgroup would get a second entry afterwards.
    auto* const observation =
        FindOrAdd(user->mutable_workgroup_observations(),
                  [&](const auto& entry) { return edit.RealId(entry.workgroup_id()) == id; });
    // Also needed for an entry that was found, as it replaces a temporary id with the real one.
    observation->set_workgroup_id(id);
    observation->set_observed_usec(now);
  }
  edit.Mark(user, User::kWorkgroupObservationsFieldNumber);
  return edit.Commit();
}

}  // namespace syncer
