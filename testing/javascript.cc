/*
 * Runs a script in a fresh Duktape heap and reads back the calls it made. Evaluate first defines
 * the two functions, which note their calls in the global array "calls", and then runs the script
 * in the same global scope, so the script has to leave that name alone. The array is read back
 * entry by entry through small expressions.
 */
#include "testing/javascript.h"

#include <duktape.h>

#include <memory>
#include <stdexcept>

namespace syncer::testing {
namespace {

// The engine keeps texts in UTF-16's surrogates; TextEncoder makes proper UTF-8 of them.
constexpr char kUserInterface[] = R"js(
  var calls = [];
  function note(name, requestId, data) {
    calls.push([name, requestId, new TextEncoder().encode(JSON.stringify(data))]);
  }
  var platform = {native: {bridge: {
    handleMessage: function(data) { note("handleMessage", 0, data); },
    invokeResponseCallback: function(id, data) { note("invokeResponseCallback", id, data); }
  }}};
)js";

// Leaves the value on top of the engine's stack.
void Evaluate(duk_context* context, const std::string& script) {
  // On failure the error itself lies on top of the stack, which is where the message comes from.
  if (duk_peval_lstring(context, script.data(), script.size()) != 0)
    throw std::runtime_error(duk_safe_to_string(context, -1));
}

}  // namespace

std::vector<ScriptCall> RunScript(const std::string& script) {
  const std::unique_ptr<duk_context, void (*)(duk_context*)> heap(duk_create_heap_default(),
                                                                  duk_destroy_heap);
  duk_context* const context = heap.get();
  Evaluate(context, kUserInterface);
  Evaluate(context, script);

  Evaluate(context, "calls.length");
  std::vector<ScriptCall> calls(duk_get_uint(context, -1));
  for (size_t i = 0; i < calls.size(); ++i) {
    const std::string call = "calls[" + std::to_string(i) + "]";
    Evaluate(context, call + "[0]");
    calls[i].function = duk_get_string(context, -1);
    Evaluate(context, call + "[1]");
    calls[i].request_id = duk_get_int(context, -1);
    Evaluate(context, call + "[2]");
    duk_size_t size = 0;
    const void* const data = duk_get_buffer_data(context, -1, &size);
    calls[i].data.assign(static_cast<const char*>(data), size);
    // The texts and the buffer belong to these three values, so they are popped after the copies
    // are made.
    duk_pop_3(context);
  }
  return calls;
}

}  // namespace syncer::testing
