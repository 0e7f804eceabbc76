// Shows the engine at its main job, against a small service in the same process: a first sync, an
// edit that goes up, a push that comes in.

#include <cstdlib>
#include <functional>
#include <iostream>
#include <string>
#include <vector>

#include "desktop/win/application/device_version.h"
#include "desktop/win/application/windows_api.h"
#include "syncer/app/application.h"
#include "syncer/app/delegate.h"
#include "syncer/app/service/http_request.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/database.h"
#include "syncer/core/store/changes.h"
#include "testing/loopback_service.h"
#include "testing/temp_directory.h"
#include "testing/wait_until.h"

namespace syncer {
namespace {

// The engine's own log would drown the story.
class SilentChannel final : public Log::Channel {
 public:
  void AddMessage(const LogMessage& /*message*/) override {}
};

// The host: prints what the engine tells it.
class Host final : public Delegate {
 public:
  // There is no window to redraw: the story reads the inbox from the database instead.
  void ApplyChanges(const Changes& /*changes*/) override {}
  void ClientShouldSignOut(proto::api::SignOutReason_Code /*reason*/) override {
    std::cout << "The service refused the session.\n";
  }
  void ShowNotifications(
      const google::protobuf::RepeatedPtrField<Notification>& notifications) override {
    std::cout << "  The host is asked to show " << notifications.size() << " notification.\n";
  }
};

Thread MakeThread(const std::string& id, const std::string& title) {
  Thread thread;
  thread.set_id(id);
  // The current time serves as the position in the inbox.
  thread.set_inbox_position(timestamp());
  thread.mutable_inbox_record()->set_effective_title(title);
  return thread;
}

std::string NewId(proto::id::Type type) { return ID::NewId(type, ""); }

// Takes the ids from the index and the titles from the stored objects, so it shows what the
// replica holds and asks the service nothing. An id whose object cannot be loaded is left out.
void PrintInbox(const Database& database) {
  std::vector<std::string> ids;
  database.ReadIndex("Thread/all", &ids);
  for (const std::string& id : ids) {
    Thread thread;
    if (!database.LoadObject(id, &thread, true)) continue;
    std::cout << "    " << id << "  " << thread.inbox_record().effective_title() << "\n";
  }
}

// Says so when the wait fails, because Run then ends early and the output should show where.
bool WaitUntil(const std::function<bool()>& condition) {
  if (testing::WaitUntil(condition)) return true;
  std::cout << "  ... that did not happen.\n";
  return false;
}

// Tells the story in order and returns false at the first step that fails. The locals are declared
// so that each outlives what points to it: the application goes before the API, the host and the
// database it uses.
bool Run() {
  Log::instance()->AddChannel(std::make_shared<SilentChannel>());
  testing::LoopbackService service;
  const std::string user_id = NewId(proto::id::USER);
  Payload account;
  account.add_users()->set_id(user_id);
  *account.add_threads() = MakeThread(NewId(proto::id::THREAD), "Travel plans");
  *account.add_threads() = MakeThread(NewId(proto::id::THREAD), "Budget");
  // The account must be there before the first sync, or there would be nothing to fetch.
  service.Put(account);
  std::cout << "A small service runs at " << service.api_base_url()
            << ". It knows one account with two documents.\n\n";

  // Declared before the database, so that the files are deleted only after the database is gone.
  const testing::TempDirectory directory;
  Database database;
  // Filled by InitializeObjects and then handed to InitializeIndexes, so the order of the calls in
  // the condition matters. It stops at the first that fails.
  Payload primed;
  if (!database.Open(user_id, directory.path(), service.api_base_url(), false, true, nullptr,
                     nullptr) ||
      !database.InitializeObjects(&primed) || !database.InitializeIndexes(primed, nullptr)) {
    std::cout << "The database could not be opened.\n";
    return false;
  }
  Host host;
  WindowsAPI api(&host, service.api_base_url(), "a session token", service.cdn_base_url(),
                 "workspace-engine");
  Application application(&api, &database, &host, directory.path() + "/resources");
  // The same source that the push in step 3 is handed in with.
  application.SetNotificationSource(Source::NOTIFY);

  std::cout << "1. First sync. The replica in " << directory.path() << " is empty.\n";
  // With true the call waits for the inbox, so the list can be printed right after it.
  application.StartUpdating(true);
  std::cout << "  Now its inbox lists, from the disk:\n";
  PrintInbox(database);

  std::cout << "\n2. An edit goes up. The user creates a document: it is in the replica at once,\n"
            << "  under a temporary id.\n";
  Thread created = MakeThread(ID::NewTempId(proto::id::THREAD), "Written on this machine");
  // Marks the two fields that MakeThread has set as changed here and still to be uploaded.
  created.add_dirty(Thread::kInboxPositionFieldNumber);
  created.add_dirty(Thread::kInboxRecordFieldNumber);
  Changes changes(Changes::kLocalStep);
  if (!database.Write(created, &changes)) return false;
  PrintInbox(database);
  // Both conditions are needed. The service holds 2 + 1 = 3 threads as soon as the upload arrives,
  // but the replica is still dirty until it has processed the answer. With the count alone, the
  // list below might still show the temporary id.
  if (!WaitUntil([&] { return service.Contents().threads_size() == 3 && !database.IsDirty(); })) {
    return false;
  }
  std::cout << "  The background upload has sent it, and the service gave it its own id:\n";
  PrintInbox(database);

  std::cout
      << "\n3. A push comes in. A colleague shares a document; the service tells the host, and\n"
      << "  the host hands the message to the engine.\n";
  Payload shared;
  *shared.add_threads() = MakeThread(NewId(proto::id::THREAD), "From a colleague");
  // Put stores the thread and returns the message that a client would be pushed, so the engine can
  // apply it without fetching anything.
  proto::api::SyncerResponse push = service.Put(shared);
  // One empty entry is enough for the host to report one notification.
  push.mutable_payloads()->add_notifications();
  if (!application.UpdateFromNetwork(push, Source::NOTIFY)) return false;
  PrintInbox(database);

  // Ends the background work while the objects it uses still exist.
  application.StopUpdating(false, false);
  std::cout << "\nThe replica and the service hold the same " << service.Contents().threads_size()
            << " documents.\n";
  return true;
}

}  // namespace
}  // namespace syncer

int main() {
  // Set before the first request and before other threads start, since changing the environment
  // while another thread reads it is undefined.
  setenv("no_proxy", "127.0.0.1", 1);  // a proxy must not get the calls to the service
  // The API stamps this version on what it sends, so it must be set before Run makes any call.
  DeviceVersion::Init("1.0", 1, "Debian", "");
  const bool shown = syncer::Run();
  // Run has destroyed its objects by now, but request workers may still be finishing; they must
  // end before the process tears down its globals.
  HttpRequest::WaitForWorkers();
  return shown ? 0 : 1;
}
