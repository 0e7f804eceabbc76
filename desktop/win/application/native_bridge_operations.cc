// What a window asks of its host. All of it runs on the thread that delivered the message.

#include "api.pb.h"
#include "bridge.pb.h"
#include "desktop/win/application/native_bridge.h"
#include "platform/utf8.h"
#include "syncer/app/application.h"
#include "syncer/app/handlers/common/replica_reader.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/database.h"
#include "syncer/core/search/autocomplete.h"

namespace {

using platform::ValidUtf8;
using proto::bridge::FromJs;
using proto::bridge::FromJsResponse;
using syncer::ReplicaReader;

// The request id of an import that no window asked for.
constexpr int kHostsOwnImport = -1;

// Shown both when the service could not be reached and when its reply makes no sense.
constexpr char kImportError[] =
    "We could not connect to Vorn. There may be a problem with your network connection, or there "
    "may be a temporary error with the service.";

// Calling an empty std::function throws, so callbacks that may be unassigned go through here. The
// arguments are worked out even if the callback is missing, which is why SwitchAccount tests its
// delegate before it reads the replica.
template <typename Callback, typename... Arguments>
void CallIfAssigned(const Callback& callback, const Arguments&... arguments) {
  if (callback) callback(arguments...);
}

// Goes by the field's presence, not its content: a field that is set but empty gives an empty
// text, where NullIfEmpty gives null.
std::optional<std::string> TextOrNull(bool present, const std::string& text) {
  if (!present) return std::nullopt;
  return ValidUtf8(text);
}

std::optional<std::string> NullIfEmpty(const std::string& text) {
  return TextOrNull(!text.empty(), text);
}

// Null for a type that can't be exported.
const char* FileTypeText(proto::bridge::ExportFileType type) {
  switch (type) {
    case proto::bridge::PDF:
      return "pdf";
    case proto::bridge::DOCX:
      return "docx";
    case proto::bridge::HTML:
      return "html";
    case proto::bridge::XLSX:
      return "xlsx";
    case proto::bridge::CSV:
      return "csv";
    // Covers numbers that this build doesn't know; ExportToFile then answers with a failure.
    default:
      return nullptr;
  }
}

// False also where it tells neither why the import failed nor what it made: the empty body of a
// failed upload parses.
bool ReadImportReply(const std::string& bytes, proto::api::ImportFileResponse* reply) {
  // Bytes that parse are not enough. A reply with show_failure_message needs a failure_message,
  // and one without needs a thread_id; a reply with every field unset parses, has no thread_id,
  // and so gives false.
  if (!reply->ParsePartialFromString(bytes)) return false;
  return !(reply->show_failure_message() ? reply->failure_message() : reply->thread_id()).empty();
}

}  // namespace

// Chooses by the op inside the message; the code that came beside it is used only for the log.
// This runs within the gate's pass, so ShutDown waits for the callbacks called here. Operations
// with a request id are answered later, through methods such as ExportedToFile, or at once if they
// are refused.
void NativeBridge::HandleOperation(const std::string& pblite, int code) {
  FromJs message;
  if (!message.ParsePartialFromPbLiteString(ValidUtf8(pblite))) {
    // The text may hold secret paths, and the log goes to support.
    LOG(ERROR) << "Could not parse pblite-encoded bridge message: "
               << "code " << code << ", " << pblite.size() << " bytes";
    return;
  }
  switch (message.op()) {
    case FromJs::LOCAL_HISTORY_STATE_CHANGE: {
      const auto& history = message.local_history_state_change();
      return CallIfAssigned(LocalHistoryStateChangeDelegate, history.can_undo(),
                            history.can_redo());
    }
    case FromJs::OPEN_LINK:
      return CallIfAssigned(OpenLinkDelegate, ValidUtf8(message.open_link().url()));
    case FromJs::SET_OPEN_MOLE_OBJECT_IDS: {
      std::vector<std::string> ids;
      // Each id is repaired on its own, so one bad id doesn't affect the others.
      for (const std::string& id : message.set_open_mole_object_ids().object_ids()) {
        ids.push_back(ValidUtf8(id));
      }
      return CallIfAssigned(SetOpenMoleObjectIdsDelegate, ids);
    }
    case FromJs::SEND_TRANSIENT_SECTIONS:
      return SendTransientSections(message.send_transient_sections());
    case FromJs::SIGN_OUT:
      return CallIfAssigned(SignOutDelegate, /*deleteDatabase=*/true);
    case FromJs::SET_ACTIVE_DOCUMENT_EDITOR:
      // An empty id means that no document is being edited, and reaches the host as null.
      return CallIfAssigned(SetEditorDocumentDelegate,
                            NullIfEmpty(message.set_active_document_editor().document_id()));
    case FromJs::SET_FOREGROUND_OBJECT: {
      const auto& object = message.set_foreground_object();
      // The id is passed on even when empty, while an empty title becomes null.
      return CallIfAssigned(SetForegroundObjectDelegate, ValidUtf8(object.id()),
                            NullIfEmpty(object.title()), object.can_go_back(),
                            object.can_go_forward());
    }
    case FromJs::SEND_PRESENCE:
      return SendPresence(message.send_presence());
    case FromJs::EXPORT_TO_FILE:
      return ExportToFile(message.request_id(), message.export_to_file());
    case FromJs::IMPORT_FILE:
      return ImportFile(message.request_id(), message.import_file());
    case FromJs::OPEN_OBJECT_IN_NEW_WINDOW:
      return OpenWindow(message.open_object_in_new_window());
    case FromJs::PRINT_DOCUMENT:
      return PrintDocument(message.request_id(), message.print_document());
    case FromJs::DOWNLOAD_FILE:
      return DownloadFile(message.download_file());
    case FromJs::SWITCH_ACCOUNT:
      return SwitchAccount(message.switch_account());
    case FromJs::ALWAYS_SHOW_SIDEBAR_CHANGE:
      return CallIfAssigned(AlwaysShowSidebarChangeDelegate,
                            message.always_show_sidebar_change().always_show_sidebar());
    case FromJs::PASTE:
      return CallIfAssigned(PasteDelegate);
    // Such an operation is logged by its number alone and gets no answer.
    default:
      LOG(WARN) << "BRIDGE Unhandled bridge operation " << message.op();
  }
}

