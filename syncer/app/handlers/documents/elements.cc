/*
 * Answers the calls about embedded elements: the page and policy of a frame, the path of a
 * resource file, and a report for debugging. The manifests come from parcels in the database, and
 * the files from the application, which may be null. For a frame, the stored manifest is parsed
 * and handed to the functions of element_frame.h. The only state kept here between calls is the
 * version of the element API, guarded by the mutex.
 */
#include <vector>

#include "syncer/app/application.h"
#include "syncer/app/element_resource_store.h"
#include "syncer/app/handlers/common/replica_reader.h"
#include "syncer/app/handlers/documents/element_frame.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/timestamp.h"
#include "syncer/core/database.h"

namespace syncer {
namespace {

// The manifest gets as much of the parcel's data as can be read, and the parcel keeps none.
void Unpack(Parcel* parcel, ElementResourceManifest* manifest) {
  // The result is ignored on purpose: a damaged manifest is still worth showing in a report. The
  // data may be cleared only after this.
  manifest->ParsePartialFromString(parcel->data());
  parcel->clear_data();
}

}  // namespace

bool Handlers::GetElementFrame(const calls::GetElementFrame::Request& request,
                               calls::GetElementFrame::Response* response, Changes*) {
  std::string version;
  {
    // The same for all frames, so that the web view fetches the element API once in a run.
    const Lock lock(&mutex_);
    if (element_version_.empty()) element_version_ = std::to_string(timestamp());
    // Copied, so that the lock isn't held while the database is read.
    version = element_version_;
  }

  const std::string& id = request.element_config_id();
  Parcel parcel;
  ElementResourceManifest manifest;
  // The checks run in this order and stop at the first that fails. Unlike in Unpack, the manifest
  // must parse as a whole, since a policy made from half of it would be wrong.
  if (!ReplicaReader(database_).Get<ElementConfig>(id, TempIds::kDontFollow) ||
      !database_->ReadParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, id, &parcel) ||
      !manifest.ParseFromString(parcel.data())) {
    return false;
  }
  response->set_html(ElementFrameHtml(request, manifest, version));
  response->set_csp(ElementFramePolicy(request, manifest));
  return true;
}

bool Handlers::GetElementResourceFilePath(const calls::GetElementResourceFilePath::Request& request,
                                          calls::GetElementResourceFilePath::Response* response,
                                          Changes*) {
  return application_ != nullptr &&
         application_->GetResourceFilePath(request.element_config_id(), request.version(),
                                           request.path(), response->mutable_file_path());
}

bool Handlers::DebugElementConfig(const calls::DebugElementConfig::Request& request,
                                  calls::DebugElementConfig::Response* response, Changes*) {
  const std::string& id = request.element_config_id();
  // A missing parcel isn't an error. The answer then has an empty parcel, because mutable_parcel()
  // has already created it, and no manifest.
  if (database_->ReadParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, id, response->mutable_parcel()))
    Unpack(response->mutable_parcel(), response->mutable_manifest());

  std::vector<Parcel> pending;
  database_->ReadPendingParcels(&pending);
  // If several pending parcels have this key, the last one read stays in the answer.
  for (const Parcel& parcel : pending) {
    if (parcel.key() != id) continue;
    *response->mutable_pending_parcel() = parcel;
    Unpack(response->mutable_pending_parcel(), response->mutable_pending_manifest());
  }

  // Only the hashes need the application, so the answer counts without them.
  if (application_ == nullptr) return true;
  const ElementResourceStore& store = *application_->element_resource_store();
  ElementResourceStore::Hashes hashes;
  store.GetHashes(id, &hashes);
  for (const auto& [resource, hash] : hashes) {
    calls::DebugElementConfig::Response::ResourceHash* const entry =
        response->add_resource_hashes();
    entry->set_path(resource);
    entry->set_hash(hash);
    // A hash may be known before its file is here, so the file is looked for separately.
    entry->set_file_exists(store.ResourceFileExists(id, hash));
  }
  return true;
}

}  // namespace syncer
