#ifndef SYNCER_APP_HANDLERS_COMMON_PLACEMENTS_H_
#define SYNCER_APP_HANDLERS_COMMON_PLACEMENTS_H_

#include <string>
#include <vector>

#include "syncer.pb.h"
#include "syncer/app/handlers/common/local_edit.h"

// A placement is a FolderObject: the entry by which a folder holds a thread, a folder or a contact.
// A folder lists its entries highest position first. All ids here may be replaced ones.
namespace syncer {

// A position before, or behind, all that the store lists in the folder.
std::string NewFolderObjectPosition(ReplicaReader* reader, const std::string& folder_id,
                                    bool at_end);

// Adds an entry with such a position. Null where no folder can hold that kind of object.
FolderObject* AddPlacement(LocalEdit* edit, const std::string& folder_id,
                           const std::string& object_id, bool at_end);

// The object's entries in all folders.
std::vector<FolderObject*> ReadPlacements(LocalEdit* edit, const std::string& object_id);

// Deletes an entry. The first empties its position too; the service sees which of the two it was.
void RemovePlacement(LocalEdit* edit, FolderObject* entry);
void RemovePlacementKeepingPosition(LocalEdit* edit, FolderObject* entry);

// Takes the object out of every folder, and commits. The deletion id may be empty.
[[nodiscard]] bool DeleteFolderObjectsForObject(LocalEdit* edit, const std::string& object_id,
                                                const std::string& deletion_id);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_COMMON_PLACEMENTS_H_
