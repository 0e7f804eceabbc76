/*
 * Keeps parcels in three kinds of records: requests to download, manifests pending processing, and
 * finished data. Methods that are handed a batch only add to it, and their caller holds the lock
 * and commits. Within a write state, DereferenceParcel collects keys, AddParcelDownload takes back
 * those still wanted, and DeleteDereferencedParcels finally deletes the rest, so it has to be
 * called last. A pending parcel enters through AddPendingParcel and leaves through
 * FinalizeParcels, which moves the processed result to the data records. Versions are compared by
 * the ParcelType, whose Compare is true when its first argument is the older one.
 */
#include <google/protobuf/message.h>
#include <leveldb/write_batch.h>

#include "syncer/core/base/log.h"
#include "syncer/core/store/changes.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/parcel_type.h"
#include "syncer/core/store/records.h"
#include "syncer/core/store/storage.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

// Writes a stored manifest again in today's schema; deletes one that can't be read.
void MigrateResourceParcel(const std::string& parcel_key, Parcel* parcel,
                           leveldb::WriteBatch* batch) {
  ElementResourceManifest manifest;
  // The partial calls accept a manifest that lacks required fields, so only bytes that can't be
  // decoded cost the parcel its record.
  if (!manifest.ParsePartialFromString(parcel->data())) {
    LOG(ERROR) << "Failed to deserialize resource manifest parcel (" << parcel->key()
               << ") when migrating; deleting parcel";
    batch->Delete(parcel_key);
    return;
  }
  manifest.SerializePartialToString(parcel->mutable_data());
  PutRecord(batch, parcel_key, *parcel);
}

}  // namespace

// Asks for a version unless the stored one is at least as new: with 5 stored, asking for 5 does
// nothing, while asking for 6 adds a request. Needs a write state.
void Storage::AddParcelDownload(leveldb::WriteBatch* batch, Parcel_Type type,
                                const std::string& key, const std::string& version) {
  CHECK(write_state_ != nullptr);
  // Done before any return, because a parcel that needs no download is still in use and must not
  // be deleted.
  write_state_->dereferenced_parcels_.erase({type, key});
  const std::unique_ptr<ParcelType> order = ParcelType::Get(type);
  if (order == nullptr) return;
  Parcel stored;
  const bool is_stored = ReadParcel(type, &stored, key);
  if (is_stored && !order->Compare(stored.version(), version)) return;

  Parcel request;
  request.set_type(type);
  request.set_key(key);
  request.set_version(version);
  if (is_stored) request.set_hash(stored.hash());
  // The version is part of the key, so requests for different versions of one parcel are separate
  // records.
  PutRecord(batch, ParcelDownloadKey(type, key, version), request);
  write_state_->wake_parcels_loop_ = true;
}

void Storage::RemoveParcelDownloads(leveldb::WriteBatch* batch, Parcel_Type type,
                                    const std::string& key, const std::string& version) {
  const std::unique_ptr<ParcelType> order = ParcelType::Get(type);
  if (order == nullptr) return;
  const std::string prefix = ParcelDownloadKey(type, key, "");
  // Sees what is in the database, not what the batch already holds: a request added to the same
  // batch is not found here.
  ScanPrefix(db_, prefix, [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
    Parcel request;
    ParseRecord(prefix, value, &request);
    // An empty version removes every request for the key. Otherwise a request newer than the given
    // version is kept.
    if (version.empty() || !order->Compare(version, request.version())) {
      batch->Delete(prefix + rest.ToString());
    }
    return true;
  });
}

// Only notes the key and leaves the batch alone, so that a later AddParcelDownload can still undo
// it.
void Storage::DereferenceParcel(leveldb::WriteBatch*, Parcel_Type type, const std::string& key) {
  CHECK(write_state_ != nullptr);
  write_state_->dereferenced_parcels_.emplace(type, key);
}

void Storage::DeleteDereferencedParcels(leveldb::WriteBatch* batch) {
  CHECK(write_state_ != nullptr);
  for (const auto& [type, key] : write_state_->dereferenced_parcels_) {
    batch->Delete(ParcelKey(type, key));
    RemoveParcelDownloads(batch, type, key, "");
  }
  // The same write state may serve several objects in turn, and the next one must not delete these
  // keys again.
  write_state_->dereferenced_parcels_.clear();
}

// Returns false only for trouble with the database. True doesn't mean that the parcel was added:
// with 10 pending, version 9 is passed over and the result is still true.
bool Storage::AddPendingParcel(const Parcel& parcel, leveldb::WriteBatch* batch, Changes* changes) {
  const std::unique_ptr<ParcelType> order = ParcelType::Get(parcel.type());
  if (order == nullptr) return true;
  const std::string pending_key = ParcelPendingKey(parcel.type(), parcel.key());
  // Both records count: a version that is already processed must not be queued again, nor may an
  // older one replace what is waiting.
  for (const std::string& key : {ParcelKey(parcel.type(), parcel.key()), pending_key}) {
    Parcel stored;
    const leveldb::Status status = ReadRecord(db_, key, &stored);
    if (ReadFailed(status)) return CheckWriteStatus(status, changes);
    if (status.ok() && !order->Compare(stored.version(), parcel.version())) return true;
  }
  PutRecord(batch, pending_key, parcel);
  changes->AddPendingParcel(parcel.type());
  return true;
}

