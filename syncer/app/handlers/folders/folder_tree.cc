/*
 * Finds out how folders nest by reading records one at a time. IsWithinFolder climbs breadth first
 * from a folder, and FindListedEntry searches one folder's list. Both resolve ids before comparing
 * them, as a replaced id would never equal the real one.
 */
#include "syncer/app/handlers/folders/folder_tree.h"

#include <queue>
#include <set>

#include "syncer/core/base/id.h"
#include "syncer/core/store/list_names.h"

namespace syncer {

bool IsFolderId(const std::string& id) { return ID::Type(id) == proto::id::FOLDER; }

bool IsWithinFolder(ReplicaReader* reader, const std::string& folder_id,
                    const std::string& ancestor_id) {
  const std::string wanted_id = reader->RealId(ancestor_id);
  std::set<std::string> visited;
  for (std::queue<std::string> waiting({folder_id}); !waiting.empty(); waiting.pop()) {
    const std::string id = reader->RealId(waiting.front());
    if (id == wanted_id) return true;
    // Without this, two folders that are each other's parent would refill the queue forever.
    if (!visited.insert(id).second) continue;
    const std::optional<Folder> folder = reader->Get<Folder>(id);
    // A folder that is not stored ends only this branch; others may still be waiting.
    if (!folder) continue;
    waiting.push(folder->parent_id());
    if (folder->folder_class() != proto::folders::FolderEnum::COLLECTION) continue;
    for (const FolderObject& entry : reader->GetList<FolderObject>(lists::kEntriesForObject + id)) {
      waiting.push(entry.folder_id());
    }
  }
  return false;
}

std::optional<FolderObject> FindListedEntry(ReplicaReader* reader, const std::string& folder_id,
                                            const std::string& object_id) {
  const std::string wanted_id = reader->RealId(object_id);
  return reader->Find<FolderObject>(
      lists::kEntriesOfFolder + reader->RealId(folder_id), ListEnd::kFirst,
      [&](const FolderObject& entry) { return entry.object_id() == wanted_id; });
}

}  // namespace syncer
