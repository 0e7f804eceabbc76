// The stored lists: which objects each one holds, and in what order.

#include "syncer/core/base/id.h"
#include "syncer/core/base/order.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/index_store.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/list_names.h"
#include "syncer/core/types/types.h"

namespace syncer::types {
namespace {

std::string OldestFirst(int64_t usec) { return EncodeOrderedInt64(usec, false); }
// The flag turns the encoding round: of the times 100 and 200 the entry with 200 comes first here,
// while OldestFirst puts 100 first.
std::string NewestFirst(int64_t usec) { return EncodeOrderedInt64(usec, true); }
std::string HighestFirst(double affinity) { return EncodeOrderedDouble(affinity); }

bool IsHidden(const syncer::Thread& thread) {
  // One of these is enough to hide the thread, so even with an inbox position it stays out when
  // show_in_inbox is false.
  return !thread.has_inbox_position() || thread.deleted() || thread.is_guest() ||
         thread.notification_level() == proto::users::NotificationLevel::HIDDEN ||
         !thread.notification_settings().show_in_inbox();
}

}  // namespace

void WriteEntries(leveldb::WriteBatch* batch, const Entries& entries, const std::string& id,
                  bool remove, Changes* changes) {
  for (const ListEntry& entry : entries) {
    // Deletion gets the same list id and sort value as writing. To clear the rows of an older
    // state, pass the object as it was then, since a newer one may give other sort values.
    WriteIndexEntry(batch, changes, entry.list_id, entry.object_id.empty() ? id : entry.object_id,
                    entry.sort_value, remove || !entry.listed);
  }
}

void ReportEntries(const Entries& entries, const std::string& id, Changes* changes) {
  for (const ListEntry& entry : entries) {
    // Whether the object is listed plays no part, so a thread that is hidden but unread still has
    // the unread list refreshed.
    if (!entry.reported) continue;
    changes->AddIndexId(entry.list_id, entry.object_id.empty() ? id : entry.object_id, true);
  }
}

// Each row: the list, the sort value, whether the object is listed, whether the list is reported.

Entries Thread::Lists(const syncer::Thread& thread, const std::string& user_id) const {
  using ThreadEnum = proto::threads::ThreadEnum;
  // Governs the inbox lists below. The affinity, shared and workgroup rows go by conditions of
  // their own and may list a thread that is hidden.
  const bool shown = !IsHidden(thread);
  const bool unread = thread.unread_count() > 0;
  const bool personal = thread.personal();
  const bool document = thread.thread_class() == ThreadEnum::DOCUMENT;
  const bool chat = thread.thread_class() == ThreadEnum::TWO_PERSON_CHAT ||
                    thread.thread_class() == ThreadEnum::GROUP_CHAT;
  const bool channel = thread.thread_class() == ThreadEnum::CHANNEL;
  // Without an inbox position this encodes a default value, which does no harm because the rows
  // that use it then also need shown.
  const std::string position = NewestFirst(thread.inbox_position());
  const std::string created = NewestFirst(thread.created_usec());
  const std::string affinity = HighestFirst(thread.affinity());
  const std::string added = NewestFirst(thread.member_added_usec());

  // A thread can be in several lists at once. A group chat that is shown and unread is at least in
  // those of all threads, unread threads, chats and unread chats. Once it is read, both unread
  // rows turn unlisted, so WriteEntries deletes them.
  Entries entries = {
      {lists::kAllThreads, position, shown, true},
      {lists::kStarredThreads, position, shown && thread.starred(), false},
      {lists::kUnreadThreads, position, shown && unread, unread},
      {lists::kPrivateThreads, position, shown && personal, personal},
      {lists::kCreatedThreads, created, shown && document && thread.author_id() == user_id, false},
      {lists::kChannels, position, shown && thread.is_chat_channel(), thread.is_chat_channel()},
      {lists::kChats, position, shown && chat, chat},
      {lists::kUnreadChats, position, shown && chat && unread, chat && unread},
      {lists::kChannelsByAffinity, affinity, !thread.deleted() && channel, channel},
      {lists::kSharedThreads, added, thread.shared_with_me(), thread.shared_with_me()},
  };

  // A thread missing from the inbox can still be in a workgroup and needs a position there. With
  // an inbox position of 500 that one is used; without it, a workgroup position of 300 is.
  const std::string workgroup_position =
      thread.has_inbox_position() ? position : NewestFirst(thread.workgroup_inbox_position());
  bool in_workgroup = false;
  for (const proto::threads::WorkgroupEntity& workgroup : thread.workgroup_entities()) {
    // Workgroups that the user isn't in add no row and don't keep the thread off the home page.
    if (!workgroup.self_is_member()) continue;
    in_workgroup = true;
    // Looser than shown: a thread whose notification level is HIDDEN stays in its workgroup's
    // list.
    entries.push_back({lists::kThreadsOfWorkgroup + workgroup.workgroup_id(), workgroup_position,
                       !thread.deleted() && !thread.is_guest(), true});
  }
  // Comes after the loop because one joined workgroup is enough to take the thread off the home
  // page. The row is added even then, so that WriteEntries deletes a home page entry at this
  // position.
  entries.push_back({lists::kHomepageThreads, position, shown && !in_workgroup, !in_workgroup});
  return entries;
}

Entries Section::Lists(const syncer::Section& section, const std::string&) const {
  // Comments stay attached to a highlight whose text is gone.
  const bool highlight = section.section_class() == proto::section::Section::CONTROL_CLASS &&
                         section.type() == proto::section::Section::CONTROL_HIGHLIGHT_TYPE;
  const bool listed = !section.deleted() || highlight;
  Entries entries = {
      {lists::kSectionsOfDocument + section.document_id(), section.position_path(), listed, true},
  };
  // A section with two parents makes three rows in all, sorted by the same path.
  for (const std::string& parent_id : section.parents().ids()) {
    entries.push_back(
        {lists::kChildrenOfSection + parent_id, section.position_path(), listed, false});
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
  // The text list ignores in_thread. If an annotation has three live text messages and none is a
  // sticker response, the thread's list shows the last one, while the text list and the
  // annotation's own list hold all three.
  Entries entries = {
      {lists::kMessagesOfThread + message.thread_id(), created, live && in_thread, true},
      {lists::kTextMessagesOfThread + message.thread_id(), created, live && text, text},
  };
  if (message.has_annotation()) {
    entries.push_back(
        {lists::kMessagesOfAnnotation + message.annotation().id(), created, live, true});
  }
  return entries;
}

Entries ThreadMember::Lists(const syncer::ThreadMember& member, const std::string&) const {
  // With the id as sort value the entry keeps its place when the level or the disabled flag
  // changes, so the one that was written is the one deleted.
  return {{lists::kMembersOfThread + member.thread_id(), member.id(), IsActive(member), true}};
}

Entries InvitedThreadMember::Lists(const syncer::InvitedThreadMember& member,
                                   const std::string&) const {
  return {
      {lists::kInvitedMembersOfThread + member.thread_id(), member.id(), IsPresent(member), true}};
}

Entries Folder::Lists(const syncer::Folder& folder, const std::string&) const {
  const bool accessible = !folder.inaccessible();
  const bool standard = folder.folder_class() == proto::folders::FolderEnum::STANDARD;
  const std::string affinity = HighestFirst(folder.affinity());
  return {
      {lists::kSharedRootFolders, affinity, accessible && folder.is_root_shared_folder(), false},
      {lists::kFoldersByAffinity, affinity, accessible && standard, false},
  };
}

Entries FolderMember::Lists(const syncer::FolderMember& member, const std::string&) const {
  return {{lists::kMembersOfFolder + member.folder_id(), member.id(), IsActive(member), true}};
}

Entries FolderObject::Lists(const syncer::FolderObject& object, const std::string&) const {
  const bool live = !object.deleted();
  // One row lets a folder find its content, the other lets an object find its folders. An entry
  // without a position can't be placed in the folder, yet stays in the object's list.
  return {
      {lists::kEntriesOfFolder + object.folder_id(), Order::Invert(object.position()),
       live && !object.position().empty(), true},
      {lists::kEntriesForObject + object.object_id(), object.id(), live, true},
  };
}

Entries InvitedFolderMember::Lists(const syncer::InvitedFolderMember& member,
                                   const std::string&) const {
  return {
      {lists::kInvitedMembersOfFolder + member.folder_id(), member.id(), IsPresent(member), true}};
}

Entries FolderWorkgroup::Lists(const syncer::FolderWorkgroup& link, const std::string&) const {
  const bool live = !link.deleted();
  return {
      {lists::kLinksOfWorkgroup + link.workgroup_id(), link.id(), live, true},
      {lists::kLinksOfFolder + link.folder_id(), link.id(), live, true},
  };
}

Entries Contact::Lists(const syncer::Contact& contact, const std::string&) const {
  const bool listed = !contact.deleted() && !contact.disabled() && !contact.robot();
  return {{lists::kContactsByAffinity, HighestFirst(contact.affinity()), listed, true}};
}

Entries Signal::Lists(const syncer::Signal& signal, const std::string&) const {
  const bool live = !signal.deleted();
  const std::string displayed = NewestFirst(signal.display_usec());
  Entries entries = {{lists::kAllSignals, displayed, live, true}};
  // Without this test, signals that have no thread would gather in a list under the bare name.
  if (!signal.thread_id().empty()) {
    entries.push_back({lists::kSignalsOfThread + signal.thread_id(), displayed, live, true});
  }
  return entries;
}

Entries UserRequest::Lists(const syncer::UserRequest& request, const std::string&) const {
  // A response closes the request whatever it says, and the oldest open request comes first.
  const bool open = !request.deleted() && !request.has_user_response();
  return {{lists::kOpenUserRequests, OldestFirst(request.created_usec()), open, true}};
}

Entries Workgroup::Lists(const syncer::Workgroup& workgroup, const std::string&) const {
  return {{lists::kAllWorkgroups, HighestFirst(workgroup.affinity()), !workgroup.deleted(), true}};
}

Entries WorkgroupMember::Lists(const syncer::WorkgroupMember& member,
                               const std::string& user_id) const {
  const std::string& workgroup_id = member.workgroup_id();
  Entries entries = {
      {lists::kMembersOfWorkgroup + workgroup_id, member.id(), IsActive(member), true}};
  // What the signed-in user joined: other people's records have no say in it.
  if (user_id.empty() || member.user_id() == user_id) {
    // List, sort value and held id are the same for each record of this workgroup, so two active
    // records of the user write one entry. With an empty user id, any member's record reports the
    // list.
    entries.push_back(
        {lists::kJoinedWorkgroups, workgroup_id, IsActive(member), true, workgroup_id});
  }
  return entries;
}

Entries CompanyMember::Lists(const syncer::CompanyMember& member, const std::string&) const {
  const bool present = IsPresent(member);
  // A present member is in just one of the two lists, and a flip of disabled writes one row and
  // deletes the other. A member at level -1 is in neither.
  return {
      {lists::kMembersOfCompany + member.company_id(), member.id(), present && !member.disabled(),
       true},
      {lists::kDisabledMembersOfCompany + member.company_id(), member.id(),
       present && member.disabled(), true},
  };
}

Entries InvitedCompanyMember::Lists(const syncer::InvitedCompanyMember& member,
                                    const std::string&) const {
  return {{lists::kInvitedMembersOfCompany + member.company_id(), member.id(), IsPresent(member),
           true}};
}

Entries ElementConfig::Lists(const syncer::ElementConfig& config, const std::string&) const {
  // A disabled config loses its entry just as a deleted one does.
  return {{lists::kElementConfigs, config.id(), !config.deleted() && !config.disabled(), true}};
}

}  // namespace syncer::types
