// The stored lists: which objects each one holds, and in what order.

#include "syncer/core/base/id.h"
#include "syncer/core/base/order.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/types/types.h"

namespace syncer::types {
namespace {

std::string OldestFirst(int64_t usec) { return EncodeOrderedInt64(usec, false); }
std::string NewestFirst(int64_t usec) { return EncodeOrderedInt64(usec, true); }
std::string HighestFirst(double affinity) { return EncodeOrderedDouble(affinity); }

bool IsHidden(const syncer::Thread& thread) {
  return !thread.has_inbox_position() || thread.deleted() || thread.is_guest() ||
         thread.notification_level() == proto::users::NotificationLevel::HIDDEN ||
         !thread.notification_settings().show_in_inbox();
}

}  // namespace

void WriteEntries(leveldb::WriteBatch* batch, const Entries& entries, const std::string& id,
                  bool remove, Changes* changes) {
  for (const ListEntry& entry : entries) {
    WriteIndexEntry(batch, changes, entry.list_id, entry.object_id.empty() ? id : entry.object_id,
                    entry.sort_value, remove || !entry.listed);
  }
}

void ReportEntries(const Entries& entries, const std::string& id, Changes* changes) {
  for (const ListEntry& entry : entries) {
    if (!entry.reported) continue;
    changes->AddIndexId(entry.list_id, entry.object_id.empty() ? id : entry.object_id, true);
  }
}

// Each row: the list, the sort value, whether the object is listed, whether the list is reported.

Entries Thread::Lists(const syncer::Thread& thread, const std::string& user_id) const {
  using ThreadEnum = proto::threads::ThreadEnum;
  const bool shown = !IsHidden(thread);
  const bool unread = thread.unread_count() > 0;
  const bool personal = thread.personal();
  const bool document = thread.thread_class() == ThreadEnum::DOCUMENT;
  const bool chat = thread.thread_class() == ThreadEnum::TWO_PERSON_CHAT ||
                    thread.thread_class() == ThreadEnum::GROUP_CHAT;
  const bool channel = thread.thread_class() == ThreadEnum::CHANNEL;
  const std::string position = NewestFirst(thread.inbox_position());
  const std::string created = NewestFirst(thread.created_usec());
  const std::string affinity = HighestFirst(thread.affinity());
  const std::string added = NewestFirst(thread.member_added_usec());

  Entries entries = {
      {"Thread/all", position, shown, true},
      {"Thread/starred", position, shown && thread.starred(), false},
      {"Thread/unread", position, shown && unread, unread},
      {"Thread/private", position, shown && personal, personal},
      {"Thread/created", created, shown && document && thread.author_id() == user_id, false},
      {"Thread/channel/all", position, shown && thread.is_chat_channel(), thread.is_chat_channel()},
      {"Thread/messages/all", position, shown && chat, chat},
      {"Thread/messages/unread", position, shown && chat && unread, chat && unread},
      {"Thread/channel/affinity", affinity, !thread.deleted() && channel, channel},
      {"Thread/shared", added, thread.shared_with_me(), thread.shared_with_me()},
  };

  const std::string workgroup_position =
      thread.has_inbox_position() ? position : NewestFirst(thread.workgroup_inbox_position());
  bool in_workgroup = false;
  for (const proto::threads::WorkgroupEntity& workgroup : thread.workgroup_entities()) {
    if (!workgroup.self_is_member()) continue;
    in_workgroup = true;
    entries.push_back({"Thread/workgroup/" + workgroup.workgroup_id(), workgroup_position,
                       !thread.deleted() && !thread.is_guest(), true});
  }
  entries.push_back({"Thread/homepage", position, shown && !in_workgroup, !in_workgroup});
  return entries;
}

Entries Section::Lists(const syncer::Section& section, const std::string&) const {
  // Comments stay attached to a highlight whose text is gone.
  const bool highlight = section.section_class() == proto::section::Section::CONTROL_CLASS &&
                         section.type() == proto::section::Section::CONTROL_HIGHLIGHT_TYPE;
  const bool listed = !section.deleted() || highlight;
  Entries entries = {
      {"Section/" + section.document_id(), section.position_path(), listed, true},
  };
  for (const std::string& parent_id : section.parents().ids()) {
    entries.push_back({"Section/child/" + parent_id, section.position_path(), listed, false});
  }
  return entries;
}

Entries Message::Lists(const syncer::Message& message, const std::string&) const {
  const bool live = !message.deleted();
  const bool text = message.type() == proto::threads::MessageEnum::MESSAGE;
  // Of a conversation about a part of the document, the thread shows the last message only.
  const bool in_thread =
      !message.has_annotation() || (message.annotation().is_last_for_annotation() &&
                                    !message.annotation().is_feedback_sticker_response());
  const std::string created = OldestFirst(message.created_usec());
  Entries entries = {
      {"Message/" + message.thread_id(), created, live && in_thread, true},
      {"Message/message/" + message.thread_id(), created, live && text, text},
  };
  if (message.has_annotation()) {
    entries.push_back({"Message/annotation/" + message.annotation().id(), created, live, true});
  }
  return entries;
}

Entries ThreadMember::Lists(const syncer::ThreadMember& member, const std::string&) const {
  return {{"ThreadMember/" + member.thread_id(), member.id(), IsActive(member), true}};
}

Entries InvitedThreadMember::Lists(const syncer::InvitedThreadMember& member,
                                   const std::string&) const {
  return {{"InvitedThreadMember/" + member.thread_id(), member.id(), IsPresent(member), true}};
}

Entries Folder::Lists(const syncer::Folder& folder, const std::string&) const {
  const bool accessible = !folder.inaccessible();
  const bool standard = folder.folder_class() == proto::folders::FolderEnum::STANDARD;
  const std::string affinity = HighestFirst(folder.affinity());
  return {
      {"Folder/standard/shared", affinity, accessible && folder.is_root_shared_folder(), false},
      {"Folder/affinity", affinity, accessible && standard, false},
  };
}

Entries FolderMember::Lists(const syncer::FolderMember& member, const std::string&) const {
  return {{"FolderMember/" + member.folder_id(), member.id(), IsActive(member), true}};
}

Entries FolderObject::Lists(const syncer::FolderObject& object, const std::string&) const {
  const bool live = !object.deleted();
  return {
      {"FolderObject/folder/" + object.folder_id(), Order::Invert(object.position()),
       live && !object.position().empty(), true},
      {"FolderObject/object/" + object.object_id(), object.id(), live, true},
  };
}

Entries InvitedFolderMember::Lists(const syncer::InvitedFolderMember& member,
                                   const std::string&) const {
  return {{"InvitedFolderMember/" + member.folder_id(), member.id(), IsPresent(member), true}};
}

Entries FolderWorkgroup::Lists(const syncer::FolderWorkgroup& link, const std::string&) const {
  const bool live = !link.deleted();
  return {
      {"FolderWorkgroup/workgroup/" + link.workgroup_id(), link.id(), live, true},
      {"FolderWorkgroup/folder/" + link.folder_id(), link.id(), live, true},
  };
}

Entries Contact::Lists(const syncer::Contact& contact, const std::string&) const {
  const bool listed = !contact.deleted() && !contact.disabled() && !contact.robot();
  return {{"Contact/affinity", HighestFirst(contact.affinity()), listed, true}};
}

Entries Signal::Lists(const syncer::Signal& signal, const std::string&) const {
  const bool live = !signal.deleted();
  const std::string displayed = NewestFirst(signal.display_usec());
  Entries entries = {{"Signal/all", displayed, live, true}};
  if (!signal.thread_id().empty()) {
    entries.push_back({"Signal/thread/" + signal.thread_id(), displayed, live, true});
  }
  return entries;
}

Entries UserRequest::Lists(const syncer::UserRequest& request, const std::string&) const {
  const bool open = !request.deleted() && !request.has_user_response();
  return {{"UserRequest/all", OldestFirst(request.created_usec()), open, true}};
}

Entries Workgroup::Lists(const syncer::Workgroup& workgroup, const std::string&) const {
  return {{"Workgroup/all", HighestFirst(workgroup.affinity()), !workgroup.deleted(), true}};
}

Entries WorkgroupMember::Lists(const syncer::WorkgroupMember& member,
                               const std::string& user_id) const {
  const std::string& workgroup_id = member.workgroup_id();
  Entries entries = {{"WorkgroupMember/" + workgroup_id, member.id(), IsActive(member), true}};
  // What the signed-in user joined: other people's records have no say in it.
  if (user_id.empty() || member.user_id() == user_id) {
    entries.push_back({kJoinedWorkgroups, workgroup_id, IsActive(member), true, workgroup_id});
  }
  return entries;
}

Entries CompanyMember::Lists(const syncer::CompanyMember& member, const std::string&) const {
  const bool present = IsPresent(member);
  return {
      {"CompanyMember/" + member.company_id(), member.id(), present && !member.disabled(), true},
      {"CompanyMember/disabled/" + member.company_id(), member.id(), present && member.disabled(),
       true},
  };
}

Entries InvitedCompanyMember::Lists(const syncer::InvitedCompanyMember& member,
                                    const std::string&) const {
  return {{"InvitedCompanyMember/" + member.company_id(), member.id(), IsPresent(member), true}};
}

Entries ElementConfig::Lists(const syncer::ElementConfig& config, const std::string&) const {
  return {{"ElementConfig/all", config.id(), !config.deleted() && !config.disabled(), true}};
}

}  // namespace syncer::types
