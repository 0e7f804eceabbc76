#ifndef SYNCER_APP_LOOPS_SAVE_PAYLOADS_LOOP_H_
#define SYNCER_APP_LOOPS_SAVE_PAYLOADS_LOOP_H_

#include <string>

#include "syncer/app/loops/loop.h"

namespace proto::api {
class SavePayloadsRequest;
class SyncerResponse;
}  // namespace proto::api

namespace syncer {

class API;
class Database;
class Delegate;
class Metrics;
class UnsavedChanges;

// Uploads local edits. All that is unsent goes into one request; what the service doesn't confirm
// stays unsent, and goes out again after a growing delay.
class SavePayloadsLoop final : public Loop {
 public:
  // The client should be this loop's own: stopping the loop then stops no other's requests.
  SavePayloadsLoop(API* api, Database* database, Delegate* delegate, Metrics* metrics)
      : api_(api), database_(database), delegate_(delegate), metrics_(metrics) {}
  ~SavePayloadsLoop() override { Stop(); }

  // The threads whose edits the request holds: new messages, and sections.
  void FillUnsavedChanges(const proto::api::SavePayloadsRequest& request,
                          UnsavedChanges* unsaved) const;

 private:
  void ExecuteUpdate() override;
  void OnStart() override { failure_count_ = 0; }
  std::string Name() const override { return "SavePayloadsLoop"; }

  bool Merge(const proto::api::SavePayloadsRequest& request,
             const proto::api::SyncerResponse& response);
  void HandleFailure(const proto::api::SavePayloadsRequest& request, int status_code);
  void SetSaving(bool saving);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
  Metrics* const metrics_;
  bool saving_ = false;    // as the host was told
  int failure_count_ = 0;  // in a row, since the last start
  // The host shows what isn't saved, also across a stop, until it is told that all is.
  bool unsaved_reported_ = false;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_SAVE_PAYLOADS_LOOP_H_
