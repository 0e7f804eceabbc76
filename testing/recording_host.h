/*
 * Collects what a host is told, so that it can be read back while calls still come in. Each
 * override appends its argument to a list in heard_ under mutex_, so calls may come on several
 * threads. Order is kept within one kind of call but not between kinds.
 */
#ifndef TESTING_RECORDING_HOST_H_
#define TESTING_RECORDING_HOST_H_

#include <vector>

#include "syncer/app/delegate.h"
#include "syncer/core/base/mutex.h"
#include "syncer/core/store/changes.h"

namespace syncer::testing {

// Remembers what the engine told its host.
class RecordingHost : public Delegate {
 public:
  // Each in the order of the calls.
  struct Heard {
    std::vector<Changes> changes;
    std::vector<bool> saving;
    std::vector<UnsavedChanges> unsaved;
    std::vector<Notification> notifications;
    std::vector<proto::api::SignOutReason_Code> sign_outs;
  };

  // All so far.
  Heard heard() const {
    const Lock lock(&mutex_);
    // The copy is made before the lock goes, so the caller's lists stay as they were while more
    // calls arrive.
    return heard_;
  }

  void ApplyChanges(const Changes& changes) override {
    const Lock lock(&mutex_);
    heard_.changes.push_back(changes);
  }
  void ClientShouldSignOut(proto::api::SignOutReason_Code reason) override {
    const Lock lock(&mutex_);
    heard_.sign_outs.push_back(reason);
  }
  void SavingPayloadsChanged(bool saving) override {
    const Lock lock(&mutex_);
    heard_.saving.push_back(saving);
  }
  void ShowNotifications(
      const google::protobuf::RepeatedPtrField<Notification>& notifications) override {
    const Lock lock(&mutex_);
    // The notifications of one call are added singly, so the list doesn't tell which came
    // together.
    heard_.notifications.insert(heard_.notifications.end(), notifications.begin(),
                                notifications.end());
  }
  void UpdateUnsavedChanges(const UnsavedChanges& unsaved) override {
    const Lock lock(&mutex_);
    heard_.unsaved.push_back(unsaved);
  }

 private:
  mutable Mutex mutex_;
  Heard heard_;
};

}  // namespace syncer::testing

#endif  // TESTING_RECORDING_HOST_H_
