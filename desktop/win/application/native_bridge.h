#ifndef DESKTOP_WIN_APPLICATION_NATIVE_BRIDGE_H_
#define DESKTOP_WIN_APPLICATION_NATIVE_BRIDGE_H_

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace platform {
class CallGate;
class ThreadPool;
}  // namespace platform
namespace proto::bridge {
class FromJs_DownloadFile;
class FromJs_ExportToFile;
class FromJs_ImportFile;
class FromJs_OpenObjectInNewWindow;
class FromJs_PrintDocument;
class FromJs_SendPresence;
class FromJs_SendTransientSections;
class FromJs_SwitchAccount;
class FromJsResponse;
class ToJs;
}  // namespace proto::bridge
namespace syncer {
class Application;
class CallHandler_Request;
class Database;
class Host;
class InitOptions;
class LoadData_Request;
}  // namespace syncer

// Joins the user interface in one window to the engine. ApplicationBridge::CreateNativeBridge makes
// it, and the host shuts it down before it destroys that bridge.
//
// Data loads and handler calls run on the bridge's own threads, so the thread that delivers
// messages never waits for them, and whatever came before ShutDown is done and answered.
//
// The window's edits (keystrokes, messages, renames: every call that changes an object without the
// service) are stored and answered one after another, in the order in which they came. Any other
// handler call, a snapshot's too, starts after the edits that came before it, and keeps no order
// beyond that. A data load keeps none at all: to see an edit, wait for its answer. Nor is there an
// order between two windows.
//
// Texts are UTF-8, and what isn't becomes U+FFFD. A "script" is one line of JavaScript, in base64,
// for the host to decode and run in a web view.
class NativeBridge {
 public:
  // Callbacks ------------------------------------------------------------------------------------
  //
  // Assign them before the first message; one that isn't assigned is skipped. A callback must not
  // throw, nor call or wait for ShutDown, ApplicationBridge::StopUpdating or Destroy. "Delivering
  // thread" means inside handleMessagePbLiteWithCode.
  //
  // Titles, file names and links arrive unchanged, and other people wrote them: check them before
  // they become a path, or are opened.

  // A script for this window; with blocking, the host waits until it has run. Answers come on the
  // bridge's threads, several at once; all else on the thread of the operation that sends it.
  std::function<void(const std::string& pbliteBase64, bool blocking)> ToJsMessageDelegate;

  // What a handler call changed: a script for all of the user's windows. On the bridge's threads,
  // before the call's answer.
  std::function<void(const std::string& js)> UpdateWithHandlerChangesDelegate;

  // A handler call changed the count of unseen signals: a script for the windows that show this
  // account beside their own. On the bridge's threads.
  std::function<void(const std::string& messagePbLiteBase64, const std::string& userId)>
      UpdateLinkedAccountDelegate;

  // A handler call could not write the replica. On the bridge's threads.
  std::function<void()> WarnDatabaseWriteErrorDelegate;

  // The user interface has started. Inside jsInitialized.
  std::function<void()> InitializeDelegate;

  // Bytes to send on the websocket: presence, or what the user is typing. Delivering thread.
  std::function<void(const std::string& payload)> WebSocketMessageDelegate;

  // The user signs out. Wiping is the host's decision: it also deletes edits that were never sent.
  // Delivering thread.
  std::function<void(bool deleteDatabase)> SignOutDelegate;

  // The user wants another of their accounts; null is what the replica doesn't know. Delivering
  // thread.
  std::function<void(const std::string& userId, const std::optional<std::string>& email,
                     const std::optional<std::string>& companyId,
                     const std::optional<std::string>& multiAccountIdToSet)>
      SwitchAccountDelegate;

  // What the window shows now, for its title bar and buttons. Delivering thread.
  std::function<void(const std::string& id, const std::optional<std::string>& title, bool canGoBack,
                     bool canGoForward)>
      SetForegroundObjectDelegate;

