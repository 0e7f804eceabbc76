/*
 * Turns bridge messages and answers into scripts for the host. Editor writes the JavaScript into a
 * local string, which Base64Text then encodes; the caller's string is assigned only after that has
 * worked.
 */
#include "desktop/win/application/host_script.h"

#include "desktop/win/application/editor.h"
#include "platform/base64.h"
#include "platform/utf8.h"
#include "syncer/core/base/log.h"
#include "syncer/core/store/changes.h"

namespace syncer {

using proto::bridge::ToJs;

// The repair has to come before the encoding: base64 is plain ASCII, so a bad byte inside it could
// no longer be spotted.
std::string Base64Text(const std::string& text) {
  return platform::Base64Encode(platform::ValidUtf8(text));
}

bool HostScript(const ToJs& message, std::string* script) {
  std::string js;
  if (!Editor::GetJavaScript(message, &js)) {
    LOG(ERROR) << "BRIDGE Could not write the message of operation " << message.op();
    return false;
  }
  *script = Base64Text(js);
  return true;
}

bool HostScript(int request_id, const proto::bridge::FromJsResponse& response,
                std::string* script) {
  std::string js;
  if (!Editor::GetJavaScript(request_id, response, &js)) {
    LOG(ERROR) << "BRIDGE Could not write the answer to request " << request_id;
    return false;
  }
  *script = Base64Text(js);
  return true;
}

// Gives the bare message; HostScript can turn it into a script.
ToJs NetworkUpdate(const Changes& changes) {
  ToJs message;
  message.set_op(ToJs::UPDATE_FROM_NETWORK);
  changes.SerializeForJs(message.mutable_update_from_network()->mutable_changes());
  return message;
}

}  // namespace syncer
