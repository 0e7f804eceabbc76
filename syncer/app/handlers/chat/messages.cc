// Sending, liking, correcting and deleting messages.

#include <algorithm>
#include <cctype>

#include "syncer/app/handlers/chat/comments.h"
#include "syncer/app/handlers/chat/messaging_presence.h"
#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/new_records.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"

namespace syncer {
namespace {

using proto::threads::MessageEnum;

// Until the service has given it its time, a message is dated 30 days ahead: so it stays the last
// of its thread, and the thread the first of the inbox, however wrong this machine's clock is.
constexpr int64_t kUnsentLeadUsec = int64_t{30} * 24 * 60 * 60 * 1'000'000;

// Makes the sent message the thread's snippet and clears what was kept about unread messages and
// earlier readers. The snippet is a copy, so the caller must finish the message before it calls
// this.
void ShowAsReplied(LocalEdit* edit, const Message& message, Thread* thread) {
  thread->set_sending_messages(true);
  edit->Mark(thread, Thread::kSendingMessagesFieldNumber);
  Thread::InboxRecord* const record = thread->mutable_inbox_record();
  *record->mutable_snippet_message() = message;
  record->set_read_state(Thread::REPLIED);
  record->clear_new_badge();
  record->clear_read_by_all();
  record->clear_read_user_ids();
  thread->clear_unread_count();
  // A thread outside the inbox has position 0 and keeps it, so a send can't put it there, and its
  // inbox record gets no mark. Otherwise the thread is dated like its message: at clock 5000 both
  // get 2592000005000.
  if (thread->inbox_position() != 0) {
    thread->set_inbox_position(message.created_usec());
    edit->Mark(thread, Thread::kInboxRecordFieldNumber);
  }
}

// Returns whether the user likes the message now.
bool ToggleLike(const calls::ToggleMessageLike::Request& request, const std::string& user_id,
                proto::feedback::LikeBundle* bundle) {
  for (proto::feedback::LikeState& like : *bundle->mutable_likes()) {
    if (like.user_id() != user_id) continue;
    // An explicit wish wins, even when it changes nothing; without one the state flips.
    like.set_liked(request.has_liked() ? request.liked() : !like.liked());
    // Cleared first, or the emoji of an earlier like would outlive a request that names none.
    like.clear_emoji_name();
    if (request.has_emoji_name()) like.set_emoji_name(request.emoji_name());
    like.set_updated_usec(timestamp());
    return like.liked();
  }
  proto::feedback::LikeState* const like = bundle->add_likes();
  // Only a refusal is written out. The unset field reads as true, so a first toggle without a wish
  // counts as a like.
  if (request.has_liked() && !request.liked()) like->set_liked(false);
  like->set_user_id(user_id);
  like->set_emoji_name(request.emoji_name());
  like->set_updated_usec(timestamp());
  return like->liked();
}

// Turns EDIT_DOCUMENT into edit_document. The lambda takes an unsigned char because std::tolower
// is undefined for negative values other than EOF.
std::string LowerCaseName(MessageEnum::Type type) {
  std::string name = MessageEnum::Type_Name(type);
  std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::tolower(c); });
  return name;
}

}  // namespace