  // The chats that are open in small windows ("moles") within this one. Delivering thread.
  std::function<void(const std::vector<std::string>& objectIds)> SetOpenMoleObjectIdsDelegate;

  // The document that the user writes in; null for none. Delivering thread.
  std::function<void(const std::optional<std::string>& id)> SetEditorDocumentDelegate;

  // For the menu's undo and redo. Delivering thread.
  std::function<void(bool canUndo, bool canRedo)> LocalHistoryStateChangeDelegate;

  // For the menu's check mark. Delivering thread.
  std::function<void(bool alwaysShowSidebar)> AlwaysShowSidebarChangeDelegate;

  // Paste the clipboard into the web view. Delivering thread.
  std::function<void()> PasteDelegate;

  // Open a link outside the program. Delivering thread.
  std::function<void(const std::string& url)> OpenLinkDelegate;

  // Open the object in a new window. Delivering thread, or inside ImportedFile.
  std::function<void(const std::string& objectId, const std::optional<std::string>& secretPath)>
      OpenWindowDelegate;

  // Save the attachment of a message. Delivering thread.
  std::function<void(const std::string& threadId, const std::optional<std::string>& secretPath,
                     const std::string& hash, const std::string& fileName)>
      DownloadFileDelegate;

  // Write a document as "pdf", "docx", "html", "xlsx" or "csv", then call ExportedToFile.
  // Delivering thread.
  std::function<void(int requestId, const std::string& title, const std::string& fileType,
                     const std::string& documentId, const std::string& secretPath,
                     const std::string& tableId, const std::string& documentHtml,
                     const std::string& printOptions, const std::string& blobIds)>
      ExportToFileDelegate;

  // Print a document, then call PrintedDocument. Delivering thread.
  std::function<void(int requestId, const std::string& title, const std::string& documentId,
                     const std::string& secretPath, const std::string& documentHtml,
                     const std::string& printOptions, const std::string& blobIds)>
      PrintDocumentDelegate;

  // Let the user pick a file, upload it to the service, then call ImportedFile. Delivering thread.
  std::function<void(int requestId, const std::string& folderId)> ImportFileDelegate;

  // An English text in the user's language; without it, the text stays. Delivering thread.
  std::function<std::string(const std::string& message)> TranslateDelegate;

  // From the user interface ----------------------------------------------------------------------

  // Takes each message of the window, with the code that came beside it: 63 is a data load, 86 a
  // handler call. Any thread; the order of the calls is that of the edits.
  void handleMessagePbLiteWithCode(std::string pblite, int code);
  // The user interface has started. Any thread.
  void jsInitialized();
  // The code as a text, for the host's log. Any thread.
  static std::string FromJsOpName(int code) { return std::to_string(code); }

  // To the user interface ------------------------------------------------------------------------

  // What the user interface is started with, the data of its first screen included: a JSON array,
  // not a script. The object to show is named by its id or, with a null id, by its secret path.
  // Empty where the options can't be written. Any thread.
  std::string InitOptions(const std::optional<std::string>& object_id,
                          const std::optional<std::string>& secret_path, bool open_signals_on_load,
                          bool open_mole_on_load);

  // Sends an operation that has no arguments; the name is only the host's label. Always true. Any
  // thread.
  bool InvokeOp(const std::string& name, int op, bool blocking = false);

  enum Modifiers { SHIFT = 1, ALT = 2, META = 4, CTRL = 8 };
  // Sends a shortcut that the host's menu caught, with its Modifiers joined by "|". Any thread.
  void InvokeJsKeyboardShortcut(const std::string& key, int mods);
  // Brings a message into view. Any thread.
  void FocusMessage(const std::string& message_id);
  // Shows a chat in a small window, at the message if one is named. Any thread.
  void OpenChatMole(const std::string& thread_id, const std::optional<std::string>& message_id);

