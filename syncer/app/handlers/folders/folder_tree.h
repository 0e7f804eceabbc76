#ifndef SYNCER_APP_HANDLERS_FOLDERS_FOLDER_TREE_H_
#define SYNCER_APP_HANDLERS_FOLDERS_FOLDER_TREE_H_

#include <optional>
#include <string>

#include "syncer.pb.h"
#include "syncer/app/handlers/common/replica_reader.h"

// Finds the way among folders. Ids may be replaced ones, and what is stored may hold cycles: two
// machines can each move one folder into the other.
namespace syncer {

// Whether things can be filed under the id. The folder need not be stored.
bool IsFolderId(const std::string& id);

// Whether the folder is the other one, or lies below it. This goes by the parents: a folder's path
// is right only once the service has heard of its last move. A collection also lies wherever it has
// an entry, as a star moves it without changing its parent.
bool IsWithinFolder(ReplicaReader* reader, const std::string& folder_id,
                    const std::string& ancestor_id);

// The first entry for the object that the folder lists.
std::optional<FolderObject> FindListedEntry(ReplicaReader* reader, const std::string& folder_id,
                                            const std::string& object_id);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_FOLDERS_FOLDER_TREE_H_
