/*
 * Builds new records in memory and leaves storing them to the caller, who owns the result and can
 * pass it to LocalEdit::Add. Most makers start from NewRecordUnder, which adds the root id to a
 * record from NewRecord, and then fill in their own ids and level. The makers of invitations for a
 * contact share SetContactFields. CreateMessage starts from a copy instead, and so sets id, mark
 * and root itself.
 */
#include "syncer/app/handlers/common/new_records.h"

#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"

namespace syncer {
namespace {

using proto::users::AddressBookContact;

// The root is the group that the record hangs under: a thread, a folder, a workgroup or a company.
// The makers store the same id a second time in the field for that kind.
template <typename Record>
std::unique_ptr<Record> NewRecordUnder(const std::string& root_id, proto::id::Type type) {
  auto record = NewRecord<Record>(type);
  record->set_root_id(root_id);
  return record;
}

// Takes only the first email and the first phone number. A contact with neither leaves
// contact_info unset.
template <typename Invitation>
void SetContactFields(const AddressBookContact& contact, Invitation* invitation) {
  if (!contact.emails().empty()) {
    invitation->set_email(contact.emails(0));
    invitation->set_contact_info(contact.emails(0));
  }
  if (!contact.phone_numbers().empty()) {
    invitation->set_phone(contact.phone_numbers(0));
    // Runs after the email, so for a contact with both, contact_info ends up as the phone number,
    // while email and phone each keep their own value.
    invitation->set_contact_info(contact.phone_numbers(0));
  }
  if (contact.has_name()) invitation->set_name(contact.name());
  // Set only when true; otherwise the field stays unset instead of holding an explicit false.
  if (contact.suppress_invite_notification()) invitation->set_suppress_notification(true);
}

std::unique_ptr<InvitedCompanyMember> NewCompanyInvitation(const std::string& company_id) {
  auto invitation =
      NewRecordUnder<InvitedCompanyMember>(company_id, proto::id::INVITED_COMPANY_MEMBER);
  invitation->set_company_id(company_id);
  return invitation;
}

}  // namespace

std::unique_ptr<Message> CreateMessage(const Message& composed, const std::string& thread_id,
                                       const std::string& author_id, int64_t created_usec) {
  // Everything composed is kept, marks included, except for the fields set below. An id that the
  // composed message brought along is replaced.
  auto message = std::make_unique<Message>(composed);
  message->set_id(ID::NewTempId(proto::id::MESSAGE));
  message->add_dirty(Message::kIdFieldNumber);
  message->set_thread_id(thread_id);
  message->set_root_id(thread_id);
  message->set_author_id(author_id);
  message->set_created_usec(created_usec);
  return message;
}

std::unique_ptr<FolderObject> CreateFolderObject(const std::string& folder_id,
                                                 const std::string& object_id) {
  using proto::folders::FolderObjectEnum;
  // Made before the object's kind is known; on a refusal it is simply dropped.
  auto entry = NewRecordUnder<FolderObject>(folder_id, proto::id::FOLDER_OBJECT);
  entry->set_folder_id(folder_id);
  entry->set_object_id(object_id);
  // The type is read off the id, so the two can't disagree: an id of kind CONTACT gives an entry
  // of type CONTACT.
  switch (ID::Type(object_id)) {
    case proto::id::THREAD:
      entry->set_object_type(FolderObjectEnum::THREAD);
      return entry;
    case proto::id::FOLDER:
      entry->set_object_type(FolderObjectEnum::FOLDER);
      return entry;
    case proto::id::CONTACT:
      entry->set_object_type(FolderObjectEnum::CONTACT);
      return entry;
    default:
      // Only logs, in spite of the wording: the program goes on, and the caller must expect null.
      // LocalEdit::Add passes such a null through.
      LOG(ERROR) << "CHECK failed: ID::Type(object_id) == proto::id::FOLDER || ID::Type(object_id) "
                    "== proto::id::THREAD || ID::Type(object_id) == proto::id::CONTACT";
      return nullptr;
  }
}

std::unique_ptr<FolderWorkgroup> CreateFolderWorkgroup(const std::string& folder_id,
                                                       const std::string& workgroup_id) {
  // The link hangs under the folder, not under the workgroup.
  auto link = NewRecordUnder<FolderWorkgroup>(folder_id, proto::id::FOLDER_WORKGROUP);
  link->set_folder_id(folder_id);
  link->set_workgroup_id(workgroup_id);
  return link;
}

std::unique_ptr<FolderMember> CreateFolderMember(const std::string& folder_id,
                                                 const std::string& user_id) {
  auto member = NewRecordUnder<FolderMember>(folder_id, proto::id::FOLDER_MEMBER);
  member->set_folder_id(folder_id);
  member->set_user_id(user_id);
  // Stamped with the time of this call, where CreateOwnThreadMember takes its time from the
  // caller.
  member->set_created_usec(timestamp());
  member->set_level(proto::folders::FolderMemberEnum::MEMBER);
  return member;
}

std::unique_ptr<ThreadMember> CreateThreadMember(const std::string& thread_id,
                                                 const std::string& user_id) {
  auto member = NewRecordUnder<ThreadMember>(thread_id, proto::id::THREAD_MEMBER);
  member->set_thread_id(thread_id);
  member->set_user_id(user_id);
  member->set_added_usec(timestamp());
  // Somebody who is added starts as a recipient. Who added them isn't recorded here, so a caller
  // that knows must set added_by.
  member->set_level(proto::threads::ThreadMemberEnum::RECIPIENT);
  // Set outright, where CreateOwnThreadMember leaves the field unset.
  member->set_seen_message_sequence(-1);
  return member;
}

std::unique_ptr<ThreadMember> CreateOwnThreadMember(const std::string& thread_id,
                                                    const std::string& user_id,
                                                    int64_t added_usec) {
  // Differs from CreateThreadMember in that the user counts as added by themselves and is a
  // participant at once. With the time passed in, the caller can give the thread and its member
  // the same one.
  auto member = NewRecordUnder<ThreadMember>(thread_id, proto::id::THREAD_MEMBER);
  member->set_thread_id(thread_id);
  member->set_user_id(user_id);
  member->set_added_usec(added_usec);
  member->set_added_by(user_id);
  member->set_level(proto::threads::ThreadMemberEnum::PARTICIPANT);
  return member;
}

std::unique_ptr<WorkgroupMember> CreateWorkgroupMember(const std::string& workgroup_id,
                                                       const std::string& user_id) {
  // Unlike the folder and thread members, this one gets no time.
  auto member = NewRecordUnder<WorkgroupMember>(workgroup_id, proto::id::WORKGROUP_MEMBER);
  member->set_workgroup_id(workgroup_id);
  member->set_user_id(user_id);
  member->set_level(proto::teams::WorkgroupMemberEnum::MEMBER);
  return member;
}

std::unique_ptr<InvitedFolderMember> CreateInvitedFolderMember(const std::string& folder_id,
                                                               const AddressBookContact& contact) {
  auto invitation =
      NewRecordUnder<InvitedFolderMember>(folder_id, proto::id::INVITED_FOLDER_MEMBER);
  // No level is set on an invitation; RemoveMember sets one when it is withdrawn.
  invitation->set_folder_id(folder_id);
  SetContactFields(contact, invitation.get());
  return invitation;
}

std::unique_ptr<InvitedThreadMember> CreateInvitedThreadMember(const std::string& thread_id,
                                                               const AddressBookContact& contact) {
  auto invitation =
      NewRecordUnder<InvitedThreadMember>(thread_id, proto::id::INVITED_THREAD_MEMBER);
  invitation->set_thread_id(thread_id);
  SetContactFields(contact, invitation.get());
  return invitation;
}

std::unique_ptr<InvitedCompanyMember> CreateInvitedCompanyMember(
    const std::string& company_id, const AddressBookContact& contact) {
  // The overloads differ in the second argument alone. This one invites by contact details and
  // sets no user id.
  auto invitation = NewCompanyInvitation(company_id);
  SetContactFields(contact, invitation.get());
  return invitation;
}

std::unique_ptr<InvitedCompanyMember> CreateInvitedCompanyMember(const std::string& company_id,
                                                                 const std::string& user_id) {
  auto invitation = NewCompanyInvitation(company_id);
  // For somebody who has a user id already, so no contact fields are filled in. A plain string
  // passed here is taken as that id, not as an email.
  invitation->set_user_id(user_id);
  return invitation;
}

}  // namespace syncer
