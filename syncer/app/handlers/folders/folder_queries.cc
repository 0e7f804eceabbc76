// Questions about folders, which change nothing.

#include <algorithm>
#include <functional>
#include <queue>

#include "autocomplete.pb.h"
#include "syncer/app/handlers/common/replica_reader.h"
#include "syncer/app/handlers/folders/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/database.h"
#include "syncer/core/search/autocomplete.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

using proto::folders::FolderEnum;
using proto::folders::FolderObjectEnum;

bool CanMoveInto(ReplicaReader* reader, const Folder& moved, const Folder& target) {
  const bool is_in_workgroup = moved.has_workgroup_id() || !moved.direct_workgroup_ids().empty();
  if (is_in_workgroup && target.folder_type() != FolderEnum::PRIVATE) return false;
  if (target.id() == reader->RealId(moved.parent_id())) return false;
  // A folder that was made here has no path until the service gives it one.
  const std::string& path = moved.full_path();
  if (!path.empty() && target.full_path().find(path) != std::string::npos) return false;
  return !IsWithinFolder(reader, target.id(), moved.id());
}

// The user's own two folders come first, then the others by affinity; the time of the last change
// only breaks ties. A folder is offered if this is above 0.
double MoveTargetScore(const Folder& folder) {
  const double score = static_cast<double>(folder.updated_usec()) / 1e16 + folder.affinity();
  switch (folder.folder_class()) {
    case FolderEnum::PERSONAL:
    case FolderEnum::TRASH:
      return score + 100000;
    case FolderEnum::STANDARD:
      return score;
    default:
      return 0;
  }
}

}  // namespace

bool Handlers::GetMoveTargetFolders(const calls::GetMoveTargetFolders::Request& request,
                                    calls::GetMoveTargetFolders::Response* response, Changes*) {
  ReplicaReader reader(database_);
  std::optional<Folder> moved;
  if (IsFolderId(request.object_id())) {
    moved = reader.Get<Folder>(request.object_id());
    if (!moved) return false;
    if (moved->folder_class() != FolderEnum::STANDARD) return true;
  }
  const std::string from_id = reader.RealId(request.folder_id());

  autocomplete::Results all_folders;
  database_->autocomplete()->Search("", &all_folders, autocomplete::FOLDER);
  std::vector<std::pair<double, std::string>> targets;
  for (const auto& group : all_folders.results()) {
    for (const auto& hit : group.entries()) {
      const std::optional<Folder> target = reader.Get<Folder>(hit.id());
      if (!target || target->id() == from_id || target->inaccessible()) continue;
      if (moved && !CanMoveInto(&reader, *moved, *target)) continue;
      const double score = MoveTargetScore(*target);
      if (score > 0) targets.emplace_back(score, target->id());
    }
  }
  std::sort(targets.begin(), targets.end(), std::greater<>());
  for (const auto& [score, id] : targets) response->add_folder_ids(id);
  return reader.ok();
}

// Counts in the folders below it too, but not in those that it only shows.
bool Handlers::FolderContainedThreadCount(const calls::FolderContainedThreadCount::Request& request,
                                          calls::FolderContainedThreadCount::Response* response,
                                          Changes*) {
  ReplicaReader reader(database_);
  const std::string top_id = reader.RealId(request.folder_id());
  int count = 0;
  for (std::queue<std::string> waiting({top_id}); !waiting.empty(); waiting.pop()) {
    const std::string folder_id = waiting.front();
    for (const FolderObject& entry :
         reader.GetList<FolderObject>(lists::kEntriesOfFolder + folder_id)) {
      if (entry.deleted() || entry.position().empty()) continue;
      if (entry.object_type() == FolderObjectEnum::THREAD) ++count;
      if (entry.object_type() != FolderObjectEnum::FOLDER) continue;
      const std::optional<Folder> child = reader.Get<Folder>(entry.object_id());
      // A folder has one parent, so any cycle on this walk leads back to where it began.
      if (child && reader.RealId(child->parent_id()) == folder_id && child->id() != top_id) {
        waiting.push(child->id());
      }
    }
  }
  response->set_thread_count(count);
  return reader.ok();
}

bool Handlers::GetFolderIdsByRootFolderId(const calls::GetFolderIdsByRootFolderId::Request& request,
                                          calls::GetFolderIdsByRootFolderId::Response* response,
                                          Changes*) {
  ReplicaReader reader(database_);
  std::vector<std::string> ids;
  database_->autocomplete()->GetFolderIdsForPathKey(reader.RealId(request.root_folder_id()), &ids);
  response->mutable_folder_ids()->Assign(ids.begin(), ids.end());
  return reader.ok();
}

}  // namespace syncer
