// Machines of one account through bad days: their users work at windows, the network and the
// service fail, disks fill, processes are killed, access is taken away. Whenever it calms down,
// nothing may be lost, doubled or different.
//
// SEED picks another run and ROUNDS a longer one: each round is one storm and one calm.

#include <gtest/gtest.h>

#include <atomic>
#include <iostream>
#include <thread>

#include "syncer/core/types/type.h"
#include "testing/settable_clock.h"
#include "testing/setting.h"
#include "testing/signed_in_account.h"
#include "testing/wait_until.h"
#include "whole_system/checks.h"
#include "whole_system/device.h"
#include "whole_system/weather.h"

namespace syncer::testing {
namespace {

constexpr int kStepsPerStorm = 200;  // of each device

void ExpectNothing(const std::string& where, const std::string& wrong) {
  if (!wrong.empty()) ADD_FAILURE() << "Wrong in " << where << ":" << wrong;
}

class BadDays {
 public:
  explicit BadDays(unsigned seed) : weather_(seed), dice_(seed) {
    service_.Put(SignedInAccount());
    service_.set_chunk_size(20);
    service_.server().set_default_reply(std::ref(weather_));
    Join("a");
    Join("b");
  }
  ~BadDays() { service_.set_listener(nullptr); }

  // Another machine signs in.
  void Join(const std::string& name) {
    auto device = std::make_unique<Device>(name, dice_.NewSeed(), &service_, &errands_, &promises_);
    service_.set_listener(nullptr);
    devices_.push_back(std::move(device));
    service_.set_listener([this](const proto::api::SyncerResponse& push) { HearUpload(push); });
  }

  void Storm() {
    weather_.calm = false;
    const int last_step = steps_ + kStepsPerStorm * static_cast<int>(devices_.size());
    int step_of_loss = last_step - dice_.Draw(last_step - steps_);
    std::vector<std::jthread> lives;
    for (const auto& device : devices_) {
      lives.emplace_back([this, device = device.get()] {
        for (int i = 0; i < kStepsPerStorm; ++i, ++steps_) device->Step();
      });
    }
    // Time flies, now and then back, and what hangs goes on after a while.
    Dice ticks(dice_.NewSeed());
    while (steps_ < last_step) {
      clock_.Advance(ticks.OneIn(200) ? -3'600'000'000 : ticks.Draw(200'000));
      if (ticks.OneIn(16)) service_.server().Release();
      if (steps_ >= step_of_loss) {
        step_of_loss = last_step + 1;
        LoseARoot(&ticks);
      }
      errands_.RunWaiting();
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }

  void Calm() {
    weather_.calm = true;
    service_.server().Release();
    const bool update_inbox = dice_.OneIn(2);
    for (const auto& device : devices_) device->WakeUp(update_inbox);
    EXPECT_TRUE(WaitUntil([&] {
      if (InStep()) return true;
      LetTimePass();
      return false;
    }));
  }

  void Check() {
    const int uploads = uploads_;
    LetTimePass();
    const Payload at_service = service_.Contents();
    const Ids lost = promises_.WithTempIds(lost_root_ids_);
    for (const auto& device : devices_) {
      ExpectNothing("the replica", DifferenceFromService(*device, at_service, lost));
      // It hears of a change after that is stored.
      std::string stale;
      WaitUntil([&] { return (stale = StaleInWindow(*device, lost)).empty(); });
      ExpectNothing("the window", stale);
      ExpectNothing("what is derived", WronglyDerived(*device, lost));
    }
    ExpectNothing("what was promised", promises_.Broken(at_service, lost));
    Ids temp_ids;
    ForEachRecord(at_service, [&](const Object& object) {
      const std::string temp_id = Type::Get(object)->temp_id(object);
      EXPECT_TRUE(temp_id.empty() || temp_ids.insert(temp_id).second) << "twice: " << temp_id;
    });
    EXPECT_EQ(uploads_, uploads) << "uploads go on";
  }

  int steps() const { return steps_; }
  int uploads() const { return uploads_; }

 private:
  void HearUpload(proto::api::SyncerResponse push) {
    promises_.NoteArrival(push.payloads());
    // What is large is only named, to be downloaded.
    if (++uploads_ % 4 == 0) {
      push.add_resources()->set_url(service_.AddBulkPayload(push.payloads()));
      push.clear_payloads();
    }
    for (const auto& device : devices_) device->Push(push);
  }

  void LoseARoot(Dice* dice) {
    const Payload contents = service_.Contents();
    std::vector<std::string> ids;
    for (const Thread& thread : contents.threads()) ids.push_back(thread.id());
    for (const Folder& folder : contents.folders()) {
      if (folder.folder_class() == proto::folders::FolderEnum::STANDARD) ids.push_back(folder.id());
    }
    if (ids.empty()) return;
    std::sort(ids.begin(), ids.end());  // as the users see them, so that it hits their favourites
    const std::string& root_id = ids[dice->DrawFavourite(ids.size())];
    lost_root_ids_.insert(root_id);
    const proto::api::SyncerResponse push = service_.Remove(root_id);
    for (const auto& device : devices_) device->Push(push);
  }

  // All against one reading: an upload may land between two devices, and leave the first behind.
  bool InStep() {
    const uint64_t checksum = service_.Put(Payload()).compound_recipe3_checksum();
    return std::ranges::all_of(
        devices_, [&](const auto& device) { return IsInStep(*device, checksum, lost_root_ids_); });
  }

  // The checksums are left alone for five minutes after a match.
  void LetTimePass() {
    clock_.Advance(301'000'000);
    for (const auto& device : devices_) device->WakeUp(false);
  }

  SettableClock clock_;
  Weather weather_;
  Dice dice_;
  Errands errands_;
  Promises promises_;
  std::atomic<int> steps_ = 0;
  std::atomic<int> uploads_ = 0;
  Ids lost_root_ids_;
  LoopbackService service_;
  std::vector<std::unique_ptr<Device>> devices_;
};

TEST(BadDaysThreadsTest, WhatAWindowWasToldIsSavedIsNeverLost) {
  const int seed = Setting("SEED", 1);
  const int rounds = Setting("ROUNDS", 10);
  std::cout << "SEED=" << seed << " ROUNDS=" << rounds << std::endl;
  BadDays days(seed);
  for (int round = 1; round <= rounds && !HasFailure(); ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    if (round == rounds) days.Join("c");
    days.Storm();
    days.Calm();
    days.Check();
  }
  std::cout << days.steps() << " steps, " << days.uploads() << " uploads" << std::endl;
}

}  // namespace
}  // namespace syncer::testing
