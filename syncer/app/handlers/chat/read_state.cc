// What the user has read, observed and seen.

#include <algorithm>
#include <map>
#include <vector>

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/database.h"
#include "syncer/core/store/list_names.h"
#include "syncer/core/store/storage.h"

namespace syncer {
namespace {

using proto::users::ThreadObservation;

// How many of a thread's newest messages are looked at to mark it as read.
constexpr size_t kMaxMessagesToMark = 10;

// A message's own sequence rises with each like and correction; this one doesn't.
int64_t SentSequence(const Message& message) {
  return message.has_sent_sequence() ? message.sent_sequence() : message.sequence();
}

// Keeps REPLIED in both read states and clears any other value. It marks the sequence and the
// count but not the inbox record, which is left to the caller: ThreadMarkAsRead marks it,
// MarkAllThreadsRead doesn't.
void MarkReadUpTo(LocalEdit* edit, int64_t sequence, Thread* thread) {
  Thread::InboxRecord* const record = thread->mutable_inbox_record();
  if (record->read_state() != Thread::REPLIED) record->clear_read_state();
  if (record->sidebar_read_state() != Thread::REPLIED) record->clear_sidebar_read_state();
  record->clear_new_badge();
  record->clear_read_by_all();
  thread->set_seen_message_sequence(sequence);
  edit->Mark(thread, Thread::kSeenMessageSequenceFieldNumber);
  thread->clear_unread_count();
  edit->Mark(thread, Thread::kUnreadCountFieldNumber);
}

// The count alone doesn't decide: with a count of 1, a snippet of sequence 5 and 5 already seen,
// the thread is read. Without a snippet there would be no sequence to mark up to.
bool IsUnread(const Thread& thread) {
  return thread.unread_count() > 0 && thread.inbox_record().has_snippet_message() &&
         thread.seen_message_sequence() < thread.inbox_record().snippet_message().sequence();
}

// All conditions must hold. Settings that don't mention show_in_inbox count as showing the thread.
bool ShowsInInbox(const Thread& thread) {
  return thread.has_inbox_position() && !thread.deleted() && !thread.is_guest() &&
         thread.notification_level() != proto::users::NotificationLevel::HIDDEN &&
         thread.notification_settings().show_in_inbox();
}

}  // namespace

// Stamps the unread ones among the newest messages, then raises the thread's seen sequence. The
// loop compares with the old value, so the thread may change only after it.
bool Handlers::ThreadMarkAsRead(const calls::ThreadMarkAsRead::Request& request,
                                calls::ThreadMarkAsRead::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Thread* const thread = edit.Read<Thread>(request.thread_id());
  if (thread == nullptr || thread->is_guest()) return false;
  std::vector<std::string> newest_ids;
  edit.WalkIds(lists::kMessagesOfThread + thread->id(), ListEnd::kLast, [&](const std::string& id) {
    newest_ids.push_back(id);
    // Returning false ends the walk, here once the tenth id is in the list.
    return newest_ids.size() < kMaxMessagesToMark;
  });

  int64_t newest_sequence = 0;
  for (const std::string& id : newest_ids) {
    Message* const message = edit.Read<Message>(id);
    // One unreadable message ends the call before the commit, so no part of the marking is kept.
    if (message == nullptr) return false;
    // The thread is seen up to the latest change, but only a message sent after the seen point is
    // stamped. With 12 seen, a message sent at 12 and changed at 15 raises the thread to 15 and
    // gets no new read time.
    newest_sequence = std::max({newest_sequence, message->sequence(), message->sent_sequence()});
    if (SentSequence(*message) > thread->seen_message_sequence()) {
      message->set_read_usec(timestamp());
      // Put stores the message without a mark, so its dirty list stays empty.
      edit.Put(message);
    }
  }
  // If nothing is newer, the thread stays untouched, and a second call in a row changes nothing.
  if (newest_sequence > thread->seen_message_sequence()) {
    MarkReadUpTo(&edit, newest_sequence, thread);
    edit.Mark(thread, Thread::kInboxRecordFieldNumber);
  }
  return edit.Commit();
}

bool Handlers::MarkAllThreadsRead(const calls::MarkAllThreadsRead::Request& request,
                                  calls::MarkAllThreadsRead::Response*, Changes* changes) {
  // Used for the scan and again for the edit, so both apply the same conditions.
  const auto is_to_mark = [&](const Thread& thread) {
    return IsUnread(thread) && (!request.inbox_only() || ShowsInInbox(thread));
  };
  // The scan is long, so edits and pushes go on beside it; what it finds is tested again.
  std::vector<std::string> ids;
  const leveldb::Status scan = database_->storage()->ReadType(
      proto::id::THREAD, [&](const leveldb::Slice& id, const Object& thread) {
        if (is_to_mark(static_cast<const Thread&>(thread))) ids.push_back(id.ToString());
      });
  // After a failed scan the list may be incomplete, so no thread is marked at all.
  if (!scan.ok()) return false;

  // Opened only now, after the scan, and each thread is read afresh. One that was read or removed
  // meanwhile is skipped, and fields that changed meanwhile are kept.
  LocalEdit edit(database_, changes);
  for (const std::string& id : ids) {
    Thread* const thread = edit.Read<Thread>(id);
    if (thread == nullptr || !is_to_mark(*thread)) continue;
    MarkReadUpTo(&edit, thread->inbox_record().snippet_message().sequence(), thread);
    thread->set_from_mark_all_as_read(true);
    edit.Mark(thread, Thread::kFromMarkAllAsReadFieldNumber);
  }
  metrics_->Record("mark_all_threads_read");
  return edit.Commit();
}

// Merges the observations of the request into the user's own, one for each thread, and lets their
// sequences only rise. Explicit observations are applied before the thread ids.
bool Handlers::MarkThreadsAsObserved(const calls::MarkThreadsAsObserved::Request& request,
                                     calls::MarkThreadsAsObserved::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  User* const user = edit.Read<User>(user_id_);
  if (user == nullptr) return false;
  // The pointers lead into the user's own list. They stay valid while observations are added,
  // since a repeated message field doesn't move its elements.
  std::map<std::string, ThreadObservation*> observations;  // by the thread's real id
  for (ThreadObservation& observation : *user->mutable_thread_observations()) {
    observations.emplace(edit.RealId(observation.thread_id()), &observation);
  }

  bool changed = false;
  const auto observe = [&](const std::string& thread_id, int64_t sequence) {
    // A reference into the map: a thread without an entry gets a null one here, which is then
    // filled, so a second mention in the same request finds the new observation.
    ThreadObservation*& observation = observations[thread_id];
    if (observation == nullptr) {
      observation = user->add_thread_observations();
    } else if (observation->observed_message_sequence() >= sequence) {
      return;
    }
    // Also replaces a temporary id left in an older observation by the real one.
    observation->set_thread_id(thread_id);
    observation->set_observed_message_sequence(sequence);
    changed = true;
  };
  for (const ThreadObservation& given : request.thread_observations()) {
    observe(edit.RealId(given.thread_id()), given.observed_message_sequence());
  }
  for (const std::string& id : request.thread_ids()) {
    const std::optional<Thread> thread = edit.Get<Thread>(id);
    // Ids that give no thread are passed over, and so are threads that aren't unread.
    if (!thread || thread->inbox_record().read_state() != Thread::UNREAD) continue;
    const int64_t sequence = SentSequence(thread->inbox_record().snippet_message());
    // A snippet without a sequence gives 0, which must not add an empty observation.
    if (sequence > 0 || observations.contains(thread->id())) observe(thread->id(), sequence);
  }
  // One mark covers the whole list, and without a rise there is none, so the user isn't uploaded
  // for nothing.
  if (changed) edit.Mark(user, User::kThreadObservationsFieldNumber);
  return edit.Commit();
}

bool Handlers::HideThreadSharePromo(const calls::HideThreadSharePromo::Request& request,
                                    calls::HideThreadSharePromo::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  Thread* const thread = edit.Read<Thread>(request.thread_id());
  if (thread == nullptr) return false;
  thread->set_share_promo_hidden(true);
  edit.Mark(thread, Thread::kSharePromoHiddenFieldNumber);
  return edit.Commit();
}

// Seen includes read here: each signal found loses both times and becomes read. Ids without a
// signal are skipped and don't fail the call.
bool Handlers::MarkSignalsAsSeen(const calls::MarkSignalsAsSeen::Request& request,
                                 calls::MarkSignalsAsSeen::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  for (const std::string& id : request.signal_ids()) {
    Signal* const signal = edit.Read<Signal>(id);
    if (signal == nullptr) continue;
    signal->set_unseen_usec(0);
    edit.Mark(signal, Signal::kUnseenUsecFieldNumber);
    signal->set_unread_usec(0);
    edit.Mark(signal, Signal::kUnreadUsecFieldNumber);
    signal->set_read(true);
    edit.Mark(signal, Signal::kReadFieldNumber);
  }
  return edit.Commit();
}

// Changes only whether a signal is read and since when it is unread; unseen_usec stays as it is.
// Unread signals are dated now, read ones get 0.
bool Handlers::SetSignalsRead(const calls::SetSignalsRead::Request& request,
                              calls::SetSignalsRead::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  for (const std::string& id : request.signal_ids()) {
    Signal* const signal = edit.Read<Signal>(id);
    if (signal == nullptr) continue;
    signal->set_read(request.read());
    edit.Mark(signal, Signal::kReadFieldNumber);
    signal->set_unread_usec(request.read() ? 0 : timestamp());
    edit.Mark(signal, Signal::kUnreadUsecFieldNumber);
  }
  return edit.Commit();
}

}  // namespace syncer
