// Objects and parcels: what all other loads are made of.

#include "syncer/app/handlers/loads/js_syncer_loader.h"

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database.h"
#include "syncer/core/store/resource_manifest.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// How much of the counted loads a mobile user interface gets in one response.
constexpr int kMobileCountLimit = 1000;
constexpr int64_t kMobileBytesLimit = 200000;

// Sections come by the thousand, and only the engine reads these.
void ClearEngineFields(Section* section) {
  section->clear_root_id();
  section->clear_part_checksum();
  section->clear_modality();
  section->clear_is_guest();
}

}  // namespace

JsSyncerLoader::JsSyncerLoader(Database* database, Metrics* metrics,
                               const LoadData::Request* request, LoadData::Response* response)
    : database_(database),
      metrics_(metrics),
      request_(request),
      response_(response),
      reader_(database) {}

// Only loads that are counted, for a mobile user interface, are held to the limits. The others
// neither obey them nor add to them.
const Object* JsSyncerLoader::LoadObject(const std::string& id, bool counted) {
  const proto::id::Type type = ID::Type(id);
  if (type == proto::id::CELL_SECTION) {
    LOG(WARN) << "Cell " << id << " should not be loaded directly.";
    return nullptr;
  }
  // Comes before the limits, so what is in the response already is returned even after they are
  // reached.
  const auto loaded = loaded_objects_.find(id);
  if (loaded != loaded_objects_.end()) return loaded->second;

  const bool limited = counted && request_->mobile();
  // Checked before the read, when the size isn't known: at 199,999 bytes one more record still
  // goes in whole. A refused id isn't remembered, so an uncounted load can fetch it later.
  if (limited && (loaded_count_ >= kMobileCountLimit || loaded_bytes_ >= kMobileBytesLimit)) {
    response_->mutable_followup_request()->add_object_ids(id);
    return nullptr;
  }

  Object* const record = AddObjectForId(response_->mutable_objects(), id);
  if (record == nullptr || !database_->LoadObject(id, record, true)) {
    LOG(WARN) << "Requested object " << id << " was not found.";
  }
  // Must come before the size is taken, or these fields would count against the byte limit.
  if (type == proto::id::SECTION) ClearEngineFields(static_cast<Section*>(record));
  // Nulls and records without fields are kept as well, so the next load of the id neither reads
  // nor logs again. The pointers stay good while the response grows, since a repeated message
  // field doesn't move its elements.
  loaded_objects_.emplace(id, record);
  if (limited) {
    ++loaded_count_;
    if (record != nullptr) loaded_bytes_ += static_cast<int64_t>(record->ByteSizeLong());
  }
  return record;
}

void JsSyncerLoader::LoadThumbnail(const std::string& thread_id) {
  const Thread* const thread = Load<Thread>(thread_id);
  if (thread == nullptr || !thread->has_document_id()) return;
  const std::string& document_id = thread->document_id();
  LoadObject(document_id, false);
  // The parcel is added before the read, so the response has an entry even where nothing is
  // stored. A document with a temporary id isn't noted as missing, since the service can't know
  // that id.
  if (!database_->ReadParcel(Parcel::THUMBNAIL, document_id, response_->add_parcels()) &&
      !ID::IsTempId(document_id)) {
    missing_thumbnails_.push_back(document_id);
  }
}

void JsSyncerLoader::LoadElementResourceManifest(const std::string& element_config_id) {
  LoadObject(element_config_id, false);
  Parcel* const parcel = response_->add_parcels();
  if (database_->ReadParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, element_config_id, parcel)) {
    ConvertResourceManifestParcel(parcel);
  } else {
    missing_manifests_.push_back(element_config_id);
  }
}

// A parcel that isn't stored is reported as missing only under a permanent key; under a temporary
// one the response just keeps the entry added here.
void JsSyncerLoader::LoadParcel(const Parcel& requested, ParcelSet* missing) {
  Parcel* const parcel = response_->add_parcels();
  if (database_->ReadParcel(requested.type(), requested.key(), parcel)) {
    ConvertResourceManifestParcel(parcel);
  } else if (!ID::IsTempId(requested.key())) {
    missing->emplace(requested.type(), requested.key());
  } else if (requested.type() == Parcel::ELEMENT_RESOURCE_MANIFEST) {
    // None will come under this key: an empty one ends the wait.
    ElementResourceManifest().SerializePartialToPbLiteString(parcel->mutable_data());
  }
}

// To be called after the loads, which fill both vectors. These may name a key twice, as when two
// threads' loads share a document; the set keeps it once.
void JsSyncerLoader::GetMissingParcels(ParcelSet* missing) const {
  for (const std::string& key : missing_thumbnails_) missing->emplace(Parcel::THUMBNAIL, key);
  for (const std::string& key : missing_manifests_) {
    missing->emplace(Parcel::ELEMENT_RESOURCE_MANIFEST, key);
  }
}

}  // namespace syncer
