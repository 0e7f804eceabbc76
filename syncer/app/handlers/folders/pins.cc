// Stars, and pins in the sidebar. Both are entries in special folders of the user's.

#include <set>

#include "syncer/app/handlers/common/local_edit.h"
#include "syncer/app/handlers/common/placements.h"
#include "syncer/app/handlers/folders/folder_tree.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/id.h"
#include "syncer/core/store/list_names.h"

namespace syncer {
namespace {

using proto::folders::FolderObjectEnum;

// A missing folder counts as no collection, so an id without a folder record ends a descent and
// skips the nesting test in Pin.
bool IsCollection(const std::optional<Folder>& folder) {
  return folder && folder->folder_class() == proto::folders::FolderEnum::COLLECTION;
}

// The object's entry in the folder or in a collection below it, depth first; null where there is
// none. Each folder is searched once: collections may hold each other.
FolderObject* FindFolderObject(LocalEdit* edit, const std::string& object_id,
                               const std::string& folder_id, std::set<std::string>* searched) {
  // insert reports false for a folder already visited. That ends a ring such as A in B in A, and
  // also spares a second walk of a collection reached by two ways.
  if (!searched->insert(folder_id).second) return nullptr;
  FolderObject* found = nullptr;
  edit->Walk<FolderObject>(
      lists::kEntriesOfFolder + folder_id, ListEnd::kFirst, [&](const FolderObject& entry) {
        // The match is tested before the descent, so a collection that is itself the object sought
        // is returned and not entered.
        if (entry.object_id() == object_id) {
          found = edit->Read<FolderObject>(entry.id());
        } else if (entry.object_type() == FolderObjectEnum::FOLDER) {
          // Only collections are entered. What lies in an ordinary starred folder has no star of
          // its own by that.
          const std::optional<Folder> folder = edit->Get<Folder>(entry.object_id());
          if (IsCollection(folder)) {
            found = FindFolderObject(edit, object_id, folder->id(), searched);
          }
        }
        // The walk goes on while this is true, so the first match stops it, and each outer walk in
        // turn.
        return found == nullptr;
      });
  return found;
}

// Shortcuts are searched before the starred folder. Both searches share one set, so a collection
// already walked from the shortcuts is not walked again.
FolderObject* FindStar(LocalEdit* edit, const std::string& object_id, const User& user) {
  std::set<std::string> searched;
  FolderObject* const shortcut =
      FindFolderObject(edit, object_id, user.shortcuts_folder_id(), &searched);
  return shortcut != nullptr
             ? shortcut
             : FindFolderObject(edit, object_id, user.starred_folder_id(), &searched);
}

// An explicit folder beats the shortcut flag: with both set, the star goes to folder_id. The
// result refers into the request or the user, so both must outlive it.
const std::string& StarFolderId(const calls::Pin::Request& request, const User& user) {
  if (request.has_folder_id()) return request.folder_id();
  return request.shortcut() ? user.shortcuts_folder_id() : user.starred_folder_id();
}

// Whatever is not a thread is recorded as a folder, so callers must pass an id of one of these two
// kinds.
void RecordStar(Metrics* metrics, const std::string& object_id, bool starred) {
  if (ID::Type(object_id) == proto::id::THREAD) {
    metrics->Record(starred ? "star_thread" : "unstar_thread", {{"thread_id", object_id}});
  } else {
    metrics->Record(starred ? "star_folder" : "unstar_folder", {{"folder_id", object_id}});
  }
}

}  // namespace

// An object has one star: starring it again moves that.
bool Handlers::Pin(const calls::Pin::Request& request, calls::Pin::Response*, Changes* changes) {
  LocalEdit edit(database_, changes);
  const std::optional<User> user = edit.Get<User>(user_id_);
  // The starred folder is required even for a shortcut, since FindStar searches both places for
  // the old star.
  if (!user || !user->has_starred_folder_id()) return false;
  if (request.shortcut() && !user->has_shortcuts_folder_id()) return false;
  const std::string& folder_id = StarFolderId(request, *user);
  // The target matters only when starring. Unstarring ignores it and removes the entry wherever
  // FindStar finds it.
  if (request.starred() && !IsFolderId(folder_id)) return false;
  const std::string object_id = edit.RealId(request.object_id());
  // A collection's star is its only entry: below itself it would be lost, with all that it holds.
  if (request.starred() && IsCollection(edit.Get<Folder>(object_id)) &&
      IsWithinFolder(&edit, folder_id, object_id)) {
    return false;
  }

  // Only to show it at once: the service works this out from the entries.
  if (Thread* const thread = edit.Read<Thread>(object_id)) {
    thread->set_starred(request.starred());
    edit.Put(thread);
    if (!edit.Commit()) return false;
  }
  // The old entry is sought even when starring, because a move is a removal followed by a new
  // placement.
  FolderObject* const old_entry = FindStar(&edit, object_id, *user);
  if (old_entry != nullptr) {
    RemovePlacement(&edit, old_entry);
    // A move is not recorded as an unstar; it gives only the star event further down.
    if (!request.starred()) RecordStar(metrics_, object_id, false);
  }
  if (!edit.Commit()) return false;
  // Unstarring an object that has no entry reports failure.
  if (!request.starred()) return old_entry != nullptr;

  // By default the star goes to the front of the folder; at_end puts it last.
  if (!AddPlacement(&edit, folder_id, object_id, request.at_end())) return false;
  RecordStar(metrics_, object_id, true);
  return edit.Commit();
}

// Unpinning hides the entry, and makes a hidden one where there was none.
bool Handlers::SidebarPin(const calls::SidebarPin::Request& request, calls::SidebarPin::Response*,
                          Changes* changes) {
  LocalEdit edit(database_, changes);
  const std::optional<User> user = edit.Get<User>(user_id_);
  if (!user || !IsFolderId(user->sidebar_folder_id())) return false;
  const std::string& sidebar_id = user->sidebar_folder_id();
  // Not const, because a workgroup is pinned through its folder, whose id takes the place of the
  // workgroup's below.
  std::string object_id = edit.RealId(request.object_id());
  if (ID::Type(object_id) == proto::id::WORKGROUP) {
    const std::optional<Workgroup> workgroup = edit.Get<Workgroup>(object_id);
    if (!workgroup || !workgroup->has_folder_id()) return false;
    object_id = edit.RealId(workgroup->folder_id());
  }
  // Recorded before the entry is looked at, so a pin that turns out to change nothing is counted
  // too.
  metrics_->Record("sidebar_pin",
                   {{"object_id", object_id}, {"pin", request.pin() ? "true" : "false"}});

  const auto visibility = request.pin() ? FolderObjectEnum::SHOW : FolderObjectEnum::HIDE;
  const std::optional<FolderObject> listed = FindListedEntry(&edit, sidebar_id, object_id);
  // The entry already has the wanted visibility, so nothing is written and its place is kept.
  if (listed && listed->visibility() == visibility) return edit.ok();
  // An entry that exists is reused, hidden or not, so the object does not get a second one. A new
  // entry goes to the end, even when it is made only to be hidden.
  FolderObject* const entry = listed ? edit.Read<FolderObject>(listed->id())
                                     : AddPlacement(&edit, sidebar_id, object_id, true);
  if (entry == nullptr) return false;
  entry->set_visibility(visibility);
  // Only an entry that was there before has its changed fields named; a new one was added as a
  // whole above.
  if (listed) {
    edit.Mark(entry, FolderObject::kVisibilityFieldNumber);
    // Judged by the state found earlier, since the entry itself already has its new visibility.
    const bool was_hidden = listed->visibility() == FolderObjectEnum::HIDE ||
                            listed->visibility() == FolderObjectEnum::NO_VISIBILITY;
    // Only what was hidden moves to the end. An entry with AUTO_SHOW was already in view, so
    // pinning it changes its visibility to SHOW and leaves its position alone.
    if (request.pin() && was_hidden) {
      entry->set_position(NewFolderObjectPosition(&edit, sidebar_id, true));
      edit.Mark(entry, FolderObject::kPositionFieldNumber);
    }
  }
  return edit.Commit();
}

}  // namespace syncer