  // Answers ExportToFileDelegate. Any thread.
  void ExportedToFile(int request_id, bool success);
  // Answers PrintDocumentDelegate. Any thread.
  void PrintedDocument(int request_id, bool success);
  // Answers ImportFileDelegate with the service's reply to the upload, whose objects are stored;
  // error says that the service could not be reached. For an import that the host began by itself
  // the id is -1, and the new document opens in a window. Any thread.
  void ImportedFile(int request_id, const std::optional<std::string>& fetch_bytes, bool error);

  // The end --------------------------------------------------------------------------------------

  // Refuses further messages, and waits until those that came before are done and answered. A call
  // that waits for the service can take a minute; StopUpdating cuts it short. A second ShutDown
  // does nothing. Any thread but the user interface's, and none that a callback waits for.
  //
  // After ApplicationBridge::Destroy this bridge may only be deleted: any operation, such as a late
  // ImportedFile, may use freed memory.
  void ShutDown();
  // Runs ShutDown, as the destructor does. No operation may follow.
  void Dispose() { ShutDown(); }
  ~NativeBridge();

  // The engine's own -----------------------------------------------------------------------------

  // Owns none of the three objects.
  NativeBridge(syncer::Database* database, syncer::Application* application,
               const std::string& window_session_id, const std::string& system_version,
               int build_number, const syncer::Host* host);
  NativeBridge(const NativeBridge&) = delete;
  NativeBridge& operator=(const NativeBridge&) = delete;

  // The script of UpdateLinkedAccountDelegate; with clear, for a count of zero. Any thread.
  static bool GetLinkedAccountUpdateMessage(const syncer::Database* database, bool clear,
                                            std::string* js_message);

 private:
  // native_bridge.cc
  void LoadDataThreadMethod(const std::string& pblite);
  void CallHandlerThreadMethod(const std::string& pblite);
  void LoadData(int request_id, syncer::LoadData_Request request);
  void CallHandler(int request_id, const syncer::CallHandler_Request& request);
  // False where the response can't be written.
  bool Respond(int request_id, const proto::bridge::FromJsResponse& response);

  // native_bridge_operations.cc
  void HandleOperation(const std::string& pblite, int code);
  void ExportToFile(int request_id, const proto::bridge::FromJs_ExportToFile& request);
  void PrintDocument(int request_id, const proto::bridge::FromJs_PrintDocument& request);
  std::optional<std::string> PrepareDocument(const std::string& document_id);
  void ImportFile(int request_id, const proto::bridge::FromJs_ImportFile& request);
  void DownloadFile(const proto::bridge::FromJs_DownloadFile& request);
  void OpenWindow(const proto::bridge::FromJs_OpenObjectInNewWindow& request);
  void SwitchAccount(const proto::bridge::FromJs_SwitchAccount& request);
  void SendPresence(const proto::bridge::FromJs_SendPresence& request);
  void SendTransientSections(const proto::bridge::FromJs_SendTransientSections& request);

  // native_bridge_outgoing.cc
  void Send(const proto::bridge::ToJs& message, bool blocking = false);
  void FillSeedData(syncer::InitOptions* options, const std::optional<std::string>& object_id,
                    const std::optional<std::string>& secret_path);

  syncer::Database* const database_;
  syncer::Application* const application_;
  const std::string window_session_id_;
  const std::string system_version_;
  const int build_number_;
  const syncer::Host* const host_;

  // A message goes through the gate and then, in this order, perhaps through some of the pools.
  std::once_flag shut_down_;
  const std::unique_ptr<platform::CallGate> gate_;
  std::unique_ptr<platform::ThreadPool> in_order_;  // reads handler calls, and runs the edits
  std::unique_ptr<platform::ThreadPool> calls_;     // runs the other handler calls
  std::unique_ptr<platform::ThreadPool> loads_;     // apart, as calls to the service may fill that
};

#endif  // DESKTOP_WIN_APPLICATION_NATIVE_BRIDGE_H_
