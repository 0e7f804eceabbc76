/*
 * Wraps a loopback service and decides which machines can reach it. A machine is served in two
 * ways, by replies to its HTTP requests and by frames pushed to the websocket under its token.
 * Both ask IsReachable, so one call of SetReachable cuts or restores them together. The websockets
 * and the unreachable tokens have a mutex each; Push needs both, and takes that of the websockets
 * first.
 */
#include "examples/two_machines/service.h"

#include <utility>

#include "syncer/core/base/id.h"
#include "syncer/core/base/timestamp.h"
#include "testing/service/loopback_service.h"
#include "testing/signed_in_account.h"

using syncer::testing::HttpServer;
using syncer::testing::NamedIds;

Service::Service() : service_(std::make_unique<syncer::testing::LoopbackService>()) {
  service_->Put(syncer::testing::SignedInAccount());
  service_->set_listener([this](const proto::api::SyncerResponse& push) {
    Push(push.SerializePartialAsString(), /*notify=*/false);
  });
  service_->server().set_default_reply([this](const HttpServer::Request& request) {
    // The token is what follows the first space: "Bearer laptop" gives "laptop". Without a space,
    // npos + 1 wraps to 0 and the whole value counts. A request without this header passes.
    const auto header = request.headers.find("authorization");
    const bool reachable = header == request.headers.end() ||
                           IsReachable(header->second.substr(header->second.find(' ') + 1));
    return reachable ? HttpServer::Reply() : HttpServer::Reply{.status = 0, .body = ""};
  });
}

// Defined here because the header only declares LoopbackService, and unique_ptr needs the complete
// type to delete it.
Service::~Service() = default;

std::string Service::user_id() const { return NamedIds()["me"]; }
std::string Service::api_base_url() const { return service_->api_base_url(); }
std::string Service::cdn_base_url() const { return service_->cdn_base_url(); }

void Service::OpenWebsocket(const std::string& token, Websocket websocket) {
  const std::lock_guard lock(websockets_mutex_);
  websockets_[token] = std::move(websocket);
}

// Push calls the websockets under this lock, so closing waits for a push that is under way. A
// websocket must not open or close one from within its call, or it would wait for itself.
void Service::CloseWebsocket(const std::string& token) {
  const std::lock_guard lock(websockets_mutex_);
  websockets_.erase(token);
}

void Service::Push(const std::string& frame, bool notify) {
  const std::lock_guard lock(websockets_mutex_);
  for (const auto& [token, websocket] : websockets_) {
    if (IsReachable(token)) websocket(frame, notify);
  }
}

void Service::SetReachable(const std::string& token, bool reachable) {
  const std::lock_guard lock(unreachable_mutex_);
  if (reachable) {
    unreachable_.erase(token);
  } else {
    unreachable_.insert(token);
  }
}

bool Service::IsReachable(const std::string& token) {
  const std::lock_guard lock(unreachable_mutex_);
  return !unreachable_.contains(token);
}

void Service::BenWrites(const std::string& text) {
  NamedIds ids;
  syncer::Payload payload;
  syncer::Message* const message = payload.add_messages();
  message->set_id(syncer::ID::NewId(proto::id::MESSAGE, ids["chat"]));
  message->set_root_id(ids["chat"]);
  message->set_thread_id(ids["chat"]);
  message->set_author_id(ids["friend"]);
  message->set_type(proto::threads::MessageEnum::MESSAGE);
  message->set_text(text);
  message->set_created_usec(syncer::timestamp());

  proto::api::SyncerResponse push = service_->Put(payload);
  // Added after Put, so the notification travels with the frame but isn't part of what was put
  // into the service.
  syncer::Notification* const notification = push.mutable_payloads()->add_notifications();
  notification->set_type(syncer::Notification::MESSAGE);
  notification->set_object_id(ids["chat"]);
  notification->set_title("Ben Okafor");
  notification->set_body(text);
  Push(push.SerializePartialAsString(), /*notify=*/true);
}
