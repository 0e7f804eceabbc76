/*
 * Brings in parcels in two steps, each a loop of its own. ParcelsLoop asks the service for the
 * downloads that the database lists and applies the answer. PendingParcelsLoop takes the parcels
 * that the database holds as pending, downloads the files that their manifests name, and finalizes
 * a parcel once its files are there. Both go on at once after progress and wait when there is
 * nothing to do or something failed.
 */
#include "syncer/app/loops/parcels_loops.h"

#include <map>
#include <vector>

#include "syncer/app/delegate.h"
#include "syncer/app/element_resource_store.h"
#include "syncer/app/loops/apply.h"
#include "syncer/app/service/api.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"

namespace syncer {

void ParcelsLoop::ExecuteUpdate() {
  proto::api::GetParcelsRequest request;
  if (!database_->ReadParcelDownloads(&request)) {
    ScheduleAgain(60.0);
    return;
  }
  proto::api::SyncerResponse response;
  if (!api_->GetParcels(request, &response) ||
      !ApplyAndReport(database_, delegate_, response, Source::GET_PARCELS)) {
    ScheduleAgain(10.0);
    return;
  }
  // An answer that leaves the list as it was would be asked for again without end.
  proto::api::GetParcelsRequest left;
  database_->ReadParcelDownloads(&left);
  const bool unchanged = left.SerializeAsString() == request.SerializeAsString();
  ScheduleAgain(unchanged ? 10.0 : 0.0);
}

void PendingParcelsLoop::ExecuteUpdate() {
  if (!element_resource_store_->Initialize()) return;
  std::vector<Parcel> parcels;
  if (!database_->ReadPendingParcels(&parcels)) {
    ScheduleAgain(60.0);
    return;
  }
  bool all_done = true;
  // ProcessParcel stands to the left of &&, so it runs for each parcel, also after one has failed.
  for (Parcel& parcel : parcels) all_done = ProcessParcel(&parcel) && all_done;
  ScheduleAgain(all_done ? 0.0 : 60.0);
}

bool PendingParcelsLoop::ProcessParcel(Parcel* parcel) {
  if (parcel->type() != Parcel::ELEMENT_RESOURCE_MANIFEST) {
    LOG(ERROR) << "Found pending parcel of unexpected type: " << static_cast<int>(parcel->type())
               << " key: " << parcel->key();
    return false;
  }
  if (!ProcessResourceManifestParcel(parcel)) return false;
  Changes changes(Changes::kServiceAnswer);
  // False alone doesn't make the parcel wait: the result below depends on the write error only.
  if (database_->FinalizeParcels(*parcel, &changes)) {
    changes.Log(Source::FINALIZE_PARCELS);
    delegate_->ApplyChanges(changes);
  }
  // A newer version may have come meanwhile: it has its turn in the next pass.
  return !changes.leveldb_write_error();
}

bool PendingParcelsLoop::ProcessResourceManifestParcel(Parcel* parcel) {
  std::map<std::string, std::map<std::string, std::string>> hashes_by_element;
  // A reference into the map: what ExtractHashes fills in here is what MergeHashes gets.
  auto& hashes = hashes_by_element[parcel->key()];
  if (!element_resource_store_->ExtractHashes(*parcel, &hashes)) {
    ElementResourceManifest manifest;
    if (!manifest.ParsePartialFromPbLiteString(parcel->data())) return false;
    LOG(ERROR) << "Found pending parcel key: " << parcel->key()
               << " with PbLite data; attempting to reserialize";
    // Changes the caller's parcel, so FinalizeParcels gets the new form too.
    parcel->set_data(manifest.SerializePartialAsString());
    if (!element_resource_store_->ExtractHashes(*parcel, &hashes)) return false;
  }
  element_resource_store_->MergeHashes(hashes_by_element);

  bool complete = true;
  for (const auto& [resource, hash] : hashes) {
    // A retry fetches only what is still lacking.
    if (element_resource_store_->ResourceFileExists(parcel->key(), hash)) continue;
    api_->CdnDownloadHashToPath(hash,
                                element_resource_store_->GetHashFilePath(parcel->key(), hash));
    // The file on disk decides, not the download's result. A missing file doesn't keep the others
    // from being fetched.
    if (!element_resource_store_->ResourceFileExists(parcel->key(), hash)) complete = false;
  }
  return complete;
}

}  // namespace syncer
