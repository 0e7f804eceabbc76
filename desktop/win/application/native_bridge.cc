// How a window's messages get to their threads; data loads and handler calls.

#include "desktop/win/application/native_bridge.h"

#include "desktop/win/application/host_script.h"
#include "handlers.pb.h"
#include "platform/call_gate.h"
#include "platform/thread_pool.h"
#include "platform/utf8.h"
#include "syncer/app/application.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"

namespace {

using platform::ThreadPool;
using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;
using proto::bridge::ToJs;
using syncer::Changes;
using syncer::HostScript;

// Generous, as each handler call may wait a minute for the service.
constexpr size_t kMaxThreads = 256;

// What can't be read has no request id to answer to.
bool ParseRequest(const std::string& pblite, int code, FromJs* message) {
  // A partial parse lets missing required fields pass, so true doesn't mean that the message is
  // complete.
  if (message->ParsePartialFromPbLiteString(platform::ValidUtf8(pblite))) return true;
  // The text may hold secret paths, and the log goes to support.
  LOG(WARN) << "Could not parse pblite-encoded bridge message: code " << code << ", "
            << pblite.size() << " bytes";
  return false;
}

}  // namespace

// The single thread of in_order_ is what keeps the edits in order; with a second one, a later edit
// could overtake an earlier one.
NativeBridge::NativeBridge(syncer::Database* database, syncer::Application* application,
                           const std::string& window_session_id, const std::string& system_version,
                           int build_number, const syncer::Host* host)
    : database_(database),
      application_(application),
      window_session_id_(window_session_id),
      system_version_(system_version),
      build_number_(build_number),
      host_(host),
      gate_(std::make_unique<platform::CallGate>()),
      in_order_(std::make_unique<ThreadPool>(1)),
      calls_(std::make_unique<ThreadPool>(kMaxThreads)),
      loads_(std::make_unique<ThreadPool>(kMaxThreads)) {}

// Queued work holds a bare pointer to this bridge, so it must be finished before the members go.
// After an earlier ShutDown this does nothing.
NativeBridge::~NativeBridge() { ShutDown(); }

void NativeBridge::ShutDown() {
  // Each is done only when those that give it work are.
  std::call_once(shut_down_, [this] {
    // With the gate closed, no message can post any more. Then in_order_ goes before calls_,
    // because its last jobs may still post there; the other way round they would reach for a pool
    // that is gone.
    gate_->CloseAndWait();
    in_order_.reset();
    calls_.reset();
    loads_.reset();
  });
}

void NativeBridge::handleMessagePbLiteWithCode(std::string pblite, int code) {
  // Held until the method returns. ShutDown waits for it, so the pools exist while this posts to
  // them, and a callback that ran ShutDown from here would wait for itself.
  const platform::CallGate::Pass pass(gate_.get());
  if (!pass.admitted()) {
    LOG(WARN) << "NativeBridge has shut down. Cancelling handleMessagePbLiteWithCode call.";
  } else if (code == FromJs::LOAD_DATA) {
    loads_->Post([this, pblite = std::move(pblite)] { LoadDataThreadMethod(pblite); });
  } else if (code == FromJs::CALL_HANDLER) {
    // Calls that aren't edits start here too, as the handler's name is known only once the text is
    // parsed.
    in_order_->Post([this, pblite = std::move(pblite)] { CallHandlerThreadMethod(pblite); });
  } else {
    HandleOperation(pblite, code);
  }
}

void NativeBridge::LoadDataThreadMethod(const std::string& pblite) {
  FromJs message;
  if (!ParseRequest(pblite, FromJs::LOAD_DATA, &message)) return;
  LoadData(message.request_id(), std::move(*message.mutable_load_data()));
}

void NativeBridge::CallHandlerThreadMethod(const std::string& pblite) {
  FromJs message;
  if (!ParseRequest(pblite, FromJs::CALL_HANDLER, &message)) return;
  const int request_id = message.request_id();
  syncer::CallHandler::Request* const request = message.mutable_call_handler();
  // An edit runs right here and holds up whatever is queued behind it; other calls are passed on.
  // Take edit A, slow call B, edit C: A is done before B starts, and C can run while B still waits
  // for the service.
  if (syncer::Handlers::RunsInOrder(request->handler())) {
    CallHandler(request_id, *request);
    return;
  }
  calls_->Post(
      [this, request_id, request = std::move(*request)] { CallHandler(request_id, request); });
}

// Wraps the window's request in the handler's own message and unwraps the response again. The
// swaps move the contents between the two.
void NativeBridge::LoadData(int request_id, syncer::LoadData::Request request) {
  proto::handlers::LoadData::Request load;
  load.mutable_load_data_request()->Swap(&request);
  proto::handlers::LoadData::Response loaded;
  Changes changes(Changes::kLocalStep);
  // The answer itself tells what is missing.
  application_->handlers()->LoadData(load, &loaded, &changes);

  FromJsResponse answer;
  answer.mutable_load_data()->Swap(loaded.mutable_load_data_response());
  if (Respond(request_id, answer)) return;
  // The window waits until it gets an answer.
  answer.mutable_load_data()->Clear();
  Respond(request_id, answer);
}

// Runs the handler, then tells of its effects in a fixed order: the changes for the windows, the
// unseen count, a write error, and the answer last. The first three are sent for a failed call as
// well.
void NativeBridge::CallHandler(int request_id, const syncer::CallHandler::Request& request) {
  std::string response_text;
  Changes changes(Changes::kLocalStep);
  const bool success = application_->handlers()->Call(request.handler(), request.request_pblite(),
                                                      &response_text, &changes, /*pblite=*/true);

  ToJs update;
  update.set_op(ToJs::UPDATE_FROM_HANDLER);
  syncer::ChangesData* const changes_data = update.mutable_update_from_handler()->mutable_changes();
  // Serialized even when no delegate wants it, as the answer below carries the same data.
  changes.SerializeForJs(changes_data);
  std::string script;
  if (UpdateWithHandlerChangesDelegate && !changes.empty(/*ignore_presence=*/false) &&
      HostScript(update, &script)) {
    UpdateWithHandlerChangesDelegate(script);
  }
  if (UpdateLinkedAccountDelegate && changes.unseen_signals_count_changed() &&
      GetLinkedAccountUpdateMessage(database_, false, &script)) {
    UpdateLinkedAccountDelegate(script, database_->user_id());
  }
  if (WarnDatabaseWriteErrorDelegate && changes.leveldb_write_error()) {
    WarnDatabaseWriteErrorDelegate();
  }

  if (success) {
    FromJsResponse answer;
    syncer::CallHandler::Response* const response = answer.mutable_call_handler();
    response->set_success(true);
    response->set_response_pblite(std::move(response_text));
    // Takes the data out of update, so this can come only after the script of update has been
    // written.
    response->mutable_changes()->Swap(changes_data);
    if (Respond(request_id, answer)) return;
    // The window waits until it gets an answer.
    response->clear_changes();
    if (Respond(request_id, answer)) return;
  }
  // Last resort, for a failed handler and for an answer that can't be written even without its
  // changes. It has no call_handler part, so nothing in it claims success.
  Respond(request_id, FromJsResponse());
}

bool NativeBridge::Respond(int request_id, const FromJsResponse& response) {
  // Counts as answered: false would make the callers build a smaller answer that nobody receives.
  if (!ToJsMessageDelegate) return true;
  std::string script;
  if (!HostScript(request_id, response, &script)) return false;
  ToJsMessageDelegate(script, /*blocking=*/false);
  return true;
}