bool Storage::RequestParcelDownloads(const std::set<std::pair<Parcel_Type, std::string>>& parcels,
                                     const std::string& version) {
  leveldb::WriteBatch batch;
  const Lock lock(&mutex_);
  const WriteState state(this);
  // All requests go into one batch, so they are stored together or not at all.
  for (const auto& [type, key] : parcels) AddParcelDownload(&batch, type, key, version);
  return Commit(&batch, nullptr);
}

bool Storage::RequestDocumentParcels(Changes* changes) {
  leveldb::WriteBatch batch;
  const Lock lock(&mutex_);
  const WriteState state(this);
  const std::unique_ptr<Type> type = Type::Get(proto::id::DOCUMENT);
  const leveldb::Status status =
      ReadType(proto::id::DOCUMENT, [&](const leveldb::Slice&, const Object& document) {
        type->UpdateParcels(&batch, this, document, false, changes);
      });
  // If the scan stopped early, the batch is dropped and no request from the documents already seen
  // is stored.
  return CheckWriteStatus(status, changes) && Commit(&batch, changes);
}

// Takes the processed parcel, which is what gets stored; the pending record serves only to check
// the version. False can mean a failure, but also that there was nothing to finalize.
bool Storage::FinalizeParcels(const Parcel& parcel, Changes* changes) {
  const std::unique_ptr<ParcelType> order = ParcelType::Get(parcel.type());
  if (order == nullptr) return false;
  leveldb::WriteBatch batch;
  const Lock lock(&mutex_);
  Parcel stored;
  const std::string pending_key = ParcelPendingKey(parcel.type(), parcel.key());
  leveldb::Status status = ReadRecord(db_, pending_key, &stored);
  if (ReadFailed(status)) return CheckWriteStatus(status, changes);
  // A newer one that arrived meanwhile waits for the next pass.
  if (status.IsNotFound() || stored.version() != parcel.version()) return false;
  batch.Delete(pending_key);
  status = ReadRecord(db_, ParcelKey(parcel.type(), parcel.key()), &stored);
  if (ReadFailed(status)) return CheckWriteStatus(status, changes);
  // With 12 already stored, a processed 11 is dropped, but its pending record still goes. Deletion
  // and new data share a batch, so the parcel can't be lost between the two.
  if (status.IsNotFound() || order->Compare(stored.version(), parcel.version())) {
    PutRecord(&batch, ParcelKey(parcel.type(), parcel.key()), parcel);
    changes->AddParcel(parcel);
  }
  return Commit(&batch, changes);
}

// Appends to what the caller already has. False covers both no records and a failed scan, and
// after a failure the partial results are taken off again.
bool Storage::ReadParcels(const std::string& key_prefix, std::vector<Parcel>* out) {
  const Lock lock(&mutex_);
  const size_t size_before = out->size();
  const leveldb::Status status =
      ScanPrefix(db_, key_prefix, [&](const leveldb::Slice&, const leveldb::Slice& value) {
        ParseRecord(key_prefix, value, &out->emplace_back());
        return true;
      });
  if (!status.ok()) {
    LOG(ERROR) << "SYNCER Failed to read " << key_prefix << ": " << status.ToString();
    out->resize(size_before);
  }
  return out->size() > size_before;
}

bool Storage::ReadParcelDownloads(google::protobuf::RepeatedPtrField<Parcel>* out) {
  std::vector<Parcel> parcels;
  const bool found = ReadParcels(kParcelDownloadPrefix, &parcels);
  // Replaces what was in the output, unlike the other readers, which append.
  out->Assign(parcels.begin(), parcels.end());
  return found;
}

bool Storage::ReadPendingParcels(std::vector<Parcel>* out) {
  return ReadParcels(kParcelPendingPrefix, out);
}

bool Storage::ReadDataParcels(Parcel_Type type, std::vector<Parcel>* out) {
  // An empty key leaves just the part that all parcels of the type share, which serves as the
  // prefix.
  return ReadParcels(ParcelKey(type, ""), out);
}

bool Storage::MigrateResourceParcels() {
  // Pending and finished manifests share one batch, so a failed scan of either leaves both as they
  // were.
  leveldb::WriteBatch batch;
  const Lock lock(&mutex_);
  for (const std::string& prefix : {ParcelPendingKey(Parcel::ELEMENT_RESOURCE_MANIFEST, ""),
                                    ParcelKey(Parcel::ELEMENT_RESOURCE_MANIFEST, "")}) {
    const leveldb::Status status =
        ScanPrefix(db_, prefix, [&](const leveldb::Slice& rest, const leveldb::Slice& value) {
          const std::string key = prefix + rest.ToString();
          Parcel parcel;
          ParseRecord(key, value, &parcel);
          MigrateResourceParcel(key, &parcel, &batch);
          return true;
        });
    // What wasn't seen must be migrated at the next start.
    if (!CheckWriteStatus(status, nullptr)) return false;
  }
  return Commit(&batch, nullptr);
}

}  // namespace syncer
