// Changing a thread's settings, and deleting it.

#include <algorithm>

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/members.h"
#include "syncer/app/handlers/common/placements.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"

namespace syncer {
namespace {

using proto::access::LinkSettings;
using Request = calls::UpdateThread::Request;

// In characters cut from the front of a random hex string.
constexpr size_t kDeletionIdLength = 12;

// A link is open to nobody, to guests, or to one workgroup. False where it names none.
bool SetLinkAudience(ReplicaReader* reader, const Request& request, LinkSettings* link) {
  // Everything about the old audience goes first. Otherwise a link that passes from a workgroup to
  // guests would keep the workgroup's id and mode. For NONE the four fields simply stay cleared.
  link->clear_allow_guests();
  link->clear_guest_mode();
  link->clear_workgroup_mode();
  link->clear_workgroup_id();
  if (request.link_mode() == proto::access::NONE) return true;
  link->set_allow_guests(request.allow_guests());
  if (request.allow_guests()) {
    link->set_guest_mode(request.link_mode());
    return true;
  }
  // The link has already been cleared by now, so on false the caller must give up the edit without
  // a commit.
  if (!request.has_link_workgroup_id()) return false;
  // Set to NONE outright and not left unset, so that the link itself says guests have no access.
  link->set_guest_mode(proto::access::NONE);
  link->set_workgroup_mode(request.link_mode());
  link->set_workgroup_id(reader->RealId(request.link_workgroup_id()));
  return true;
}

// Used for a viewers' link that is opened for viewing while neither the request nor the link has
// such settings.
void SetDefaultViewSettings(LinkSettings::ViewSettings* settings) {
  settings->set_show_conversation(false);
  settings->set_show_diffs(true);
  settings->set_allow_messages(true);
  settings->set_allow_comments(true);
}

// A thread has two links. The one for editors takes no settings that are about viewers.
bool UpdateLink(LocalEdit* edit, const Request& request, Thread* thread) {
  // Refused before either link is touched.
  const bool for_editors = request.link_type() == LinkSettings::EDITOR_LINK;
  if (for_editors && (request.has_view_settings() || request.has_enable_request_access())) {
    return false;
  }
  LinkSettings* link = thread->mutable_link_settings();  // present after any update
  // The link for editors is created only when a request is about it, whereas the line above
  // creates the other one every time.
  if (for_editors) link = thread->mutable_edit_link_settings();
  const int link_field =
      for_editors ? Thread::kEditLinkSettingsFieldNumber : Thread::kLinkSettingsFieldNumber;

  if (request.has_link_mode()) {
    if (!SetLinkAudience(edit, request, link)) return false;
    // A link in VIEW mode needs view settings. Settings in the request are applied further down
    // and those already on the link are kept, so defaults are needed only if both are missing. The
    // link for editors cannot have them, so VIEW is refused there.
    if (request.link_mode() == proto::access::VIEW && !request.has_view_settings() &&
        !link->has_view_settings()) {
      if (for_editors) return false;
      SetDefaultViewSettings(link->mutable_view_settings());
    }
    // Opening the link shares the thread, just as adding people does, so it stops being personal.
    // Closing it with NONE leaves the flag as it is.
    if (thread->personal() && request.link_mode() != proto::access::NONE) {
      thread->set_personal(false);
      edit->Mark(thread, Thread::kPersonalFieldNumber);
    }
    edit->Mark(thread, link_field);
  }
  // Replaces the settings as a whole: a field that the request leaves out is not kept from before.
  if (request.has_view_settings()) {
    *link->mutable_view_settings() = request.view_settings();
    edit->Mark(thread, link_field);
  }
  if (request.has_enable_request_access()) {
    link->set_enable_request_access(request.enable_request_access());
    edit->Mark(thread, link_field);
  }
  if (request.has_disable_signup_dialog()) {
    link->set_disable_signup_dialog(request.disable_signup_dialog());
    edit->Mark(thread, link_field);
  }
  return true;
}

// Where else the thread's activity is announced.
void UpdateThreadUpdates(LocalEdit* edit, const Request& request, Thread* thread) {
  auto* const updates = thread->mutable_thread_updates();
  // An empty list cannot be told from one that was not sent, so it changes nothing. Single entries
  // are taken out through thread_update_to_remove, which is applied after the replacement and so
  // acts on the new list.
  if (!request.thread_updates().empty()) {
    *updates = request.thread_updates();
    edit->Mark(thread, Thread::kThreadUpdatesFieldNumber);
  }
  if (!request.has_thread_update_to_remove()) return;
  // Protobuf messages have no equality operator, so their serialized bytes are compared. The
  // partial form does not insist on required fields being set. Only the first match is removed,
  // and without a match the field is not marked.
  const std::string unwanted = request.thread_update_to_remove().SerializePartialAsString();
  const auto found = std::find_if(updates->begin(), updates->end(), [&](const auto& update) {
    return update.SerializePartialAsString() == unwanted;
  });
  if (found == updates->end()) return;
  updates->erase(found);
  edit->Mark(thread, Thread::kThreadUpdatesFieldNumber);
}

}  // namespace

bool Handlers::UpdateThread(const Request& request, calls::UpdateThread::Response*,
                            Changes* changes) {
  LocalEdit edit(database_, changes);
  Thread* const thread = edit.Read<Thread>(request.thread_id());
  if (thread == nullptr) return false;
  // Puts the thread into the edit even if no field gets marked below.
  edit.Put(thread);

  // How the user is notified belongs to their membership; the thread has a copy.
  ThreadMember* member = nullptr;
  // Looked up once for both settings and before anything is changed. The blocks below use member
  // without a check, relying on the same two conditions as here.
  if (request.has_notification_level() || request.has_notification_settings()) {
    member = FindThreadMember(&edit, thread->id(), user_id_);
    if (member == nullptr) return false;
  }
  if (request.has_notification_level()) {
    member->set_notification_level(request.notification_level());
    edit.Mark(member, ThreadMember::kNotificationLevelFieldNumber);
    thread->set_notification_level(request.notification_level());
    edit.Mark(thread, Thread::kNotificationLevelFieldNumber);
  }
  if (!UpdateLink(&edit, request, thread)) return false;
  if (request.has_title()) {
    // The title shown in the inbox is kept in step by hand; only the title field itself is marked.
    thread->mutable_inbox_record()->set_effective_title(request.title());
    thread->set_title(request.title());
    edit.Mark(thread, Thread::kTitleFieldNumber);
  }
  if (request.has_notification_settings()) {
    // Merged, so settings that the request leaves out keep their values. The thread then takes the
    // merged result from the membership and not the request, which keeps the two copies equal.
    member->mutable_notification_settings()->MergeFrom(request.notification_settings());
    edit.Mark(member, ThreadMember::kNotificationSettingsFieldNumber);
    *thread->mutable_notification_settings() = member->notification_settings();
    edit.Mark(thread, Thread::kNotificationSettingsFieldNumber);
  }
  UpdateThreadUpdates(&edit, request, thread);
  if (request.has_restrict_sharing_state()) {
    *thread->mutable_restrict_sharing_state() = request.restrict_sharing_state();
    edit.Mark(thread, Thread::kRestrictSharingStateFieldNumber);
  }
  return edit.Commit();
}

bool Handlers::DeleteThread(const calls::DeleteThread::Request& request,
                            calls::DeleteThread::Response*, Changes* changes) {
  // Serves two commits: the first for the thread's deletion, the second for the trash entry and
  // the sidebar.
  LocalEdit edit(database_, changes);
  Thread* const thread = edit.Read<Thread>(request.thread_id());
  if (thread == nullptr) return false;
  // Only a document can come back from the trash. The id tells which entries went with it.
  const std::string deletion_id =
      thread->has_document_id() ? ID::RandomHexString().substr(0, kDeletionIdLength) : "";
  thread->set_deleted(true);
  thread->set_deletion_id(deletion_id);
  edit.Mark(thread, Thread::kDeletedFieldNumber);
  metrics_->Record("delete_thread", {{"thread_id", thread->id()}});
  // The deletion is committed before the thread's folder entries are dealt with, and they are
  // handed the same deletion id as the thread.
  if (!edit.Commit() || !DeleteFolderObjectsForObject(&edit, thread->id(), deletion_id)) {
    return false;
  }

  const std::optional<User> user = edit.Get<User>(user_id_);
  // The thread is already deleted at this point. A user who is simply missing still means success,
  // while a failed read does not.
  if (!user) return edit.ok();
  // Only threads with a document have a deletion id, so the others get no entry in the trash. This
  // comes after the step for the old entries, and the new entry carries the same id.
  if (!deletion_id.empty() && !user->trash_folder_id().empty()) {
    FolderObject* const entry = AddPlacement(&edit, user->trash_folder_id(), thread->id(), false);
    if (entry == nullptr) return false;
    entry->set_deletion_id(deletion_id);
  }
  if (thread->thread_class() == proto::threads::ThreadEnum::CHANNEL) {
    // Unchanged, so that the windows draw the sidebar anew.
    if (const Folder* const sidebar = edit.Read<Folder>(user->sidebar_folder_id())) {
      edit.Put(sidebar);
    }
  }
  // Without this second commit the trash entry and the sidebar would not be written, since both
  // were added after the first.
  return edit.Commit();
}

}  // namespace syncer
