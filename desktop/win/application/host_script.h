#ifndef DESKTOP_WIN_APPLICATION_HOST_SCRIPT_H_
#define DESKTOP_WIN_APPLICATION_HOST_SCRIPT_H_

#include <string>

#include "bridge.pb.h"

namespace syncer {

class Changes;

// A text as the host's callbacks take it: valid UTF-8, in base64. What is stored need not be valid,
// as when a page has cut an emoji in half, and a web view runs nothing of a script that isn't.
std::string Base64Text(const std::string& text);

// A message for the user interface as the host's callbacks take it: its script, in base64. One that
// can't be written is logged, never with its content, and leaves the script as it was.
[[nodiscard]] bool HostScript(const proto::bridge::ToJs& message, std::string* script);
[[nodiscard]] bool HostScript(int request_id, const proto::bridge::FromJsResponse& response,
                              std::string* script);

// The message that tells of a change set that no handler call made.
proto::bridge::ToJs NetworkUpdate(const Changes& changes);

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_HOST_SCRIPT_H_
