#ifndef SYNCER_CORE_LISTS_PRESENCE_H_
#define SYNCER_CORE_LISTS_PRESENCE_H_

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "http-common.pb.h"
#include "syncer/core/base/mutex.h"

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}

namespace syncer {

class Changes;
class Session;
class UserPresence;

// Who is online, and on which threads and folders. The service pushes sessions, one for each window
// of a user; what is old counts as gone whether or not it was pruned.
class Presence {
 public:
  struct Info {
    bool online = false;
    proto::http::Device_Type device = static_cast<proto::http::Device_Type>(-1);
    int64_t last_online = 0;  // seconds
    std::vector<std::string> editing_document_ids;
    std::vector<std::string> active_document_ids;
  };

  explicit Presence(std::string user_id);
  ~Presence();

  void ApplyPayload(const google::protobuf::RepeatedPtrField<Session>& sessions,
                    const google::protobuf::RepeatedPtrField<UserPresence>& presence_updates,
                    Changes* changes);
  // The service can't tell us any more: forgets every session.
  void ClearSessions(Changes* changes);

  // Whether another person, or another window of this user, is working on the object.
  bool HasOtherActiveSessions(const std::string& object_id) const;
  void GetMessagingUsers(const std::string& thread_id, std::map<std::string, int64_t>* users) const;
  bool IsOnline(const std::string& user_id) const;
  void GetPresenceInfo(const std::string& user_id, Info* info) const;
  void GetActiveUsers(const std::string& object_id, std::set<std::string>* users) const;

  // A session's age in seconds decides; one without a time is neither stale nor active.
  static bool IsStale(const Session& session);
  static bool IsActive(const Session& session);
  static bool IsActive2(const Session& session);
  static bool IsActiveOrActive2(const Session& session);
  static bool IsReachable(const UserPresence& presence);

  static std::set<std::string> SessionObjectIds(const Session& session);
  // The eleven-character ids of a folder_union text.
  static std::vector<std::string> SplitFolderUnion(const std::string& folder_union);
  // "THREAD-VALUE,THREAD" into a map.
  static void ParseMessaging(const std::string& messaging, std::map<std::string, int64_t>* values);
  static unsigned DeviceRank(proto::http::Device_Type device);

 private:
  using Key = std::pair<std::string, std::string>;

  void AddObjectSession(const std::string& object_id, const std::string& user_id,
                        const std::shared_ptr<Session>& session);
  void PruneSessions(Changes* changes);

  const std::string user_id_;
  mutable Mutex mutex_;
  std::map<std::string, std::shared_ptr<UserPresence>> presences_;
  std::map<Key, std::shared_ptr<Session>> sessions_;         // by user and session id
  std::map<Key, std::shared_ptr<Session>> object_sessions_;  // by object and user id
  int64_t last_prune_usec_ = 0;
};

}  // namespace syncer

#endif  // SYNCER_CORE_LISTS_PRESENCE_H_
