#ifndef TESTING_JAVASCRIPT_H_
#define TESTING_JAVASCRIPT_H_

#include <string>
#include <vector>

namespace syncer::testing {

// A call of one of the two functions of platform.native.bridge.
struct ScriptCall {
  std::string function;  // "handleMessage" or "invokeResponseCallback"
  int request_id = 0;    // only of the second
  std::string data;      // the array, as PbLite that the JavaScript engine wrote anew
};

// Runs the script (not in base64) in a real JavaScript engine that has only those two functions,
// and returns their calls. Throws std::runtime_error where the script fails. As in a web view,
// numbers above 2^53 lose their last digits.
std::vector<ScriptCall> RunScript(const std::string& script);

}  // namespace syncer::testing

#endif  // TESTING_JAVASCRIPT_H_
