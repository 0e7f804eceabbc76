/*
 * Keeps the latest session of each user's window and judges by its age whether the user is there.
 * ApplyPayload stores sessions under user and session id, and lists the active ones again under
 * each thread and folder they name, so that questions about one object need no full scan. Both
 * maps share the same copies. Pruning runs only at the end of a payload and at most every five
 * seconds, so the readers test ages again themselves. One mutex guards the three maps and the time
 * of the last pruning.
 */
#include "syncer/core/lists/presence.h"

#include <algorithm>
#include <cstdlib>

#include "syncer.pb.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/store/changes.h"

namespace syncer {

namespace {

constexpr int64_t kStaleSeconds = 60;
// Shorter than kStaleSeconds, so a session aged from 20 to 60 seconds stays stored but no longer
// counts as active.
constexpr int64_t kActiveSeconds = 20;
constexpr int64_t kReachableSeconds = 300;
// In microseconds like timestamp(), while the limits above are in seconds.
constexpr int64_t kPruneIntervalUsec = 5000000;

constexpr size_t kIdSize = 11;

// Below 0 when the other side's clock is ahead of ours: that counts as fresh.
int64_t AgeSeconds(int64_t milliseconds) { return timestamp() / 1000000 - milliseconds / 1000; }

// Calls visit with each entry whose key begins with first, until that returns false.
template <typename Map, typename Visit>
void ForEachOf(const Map& map, const std::string& first, Visit visit) {
  // The empty string sorts before every other, so the search lands on the first entry of this key,
  // and the loop ends at the next key.
  for (auto entry = map.lower_bound({first, ""}); entry != map.end() && entry->first.first == first;
       ++entry) {
    if (!visit(entry->first.second, *entry->second)) return;
  }
}

}  // namespace

Presence::Presence(std::string user_id) : user_id_(std::move(user_id)) {}

Presence::~Presence() = default;

void Presence::ApplyPayload(
    const google::protobuf::RepeatedPtrField<Session>& sessions,
    const google::protobuf::RepeatedPtrField<UserPresence>& presence_updates, Changes* changes) {
  const Lock lock(&mutex_);
  for (const Session& session : sessions) {
    // Reported before the stale check, so even a session that is then dropped names its user and
    // places.
    changes->AddSession(session);
    if (IsStale(session)) continue;
    const std::string& user_id = session.user_id();
    const auto copy = std::make_shared<Session>(session);
    const std::set<std::string> object_ids = SessionObjectIds(session);
    // Makes an empty pointer when the window is new. The reference stays good below, since only
    // object_sessions_ is changed meanwhile.
    std::shared_ptr<Session>& stored = sessions_[{user_id, session.session_id()}];
    if (stored != nullptr) {
      for (const std::string& id : SessionObjectIds(*stored)) {
        // Only places the new session no longer names are taken away; those it still names keep
        // their entry.
        if (!object_ids.contains(id)) object_sessions_.erase({id, user_id});
      }
      // The place that the user left changes too.
      changes->AddSession(*stored);
    }
    // Must follow the report and the erasing above, which both need the previous session.
    stored = copy;
    if (!IsActiveOrActive2(session)) continue;
    for (const std::string& id : object_ids) AddObjectSession(id, user_id, copy);
  }
  for (const UserPresence& presence : presence_updates) {
    changes->AddPresenceUser(presence);
    presences_[presence.user_id()] = std::make_shared<UserPresence>(presence);
  }
  // Comes last, when the payload's sessions have already replaced older ones and so aren't dropped
  // for their former age.
  PruneSessions(changes);
}

// Keeps one session for each object and user, the one with the latest now() if several windows are
// there. On a tie the stored one stays. The caller must hold mutex_.
void Presence::AddObjectSession(const std::string& object_id, const std::string& user_id,
                                const std::shared_ptr<Session>& session) {
  std::shared_ptr<Session>& stored = object_sessions_[{object_id, user_id}];
  if (stored == nullptr || (session->has_now() && session->now() > stored->now())) {
    stored = session;
  }
}

// The caller must hold mutex_. Stale sessions are reported as they go, because nothing else would
// tell that their users left.
void Presence::PruneSessions(Changes* changes) {
  const int64_t now = timestamp();
  if (now - last_prune_usec_ < kPruneIntervalUsec) return;
  last_prune_usec_ = now;
  std::erase_if(sessions_, [changes](const auto& entry) {
    if (!IsStale(*entry.second)) return false;
    changes->AddSession(*entry.second);
    return true;
  });
  // Drops entries as soon as they are inactive, at 20 seconds, though sessions_ keeps the session
  // until it is over 60.
  std::erase_if(object_sessions_,
                [](const auto& entry) { return !IsActiveOrActive2(*entry.second); });
}

// Leaves presences_ alone, so a user who was reachable lately still counts as online.
void Presence::ClearSessions(Changes* changes) {
  const Lock lock(&mutex_);
  for (const auto& [key, session] : sessions_) changes->AddSession(*session);
  sessions_.clear();
  object_sessions_.clear();
}

bool Presence::HasOtherActiveSessions(const std::string& object_id) const {
  // A session without a thread gives an empty thread_id(), so an empty id would match all such
  // windows below.
  if (object_id.empty()) return false;
  const Lock lock(&mutex_);
  bool others = false;
  ForEachOf(object_sessions_, object_id, [&](const std::string& user_id, const Session& session) {
    others = user_id != user_id_ && IsActiveOrActive2(session);
    return !others;
  });
  if (others) return true;
  int own = 0;
  // object_sessions_ has a single entry for this user however many windows there are, so the
  // windows are counted here. One is taken to be the asking window itself; the second is the other
  // one. Only threads are compared, not folders.
  ForEachOf(sessions_, user_id_, [&](const std::string&, const Session& session) {
    if (session.thread_id() == object_id && IsActiveOrActive2(session)) ++own;
    return own < 2;
  });
  return own == 2;
}

void Presence::GetMessagingUsers(const std::string& thread_id,
                                 std::map<std::string, int64_t>* users) const {
  const Lock lock(&mutex_);
  for (const auto& [key, session] : sessions_) {
    // Most sessions say nothing of the thread: only the others are worth parsing.
    if (!IsActive(*session) || session->messaging().find(thread_id) == std::string::npos) continue;
    std::map<std::string, int64_t> values;
    ParseMessaging(session->messaging(), &values);
    const auto value = values.find(thread_id);
    if (value != values.end()) (*users)[session->user_id()] = value->second;
  }
}

bool Presence::IsOnline(const std::string& user_id) const {
  // user_id_ is const, so it can be read before the lock is taken.
  if (user_id == user_id_) return true;
  const Lock lock(&mutex_);
  bool online = false;
  ForEachOf(sessions_, user_id, [&online](const std::string&, const Session& session) {
    online = IsActive(session);
    return !online;
  });
  if (online) return true;
  const auto presence = presences_.find(user_id);
  return presence != presences_.end() && IsReachable(*presence->second);
}

void Presence::GetPresenceInfo(const std::string& user_id, Info* info) const {
  const Lock lock(&mutex_);
  ForEachOf(sessions_, user_id, [info](const std::string&, const Session& session) {
    // Stricter than IsOnline: both flags must be set, not just active().
    if (!IsActive(session) || !IsActive2(session)) return true;
    info->online = true;
    // Only a higher rank replaces the device, so among equals the first session stays.
    if (DeviceRank(session.device()) > DeviceRank(info->device)) info->device = session.device();
    const bool shows_document =
        session.mode() == Session::THREAD_MODE || session.mode() == Session::DOCUMENT_MODE;
    if (shows_document && session.has_document_id()) {
      (session.editing() ? info->editing_document_ids : info->active_document_ids)
          .push_back(session.document_id());
    }
    return true;
  });
  const auto found = presences_.find(user_id);
  if (found == presences_.end()) return;
  const UserPresence& presence = *found->second;
  if (IsReachable(presence)) {
    info->online = true;
  } else if (!info->online && (presence.has_last_active() || presence.has_last_reachable())) {
    // The fields are in milliseconds and last_online in seconds. An unset field reads as 0, so the
    // larger is the one that is set.
    info->last_online = std::max(presence.last_active(), presence.last_reachable()) / 1000;
  }
}

void Presence::GetActiveUsers(const std::string& object_id, std::set<std::string>* users) const {
  const Lock lock(&mutex_);
  ForEachOf(object_sessions_, object_id,
            [users](const std::string& user_id, const Session& session) {
              // Needed because entries can outlive their 20 seconds until the next pruning.
              if (IsActiveOrActive2(session)) users->insert(user_id);
              return true;
            });
}

bool Presence::IsStale(const Session& session) {
  // Both times are cut to whole seconds first: at 100.9 seconds a session from 40.1 gives 100 - 40
  // = 60, which isn't over 60, so it stays.
  return session.has_now() && AgeSeconds(session.now()) > kStaleSeconds;
}

bool Presence::IsActive(const Session& session) {
  return session.has_now() && session.active() && AgeSeconds(session.now()) < kActiveSeconds;
}

bool Presence::IsActive2(const Session& session) {
  return session.has_now() && session.active2() && AgeSeconds(session.now()) < kActiveSeconds;
}

bool Presence::IsActiveOrActive2(const Session& session) {
  return IsActive(session) || IsActive2(session);
}

bool Presence::IsReachable(const UserPresence& presence) {
  return presence.has_last_reachable() && AgeSeconds(presence.last_reachable()) < kReachableSeconds;
}

// A set, so an id that is both thread and folder appears once.
std::set<std::string> Presence::SessionObjectIds(const Session& session) {
  const std::vector<std::string> folders = SplitFolderUnion(session.folder_union());
  std::set<std::string> ids(folders.begin(), folders.end());
  if (session.has_thread_id()) ids.insert(session.thread_id());
  return ids;
}

std::vector<std::string> Presence::SplitFolderUnion(const std::string& folder_union) {
  std::vector<std::string> ids;
  // Steps 12 characters, an id and its separator, without looking at what the separator is. In a
  // text of 28 characters it takes the ids at 0 and 12; 24 + 11 is over 28, so the rest is
  // dropped.
  for (size_t start = 0; start + kIdSize <= folder_union.size(); start += kIdSize + 1) {
    ids.push_back(folder_union.substr(start, kIdSize));
  }
  return ids;
}

void Presence::ParseMessaging(const std::string& messaging,
                              std::map<std::string, int64_t>* values) {
  size_t start = 0;
  while (true) {
    // find gives npos, the largest size_t, when no comma is left, so the minimum is then the end
    // of the text.
    const size_t end = std::min(messaging.find(',', start), messaging.size());
    const std::string piece = messaging.substr(start, end - start);
    const size_t dash = piece.find('-');
    (*values)[piece.substr(0, dash)] =
        dash == std::string::npos ? 0 : std::strtoll(piece.c_str() + dash + 1, nullptr, 10);
    if (end == messaging.size()) return;
    // At most the size of the text, which substr accepts: after a closing comma it gives an empty
    // piece.
    start = end + 1;
  }
}

unsigned Presence::DeviceRank(proto::http::Device_Type device) {
  switch (device) {
    case proto::http::Device::IPHONE:
    case proto::http::Device::ANDROID_PHONE:
      return 1;
    case proto::http::Device::IPAD:
    case proto::http::Device::ANDROID_TABLET:
      return 2;
    case proto::http::Device::WEB:
      return 3;
    case proto::http::Device::MAC:
    case proto::http::Device::WINDOWS:
      return 4;
    default:
      return 0;
  }
}

}  // namespace syncer
