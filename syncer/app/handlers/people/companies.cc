// What a company's administrators change.

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/members.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/handlers/people/element_preferences.h"
#include "syncer/app/metrics.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/local_indexes.h"

namespace syncer {
namespace {

// Keeps the sizes in ascending width, with one image of each.
void AddLogoImage(const proto::files::Image& added, proto::files::Images* logo) {
  proto::files::Images merged;
  bool placed = false;
  for (const proto::files::Image& image : logo->images()) {
    if (!placed && image.width() >= added.width()) {
      *merged.add_images() = added;
      placed = true;
    }
    if (image.width() != added.width() || image.height() != added.height())
      *merged.add_images() = image;
  }
  if (!placed) *merged.add_images() = added;
  *logo = std::move(merged);
}

}  // namespace

bool Handlers::UpdateCompanyMembers(const calls::UpdateCompanyMembers::Request& request,
                                    calls::UpdateCompanyMembers::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  const std::optional<Company> company = edit.Get<Company>(request.company_id());
  if (!company) return false;

  const auto set_disabled = [&](const std::string& id, bool disabled) {
    CompanyMember* const member = edit.Read<CompanyMember>(id);
    if (member == nullptr) return;
    member->set_disabled(disabled);
    edit.Mark(member, CompanyMember::kDisabledFieldNumber);
    metrics_->Record(disabled ? "disable_company_member" : "enable_company_member",
                     {{"company_id", company->id()}, {"user_id", member->user_id()}});
  };
  for (const std::string& id : request.disable_member_ids()) set_disabled(id, true);
  for (const std::string& id : request.enable_member_ids()) set_disabled(id, false);

  for (const auto& contact : request.invite_contacts()) {
    edit.Add(CreateInvitedCompanyMember(company->id(), contact));
  }
  for (const std::string& user_id : request.invite_user_ids()) {
    edit.Add(CreateInvitedCompanyMember(company->id(), user_id));
  }
  WithdrawInvitations<InvitedCompanyMember>(&edit, request.remove_invited_member_ids());
  for (const std::string& id : request.remind_invited_member_ids()) {
    InvitedCompanyMember* const invitation = edit.Read<InvitedCompanyMember>(id);
    if (invitation == nullptr) continue;
    invitation->set_send_reminder(true);
    edit.Mark(invitation, InvitedCompanyMember::kSendReminderFieldNumber);
  }
  return edit.Commit();
}

bool Handlers::UpdateCompany(const calls::UpdateCompany::Request& request,
                             calls::UpdateCompany::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Company* const company = edit.Read<Company>(request.company_id());
  if (company == nullptr) return false;
  edit.Put(company);
  if (request.has_logo()) {
    *company->mutable_logo() = request.logo();
    edit.Mark(company, Company::kLogoFieldNumber);
  } else if (request.has_logo_image()) {
    AddLogoImage(request.logo_image(), company->mutable_logo());
    edit.Mark(company, Company::kLogoFieldNumber);
  }
  if (request.has_name()) {
    company->set_name(request.name());
    edit.Mark(company, Company::kNameFieldNumber);
  }
  if (request.has_subdomain()) {
    company->set_subdomain(request.subdomain());
    edit.Mark(company, Company::kSubdomainFieldNumber);
  }
  if (request.has_slack_team()) {
    for (Company::SlackTeam& team : *company->mutable_slack_teams()) {
      if (team.team_id() != request.slack_team().team_id()) continue;
      *team.mutable_settings() = request.slack_team().settings();
      edit.Mark(company, Company::kSlackTeamsFieldNumber);
      break;
    }
  }
  if (request.has_element_preferences()) {
    MergeElementPreferences(request.element_preferences(), company->mutable_element_preferences(),
                            company->mutable_dirty_element_preferences());
    edit.Mark(company, Company::kElementPreferencesFieldNumber);
  }
  return edit.Commit();
}

bool Handlers::GetCompanyMemberIdsByUserIds(
    const calls::GetCompanyMemberIdsByUserIds::Request& request,
    calls::GetCompanyMemberIdsByUserIds::Response* response, Changes*) {
  for (const std::string& user_id : request.user_ids()) {
    std::string member_id;
    if (!database_->autocomplete()->GetCompanyMemberIdForUserId(user_id, &member_id)) continue;
    auto* const found = response->add_company_member_users();
    found->set_user_id(user_id);
    found->set_company_member_id(member_id);
  }
  return true;
}

}  // namespace syncer