// The service makes the file, so it should have the newest edits, and must know the document.
// Returns the title; nothing where the document can't be exported or printed.
std::optional<std::string> NativeBridge::PrepareDocument(const std::string& document_id) {
  application_->SavePayloads();
  // A temporary id is one that the service doesn't know yet, so there is nothing it could make a
  // file from.
  if (syncer::ID::IsTempId(document_id)) return std::nullopt;
  const auto document = ReplicaReader(database_).Get<syncer::Document>(document_id);
  if (!document) return std::nullopt;
  // Only a title that was never set becomes "Untitled"; one that is set but empty is returned
  // empty.
  if (document->has_title()) return ValidUtf8(document->title());
  const std::string untitled = "Untitled";
  // The translation comes from the host, so it is repaired like any text from outside.
  return TranslateDelegate ? ValidUtf8(TranslateDelegate(untitled)) : untitled;
}

// A refusal is answered at once, so that the window doesn't wait for a file that won't come.
// Otherwise the host answers, by calling ExportedToFile with the same request id. The type is
// tested first because PrepareDocument saves payloads and reads the replica.
void NativeBridge::ExportToFile(int request_id, const FromJs::ExportToFile& request) {
  const char* const file_type = FileTypeText(request.file_type());
  if (file_type == nullptr) return ExportedToFile(request_id, false);
  const std::optional<std::string> title = PrepareDocument(request.document_id());
  if (!title) return ExportedToFile(request_id, false);
  CallIfAssigned(ExportToFileDelegate, request_id, *title, file_type,
                 ValidUtf8(request.document_id()), ValidUtf8(request.secret_path()),
                 ValidUtf8(request.table_id()), ValidUtf8(request.document_html()),
                 ValidUtf8(request.print_options()), ValidUtf8(request.blob_ids()));
}

// Also called by ExportToFile itself to refuse a request, so the window sees the same answer
// whether this bridge or the host gave up.
void NativeBridge::ExportedToFile(int request_id, bool success) {
  FromJsResponse answer;
  answer.mutable_export_to_file()->set_success(success);
  Respond(request_id, answer);
}

void NativeBridge::PrintDocument(int request_id, const FromJs::PrintDocument& request) {
  std::optional<std::string> title = PrepareDocument(request.document_id());
  if (!title) return PrintedDocument(request_id, false);
  // Takes out every slash of both kinds, so "a/b\c" becomes "abc". An export passes the title with
  // its slashes, so its host has to deal with them.
  std::erase(*title, '/');
  std::erase(*title, '\\');
  CallIfAssigned(PrintDocumentDelegate, request_id, *title, ValidUtf8(request.document_id()),
                 ValidUtf8(request.secret_path()), ValidUtf8(request.document_html()),
                 ValidUtf8(request.print_options()), ValidUtf8(request.blob_ids()));
}

// The request id must be the one that PrintDocumentDelegate was given, as the window finds its
// request by it.
void NativeBridge::PrintedDocument(int request_id, bool success) {
  FromJsResponse answer;
  answer.mutable_print_document()->set_success(success);
  Respond(request_id, answer);
}

// Only hands the request on; the answer is up to the host, through ImportedFile with this id.
void NativeBridge::ImportFile(int request_id, const FromJs::ImportFile& request) {
  CallIfAssigned(ImportFileDelegate, request_id, ValidUtf8(request.folder_id()));
}

