#ifndef SYNCER_CORE_STORE_RESOURCE_MANIFEST_H_
#define SYNCER_CORE_STORE_RESOURCE_MANIFEST_H_

namespace syncer {

class Parcel;

// An element's manifest is stored in the wire format, but the user interface reads PbLite text.
// This rewrites the data of a manifest parcel for it, and leaves other parcels alone. A manifest
// that can't be parsed, or has no text, is logged and leaves the parcel without data.
void ConvertResourceManifestParcel(Parcel* parcel);

}  // namespace syncer

#endif  // SYNCER_CORE_STORE_RESOURCE_MANIFEST_H_
