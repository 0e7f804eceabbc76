#ifndef TESTING_TEST_ENGINE_H_
#define TESTING_TEST_ENGINE_H_

#include <atomic>
#include <memory>
#include <string>

#include "desktop/win/application/windows_api.h"
#include "syncer/app/application.h"
#include "testing/recording_host.h"
#include "testing/service/loopback_service.h"
#include "testing/test_database.h"

namespace syncer::testing {

// One account's engine, put together as the host does it. No loop runs at first, so a test may also
// run one of its own over the parts. StartUpdating(false) wakes all loops, however often.
class TestEngine {
 public:
  // The service must outlive it.
  explicit TestEngine(LoopbackService* service);

  // A new process: what wasn't on the disk is gone.
  void Restart();

  std::string resource_directory() const { return database.directory.path() + "/resources"; }

  // While it is set every write fails. Set before Restart, it makes the process die at that moment.
  std::atomic<bool> disk_fails{false};

  RecordingHost host;  // hears all processes
  TestDatabase database;
  std::unique_ptr<WindowsAPI> api;
  std::unique_ptr<Application> application;

 private:
  LoopbackService* const service_;
};

}  // namespace syncer::testing

#endif  // TESTING_TEST_ENGINE_H_
