#ifndef SYNCER_APP_APPLICATION_H_
#define SYNCER_APP_APPLICATION_H_

#include <map>
#include <memory>
#include <string>

#include "syncer.pb.h"
#include "syncer/core/store/network_delegate.h"

namespace proto::api {
class SyncerResponse;
}

namespace syncer {

class API;
class BacklogLoop;
class BulkDownloadLoop;
class Changes;
class ChecksumLoop;
class Database;
class Delegate;
class ElementResourceStore;
class Handlers;
class Metrics;
class MetricsLoop;
class ParcelsLoop;
class PartialHandler;
class PendingParcelsLoop;
class SavePayloadsLoop;

// The sync engine of one account: owns the background loops, starts and stops them, and applies
// what the service sends outside them.
//
// The host starts and stops updating from one background thread at a time. All else may be called
// from anywhere.
class Application : private NetworkDelegate {
 public:
  // Owns none of the three; the database must be open.
  Application(API* api, Database* database, Delegate* delegate,
              const std::string& resource_directory);
  ~Application();
  Application(const Application&) = delete;
  Application& operator=(const Application&) = delete;

  // Keeps everything in step; fetches the inbox first where asked to.
  void StartUpdating(bool update_inbox);
  // Uploads edits and asks for the backlog now and then.
  void StartBackgroundUpdating();
  void StopUpdating(bool continue_saving_payloads, bool continue_background_loops);

  // True when the inbox, or its first part, is in the replica.
  bool UpdateInbox(bool user_initiated);
  bool UpdateFromNetwork(const proto::api::SyncerResponse& response, Source_Type source);
  // The id is that of the object that was asked for; its root is complete now.
  bool UpdateFromNetwork(const proto::api::SyncerResponse& response, Source_Type source,
                         const std::string& object_id, Changes* changes);
  // Has one root compared and healed.
  bool ChecksumObject(const std::string& root_id, bool user_initiated,
                      const std::string& user_action_id, int user_action_sequence);

  // Which answers raise notifications. Set it before updating starts.
  void SetNotificationSource(Source_Type source) { notification_source_ = source; }
  // The account that fetches its inbox in parts whatever its flags say.
  void set_progressive_inbox_account_id(const std::string& user_id) {
    progressive_inbox_account_id_ = user_id;
  }

  void SavePayloads() { ScheduleSavePayloads(0.0); }
  bool GetResourceFilePath(const std::string& element_config_id, const std::string& version,
                           const std::string& path, std::string* out);

  API* api() const { return api_; }
  Database* database() const { return database_; }
  Metrics* metrics() const { return metrics_.get(); }
  ElementResourceStore* element_resource_store() const { return element_resource_store_.get(); }
  Handlers* handlers() const { return handlers_.get(); }

 private:
  friend class ApplicationPeer;  // a test's

  void ScheduleSavePayloads(double seconds) override;
  void ScheduleGetParcels() override;
  void SchedulePendingParcels() override;
  void RecordMetric(const std::string& name,
                    const std::map<std::string, std::string>& arguments) override;
  void RecordMetric(const std::string& name) override;

  void MarkLoadedRootChecksummed(const std::string& object_id);
  void EnqueueBulkPayloads(const proto::api::SyncerResponse& response);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
  Source_Type notification_source_;
  std::string progressive_inbox_account_id_;

  // Each uses those above it, so they go in the opposite order.
  const std::unique_ptr<API> api_copy_;  // the upload's own
  const std::unique_ptr<Metrics> metrics_;
  const std::unique_ptr<Handlers> handlers_;
  const std::unique_ptr<ElementResourceStore> element_resource_store_;
  const std::unique_ptr<ChecksumLoop> checksum_loop_;
  const std::unique_ptr<SavePayloadsLoop> save_payloads_loop_;
  const std::unique_ptr<MetricsLoop> metrics_loop_;
  const std::unique_ptr<BulkDownloadLoop> bulk_download_loop_;
  const std::unique_ptr<ParcelsLoop> parcels_loop_;
  const std::unique_ptr<PendingParcelsLoop> pending_parcels_loop_;
  const std::unique_ptr<BacklogLoop> backlog_loop_;
  const std::unique_ptr<PartialHandler> partial_handler_;
};

}  // namespace syncer

#endif  // SYNCER_APP_APPLICATION_H_
