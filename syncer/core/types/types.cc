/*
 * Marks a thread's root id after its checksum update, queues or drops a document's thumbnail, and
 * gives the root ids and part checksums that differ from the shared ones.
 */
#include "syncer/core/types/types.h"

#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/storage.h"

namespace syncer::types {

bool Thread::UpdateChecksums(leveldb::WriteBatch* batch, const Object& object,
                             Checksum* checksum) const {
  // A failed update stops here, so the root id isn't marked on top of it.
  if (!checksum->Update(batch, *this, object)) return false;
  const syncer::Thread& thread = Cast(object);
  if (thread.force_root_id_has_checksummed()) checksum->MarkRootIdChecksummed(thread.id(), batch);
  return true;
}

void Document::UpdateParcels(leveldb::WriteBatch* batch, Storage* storage, const Object& object,
                             bool remove, Changes*) const {
  if (!storage->thumbnail_parcels_enabled()) return;
  const syncer::Document& document = Cast(object);
  if (remove) {
    // Removal drops the reference even for a temporary id; the test for one guards the download
    // alone.
    storage->DereferenceParcel(batch, Parcel::THUMBNAIL, document.id());
  } else if (!document.deleted() && !ID::IsTempId(document.id())) {
    // The update time goes along as text, so a document updated at 1700 asks with "1700".
    storage->AddParcelDownload(batch, Parcel::THUMBNAIL, document.id(),
                               std::to_string(document.updated_usec()));
  }
}

std::string Section::root_id(const Object& object) const { return Cast(object).thread_id(); }

uint64_t Section::part_checksum(const Object& object) const {
  return Cast(object).is_antimatter_section() ? 0 : Cast(object).part_checksum();
}

std::string CellSection::root_id(const Object& object) const {
  LOG(WARN) << "root_id should not be called on cell section " << Cast(object).id();
  return "";
}

}  // namespace syncer::types
