// What the user answers to those who ask for access.

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/handlers.h"

namespace syncer {

// The other side of RequestAccess. It is an ordinary edit, and so works offline.
bool Handlers::RespondToAccessRequests(const calls::RespondToAccessRequests::Request& request,
                                       calls::RespondToAccessRequests::Response*,
                                       Changes* changes) {
  LocalEdit edit(database_, changes);
  for (const std::string& id : request.user_request_ids()) {
    UserRequest* const user_request = edit.Read<UserRequest>(id);
    if (user_request == nullptr) continue;
    user_request->set_user_response(request.user_response());
    edit.Mark(user_request, UserRequest::kUserResponseFieldNumber);
  }
  return edit.Commit();
}

}  // namespace syncer
