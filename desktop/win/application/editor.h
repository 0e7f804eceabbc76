#ifndef DESKTOP_WIN_APPLICATION_EDITOR_H_
#define DESKTOP_WIN_APPLICATION_EDITOR_H_

#include <google/protobuf/io/zero_copy_stream_impl.h>

#include <ostream>
#include <string>

#include "bridge.pb.h"

// Builds the lines of JavaScript in which messages reach the user interface. Each is one call, and
// all that the message holds is data in it. A message can't be written where one of its texts has a
// byte that begins no character, or ends within one; then the result is false and js stays as it
// was.
namespace syncer::Editor {

// platform.native.bridge.handleMessage([null,12])
bool GetJavaScript(const proto::bridge::ToJs& message, std::string* js);

// platform.native.bridge.invokeResponseCallback(7,[])
bool GetJavaScript(int request_id, const proto::bridge::FromJsResponse& response, std::string* js);

// The message's text alone. Where it can't be written, the stream has got a part of it.
template <typename Message>
bool OutputPbLite(const Message& message, std::ostream* out) {
  google::protobuf::io::OstreamOutputStream stream(out);
  return message.SerializePartialToZeroCopyJsonStream(true, &stream);
}

}  // namespace syncer::Editor

#endif  // DESKTOP_WIN_APPLICATION_EDITOR_H_