// Ends in one of three ways: an error text, the id of the new thread, or an opened window for an
// import of the host's own. Without bytes the answer holds the network error if error is set, and
// is otherwise empty.
void NativeBridge::ImportedFile(int request_id, const std::optional<std::string>& fetch_bytes,
                                bool error) {
  // The service's texts are made valid, so that the answer can always be written.
  FromJsResponse answer;
  proto::api::ImportFileResponse reply;
  // The order of the tests matters: reply may be looked at only after ReadImportReply has accepted
  // it.
  if (!fetch_bytes) {
    // There is nothing to tell but the error.
  } else if (!ReadImportReply(*fetch_bytes, &reply)) {
    LOG(ERROR) << "BRIDGE Could not parse the reply to an import: " << fetch_bytes->size()
               << " bytes";
    // Treated like a failed connection from here on, so the window gets a text it can show.
    error = true;
  } else if (reply.show_failure_message()) {
    answer.mutable_import_file()->set_error_message(ValidUtf8(reply.failure_message()));
  } else {
    // The thread exists even where it can't be stored: the window then loads it from the service.
    application_->UpdateFromNetwork(reply.syncer_response(), syncer::Source::PARTIAL);
    const std::string thread_id = ValidUtf8(reply.thread_id());
    // Returns without an answer, as no window has a request under this id. A failed import doesn't
    // get here and is answered under -1.
    if (request_id == kHostsOwnImport) return CallIfAssigned(OpenWindowDelegate, thread_id, "");
    answer.mutable_import_file()->set_thread_id(thread_id);
  }
  // Comes after the reply is read, so when the host reports an error, this text replaces any
  // message from the service.
  if (error) answer.mutable_import_file()->set_error_message(kImportError);
  Respond(request_id, answer);
}

// The secret path is null only if the window didn't set it.
void NativeBridge::DownloadFile(const FromJs::DownloadFile& request) {
  CallIfAssigned(DownloadFileDelegate, ValidUtf8(request.thread_id()),
                 TextOrNull(request.has_secret_path(), request.secret_path()),
                 ValidUtf8(request.file().hash()), ValidUtf8(request.file().name()));
}

// The id wins if both are given, and the path is then passed along without a lookup. With only a
// path, the id comes from the replica's autocomplete index, and a path it doesn't know opens
// nothing.
void NativeBridge::OpenWindow(const FromJs::OpenObjectInNewWindow& request) {
  std::string object_id = request.object_id();
  if (object_id.empty()) {
    if (request.secret_path().empty()) {
      LOG(ERROR) << "OPEN_OBJECT_IN_NEW_WINDOW with no parameter";
      return;
    }
    // Looks up the path just as it came; texts are repaired only on their way to the host.
    if (!database_->autocomplete()->GetIdForSecretPath(request.secret_path(), &object_id)) {
      // Whoever knows the path can open the object, so it stays out of the log.
      LOG(ERROR) << "Unknown secret path ";
      return;
    }
  }
  CallIfAssigned(OpenWindowDelegate, ValidUtf8(object_id), NullIfEmpty(request.secret_path()));
}

// The replica may lack either user. An empty User then stands in, so what would have come from it
// is null, and the switch still goes ahead with the id.
void NativeBridge::SwitchAccount(const FromJs::SwitchAccount& request) {
  if (!SwitchAccountDelegate) return;
  ReplicaReader replica(database_);
  const auto user = replica.Get<syncer::User>(database_->user_id()).value_or(syncer::User());
  const auto target = replica.Get<syncer::User>(request.user_id()).value_or(syncer::User());
  std::optional<std::string> email;
  // The test is needed, as reading element 0 of an empty repeated field is out of bounds.
  if (!target.emails().empty()) email = ValidUtf8(target.emails(0).address());
  SwitchAccountDelegate(ValidUtf8(request.user_id()), email,
                        TextOrNull(target.company_data().has_id(), target.company_data().id()),
                        TextOrNull(user.has_multi_account_id(), user.multi_account_id()));
}

// Starts from a copy of what the window sent, then overwrites who, where and when with the
// engine's own values. Whatever the page put in these four fields never goes out; its other fields
// do.
void NativeBridge::SendPresence(const FromJs::SendPresence& request) {
  syncer::Session session = request.session();
  session.set_user_id(database_->user_id());
  session.set_session_id(window_session_id_);
  session.set_device(proto::http::Device::WINDOWS);
  // The session counts time in units a thousand times as long as those of timestamp().
  session.set_now(syncer::timestamp() / 1000);
  CallIfAssigned(WebSocketMessageDelegate, session.SerializePartialAsString());
}

// Starts from an empty session, unlike SendPresence, so the packet travels alone, without user,
// device or time.
void NativeBridge::SendTransientSections(const FromJs::SendTransientSections& request) {
  syncer::Session session;
  session.set_transient_sections_packet(request.packet());
  CallIfAssigned(WebSocketMessageDelegate, session.SerializePartialAsString());
}
