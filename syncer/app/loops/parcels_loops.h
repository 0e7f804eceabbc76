#ifndef SYNCER_APP_LOOPS_PARCELS_LOOPS_H_
#define SYNCER_APP_LOOPS_PARCELS_LOOPS_H_

#include <string>

#include "syncer/app/loops/loop.h"

namespace syncer {

class API;
class Database;
class Delegate;
class ElementResourceStore;
class Parcel;

// Fetches the parcels that stored objects refer to.
class ParcelsLoop final : public Loop {
 public:
  ParcelsLoop(API* api, Database* database, Delegate* delegate)
      : api_(api), database_(database), delegate_(delegate) {}
  ~ParcelsLoop() override { Stop(); }

 private:
  void ExecuteUpdate() override;
  std::string Name() const override { return "ParcelsLoop"; }

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
};

// Fetches the files that received manifests name, and then puts the manifests to use.
class PendingParcelsLoop final : public Loop {
 public:
  PendingParcelsLoop(API* api, Database* database, Delegate* delegate,
                     ElementResourceStore* element_resource_store)
      : api_(api),
        database_(database),
        delegate_(delegate),
        element_resource_store_(element_resource_store) {}
  ~PendingParcelsLoop() override { Stop(); }

 private:
  void ExecuteUpdate() override;
  std::string Name() const override { return "PendingParcelsLoop"; }

  // False when the parcel must wait for another try.
  bool ProcessParcel(Parcel* parcel);
  // True when every file of the manifest is here. Turns a manifest in text form into the stored
  // form.
  bool ProcessResourceManifestParcel(Parcel* parcel);

  API* const api_;
  Database* const database_;
  Delegate* const delegate_;
  ElementResourceStore* const element_resource_store_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOOPS_PARCELS_LOOPS_H_