// Adds the message, then brings the annotation, the thread and the list of recent sends into line
// with it. All record changes go through one edit, and its commit decides the result.
bool Handlers::SendMessage(const calls::SendMessage::Request& request,
                           calls::SendMessage::Response* response, Changes* changes) {
  if (ID::Type(request.message().thread_id()) != proto::id::THREAD) {
    LOG(ERROR) << "SYNCER Cannot send a message without the id of a thread";
    return false;
  }
  LocalEdit edit(database_, changes);
  // A caller may still hold the temporary id of a thread that has since got its real one.
  const std::string thread_id = edit.RealId(request.message().thread_id());
  const std::string annotation_id = edit.RealId(request.annotation_id());
  const bool is_comment = !annotation_id.empty();

  Message* const message = edit.Add(
      CreateMessage(request.message(), thread_id, user_id_, timestamp() + kUnsentLeadUsec));
  // The caller has no say in the type: a request with ADD_PEOPLE is stored as MESSAGE too.
  message->set_type(MessageEnum::MESSAGE);
  if (message->files_size() == 1 && message->files(0).has_thumbnail()) {
    message->mutable_files(0)->set_display_inline(true);
  }
  response->set_message_id(message->id());

  // The annotation comes before the thread, since ShowAsReplied copies the message, with the
  // sticker mark, into the snippet.
  const int earlier_comments = is_comment ? AppendToAnnotation(&edit, annotation_id, message) : 0;
  if (is_comment && request.is_feedback_sticker_response()) {
    message->mutable_annotation()->set_is_feedback_sticker_response(true);
  }
  // A thread that isn't stored is no obstacle: the message is added all the same, and no thread is
  // touched.
  if (Thread* const thread = edit.Read<Thread>(thread_id)) {
    ShowAsReplied(&edit, *message, thread);
    if (is_comment) UpdateAnnotationMessageCount(&edit, *thread, *message, earlier_comments, 1);
  }
  if (!is_comment) {
    // The time is taken now and kept, because GetMessagingPresence reports the newest confirmed
    // message as of the send, not as of the report. The lookup happens before the lock, so the
    // mutex covers only the map.
    const RecentSend send{NewestPermanentMessageUsec(&edit, thread_id), timestamp()};
    const Lock lock(&mutex_);
    recent_sends_[thread_id] = send;
  }
  metrics_->Record("client_send_message",
                   {{"thread_id", thread_id}, {"annotation_id", annotation_id}});
  return edit.Commit();
}

bool Handlers::ToggleMessageLike(const calls::ToggleMessageLike::Request& request,
                                 calls::ToggleMessageLike::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Message* const message = edit.Read<Message>(request.message_id());
  if (message == nullptr) return false;
  // Notices such as ADD_PEOPLE can't be liked; they are refused before the like bundle is touched.
  if (message->type() != MessageEnum::MESSAGE && message->type() != MessageEnum::EDIT_DOCUMENT) {
    return false;
  }
  const bool liked = ToggleLike(request, user_id_, message->mutable_like_bundle());
  edit.Mark(message, Message::kLikeBundleFieldNumber);
  // Taking a like back is stored and marked like any toggle, but only a like is counted.
  if (liked) {
    metrics_->Record("client_like_message", {{"thread_id", message->thread_id()},
                                             {"message_id", request.message_id()},
                                             {"author_id", message->author_id()},
                                             {"message_type", LowerCaseName(message->type())}});
  }
  return edit.Commit();
}

bool Handlers::DeleteMessage(const calls::DeleteMessage::Request& request,
                             calls::DeleteMessage::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  // With kDontFollow, a temporary id that has been replaced is refused, whereas ToggleMessageLike
  // follows it to the real message.
  Message* const message = edit.Read<Message>(request.message_id(), TempIds::kDontFollow);
  if (message == nullptr) return false;
  message->set_deleted(true);
  edit.Mark(message, Message::kDeletedFieldNumber);
  // The annotation is updated only once the deletion is committed, and it uses the same edit and
  // message, so both must live on past the commit.
  return edit.Commit() && UpdateAnnotationAfterMessageRemoval(&edit, *message);
}

bool Handlers::UpdateMessage(const calls::UpdateMessage::Request& request,
                             calls::UpdateMessage::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Message* const message = edit.Read<Message>(request.message_id(), TempIds::kDontFollow);
  if (message == nullptr) return false;
  // Both fields are replaced as a whole, so a request without mentions removes the old ones.
  // Anything else in the request's message, such as an author, is ignored.
  message->set_text(request.message().text());
  *message->mutable_mentions() = request.message().mentions();
  // To the service this mark means both fields, and that it shall note the edit.
  edit.Mark(message, Message::kEditMessageBundleFieldNumber);
  return edit.Commit();
}

}  // namespace syncer
