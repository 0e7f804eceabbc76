#include "desktop/win/application/editor.h"

#include <google/protobuf/io/zero_copy_stream_impl_lite.h>

#include <utility>

namespace syncer::Editor {
namespace {

// Ends a call with the message as its last argument, which is written right behind the rest.
template <typename Message>
bool FinishCall(std::string call, const Message& message, std::string* js) {
  google::protobuf::io::StringOutputStream stream(&call);
  if (!message.SerializePartialToZeroCopyJsonStream(true, &stream)) return false;
  call += ')';
  *js = std::move(call);
  return true;
}

}  // namespace

bool GetJavaScript(const proto::bridge::ToJs& message, std::string* js) {
  return FinishCall("platform.native.bridge.handleMessage(", message, js);
}

bool GetJavaScript(int request_id, const proto::bridge::FromJsResponse& response, std::string* js) {
  return FinishCall(
      "platform.native.bridge.invokeResponseCallback(" + std::to_string(request_id) + ",", response,
      js);
}

}  // namespace syncer::Editor
