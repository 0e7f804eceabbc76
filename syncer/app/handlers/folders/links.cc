// Following a link to a thread or a folder: finding it, opening it, joining it.

#include <algorithm>

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/folders/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/database.h"
#include "syncer/core/search/autocomplete.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

// Looks for an exact match, so ALL does not stand for JOIN: a folder that was joined, whose
// permits are then just ALL, fails this test on a second JoinFolder. An empty list grants nothing.
bool Grants(const google::protobuf::RepeatedField<int>& permits, int permit) {
  return std::find(permits.begin(), permits.end(), permit) != permits.end();
}

// Whether the replica has enough of the object to show it without waiting for the service.
bool HasEnoughToShow(const Database& database, const std::string& root_id) {
  // A temporary id is accepted before any read, so no record has to exist under it.
  if (ID::IsTempId(root_id)) return true;
  ReplicaReader reader(&database);
  // A guest thread passes here, ahead of the checksum test that other threads must meet.
  const std::optional<Thread> thread = reader.Get<Thread>(root_id);
  if (thread && thread->is_guest()) return true;
  // A failed read also leaves the thread empty. Without the test of ok() it would pass below as a
  // root that is no thread, and count as complete.
  if (!reader.ok() || !database.IsRootIdChecksummed(root_id)) return false;
  // Once the root is checksummed, only a thread with a document needs more: at least one section
  // listed for that document. Folders and threads without a document pass.
  return !thread || !thread->has_document_id() ||
         database.index_store()->HasEntries(lists::kSectionsOfDocument + thread->document_id());
}

}  // namespace

bool Handlers::ResolveSecretPath(const calls::ResolveSecretPath::Request& request,
                                 calls::ResolveSecretPath::Response* response, Changes*) {
  // The result of the lookup is the handler's own, so an unknown path fails the call instead of
  // answering with an empty id. Both slug handlers do the same.
  return database_->autocomplete()->GetIdForSecretPath(request.secret_path(),
                                                       response->mutable_thread_id());
}

bool Handlers::ResolveChatSlug(const calls::ResolveChatSlug::Request& request,
                               calls::ResolveChatSlug::Response* response, Changes*) {
  return database_->autocomplete()->GetIdForThreadUrlSlug(request.url_slug(),
                                                          response->mutable_thread_id());
}

bool Handlers::ResolveFolderSlug(const calls::ResolveFolderSlug::Request& request,
                                 calls::ResolveFolderSlug::Response* response, Changes*) {
  return database_->autocomplete()->GetIdForFolderUrlSlug(request.url_slug(),
                                                          response->mutable_folder_id());
}

bool Handlers::IsSafeToOpen(const calls::IsSafeToOpen::Request& request,
                            calls::IsSafeToOpen::Response* response, Changes*) {
  // An incomplete object is an answer and not a failure, so the call succeeds either way.
  response->set_safe_to_open(HasEnoughToShow(*database_, request.object_id()));
  return true;
}

bool Handlers::JoinThread(const calls::JoinThread::Request& request, calls::JoinThread::Response*,
                          Changes* changes) {
  LocalEdit edit(database_, changes);
  if (!edit.Get<User>(user_id_)) return false;
  Thread* const thread = edit.Read<Thread>(request.thread_id());
  // Refuses before anything is added, so a thread that is missing or lacks JOIN gets no member
  // record.
  if (thread == nullptr || !Grants(thread->permits(), proto::access::JOIN)) return false;

  ThreadMember* const member = edit.Add(CreateOwnThreadMember(thread->id(), user_id_, timestamp()));
  member->set_joined_thread(true);
  // ALL joins the permits already there: READ_DOCUMENT, JOIN becomes READ_DOCUMENT, JOIN, ALL.
  // JoinFolder replaces the list instead.
  thread->add_permits(proto::access::ALL);
  edit.Mark(thread, Thread::kPermitsFieldNumber);
  return edit.Commit();
}

bool Handlers::JoinFolder(const calls::JoinFolder::Request& request, calls::JoinFolder::Response*,
                          Changes* changes) {
  using proto::access::FolderPermits;
  LocalEdit edit(database_, changes);
  const std::optional<User> user = edit.Get<User>(user_id_);
  if (!user) return false;
  Folder* const folder = edit.Read<Folder>(request.folder_id());
  if (folder == nullptr || !Grants(folder->permits().permits(), FolderPermits::JOIN)) return false;

  // The archive is optional: without one the user still becomes a member, and only the folder
  // entry is left out.
  if (IsFolderId(user->archive_folder_id())) {
    edit.Add(CreateFolderObject(user->archive_folder_id(), folder->id()));
  }
  edit.Add(CreateFolderMember(folder->id(), user_id_));
  // The old permits must go first, so that READ, JOIN ends as ALL alone.
  folder->mutable_permits()->clear_permits();
  folder->mutable_permits()->add_permits(FolderPermits::ALL);
  edit.Mark(folder, Folder::kPermitsFieldNumber);
  return edit.Commit();
}

// Puts the object first among the sidebar's recent items. Nothing of this goes up.
bool Handlers::RecordObjectVisit(const calls::RecordObjectVisit::Request& request,
                                 calls::RecordObjectVisit::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  const std::optional<User> user = edit.Get<User>(user_id_);
  if (!user) return false;
  Folder* const sidebar = edit.Read<Folder>(user->sidebar_folder_id());
  // With no sidebar there is nothing to record, which counts as success unless the edit has met an
  // error.
  if (sidebar == nullptr) return edit.ok();
  // The real id is stored, so that an object visited under its temporary id and later under its
  // final one stays a single item.
  const std::string object_id = edit.RealId(request.object_id());
  const bool is_thread = ID::Type(object_id) == proto::id::THREAD;
  if (!is_thread && !IsFolderId(object_id)) return false;

  // The new list is built apart, because the old one is still being read: the visited object
  // first, then the others in their old order. From new (1), chat (2), a visit to chat with
  // priority 5 gives chat (5), new (1).
  google::protobuf::RepeatedPtrField<proto::sidebar::SidebarItem> items;
  proto::sidebar::SidebarItem* const visited = items.Add();
  visited->set_object_id(object_id);
  visited->set_priority(request.priority());
  visited->set_object_type(is_thread ? proto::affinity::THREAD : proto::affinity::FOLDER);
  for (const proto::sidebar::SidebarItem& item : sidebar->generated_sidebar().recent_items()) {
    // Stored items may still carry an id that has since been replaced, so both sides are compared
    // as real ids.
    if (edit.RealId(item.object_id()) != object_id) *items.Add() = item;
  }
  sidebar->mutable_generated_sidebar()->mutable_recent_items()->Swap(&items);
  // Put names no changed field, unlike the Mark calls in the join handlers; this keeps the visit
  // on this client.
  edit.Put(sidebar);
  return edit.Commit();
}

}  // namespace syncer
