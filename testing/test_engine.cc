/*
 * Builds an engine from its parts, and again on Restart. The old application goes first, as it was
 * given pointers to the api and database that are replaced after it.
 */
#include "testing/test_engine.h"

namespace syncer::testing {

TestEngine::TestEngine(LoopbackService* service) : service_(service) { Restart(); }

void TestEngine::Restart() {
  application.reset();
  database.Restart();
  // Cleared after the old store has closed, so a failing disk fails until then. Each opening makes
  // a new FaultyDb, which needs the hook set again.
  disk_fails = false;
  database.db->fail_write = [this](int) { return disk_fails.load(); };
  api = std::make_unique<WindowsAPI>(&host, service_->api_base_url(), "a session token",
                                     service_->cdn_base_url(), "workspace-engine");
  application = std::make_unique<Application>(api.get(), database.database.get(), &host,
                                              resource_directory());
  application->SetNotificationSource(Source::NOTIFY);
}

}  // namespace syncer::testing
