#ifndef SYNCER_APP_LOOPS_CHECKSUM_LOOP_H_
#define SYNCER_APP_LOOPS_CHECKSUM_LOOP_H_

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "api.pb.h"
#include "syncer/app/loops/loop.h"

namespace syncer {

class API;
class Database;
class Delegate;
class Metrics;

// Keeps the replica honest: compares its checksums with the service's, finds the roots that differ
// in one call, and has them sent again in another.
class ChecksumLoop final : public Loop {
 public:
  ChecksumLoop(API* api, Database* database, Delegate* delegate, Metrics* metrics)
      : api_(api), database_(database), delegate_(delegate), metrics_(metrics) {}
  ~ChecksumLoop() override { Stop(); }

 private:
  void ExecuteUpdate() override;
  void OnStart() override { last_match_usec_ = 0; }
  std::string Name() const override { return "ChecksumLoop"; }

  // The seconds until the next pass; nothing when a stop ended this one.
  using NextPass = std::optional<double>;
  NextPass Compare();
  // Asks which roots differ. False when the service didn't say.
  bool FindDifferences(proto::api::SyncerResponse* response);
  NextPass EndWithoutRoots(const proto::api::SyncerResponse& response, bool applied);
  NextPass SyncRoots(const proto::api::SyncerResponse& differences);
  NextPass EndWithMismatch();

  void OnChecksumMatch();
  void FillFilterRequest(const proto::api::ChecksumRequest& full_request,
                         proto::api::ChecksumRequest* request) const;
  void ClearFilterBase();
  void DropExpiredLoadObjectStates();
  void RememberLoadObjectStates(const proto::api::SyncerResponse& response);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
  Metrics* const metrics_;

  int64_t last_match_usec_ = 0;     // 0: none since the loop started
  int64_t last_checksum_usec_ = 0;  // when we last asked which roots differ
  std::optional<uint64_t> last_mismatch_checksum_;
  int same_result_count_ = 0;

  // An earlier full request that the service remembers by this number: the next needs to send only
  // what changed since. Set and cleared together.
  uint64_t filter_base_checksum_ = 0;
  std::unique_ptr<proto::api::ChecksumRequest> filter_base_request_;

  // What the service wants to be reminded of in later requests, and when it last said so.
  google::protobuf::RepeatedPtrField<proto::api::LoadObjectState> pending_load_object_states_;
  std::map<std::string, int64_t> load_object_state_times_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_CHECKSUM_LOOP_H_
