// The start and the end of the engine, and how it reaches the host.

#include "desktop/win/application/application_bridge.h"

#include <atomic>
#include <filesystem>
#include <stdexcept>

#include "desktop/win/application/diagnostic.h"
#include "desktop/win/application/host_script.h"
#include "desktop/win/application/log_channels.h"
#include "desktop/win/application/native_bridge.h"
#include "desktop/win/application/windows_api.h"
#include "platform/guid.h"
#include "platform/main_thread.h"
#include "platform/utf8.h"
#include "syncer/app/application.h"
#include "syncer/app/delegate.h"
#include "syncer/app/service/http_request.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/stopwatch.h"
#include "syncer/core/database.h"

namespace {

using platform::ValidUtf8;
using syncer::Base64Text;
using syncer::HostScript;
using syncer::NetworkUpdate;
using InitStatus = ApplicationBridge::InitStatus;

// Names the store; requests go to the host record's address.
constexpr char kDefaultServerUrl[] = "https://api.workspace.example";

// Whether the process has one yet.
std::atomic<bool> main_thread_ = false;

// Turns what the engine reports into the host's callbacks, as they were when it was made.
class Delegate : public syncer::Delegate {
 public:
  Delegate(const ApplicationBridge& bridge, const syncer::Database* database)
      : to_js_message_(bridge.ToJsMessageDelegate),
        sign_out_(bridge.SignOutDelegate),
        notification_(bridge.NotificationDelegate),
        update_linked_account_(bridge.UpdateLinkedAccountDelegate),
        update_unsaved_changes_(bridge.UpdateUnsavedChangesDelegate),
        warn_database_write_error_(bridge.WarnDatabaseWriteErrorDelegate),
        database_(database) {}

  void ApplyChanges(const syncer::Changes& changes) override {
    // Everything below is skipped for changes that hold nothing beyond presence.
    if (changes.empty_ignoring_presence()) return;
    std::string script;
    // Where no script can be made the host gets no message, but the checks that follow still run.
    if (HostScript(NetworkUpdate(changes), &script)) to_js_message_(script, database_->user_id());
    if (changes.unseen_signals_count_changed() &&
        NativeBridge::GetLinkedAccountUpdateMessage(database_, false, &script)) {
      update_linked_account_(script, database_->user_id());
    }
    if (changes.leveldb_write_error()) warn_database_write_error_();
  }

  void ClientShouldSignOut(proto::api::SignOutReason_Code reason) override {
    // The host is called for every reason; the flag just tells it whether the token was the cause.
    sign_out_(reason == proto::api::SignOutReason::INVALID_TOKEN);
  }

  void ShowNotifications(
      const google::protobuf::RepeatedPtrField<syncer::Notification>& notifications) override {
    for (const syncer::Notification& one : notifications) {
      // One that is no message, or lacks a title or a body, is passed over, and the rest of the
      // list still gets shown.
      if (one.type() != syncer::Notification::MESSAGE || one.title().empty() ||
          one.body().empty()) {
        continue;
      }
      notification_(Base64Text(one.object_id()), Base64Text(one.message().message_id()),
                    Base64Text(one.title()), Base64Text(one.body()), Base64Text(one.picture_hash()),
                    Base64Text(one.recipient_id()), one.timeout_ms());
    }
  }

  void UpdateUnsavedChanges(const syncer::UnsavedChanges& unsaved) override {
    std::string script;
    if (ApplicationBridge::GetUpdateUnsavedChangesMessage(unsaved, &script)) {
      update_unsaved_changes_(script, database_->user_id());
    }
  }

 private:
  const decltype(ApplicationBridge::ToJsMessageDelegate) to_js_message_;
  const decltype(ApplicationBridge::SignOutDelegate) sign_out_;
  const decltype(ApplicationBridge::NotificationDelegate) notification_;
  const decltype(ApplicationBridge::UpdateLinkedAccountDelegate) update_linked_account_;
  const decltype(ApplicationBridge::UpdateUnsavedChangesDelegate) update_unsaved_changes_;
  const decltype(ApplicationBridge::WarnDatabaseWriteErrorDelegate) warn_database_write_error_;
  // Borrowed, and read in the callbacks for the user's id. The database has to outlive this
  // delegate, which the order in Destroy ensures.
  const syncer::Database* const database_;
};

// Must be given a failed status: an OK one stops at the CHECK. What is neither corruption nor an
// I/O error, such as NotFound, becomes OTHER.
InitStatus OpenFailure(const leveldb::Status& status) {
  CHECK(!status.ok());
  if (status.IsCorruption()) return InitStatus::CORRUPT;
  return status.IsIOError() ? InitStatus::IO_ERROR : InitStatus::OTHER;
}

}  // namespace

