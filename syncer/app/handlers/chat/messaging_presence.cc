// Who is writing in a thread: what this client tells the others, and what they have told it.

#include "syncer/app/handlers/chat/messaging_presence.h"

#include <map>

#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/presence.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

// How long the user counts as writing after a keystroke, or after sending.
constexpr int64_t kMessagingWindowUsec = 20'000'000;

// The form that Presence::ParseMessaging reads.
std::string FormatMessaging(const std::map<std::string, int64_t>& usec_by_thread) {
  std::string text;
  for (const auto& [thread_id, usec] : usec_by_thread) {
    if (!text.empty()) text += ",";
    text += thread_id + "-" + std::to_string(usec);
  }
  return text;
}

}  // namespace

int64_t NewestPermanentMessageUsec(ReplicaReader* reader, const std::string& thread_id) {
  int64_t usec = 0;
  reader->WalkIds(lists::kMessagesOfThread + thread_id, ListEnd::kLast, [&](const std::string& id) {
    if (ID::IsTempId(id)) return true;
    if (const auto message = reader->Get<Message>(id)) usec = message->created_usec();
    return false;
  });
  return usec;
}

bool Handlers::GetMessagingPresence(const calls::GetMessagingPresence::Request& request,
                                    calls::GetMessagingPresence::Response* response, Changes*) {
  ReplicaReader reader(database_);
  const Lock lock(&mutex_);
  const int64_t now = timestamp();
  std::erase_if(recent_sends_, [&](const auto& entry) {
    return now > entry.second.sent_usec + kMessagingWindowUsec;
  });

  // The others know a new thread only by its real id, which may have come since the send.
  std::map<std::string, int64_t> usec_by_thread;
  for (const auto& [thread_id, send] : recent_sends_) {
    const std::string real_id = reader.RealId(thread_id);
    if (real_id != thread_id && recent_sends_.contains(real_id)) continue;  // a later send
    usec_by_thread[real_id] = send.newest_permanent_message_usec;
  }

  const std::string thread_id = reader.RealId(request.thread_id());
  const bool still_messaging = request.refresh_only() &&
                               thread_id == reader.RealId(messaging_thread_id_) &&
                               messaging_usec_ + kMessagingWindowUsec > now;
  if (request.is_messaging() || still_messaging) {
    usec_by_thread[thread_id] = NewestPermanentMessageUsec(&reader, thread_id);
  }
  if (!request.refresh_only()) {
    messaging_thread_id_ = thread_id;
    messaging_usec_ = request.is_messaging() ? now : 0;
  }
  response->set_messaging(FormatMessaging(usec_by_thread));
  return reader.ok();
}

bool Handlers::GetMessagingUsers(const calls::GetMessagingUsers::Request& request,
                                 calls::GetMessagingUsers::Response* response, Changes*) {
  ReplicaReader reader(database_);
  std::map<std::string, int64_t> usec_by_user;
  database_->presence()->GetMessagingUsers(reader.RealId(request.thread_id()), &usec_by_user);
  for (const auto& [user_id, usec] : usec_by_user) {
    calls::GetMessagingUsers::MessagingUser* const user = response->add_messaging_users();
    user->set_user_id(user_id);
    user->set_last_message_usec(usec);
  }
  return reader.ok();
}

}  // namespace syncer
