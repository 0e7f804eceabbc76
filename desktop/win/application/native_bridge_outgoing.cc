// What a window's user interface is started with, and the commands that the host sends it.

#include <sstream>

#include "desktop/win/application/editor.h"
#include "desktop/win/application/host_script.h"
#include "desktop/win/application/native_bridge.h"
#include "handlers.pb.h"
#include "platform/guid.h"
#include "platform/utf8.h"
#include "syncer/app/application.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/database.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/search/autocomplete.h"
#include "syncer/core/store/preferences.h"
#include "syncer/core/types/type.h"

namespace {

using platform::ValidUtf8;
using proto::bridge::ToJs;
using syncer::Database;
using syncer::HostScript;
using syncer::ID;
using LoadRequest = syncer::LoadData::Request;
using BulkLoad = LoadRequest::BulkLoad;

// The entry belongs to the request. It is returned so that the caller can set the arguments its
// type needs; ALL_DOCUMENTS and INBOX are left without any.
BulkLoad* AddBulkLoad(BulkLoad::Type type, LoadRequest* request) {
  BulkLoad* const load = request->add_bulk_loads();
  load->set_type(type);
  return load;
}

// Empty where there is none. A temporary id that was replaced gives the real one.
std::string InitialObjectId(const Database& database, const std::optional<std::string>& object_id,
                            const std::optional<std::string>& secret_path) {
  // The secret path counts only when there is no object id at all. An id that is given but empty
  // goes on below and doesn't fall back to the path. If the path isn't known, id stays empty.
  if (!object_id) {
    std::string id;
    if (secret_path) database.autocomplete()->GetIdForSecretPath(ValidUtf8(*secret_path), &id);
    return id;
  }
  // The id ends up in messages for the user interface, so bytes that aren't UTF-8 are replaced
  // before it is used.
  const std::string id = ValidUtf8(*object_id);
  const std::unique_ptr<syncer::Type> type = syncer::Type::Get(id);
  const std::unique_ptr<syncer::Object> object = type->NewMessage();
  // The id is taken from the loaded record, which may differ from the one asked for. If the type
  // has no message or nothing is stored, the id is handed on as it came, so the user interface
  // still learns what was meant.
  return object && database.LoadObject(id, object.get(), true) ? type->id(*object) : id;
}

// Adds what the first screen needs to show the object.
void AddInitialObject(const Database& database, const std::string& id, LoadRequest* request) {
  // Navigation ids such as navigation:inbox name a place, not a stored object, so there is nothing
  // to ask for.
  if (!ID::IsNavigationId(id)) request->add_object_ids(id);
  switch (ID::Type(id)) {
    case proto::id::THREAD:
      AddBulkLoad(BulkLoad::THREAD, request)->set_arg0(id);
      break;
    case proto::id::DOCUMENT:
      // A document is shown within its thread, and only the stored record tells which thread that
      // is. Without the record just the object id above is requested.
      if (syncer::Document document; database.LoadObject(id, &document, true)) {
        AddBulkLoad(BulkLoad::THREAD, request)->set_arg0(document.thread_id());
      }
      break;
    case proto::id::MESSAGE:
      if (syncer::Message message; database.LoadObject(id, &message, true)) {
        BulkLoad* const load = AddBulkLoad(BulkLoad::THREAD, request);
        load->set_arg0(message.thread_id());
        // The thread goes in arg0, and the message to be shown in it in arg1.
        load->set_arg1(id);
      }
      break;
    case proto::id::FOLDER:
      AddBulkLoad(BulkLoad::FOLDER, request)->set_arg0(id);
      break;
    default:
      break;
  }
}

// Empty where they can't be written.
std::string OptionsText(const syncer::InitOptions& options) {
  std::ostringstream text;
  if (syncer::Editor::OutputPbLite(options, &text)) return ValidUtf8(text.view());
  LOG(ERROR) << "BRIDGE Could not write the initialisation options";
  return "";
}

}  // namespace

// Called when the user interface reports that it is ready. The host may have set no delegate, as
// with the others.
void NativeBridge::jsInitialized() {
  if (InitializeDelegate) InitializeDelegate();
}

// Collects the facts about the user, the device and the host first and the stored data last, since
// only the data can be left out again if the whole can't be written.
std::string NativeBridge::InitOptions(const std::optional<std::string>& object_id,
                                      const std::optional<std::string>& secret_path,
                                      bool open_signals_on_load, bool open_mole_on_load) {
  syncer::InitOptions options;
  options.set_user_id(database_->user_id());
  // A new value for each call, so that no two windows start from the same seed.
  options.set_random_seed(platform::NewGuid());
  options.set_show_signals_on_load(open_signals_on_load);
  options.set_open_mole_on_load(open_mole_on_load);
  database_->preferences()->GetRolloutState(options.mutable_rollout_state());

  syncer::InitOptions::Environment* const environment = options.mutable_environment();
  environment->set_type(syncer::InitOptions::Environment::DESKTOP_NATIVE);
  environment->set_device_type(proto::http::Device::WINDOWS);
  environment->set_system_version(system_version_);
  environment->set_build_auto_increment(build_number_);

  syncer::UrlPrefixes* const prefixes = options.mutable_url_prefixes();
  prefixes->set_server_web_prefix(host_->web_base_url());
  prefixes->set_server_resource_prefix(host_->api_base_url());
  // The host's address is kept without the final slash that the prefix needs.
  prefixes->set_cdn_prefix(host_->cdn_base_url() + "/");
  *options.mutable_host() = *host_;

  FillSeedData(&options, object_id, secret_path);
  std::string text = OptionsText(options);
  // An empty text means that writing failed, which OptionsText has already logged.
  if (!text.empty()) return text;
  // The user interface can start without, and load what it needs.
  options.clear_seed_data();
  // Goes together with the data: a request left here alone would describe loads whose result isn't
  // there. The initial object and its secret path remain, and the second attempt can still end in
  // an empty text.
  options.clear_seed_data_request();
  return OptionsText(options);
}