void ApplicationBridge::InitializeLogging() { syncer::InitializeLogChannels(); }

void ApplicationBridge::Log(int level, const std::string& file, int line,
                            const std::string& function, const std::string& message) {
  syncer::LogFromHost(level, file, line, function, message);
}

std::string ApplicationBridge::GenerateDiagnostic() { return diagnostic::GenerateFile(); }

void ApplicationBridge::SetMainThread() {
  // exchange sets the flag and returns the old value in one step, so even of two threads that call
  // at once just one passes. A second call in the same process fails the CHECK.
  const bool once = main_thread_.exchange(true);
  CHECK(!once);
  platform::MarkMainThread();
}

bool ApplicationBridge::IsMainThread() {
  // SetMainThread has to come first; until then there is no thread to compare with. The methods
  // below that check their thread depend on this as well.
  CHECK(main_thread_);
  return platform::OnMainThread();
}

bool ApplicationBridge::WipeDatabase(const std::string& user_id, const std::string& directory) {
  // Uses the same cleaned user id and the same server URL as Initialize. With others it would name
  // a different store than the one that was opened.
  return syncer::Database::WipeDatabase(ValidUtf8(user_id), directory, kDefaultServerUrl);
}

void ApplicationBridge::WaitForWorkers() { syncer::HttpRequest::WaitForWorkers(); }

ApplicationBridge::ApplicationBridge() = default;

ApplicationBridge::~ApplicationBridge() { Destroy(); }

// A failure leaves behind what was made up to then. After an open or load error database_ is set,
// so another call needs Destroy first, or it fails the CHECK below. After HOST_READ_ERROR there is
// no database yet, and it can be called again directly.
InitStatus ApplicationBridge::Initialize(
    const std::string& directory, const std::string& user_id, const std::string& session_token,
    const std::string& user_agent, const std::string& system_version, int build_number,
    const std::string& host_data, const std::string& api_base_url, const std::string& web_base_url,
    const std::string& cdn_base_url, const std::string& elements_base_host) {
  const syncer::Stopwatch stopwatch;
  CHECK(IsMainThread());
  CHECK(!database_);
  // Delegate copies the callbacks further down, so one assigned later would never be called.
  // Throwing here comes before any member is changed.
  if (!ToJsMessageDelegate || !SignOutDelegate || !NotificationDelegate ||
      !UpdateLinkedAccountDelegate || !UpdateUnsavedChangesDelegate ||
      !WarnDatabaseWriteErrorDelegate) {
    throw std::invalid_argument("All six callbacks must be assigned before Initialize");
  }
  user_id_ = ValidUtf8(user_id);
  system_version_ = ValidUtf8(system_version);
  build_number_ = build_number;
  // New for each Initialize. All windows share it, and CreateNativeBridge adds what tells them
  // apart.
  presence_session_id_ = platform::NewGuid();

  host_ = std::make_unique<syncer::Host>();
  // The four addresses count just when there is no host record. With a record they are ignored,
  // even where it lacks one of them.
  if (host_data.empty()) {
    host_->set_api_base_url(ValidUtf8(api_base_url));
    host_->set_web_base_url(ValidUtf8(web_base_url));
    host_->set_cdn_base_url(ValidUtf8(cdn_base_url));
    host_->set_elements_base_host(ValidUtf8(elements_base_host));
  } else if (!host_->ParsePartialFromString(host_data)) {
    return InitStatus::HOST_READ_ERROR;
  }

  database_ = std::make_unique<syncer::Database>();
  leveldb::Status status;
  if (!database_->Open(user_id_, directory, kDefaultServerUrl, /*wipe=*/false,
                       /*create_if_missing=*/true, &status, nullptr)) {
    return OpenFailure(status);
  }
  database_->EnableThumbnailParcels();
  // Kept after this method returns, because InitializeIndexes builds from the same objects and
  // then frees them.
  primed_objects_ = std::make_unique<syncer::Payload>();
  if (!database_->InitializeObjects(primed_objects_.get())) return InitStatus::LOAD_ERROR;

  // For the directory C:\data and the user 42 this is C:\data\42.staticResources. lexically_normal
  // removes "." and ".." from the text of the path without asking the disk.
  resources_directory_ =
      std::filesystem::absolute(std::filesystem::path(directory) / (user_id_ + ".staticResources"))
          .lexically_normal();
  // Built from the bottom up, as each takes raw pointers to those before it: the delegate to the
  // database, the API to the delegate, the application to all three. application_ is set last, so
  // for the other methods it also means that Initialize succeeded.
  delegate_ = std::make_unique<Delegate>(*this, database_.get());
  api_ = std::make_unique<syncer::WindowsAPI>(delegate_.get(), host_->api_base_url(),
                                              ValidUtf8(session_token), host_->cdn_base_url(),
                                              ValidUtf8(user_agent));
  application_ = std::make_unique<syncer::Application>(api_.get(), database_.get(), delegate_.get(),
                                                       resources_directory_);
  application_->SetNotificationSource(syncer::Source::NOTIFY);
  LOG(INFO) << "APPLICATION Initialized in " << stopwatch.milliseconds() << "ms";
  return InitStatus::OK;
}

