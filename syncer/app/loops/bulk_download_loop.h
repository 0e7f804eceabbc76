#ifndef SYNCER_APP_LOOPS_BULK_DOWNLOAD_LOOP_H_
#define SYNCER_APP_LOOPS_BULK_DOWNLOAD_LOOP_H_

#include <atomic>
#include <deque>
#include <set>
#include <string>

#include "syncer/app/loops/loop.h"
#include "syncer/core/base/mutex.h"

namespace syncer {

class API;
class ChecksumLoop;
class Database;
class Delegate;

// Downloads the payloads that answers only name, one after another. Checksums can't agree until all
// are here, so the checksum loop stands still meanwhile.
class BulkDownloadLoop final : public Loop {
 public:
  BulkDownloadLoop(API* api, Database* database, Delegate* delegate, ChecksumLoop* checksum_loop)
      : api_(api), database_(database), delegate_(delegate), checksum_loop_(checksum_loop) {}
  ~BulkDownloadLoop() override { Stop(); }

  // A URL that waits already is not queued twice.
  void Enqueue(const std::string& url);

  // To be called before the client refuses requests and again after it accepts them: a download
  // that fails between is no fault of its URL.
  void RequestsInterrupted() { ++interruptions_; }

 private:
  void ExecuteUpdate() override;
  std::string Name() const override { return "BulkDownloadLoop"; }

  enum class Result { kDone, kInterrupted, kStopping };
  Result Download(const std::string& url);
  void RemoveFront(const std::string& url);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
  ChecksumLoop* const checksum_loop_;
  std::atomic<int> interruptions_{0};  // odd while requests are refused

  Mutex queue_mutex_;
  std::set<std::string> queued_urls_;  // those of the queue
  std::deque<std::string> queue_;      // the front one is being worked on
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_BULK_DOWNLOAD_LOOP_H_
