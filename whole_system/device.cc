/*
 * Drives one simulated machine by seeded chance: in 53 of 60 draws its user acts, and otherwise it
 * sleeps, wakes, loses its websocket, fills its disk or is about to be killed. Two write counts
 * steer the failing disk, which compares them with the number of each write. What the host sends
 * to the window comes back through Hear into the picture and the user. Restart changes disk and
 * window under the same picture, and waits for the main thread, which must go on running errands
 * while another thread steps.
 */
#include "whole_system/device.h"

#include <chrono>
#include <thread>

#include "rollouts.pb.h"
#include "syncer/core/database.h"

namespace syncer::testing {

Device::Device(const std::string& name, unsigned seed, LoopbackService* service, Errands* errands,
               Promises* promises)
    : errands_(errands), seeds_(seed), user_(name, promises), host_(service) {
  host_.on_call = [this](const HostCall& call) { Hear(call); };
  Restart();
}

void Device::Hear(const HostCall& call) {
  if (call.text.starts_with("UpdateWithHandlerChanges")) {
    const ChangesData changes = call.update().update_from_handler().changes();
    picture_->Hear(changes);
    user_.HearWritten(changes.data());
  } else if (call.text.starts_with("ToJsMessage(op") && picture_ != nullptr) {
    // The picture is null until the first Restart is nearly done, as that makes it last.
    picture_->Hear(call.update().update_from_network().changes());
  } else if (call.text.starts_with("UpdateUnsavedChanges")) {
    warns_of_unsaved_edits_ =
        !call.update().update_unsaved_changes().unsaved_changes().unsaved_changes().empty();
  }
}

void Device::Step() {
  dice_ = Dice(seeds_.NewSeed());
  host_.Forget();
  std::this_thread::sleep_for(std::chrono::microseconds(dice_.Draw(1000)));
  if (asleep_steps_ > 0 && --asleep_steps_ == 0) WakeUp(dice_.OneIn(2));
  // With 100 writes done and a draw of 5, writes numbered 105 and up fail, and the first step to
  // count more than 105 restarts the program. One time in four it is then left without a network
  // until a later wake-up.
  if (disk_->writes() > write_to_die_at_) {
    Restart();
    if (!dice_.OneIn(4)) WakeUp(dice_.OneIn(2));
    return;
  }
  switch (dice_.Draw(60)) {
    case 0:
      // The process is killed soon: nothing gets to the disk from then on.
      if (write_to_die_at_ == kNever) write_to_die_at_ = disk_->writes() + dice_.Draw(40);
      return;
    case 1:
      return Sleep(/*in_background=*/false);
    case 2:
      return Sleep(/*in_background=*/true);
    case 3:
      return Disconnect();
    case 4:
      disk_full_until_ = disk_->writes() + dice_.Draw(20);
      return;
    case 5:
    case 6:
      if (asleep_steps_ == 0) WakeUp(dice_.OneIn(2));
      return;
    default:
      return Work();
  }
}

// The window lags behind, so the user also acts on what is no longer true.
void Device::Work() {
  if (dice_.OneIn(2)) picture_->LoadObjects();
  if (dice_.OneIn(8)) picture_->LoadLists();
  user_.Act(dice_.NewSeed(), window_, picture_.get());
}

void Device::Sleep(bool in_background) {
  Disconnect();
  host_.InBackground([&] {
    const bool keep_saving = dice_.OneIn(2);
    host_->StopUpdating(keep_saving, !in_background && dice_.OneIn(2));
    if (in_background) host_->StartBackgroundUpdating();
  });
  // From 1 to 30 steps; Step counts them down and wakes the machine at zero.
  asleep_steps_ = 1 + dice_.Draw(30);
}

void Device::WakeUp(bool update_inbox) {
  // A pending kill is carried out first, since this disk would refuse every later write.
  if (write_to_die_at_ != kNever) Restart();
  asleep_steps_ = 0;
  disk_full_until_ = 0;
  host_.StartUpdating(update_inbox);
  const std::lock_guard lock(websocket_mutex_);
  connected_ = true;
}

void Device::Push(const proto::api::SyncerResponse& frame) {
  // The lock spans the check and the hand-over: once Disconnect has returned, no frame gets in
  // before the next WakeUp.
  const std::lock_guard lock(websocket_mutex_);
  if (connected_) host_.PushLater(frame);
}

void Device::Disconnect() {
  host_->WebsocketDisconnected();
  const std::lock_guard lock(websocket_mutex_);
  connected_ = false;
}

void Device::Restart() {
  Disconnect();
  errands_->OnMainThread([this] {
    host_.Close();

    OpenReplica();
  });
  warns_of_unsaved_edits_ = false;
  proto::api::SyncerResponse frame;
  proto::rollouts::RolloutState* const flags = frame.mutable_payloads()->mutable_rollout_state();
  flags->set_syncer_position_path_update(true);
  // Drawn again at each start, so the same replica can go from one setting to the other.
  flags->set_partial_eventual_sync(dice_.OneIn(2));
  CHECK(host_.Push(frame));
  window_ = &host_.OpenWindow();
  if (picture_ == nullptr) picture_ = FreshPicture();
  picture_->set_window(window_);
}

void Device::OpenReplica() {
  write_to_die_at_ = kNever;
  disk_full_until_ = 0;
  // Set for this one opening only, or the next database to open would get this device's faults.
  // The wrapped disk belongs to whoever opens it; disk_ merely points to it.
  Database::SetDbWrapper([this](std::unique_ptr<leveldb::DB> opened) {
    auto disk = std::make_unique<FaultyDb>(std::move(opened));
    disk->fail_write = [this](int write) {
      return write >= write_to_die_at_ || write < disk_full_until_;
    };
    disk_ = disk.get();
    return disk;
  });
  host_.Open();
  Database::SetDbWrapper(nullptr);
}

std::unique_ptr<Picture> Device::FreshPicture() const {
  return std::make_unique<Picture>(window_, host_.user_id, disk_);
}

}  // namespace syncer::testing
