/*
 * Replaces a manifest parcel's wire bytes with PbLite text in place.
 */
#include "syncer/core/store/resource_manifest.h"

#include "syncer.pb.h"
#include "syncer/core/base/log.h"

namespace syncer {

void ConvertResourceManifestParcel(Parcel* parcel) {
  if (parcel->type() != Parcel::ELEMENT_RESOURCE_MANIFEST) return;
  ElementResourceManifest manifest;
  // Parsing copies the data into manifest, so the text may overwrite its source.
  if (!manifest.ParseFromString(parcel->data()) ||
      !manifest.SerializePartialToPbLiteString(parcel->mutable_data())) {
    LOG(ERROR) << "Could not parse manifest for " << parcel->key();
    parcel->clear_data();
  }
}

}  // namespace syncer
