#ifndef WHOLE_SYSTEM_DEVICE_H_
#define WHOLE_SYSTEM_DEVICE_H_

#include <atomic>
#include <climits>
#include <memory>
#include <mutex>
#include <string>

#include "testing/faulty_db.h"
#include "testing/test_host.h"
#include "whole_system/dice.h"
#include "whole_system/errands.h"
#include "whole_system/picture.h"
#include "whole_system/random_user.h"

namespace syncer::testing {

// A machine on a bad day: a host with one window, and who works at it. It sleeps, loses its
// websocket, fills its disk, and is killed. One thread at a time may drive it.
class Device {
 public:
  // On the main thread, as is its end.
  Device(const std::string& name, unsigned seed, LoopbackService* service, Errands* errands,
         Promises* promises);
  ~Device() { host_.Close(); }

  // One deed of the user's, or one mishap.
  void Step();
  // The machine is on, and has a network and room on its disk: whatever waits goes on.
  void WakeUp(bool update_inbox);
  // Lost without a websocket. Any thread.
  void Push(const proto::api::SyncerResponse& frame);

  TestWindow* window() const { return window_; }
  Picture* picture() const { return picture_.get(); }
  // What the window would show if it opened now.
  std::unique_ptr<Picture> FreshPicture() const;
  // Whether the last that the window heard of failing uploads was that they fail.
  bool warns_of_unsaved_edits() const { return warns_of_unsaved_edits_; }
  // For the checks, which look behind the bridges.
  leveldb::DB* disk() const { return disk_; }

 private:
  static constexpr int kNever = INT_MAX;

  void Hear(const HostCall& call);
  void Work();
  void Sleep(bool in_background);
  void Disconnect();
  void Restart();
  void OpenReplica();

  Errands* const errands_;
  Dice seeds_;
  Dice dice_{0};  // new for each step: what an earlier one found changes no later decision
  int asleep_steps_ = 1;
  // By number of writes.
  std::atomic<int> write_to_die_at_ = kNever;
  std::atomic<int> disk_full_until_ = 0;
  std::atomic<bool> warns_of_unsaved_edits_ = false;

  std::mutex websocket_mutex_;
  bool connected_ = false;

  RandomUser user_;
  TestHost host_;
  std::unique_ptr<Picture> picture_;
  // Until the next restart.
  FaultyDb* disk_ = nullptr;
  TestWindow* window_ = nullptr;
};

}  // namespace syncer::testing

#endif  // WHOLE_SYSTEM_DEVICE_H_
