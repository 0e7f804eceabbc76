#ifndef DESKTOP_WIN_APPLICATION_APPLICATION_BRIDGE_H_
#define DESKTOP_WIN_APPLICATION_APPLICATION_BRIDGE_H_

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

class NativeBridge;

namespace proto::bridge {
class ToJs;
}
namespace syncer {
class API;
class Application;
class Database;
class Delegate;
class Host;
class Payload;
class UnsavedChanges;
}  // namespace syncer

// The engine of one signed-in user, as a desktop host drives it:
//
//   once    InitializeLogging, SetMainThread, DeviceVersion::Init
//   start   assign the six callbacks, Initialize, InitializeIndexes, CreateNativeBridge for each
//           window
//   online  StartUpdating(false), UpdateInbox; while DatabaseIsEmpty, the inbox first
//   stop    StopUpdating, NativeBridge::ShutDown for each window, Destroy
//   once    WaitForWorkers, before main ends
//
// Texts are UTF-8, and what isn't becomes U+FFFD; paths and bytes stay as they are. A "script" is
// one line of JavaScript, in base64, for the host to decode and run in a window's web view.
//
// Each operation names its thread. "Background" is any but the main one. A call on the wrong thread
// ends the process, except that StopUpdating only warns and WaitForWorkers doesn't check. Until
// Initialize has returned OK, and after Destroy, this bridge's operations do nothing and return
// false, empty or null.
class ApplicationBridge {
 public:
  enum class InitStatus {
    OK = 0,
    CORRUPT = 1,          // the replica is damaged beyond repair
    IO_ERROR = 2,         // the file system refused, or another bridge has the replica open
    LOAD_ERROR = 3,       // the replica opened, but could not be brought up to date
    OTHER = 4,            // it did not open for another reason
    HOST_READ_ERROR = 5,  // host_data is no host record
  };

  // Callbacks ------------------------------------------------------------------------------------
  //
  // All six must be assigned before Initialize, and stay unchanged. They come on the thread that
  // did the work, several at once: one of the engine's, or the host's own while it is inside an
  // operation of either bridge. A callback must not throw, nor call or wait for StopUpdating,
  // NativeBridge::ShutDown or Destroy.

  // The replica changed, or others are present or typing: a script for all of the user's windows.
  // Any thread.
  std::function<void(const std::string& messagePbLiteBase64, const std::string& userId)>
      ToJsMessageDelegate;

  // The service refused the session token; with deleteDatabase, for good. Wiping is the host's
  // decision: it also deletes edits that were never sent. On the thread whose request was refused.
  std::function<void(bool deleteDatabase)> SignOutDelegate;

  // A desktop notification to show. Each text is in base64; other people wrote title and text.
  // Inside UpdateFromWebsocket.
  std::function<void(const std::string& objectId, const std::string& messageId,
                     const std::string& title, const std::string& text, const std::string& img,
                     const std::string& recipientId, int timeoutMs)>
      NotificationDelegate;

  // The user's count of unseen signals changed: a script for the windows that show this account
  // beside their own. Any thread.
  std::function<void(const std::string& messagePbLiteBase64, const std::string& userId)>
      UpdateLinkedAccountDelegate;

  // Uploads keep failing, or work again: a script for all of the user's windows. On the upload's
  // thread.
  std::function<void(const std::string& messagePbLiteBase64, const std::string& userId)>
      UpdateUnsavedChangesDelegate;

  // The replica could not be written; most likely the disk is full. Any thread.
  std::function<void()> WarnDatabaseWriteErrorDelegate;

  // The process ----------------------------------------------------------------------------------

  // Sends the log to the console and to its file. Before other threads start.
  static void InitializeLogging();
  // Writes a record of the host's into the engine's log. The levels are 0 data, 1 info, 2 warning,
  // 3 error, 4 debug. Any thread.
  static void Log(int level, const std::string& file, int line, const std::string& function,
                  const std::string& message);
  // Writes a report for support, with the logs, and returns its path; empty where it can't. Any
  // thread.
  static std::string GenerateDiagnostic();

  // Makes the calling thread the main one. Exactly once, before other threads use a bridge.
  static void SetMainThread();
  // Whether the caller is that thread. Any thread, after SetMainThread.
  static bool IsMainThread();

  // Deletes a user's replica, unsent edits included. False also while a bridge has it open. Any
  // thread.
  static bool WipeDatabase(const std::string& user_id, const std::string& directory);

  // Waits for the requests that were cancelled but still run. Main thread, after the last Destroy
  // and before main ends.
  static void WaitForWorkers();

  // Start and stop -------------------------------------------------------------------------------

  ApplicationBridge();
  // Runs Destroy.
  ~ApplicationBridge();
  ApplicationBridge(const ApplicationBridge&) = delete;
  ApplicationBridge& operator=(const ApplicationBridge&) = delete;

