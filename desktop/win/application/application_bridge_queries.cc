// What the host's websocket brings, and what the host asks of the replica.

#include <stdexcept>

#include "api.pb.h"
#include "desktop/win/application/application_bridge.h"
#include "desktop/win/application/host_script.h"
#include "desktop/win/application/native_bridge.h"
#include "handlers.pb.h"
#include "platform/utf8.h"
#include "syncer/app/application.h"
#include "syncer/app/handlers/common/replica_reader.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/lists/presence.h"
#include "syncer/core/store/preferences.h"

namespace {

using platform::ValidUtf8;
using proto::bridge::ToJs;
using syncer::Changes;
using syncer::ReplicaReader;
using FrameRequest = proto::handlers::GetElementFrame::Request;
using Params = std::map<std::string, std::optional<std::string>>;

// A key has three states here: missing throws, present without a value is null, present with a
// value is not. So asking whether a parameter is null also insists that it was passed, and a
// parameter that may be missing needs a contains() check first.
bool IsNull(const Params& params, const std::string& key) {
  const auto found = params.find(key);
  if (found == params.end()) throw std::invalid_argument("The parameters lack " + key);
  return !found->second.has_value();
}

// The lookup with at() can't fail, because IsNull has already thrown for a missing key. An empty
// string is a value and passes.
std::string Required(const Params& params, const std::string& key) {
  if (IsNull(params, key)) throw std::invalid_argument("The parameter " + key + " is null");
  return ValidUtf8(*params.at(key));
}

// Empty pieces count too.
void AddCommaSeparated(const std::string& text,
                       google::protobuf::RepeatedPtrField<std::string>* pieces) {
  // The bound is <= so that the piece after the last comma is added even when it is empty: "a,b"
  // gives "a" and "b", "a," gives "a" and "", and "" gives one empty piece. The min turns npos
  // into the end of the text, after which start is size + 1 and the loop ends.
  for (size_t start = 0; start <= text.size();) {
    const size_t end = std::min(text.find(',', start), text.size());
    pieces->Add(text.substr(start, end - start));
    start = end + 1;
  }
}

// Nothing for an unknown type of frame.
std::optional<FrameRequest> ReadFrameRequest(const Params& params) {
  FrameRequest request;
  request.set_element_config_id(Required(params, "element_config_id"));
  // The key must be there even when it has no value; then the field stays unset in the request.
  if (!IsNull(params, "dev_base_href")) {
    request.set_dev_base_href(Required(params, "dev_base_href"));
  }
  request.set_elements_js_url(Required(params, "elements_js_url"));
  request.set_elements_ancillary_js_url(Required(params, "elements_ancillary_js_url"));
  request.set_elements_css_url(Required(params, "elements_css_url"));
  request.set_cdn_base_url(Required(params, "cdn_base_url"));
  request.set_base_href(Required(params, "base_href"));
  AddCommaSeparated(Required(params, "img_src"), request.mutable_img_src());
  // The one key that may be left out. If it is passed it must not be null, and an empty one adds
  // no language code.
  if (params.contains("language")) {
    const std::string language = Required(params, "language");
    if (!language.empty()) request.add_language_codes(language);
  }
  if (!IsNull(params, "extra_domains")) {
    AddCommaSeparated(Required(params, "extra_domains"), request.mutable_extra_domains());
  }
  // Read last, so a missing or null parameter throws even when the type of frame is unknown.
  const std::string frame_type = Required(params, "frame_type");
  if (frame_type == "controller-frame") {
    request.set_frame_type(FrameRequest::CONTROLLER_FRAME);
  } else if (frame_type == "view-frame") {
    request.set_frame_type(FrameRequest::VIEW_FRAME);
  } else {
    return std::nullopt;
  }
  return request;
}

}  // namespace

void ApplicationBridge::SendToAllWindows(const ToJs& message) const {
  std::string script;
  // Where no script can be made of the message, the windows are not told. The callback runs on the
  // caller's thread.
  if (syncer::HostScript(message, &script)) ToJsMessageDelegate(script, user_id_);
}

