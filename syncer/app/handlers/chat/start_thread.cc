// Starting a conversation: in the chat that the user has with that person, or in a new thread.

#include <algorithm>
#include <vector>

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/local_indexes.h"

namespace syncer {
namespace {

using proto::threads::ThreadEnum;
using Request = calls::StartThread::Request;

// Names past this number are only counted. Five recipients who are all found give three names and
// "+ 2".
constexpr size_t kMaxNamesInTitle = 3;

// An existing chat can serve only where the request asks for nothing that a chat cannot give.
// Presence decides for the title, so even an empty one makes a new thread. GROUP_CHAT with a
// single recipient still passes, while CHANNEL does not.
bool AsksForPlainChat(const Request& request) {
  return request.recipient_user_ids_size() == 1 && request.invitee_contacts().empty() &&
         !request.has_title() && request.folder_ids().empty() &&
         (!request.has_thread_class() || request.thread_class() == ThreadEnum::TWO_PERSON_CHAT ||
          request.thread_class() == ThreadEnum::GROUP_CHAT);
}

// Empty where the user has none with that person.
std::string FindChatId(ReplicaReader* reader, const Autocomplete& autocomplete,
                       const std::string& user_id) {
  std::string contact_id;
  if (!autocomplete.GetContactIdForUserId(user_id, &contact_id)) return "";
  // A failed read ends in the same empty result as having no chat, so the caller has to look at
  // ok() before it believes the answer.
  const std::optional<Contact> contact = reader->Get<Contact>(contact_id);
  return contact ? reader->RealId(contact->thread_id()) : "";
}

std::unique_ptr<Thread> CreateThread(const Request& request, const std::string& author_id,
                                     int64_t now) {
  auto thread = NewRecord<Thread>(proto::id::THREAD);
  thread->set_author_id(author_id);
  // Channels get no inbox position, and has_inbox_position() stays false for them.
  if (request.thread_class() != ThreadEnum::CHANNEL) thread->set_inbox_position(now);
  thread->add_permits(proto::access::ALL);
  thread->add_reachable_permits(proto::access::ALL);
  // An empty title stays unset, so that StartThread later finds has_title() false and names the
  // thread after its recipients.
  if (!request.title().empty()) thread->set_title(request.title());

  const int people = request.recipient_user_ids_size() + request.invitee_contacts_size();
  // A class in the request wins. Otherwise the people besides the author decide: one recipient and
  // one invitee make 2, a group chat, and so does a folder with nobody. With neither people nor
  // folders the class stays unset and reads as its default.
  if (request.has_thread_class()) {
    thread->set_thread_class(request.thread_class());
  } else if (people > 1 || !request.folder_ids().empty()) {
    thread->set_thread_class(ThreadEnum::GROUP_CHAT);
  } else if (people == 1) {
    thread->set_thread_class(ThreadEnum::TWO_PERSON_CHAT);
  }
  return thread;
}

// "Ben Okafor", or "Ben, Cleo, Dan + 2".
std::string TitleFromRecipients(ReplicaReader* reader, const Request& request) {
  // Users without a record are left out, yet the choice between first and full name goes by the
  // number requested: one known and one unknown recipient give "cleo", not "cleo full". Invitees
  // add no name.
  std::vector<std::string> names;
  for (const std::string& user_id : request.recipient_user_ids()) {
    if (const std::optional<User> user = reader->Get<User>(user_id)) {
      names.push_back(request.recipient_user_ids_size() > 1 ? user->first_name() : user->name());
    }
  }
  if (names.empty()) return "Untitled";
  const size_t shown = std::min(names.size(), kMaxNamesInTitle);
  std::string title = names[0];
  for (size_t i = 1; i < shown; ++i) title += ", " + names[i];
  // Counts the names found, not the ids requested: with four requested and three found, nothing is
  // appended.
  if (names.size() > shown) title += " + " + std::to_string(names.size() - shown);
  return title;
}

}  // namespace

bool Handlers::StartThread(const Request& request, calls::StartThread::Response* response,
                           Changes* changes) {
  LocalEdit edit(database_, changes);
  if (AsksForPlainChat(request)) {
    const std::string chat_id = FindChatId(&edit, *database_->local_indexes()->autocomplete(),
                                           request.recipient_user_ids(0));
    // Without this check a failed read would look like having no chat, and a second one would be
    // started with the same person.
    if (!edit.ok()) return false;
    if (!chat_id.empty()) {
      response->set_thread_id(chat_id);
      if (!request.has_message()) return true;
      calls::SendMessage::Request send;
      *send.mutable_message() = request.message();
      // Whatever thread the message named, it goes to the chat. SendMessage makes its own edit on
      // the same changes; this one has only read so far and needs no commit.
      send.mutable_message()->set_thread_id(chat_id);
      calls::SendMessage::Response sent;
      return SendMessage(send, &sent, changes);
    }
  }

  // One reading of the clock serves the thread, the membership and the message, so that their
  // times agree.
  const int64_t now = timestamp();
  // The edit owns the thread from here on. What is set through this pointer further down still
  // belongs to the edit, as long as it happens before Commit.
  Thread* const thread = edit.Add(CreateThread(request, user_id_, now));
  response->set_thread_id(thread->id());
  edit.Add(CreateOwnThreadMember(thread->id(), user_id_, now));
  for (const std::string& folder_id : request.folder_ids()) {
    // Ids that give no folder are skipped and do not fail the call.
    if (const std::optional<Folder> folder = edit.Get<Folder>(folder_id)) {
      edit.Add(CreateFolderObject(folder->id(), thread->id()));
    }
  }

  Thread::InboxRecord* const record = thread->mutable_inbox_record();
  if (request.has_message()) {
    *record->mutable_snippet_message() =
        *edit.Add(CreateMessage(request.message(), thread->id(), user_id_, now));
  }
  // With several recipients the author's picture comes first. With one, only the other person's is
  // shown.
  if (request.recipient_user_ids_size() > 1) record->add_snippet_picture_user_ids(user_id_);
  for (const std::string& user_id : request.recipient_user_ids()) {
    edit.Add(CreateThreadMember(thread->id(), user_id));
    record->add_snippet_picture_user_ids(user_id);
  }
  record->set_effective_title(thread->has_title() ? thread->title()
                                                  : TitleFromRecipients(&edit, request));
  for (const auto& contact : request.invitee_contacts()) {
    edit.Add(CreateInvitedThreadMember(thread->id(), contact));
  }
  // Reached for new threads only, since a reused chat has returned above.
  metrics_->Record("start_thread",
                   {{"num_recipients", std::to_string(request.recipient_user_ids_size())},
                    {"num_invitees", std::to_string(request.invitee_contacts_size())}});
  return edit.Commit();
}

}  // namespace syncer