  // Opens the user's replica in the directory, which must exist and should be the user's alone
  // (0700); needs no network. The service's addresses come from host_data, a serialised host
  // record, or where that is empty from the last four arguments. Throws std::invalid_argument where
  // a callback isn't assigned. After a failure other than HOST_READ_ERROR, only Destroy may follow.
  // Main thread.
  InitStatus Initialize(const std::string& directory, const std::string& user_id,
                        const std::string& session_token, const std::string& user_agent,
                        const std::string& system_version, int build_number,
                        const std::string& host_data, const std::string& api_base_url,
                        const std::string& web_base_url, const std::string& cdn_base_url,
                        const std::string& elements_base_host);
  // Builds the search index. Once, before windows are made and updating starts. Any thread.
  bool InitializeIndexes();

  // The bridge of one window, whose handle tells it from the user's others. Any thread.
  std::unique_ptr<NativeBridge> CreateNativeBridge(std::intptr_t hWnd);

  // Keeps the replica in step from now on. Background, and never two of the three that start and
  // stop at once. So with update_inbox, which waits for the inbox first, a stalled network holds up
  // a stop for a minute: prefer UpdateInbox.
  void StartUpdating(bool update_inbox);
  // For an account without a window: uploads edits, and asks for news now and then. Background.
  void StartBackgroundUpdating();
  // Cancels requests and stops the background work, but for what the flags keep. It can be started
  // again. Background; the main thread gets a warning in the log.
  void StopUpdating(bool continue_saving_payloads, bool continue_background_loops);
  // Fetches the inbox; true when it is in the replica. StopUpdating cuts it short once it has
  // begun. Background.
  bool UpdateInbox();

  // Stops and closes everything; unsent edits stay in the replica for the next start. Any thread,
  // once all windows are shut down and no other thread is inside an operation. After it a window's
  // bridge may only be deleted: its operations would use freed memory.
  void Destroy();
  // The same as Destroy.
  void Dispose() { Destroy(); }

  // The websocket, which the host owns -----------------------------------------------------------

  // Applies one frame, a serialised proto.api.SyncerResponse. With notify the host says that it is
  // a notification push: only those raise notifications. Its callbacks come before it returns.
  // False where it can't be read or stored. Background, in the order of the frames.
  bool UpdateFromWebsocket(const std::string& message, bool notify);
  // The connection is gone, so nobody counts as present any more. Any thread, after its last frame.
  void WebsocketDisconnected();

  // Queries --------------------------------------------------------------------------------------

  // Whether nothing was ever synced. Any thread.
  bool DatabaseIsEmpty() const;
  // For the badge on the program's icon. Main thread.
  bool HasUnseenSignals() const;
  // The name of the user's company, which others wrote. Any thread.
  std::optional<std::string> GetCompanyName() const;
  // Whether the object is a chat that opens in a small window within a window. Any thread.
  bool ShouldOpenObjectInMole(const std::string& object_id) const;
  // The service's addresses: api_base_url, web_base_url, cdn_base_url and elements_base_host. Any
  // thread.
  std::map<std::string, std::string> GetHostDictionary() const;
  // The script of UpdateLinkedAccountDelegate for the count as it is now, or with clear for zero.
  // Any thread.
  std::string GetLinkedAccountInitializationData(bool clear) const;

  // Where the files of embedded applications ("elements") are kept. Any thread.
  std::string GetElementResourcesDirectory() const;
  // Where one of them lies; empty where it isn't here. Any thread.
  std::string GetElementResourceFilePath(const std::string& element_config_id,
                                         const std::string& version, const std::string& path) const;
  // The page of an element's frame and its content security policy; null where there is none. Any
  // thread. Throws std::invalid_argument where the parameters break these rules:
  //
  //   with a value     element_config_id, elements_js_url, elements_ancillary_js_url,
  //                    elements_css_url, cdn_base_url, base_href, img_src (joined by commas),
  //                    frame_type ("controller-frame" or "view-frame")
  //   may be null      dev_base_href, extra_domains (joined by commas)
  //   may be missing   language
  std::optional<std::pair<std::string, std::string>> GetElementFrame(
      const std::map<std::string, std::optional<std::string>>& params) const;

  // The engine's own: the script of UpdateUnsavedChangesDelegate. Any thread.
  static bool GetUpdateUnsavedChangesMessage(const syncer::UnsavedChanges& unsaved_changes,
                                             std::string* js_message);

 private:
  void SendToAllWindows(const proto::bridge::ToJs& message) const;

  std::string resources_directory_;
  std::string user_id_;
  std::string presence_session_id_;
  std::string system_version_;
  int build_number_ = 0;

  // From Initialize to InitializeIndexes.
  std::unique_ptr<syncer::Payload> primed_objects_;

  // Each uses those above it. Where there is an application, there is all of them.
  std::unique_ptr<syncer::Host> host_;
  std::unique_ptr<syncer::Database> database_;
  std::unique_ptr<syncer::Delegate> delegate_;
  std::unique_ptr<syncer::API> api_;
  std::unique_ptr<syncer::Application> application_;
};

#endif  // DESKTOP_WIN_APPLICATION_APPLICATION_BRIDGE_H_