// Runs the loads that the first screen needs against the local handlers and puts both request and
// result into the options, so that the window can draw without asking first. The user, the
// documents, the inbox and the sidebar are loaded in any case.
void NativeBridge::FillSeedData(syncer::InitOptions* options,
                                const std::optional<std::string>& object_id,
                                const std::optional<std::string>& secret_path) {
  proto::handlers::LoadData::Request load;
  LoadRequest* const request = load.mutable_load_data_request();
  request->add_object_ids(database_->user_id());
  AddBulkLoad(BulkLoad::ALL_DOCUMENTS, request);
  AddBulkLoad(BulkLoad::INBOX, request);
  AddBulkLoad(BulkLoad::SIDEBAR, request)->set_arg0(database_->user_id());

  const std::string id = InitialObjectId(*database_, object_id, secret_path);
  // Without an initial object only the general loads are made, and the field stays unset rather
  // than empty.
  if (!id.empty()) {
    options->set_initial_object_id(id);
    AddInitialObject(*database_, id, request);
  }
  // Set even if the path led to no object, so that the user interface still has what it was opened
  // with.
  if (secret_path) options->set_initial_object_secret_path(ValidUtf8(*secret_path));

  proto::handlers::LoadData::Response loaded;
  syncer::Changes changes(syncer::Changes::kLocalStep);
  // When loading fails, the options keep the initial object and secret path set above, but get
  // neither request nor data.
  if (!application_->handlers()->LoadData(load, &loaded, &changes)) return;
  // Swapping takes the contents over without copying what may be a lot of data. The request points
  // into load, so this has to wait until the handler has read it.
  options->mutable_seed_data_request()->Swap(request);
  options->mutable_seed_data()->Swap(loaded.mutable_load_data_response());
}

// The way out for the commands below. The script is written only if there is a delegate to take
// it, and a message that can't be written isn't passed on.
void NativeBridge::Send(const ToJs& message, bool blocking) {
  std::string script;
  if (ToJsMessageDelegate && HostScript(message, &script)) ToJsMessageDelegate(script, blocking);
}

// The number isn't compared with the known operations: 500 is sent just as 12 is. The result is
// true whether or not a delegate was there to take the message.
bool NativeBridge::InvokeOp(const std::string& /*name*/, int op, bool blocking) {
  ToJs message;
  message.set_op(static_cast<ToJs::Op>(op));
  Send(message, blocking);
  return true;
}

void NativeBridge::InvokeJsKeyboardShortcut(const std::string& key, int mods) {
  ToJs message;
  message.set_op(ToJs::INVOKE_KEYBOARD_SHORTCUT);
  message.mutable_invoke_keyboard_shortcut()->set_key(ValidUtf8(key));
  // Keeps the four known flags and drops other bits, so SHIFT with CTRL gives 9 and a stray 16
  // gives 0.
  message.mutable_invoke_keyboard_shortcut()->set_modifiers(mods & (SHIFT | ALT | META | CTRL));
  Send(message);
}

void NativeBridge::FocusMessage(const std::string& message_id) {
  ToJs message;
  message.set_op(ToJs::FOCUS_MESSAGE);
  message.mutable_focus_message()->set_message_id(ValidUtf8(message_id));
  Send(message);
}

void NativeBridge::OpenChatMole(const std::string& thread_id,
                                const std::optional<std::string>& message_id) {
  ToJs message;
  message.set_op(ToJs::OPEN_CHAT_MOLE);
  message.mutable_open_chat_mole()->set_thread_id(ValidUtf8(thread_id));
  // Null leaves the field unset, while an empty id is sent as an empty field, so the two stay
  // distinct for the user interface.
  if (message_id) message.mutable_open_chat_mole()->set_message_id(ValidUtf8(*message_id));
  Send(message);
}

// Works on the database it is given instead of the bridge's own, and returns the script for the
// caller to deliver rather than sending it. False means that the script couldn't be written.
bool NativeBridge::GetLinkedAccountUpdateMessage(const Database* database, bool clear,
                                                 std::string* js_message) {
  ToJs message;
  message.set_op(ToJs::UPDATE_LINKED_ACCOUNT_DATA);
  syncer::ChangesData* const changes =
      message.mutable_update_linked_account_data()->mutable_changes();
  syncer::LinkedAccountData* const account = changes->mutable_data()->add_linked_account_data();
  account->set_user_id(database->user_id());
  account->set_data_usec(syncer::timestamp());
  // Clearing reports 0 without asking the index, whatever is still unseen in the store.
  account->set_unseen_signals_count(clear ? 0 : database->local_indexes()->SignalsNumUnseen());
  return HostScript(message, js_message);
}
