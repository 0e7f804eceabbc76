#ifndef SYNCER_APP_HANDLERS_COMMON_NEW_RECORDS_H_
#define SYNCER_APP_HANDLERS_COMMON_NEW_RECORDS_H_

#include <cstdint>
#include <memory>
#include <string>

#include "syncer.pb.h"
#include "syncer/core/base/id.h"

// Makes the small records that tie things together, in memory only. Pass real ids.
namespace syncer {

// A record with a temporary id and the mark of its id, which tells the service to take all of it.
template <typename Record>
std::unique_ptr<Record> NewRecord(proto::id::Type type) {
  auto record = std::make_unique<Record>();
  record->set_id(ID::NewTempId(type));
  record->add_dirty(Record::kIdFieldNumber);
  return record;
}

// What the user composed, as a new message of a thread.
std::unique_ptr<Message> CreateMessage(const Message& composed, const std::string& thread_id,
                                       const std::string& author_id, int64_t created_usec);

// An entry without a position. Null, and logged, unless the object is a thread, a folder or a
// contact.
std::unique_ptr<FolderObject> CreateFolderObject(const std::string& folder_id,
                                                 const std::string& object_id);
std::unique_ptr<FolderWorkgroup> CreateFolderWorkgroup(const std::string& folder_id,
                                                       const std::string& workgroup_id);

std::unique_ptr<FolderMember> CreateFolderMember(const std::string& folder_id,
                                                 const std::string& user_id);
std::unique_ptr<ThreadMember> CreateThreadMember(const std::string& thread_id,
                                                 const std::string& user_id);
// For the user who makes or joins the thread, where the one above is for somebody who is added.
std::unique_ptr<ThreadMember> CreateOwnThreadMember(const std::string& thread_id,
                                                    const std::string& user_id, int64_t added_usec);
std::unique_ptr<WorkgroupMember> CreateWorkgroupMember(const std::string& workgroup_id,
                                                       const std::string& user_id);

std::unique_ptr<InvitedFolderMember> CreateInvitedFolderMember(
    const std::string& folder_id, const proto::users::AddressBookContact& contact);
std::unique_ptr<InvitedThreadMember> CreateInvitedThreadMember(
    const std::string& thread_id, const proto::users::AddressBookContact& contact);
std::unique_ptr<InvitedCompanyMember> CreateInvitedCompanyMember(
    const std::string& company_id, const proto::users::AddressBookContact& contact);
std::unique_ptr<InvitedCompanyMember> CreateInvitedCompanyMember(const std::string& company_id,
                                                                 const std::string& user_id);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_COMMON_NEW_RECORDS_H_
