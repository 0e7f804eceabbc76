/*
 * Checks a device that has calmed down against the service, against what its window shows, and
 * against what its own stored objects imply. The first check is a quick yes or no that can be
 * asked repeatedly while waiting; the others explain a difference in text. Objects become texts by
 * id, lists become texts by key, and one comparison serves both. What has to rebuild or delete
 * works on a copy of the store.
 */
#include "whole_system/checks.h"

#include <leveldb/write_batch.h>

#include "syncer/core/checksum/checksum.h"
#include "syncer/core/store/field_marks.h"
#include "syncer/core/store/keys.h"
#include "syncer/core/store/records.h"
#include "syncer/core/types/type.h"
#include "testing/test_database.h"

namespace syncer::testing {
namespace {

// Without what a client keeps for itself, and what a handler only shows ahead of the service.
Texts SharedFields(const Payload& payload, const Ids& lost_root_ids) {
  Texts texts;
  ForEachRecord(payload, [&](const Object& object) {
    if (lost_root_ids.contains(RootOf(object))) return;
    const std::unique_ptr<Object> shared(object.New());
    shared->CopyFrom(object);
    ClearClientFields(shared.get());
    if (auto* const thread = dynamic_cast<Thread*>(shared.get())) {
      thread->clear_starred();
      thread->mutable_inbox_record()->clear_effective_title();
    }
    texts[IdOf(object)] += shared->ShortDebugString();  // so that one held twice shows
  });
  return texts;
}

Texts ListEntries(leveldb::DB* db) {
  Texts entries;
  ScanPrefix(db, kIndexPrefix, [&](const leveldb::Slice& entry, const leveldb::Slice&) {
    // The key serves as name and as text, so lists can differ only by an extra or a missing entry;
    // the stored value isn't compared.
    entries[entry.ToString()] = entry.ToString();
    return true;
  });
  return entries;
}

void CopyStore(leveldb::DB* from, leveldb::DB* to) {
  leveldb::WriteBatch batch;
  ScanPrefix(from, "", [&](const leveldb::Slice& key, const leveldb::Slice& value) {
    batch.Put(key, value);
    return true;
  });
  CHECK(to->Write(leveldb::WriteOptions(), &batch).ok());
}

// What the service refused has no checksum, and is to have none.
void DeleteRefused(leveldb::DB* db, const Ids& lost_root_ids) {
  leveldb::WriteBatch batch;
  ForEachObject(ReadReplica(db), [&](const std::string& id, const Type& type, const Object& one) {
    // An edit of an older version lowers the sequence, even to 0, but leaves the checksum.
    const bool never_saved = type.sequence(one) == 0 && type.part_checksum(one) == 0;
    if (never_saved && lost_root_ids.contains(RootOf(one))) batch.Delete(ObjectKey(id));
    return true;
  });
  for (const std::string& root_id : lost_root_ids) {
    ScanPrefix(db, ChunkKeyPrefix(root_id), [&](const auto& row_id, const auto& value) {
      CellChunk chunk;
      ParseRecord(row_id, value, &chunk);
      // The scan gives the key without its prefix, so the whole key is put together again. A row
      // counts as refused when its sum is 0.
      if (SumRow(chunk.rows(0)).checksum == 0) batch.Delete(ChunkKey(root_id, row_id));
      return true;
    });
  }
  CHECK(db->Write(leveldb::WriteOptions(), &batch).ok());
}

}  // namespace

bool IsInStep(const Device& device, uint64_t service_checksum, const Ids& lost_root_ids) {
  if (device.window()->Call<calls::DatabaseIsDirty>(calls::DATABASE_IS_DIRTY, {})->is_dirty()) {
    return false;
  }
  Checksum checksum(device.disk());
  // The replica may still hold these roots while the service's sum no longer has them, so without
  // this line the two might never match.
  checksum.AddDestroyedRootIds({lost_root_ids.begin(), lost_root_ids.end()});
  return checksum.CombinedRootChecksum() == service_checksum;
}

std::string DifferenceFromService(const Device& device, const Payload& at_service,
                                  const Ids& lost_root_ids) {
  // Only the device's side leaves the lost roots out. The service has removed them already; one
  // that it still held would show as missing.
  return Difference(SharedFields(ReadReplica(device.disk()), lost_root_ids),
                    SharedFields(at_service, {}));
}

std::string StaleInWindow(const Device& device, const Ids& lost_root_ids) {
  // A change may still be on its way to the window, so a text from here is an error only if it
  // stays when asked again.
  device.picture()->LoadObjects();
  device.picture()->LoadLists();
  return device.picture()->DifferenceFrom(device.FreshPicture().get(), lost_root_ids) +
         (device.warns_of_unsaved_edits() ? "\nit warns of unsaved edits" : "");
}

std::string WronglyDerived(const Device& device, const Ids& lost_root_ids) {
  TestDatabase copy;
  CopyStore(device.disk(), copy.db);
  // The stored lists must be read before the rebuild replaces them in the copy. The refused
  // objects are deleted only after both readings, or their entries would show as extra.
  const Texts stored = ListEntries(copy.db);
  Changes changes(Changes::kLocalStep);
  CHECK(copy->RebuildIndexes(&changes));
  const std::string lines = Difference(stored, ListEntries(copy.db));
  DeleteRefused(copy.db, lost_root_ids);
  return lines + (copy->VerifyChecksums(nullptr, "") ? "" : "\nthe checksums: see the log");
}

}  // namespace syncer::testing