bool ApplicationBridge::UpdateFromWebsocket(const std::string& message, bool notify) {
  // Checked before the state, so a call on the main thread ends the process even on a bridge that
  // was never initialized.
  CHECK(!IsMainThread());
  if (!application_) return false;
  if (message.empty()) return true;
  proto::api::SyncerResponse frame;
  // The order matters: only a frame that could be parsed reaches the replica, and only one that
  // was applied goes on to the typing and presence below.
  if (!frame.ParsePartialFromString(message) ||
      !application_->UpdateFromNetwork(frame,
                                       notify ? syncer::Source::NOTIFY : syncer::Source::LISTEN)) {
    return false;
  }

  // What follows is not kept in the replica, so no change set has told of it.
  syncer::Payload* const payload = frame.mutable_payloads();
  // The user's own typing is not echoed to their windows. Sections without a user id differ from
  // user_id_ and are forwarded.
  if (payload->has_transient_sections() && payload->transient_sections().user_id() != user_id_) {
    ToJs typing;
    typing.set_op(ToJs::RECEIVE_TRANSIENT_SECTIONS);
    typing.mutable_receive_transient_sections()->Swap(payload->mutable_transient_sections());
    SendToAllWindows(typing);
  }
  if (!payload->sessions().empty() || !payload->presence_updates().empty()) {
    ToJs presence;
    presence.set_op(ToJs::UPDATE_FROM_NETWORK);
    syncer::Payload* const data =
        presence.mutable_update_from_network()->mutable_changes()->mutable_data();
    // Swapping moves the records out of the frame without a copy; nothing reads them from the
    // frame afterwards.
    data->mutable_sessions()->Swap(payload->mutable_sessions());
    data->mutable_presence_updates()->Swap(payload->mutable_presence_updates());
    SendToAllWindows(presence);
  }
  return true;
}

void ApplicationBridge::WebsocketDisconnected() {
  if (!application_) return;
  Changes changes(Changes::kLocalStep);
  database_->presence()->ClearSessions(&changes);
  // Presence has to count as a change here, since clearing the sessions is all that happened. With
  // nobody present the set is empty and no script goes out, so a repeated call is silent.
  if (!changes.empty(/*ignore_presence=*/false)) SendToAllWindows(syncer::NetworkUpdate(changes));
}

bool ApplicationBridge::DatabaseIsEmpty() const { return application_ && database_->Empty(); }

bool ApplicationBridge::HasUnseenSignals() const {
  CHECK(IsMainThread());
  return application_ && database_->local_indexes()->SignalsNumUnseen() > 0;
}

std::optional<std::string> ApplicationBridge::GetCompanyName() const {
  if (!application_) return std::nullopt;
  const auto user = ReplicaReader(database_.get()).Get<syncer::User>(user_id_);
  // Asks whether the name is set, not whether it has text: a company with an empty name gives "",
  // one without a name gives nothing.
  if (!user || !user->company_data().has_name()) return std::nullopt;
  return ValidUtf8(user->company_data().name());
}

bool ApplicationBridge::ShouldOpenObjectInMole(const std::string& object_id) const {
  if (!application_) return false;
  proto::rollouts::RolloutState rollouts;
  database_->preferences()->GetRolloutState(&rollouts);
  // The rollout decides first; while it is off, the thread isn't even looked up.
  if (!rollouts.chat_moles()) return false;
  const auto thread = ReplicaReader(database_.get()).Get<syncer::Thread>(ValidUtf8(object_id));
  return thread && (thread->thread_class() == proto::threads::ThreadEnum::TWO_PERSON_CHAT ||
                    thread->thread_class() == proto::threads::ThreadEnum::GROUP_CHAT);
}

std::map<std::string, std::string> ApplicationBridge::GetHostDictionary() const {
  if (!application_) return {};
  return {{"api_base_url", ValidUtf8(host_->api_base_url())},
          {"web_base_url", ValidUtf8(host_->web_base_url())},
          {"cdn_base_url", ValidUtf8(host_->cdn_base_url())},
          {"elements_base_host", ValidUtf8(host_->elements_base_host())}};
}

std::string ApplicationBridge::GetLinkedAccountInitializationData(bool clear) const {
  std::string script;
  if (!application_ ||
      !NativeBridge::GetLinkedAccountUpdateMessage(database_.get(), clear, &script)) {
    return "";
  }
  return script;
}

std::string ApplicationBridge::GetElementResourcesDirectory() const {
  return application_ ? resources_directory_ : "";
}

std::string ApplicationBridge::GetElementResourceFilePath(const std::string& element_config_id,
                                                          const std::string& version,
                                                          const std::string& path) const {
  std::string file;
  // The two ids are made valid UTF-8, but the path goes on byte for byte.
  if (!application_ || !application_->GetResourceFilePath(ValidUtf8(element_config_id),
                                                          ValidUtf8(version), path, &file)) {
    return "";
  }
  return file;
}

std::optional<std::pair<std::string, std::string>> ApplicationBridge::GetElementFrame(
    const Params& params) const {
  // Comes before the parameters are read, so a bridge that isn't open returns null even for
  // parameters that would otherwise throw.
  if (!application_) return std::nullopt;
  const std::optional<FrameRequest> request = ReadFrameRequest(params);
  proto::handlers::GetElementFrame::Response response;
  // The handler needs a change set to write to; it is dropped on return and no window hears of it.
  Changes changes(Changes::kLocalStep);
  if (!request || !application_->handlers()->GetElementFrame(*request, &response, &changes)) {
    return std::nullopt;
  }
  return std::pair(ValidUtf8(response.html()), ValidUtf8(response.csp()));
}