bool ApplicationBridge::InitializeIndexes() {
  // False before a successful Initialize, and also on a second call, as the first one uses up the
  // primed objects.
  if (!application_ || !primed_objects_) return false;
  const syncer::Stopwatch stopwatch;
  syncer::Changes changes(syncer::Changes::kLocalStep);
  const bool built = database_->InitializeIndexes(*primed_objects_, &changes);
  // Freed even when building failed, so a failed call cannot be repeated without a new Initialize.
  primed_objects_.reset();
  LOG(INFO) << "APPLICATION Loaded indexes in " << stopwatch.milliseconds() << "ms";
  return built;
}

std::unique_ptr<NativeBridge> ApplicationBridge::CreateNativeBridge(std::intptr_t hWnd) {
  // Null until Initialize has succeeded, and again after Destroy, so the caller has to check.
  if (!application_) return nullptr;
  return std::make_unique<NativeBridge>(database_.get(), application_.get(),
                                        presence_session_id_ + "/" + std::to_string(hWnd),
                                        system_version_, build_number_, host_.get());
}

void ApplicationBridge::StartUpdating(bool update_inbox) {
  // Checked before application_, so a call on the main thread fails even when there is nothing to
  // start.
  CHECK(!IsMainThread());
  if (application_) application_->StartUpdating(update_inbox);
}

void ApplicationBridge::StartBackgroundUpdating() {
  CHECK(!IsMainThread());
  if (application_) application_->StartBackgroundUpdating();
}

void ApplicationBridge::StopUpdating(bool continue_saving_payloads,
                                     bool continue_background_loops) {
  // Unlike starting, stopping is allowed on the main thread and just leaves a warning in the log.
  if (IsMainThread()) LOG(WARN) << "StopUpdating called on the main thread.";
  if (application_) application_->StopUpdating(continue_saving_payloads, continue_background_loops);
}

bool ApplicationBridge::UpdateInbox() {
  CHECK(!IsMainThread());
  // False means either that the update failed or that there is no application; the caller cannot
  // tell which.
  return application_ && application_->UpdateInbox(/*user_initiated=*/false);
}

void ApplicationBridge::Destroy() {
  // The reverse of the order in Initialize. The application goes first, as it points to the API,
  // the delegate and the database; freeing one of those before it would leave it with a dangling
  // pointer. Resetting an empty pointer does nothing, so this also works after a failed
  // Initialize, and again from the destructor.
  application_.reset();
  api_.reset();
  delegate_.reset();
  database_.reset();
  host_.reset();
  primed_objects_.reset();
}

bool ApplicationBridge::GetUpdateUnsavedChangesMessage(
    const syncer::UnsavedChanges& unsaved_changes, std::string* js_message) {
  proto::bridge::ToJs message;
  // The op tells the host which field to read, so it has to match the one filled below.
  message.set_op(proto::bridge::ToJs::UPDATE_UNSAVED_CHANGES);
  *message.mutable_update_unsaved_changes()->mutable_unsaved_changes() = unsaved_changes;
  // The result is false when no script could be made, and the delegate above then sends nothing.
  return HostScript(message, js_message);
}
