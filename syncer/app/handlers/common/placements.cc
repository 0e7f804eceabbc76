#include "syncer/app/handlers/common/placements.h"

#include "syncer/app/handlers/common/new_records.h"
#include "syncer/core/base/order.h"
#include "syncer/core/store/list_names.h"

namespace syncer {

std::string NewFolderObjectPosition(ReplicaReader* reader, const std::string& folder_id,
                                    bool at_end) {
  std::string neighbour;
  reader->Walk<FolderObject>(lists::kEntriesOfFolder + reader->RealId(folder_id),
                             at_end ? ListEnd::kLast : ListEnd::kFirst,
                             [&](const FolderObject& entry) {
                               neighbour = entry.position();
                               return false;
                             });
  return at_end ? Order::Generate("", neighbour) : Order::Generate(neighbour, "");
}

FolderObject* AddPlacement(LocalEdit* edit, const std::string& folder_id,
                           const std::string& object_id, bool at_end) {
  FolderObject* const entry =
      edit->Add(CreateFolderObject(edit->RealId(folder_id), edit->RealId(object_id)));
  if (entry != nullptr) entry->set_position(NewFolderObjectPosition(edit, folder_id, at_end));
  return entry;
}

std::vector<FolderObject*> ReadPlacements(LocalEdit* edit, const std::string& object_id) {
  return edit->ReadList<FolderObject>(lists::kEntriesForObject + edit->RealId(object_id));
}

void RemovePlacement(LocalEdit* edit, FolderObject* entry) {
  entry->set_position("");
  edit->Mark(entry, FolderObject::kPositionFieldNumber);
  RemovePlacementKeepingPosition(edit, entry);
}

void RemovePlacementKeepingPosition(LocalEdit* edit, FolderObject* entry) {
  entry->set_deleted(true);
  edit->Mark(entry, FolderObject::kDeletedFieldNumber);
}

bool DeleteFolderObjectsForObject(LocalEdit* edit, const std::string& object_id,
                                  const std::string& deletion_id) {
  for (FolderObject* const entry : ReadPlacements(edit, object_id)) {
    RemovePlacement(edit, entry);
    if (!deletion_id.empty()) entry->set_deletion_id(deletion_id);
  }
  return edit->Commit();
}

}  // namespace syncer
