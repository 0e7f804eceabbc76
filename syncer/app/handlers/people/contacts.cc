// The user's contacts, the device's address book, and the line under a person's name.

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/local_indexes.h"

namespace syncer {
namespace {

// Three sources for where a person belongs, the most telling first.

std::optional<std::string> SubtitleOfCompanyMember(const Database& database, ReplicaReader* reader,
                                                   const std::string& user_id) {
  std::string member_id;
  if (!database.autocomplete()->GetCompanyMemberIdForUserId(user_id, &member_id))
    return std::nullopt;
  const std::optional<CompanyMember> member = reader->Get<CompanyMember>(member_id);
  if (!member) return std::nullopt;
  if (member->has_email_address()) return member->email_address();
  const std::optional<Company> company = reader->Get<Company>(member->company_id());
  return company ? std::optional(company->name()) : std::nullopt;
}

std::optional<std::string> SubtitleOfWorkgroupMember(const Database& database,
                                                     ReplicaReader* reader,
                                                     const std::string& user_id) {
  std::string member_id;
  if (!database.local_indexes()->GetWorkgroupMemberIdForUser(user_id, &member_id))
    return std::nullopt;
  const std::optional<WorkgroupMember> member = reader->Get<WorkgroupMember>(member_id);
  if (!member) return std::nullopt;
  const std::optional<Workgroup> workgroup = reader->Get<Workgroup>(member->workgroup_id());
  if (!workgroup || !workgroup->has_domain()) return std::nullopt;
  return member->has_email_address() ? member->email_address() : workgroup->name();
}

std::optional<std::string> SubtitleOfUser(ReplicaReader* reader, const std::string& user_id) {
  const std::optional<User> user = reader->Get<User>(user_id);
  if (!user) return std::nullopt;
  const std::optional<Company> company = reader->Get<Company>(user->company_id());
  return company ? std::optional(company->name()) : std::nullopt;
}

}  // namespace

bool Handlers::ContactGet(const calls::ContactGet::Request& request,
                          calls::ContactGet::Response* response, Changes*) {
  const Autocomplete& search = *database_->autocomplete();
  ReplicaReader reader(database_);
  std::string contact_id;
  const bool found =
      request.has_user_id()
          ? search.GetContactIdForUserId(request.user_id(), &contact_id)
          : request.has_thread_id() &&
                search.GetContactIdForThreadId(reader.RealId(request.thread_id()), &contact_id);
  if (found) response->set_contact_id(contact_id);
  return reader.ok();
}

bool Handlers::SaveDeviceContacts(const calls::SaveDeviceContacts::Request& request,
                                  calls::SaveDeviceContacts::Response*, Changes* changes) {
  std::vector<std::shared_ptr<const proto::users::AddressBookContact>> contacts;
  for (const auto& contact : request.contacts()) {
    contacts.push_back(std::make_shared<proto::users::AddressBookContact>(contact));
  }
  LOG(INFO) << "Saving " << contacts.size() << " device contacts";
  database_->local_indexes()->SetDeviceContacts(std::move(contacts), database_->storage(), changes);
  return true;
}

bool Handlers::AddressBookContactGet(const calls::AddressBookContactGet::Request& request,
                                     calls::AddressBookContactGet::Response* response, Changes*) {
  for (const std::string& id : request.address_book_contact_ids()) {
    proto::users::AddressBookContact contact;
    if (database_->local_indexes()->GetAddressBookContact(id, &contact))
      *response->add_contacts() = std::move(contact);
  }
  return true;
}

bool Handlers::RemoveContact(const calls::RemoveContact::Request& request,
                             calls::RemoveContact::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Contact* const contact = edit.Read<Contact>(request.contact_id());
  if (contact == nullptr) return false;
  contact->set_deleted(true);
  edit.Mark(contact, Contact::kDeletedFieldNumber);
  return edit.Commit();
}

bool Handlers::GetHovercardInfo(const calls::GetHovercardInfo::Request& request,
                                calls::GetHovercardInfo::Response* response, Changes*) {
  ReplicaReader reader(database_);
  std::optional<std::string> subtitle =
      SubtitleOfCompanyMember(*database_, &reader, request.user_id());
  if (!subtitle) subtitle = SubtitleOfWorkgroupMember(*database_, &reader, request.user_id());
  if (!subtitle) subtitle = SubtitleOfUser(&reader, request.user_id());
  if (!subtitle) return false;
  response->set_subtitle(*subtitle);
  return reader.ok();
}

}  // namespace syncer
