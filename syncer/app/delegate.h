#ifndef SYNCER_APP_DELEGATE_H_
#define SYNCER_APP_DELEGATE_H_

#include "api.pb.h"

namespace syncer {

class Changes;

// What the engine tells its host. Calls come on the thread that raised them, several at once.
class Delegate {
 public:
  virtual ~Delegate() = default;

  // A step was applied that the user interface must see, or that met a write error.
  virtual void ApplyChanges(const Changes& changes) = 0;

  // The service refused the session token.
  virtual void ClientShouldSignOut(proto::api::SignOutReason_Code reason) = 0;

  // Whether local edits are on their way to the service.
  virtual void SavingPayloadsChanged(bool /*saving*/) {}

  virtual void ShowNotifications(
      const google::protobuf::RepeatedPtrField<Notification>& /*notifications*/) {}

  // What keeps failing to upload; an empty record once uploads work again.
  virtual void UpdateUnsavedChanges(const UnsavedChanges& /*unsaved*/) {}
};

}  // namespace syncer

#endif  // SYNCER_APP_DELEGATE_H_
