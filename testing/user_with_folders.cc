/*
 * Gives a signed-in user a small world of folders, and lets tests speak of its objects by short
 * names. The constructor first fills the map from names to ids, then pushes records whose text
 * refers to those names with a dollar sign. The other methods look names up in the same map and
 * read the engine's replica or its lists. Folders that a test creates later join the map under a
 * name of their own.
 */
#include "testing/user_with_folders.h"

#include <google/protobuf/reflection.h>

#include <algorithm>
#include <sstream>

#include "syncer/app/handlers/folders/folder_tree.h"
#include "syncer/core/store/list_names.h"
#include "syncer/core/types/type.h"

namespace syncer::testing {

UserWithFolders::UserWithFolders() {
  int number = 800;
  const auto name = [&](proto::id::Type type, const std::string& root,
                        const std::vector<std::string>& names) {
    // The number runs on through all the calls below, so no two names share an id: "work" gets
    // 801, "team" 804, and "work_entry" 806.
    for (const std::string& each : names) ids[each] = TestId(type, ++number, root);
  };
  name(proto::id::FOLDER, "Wor", {"work", "plans", "drafts"});
  name(proto::id::FOLDER, "Tea", {"team", "group_folder"});
  name(proto::id::FOLDER_OBJECT, "Wor",
       {"work_entry", "plans_entry", "drafts_entry", "team_entry", "x1", "x2", "x3"});
  name(proto::id::FOLDER_MEMBER, "Tea", {"me_in_team", "friend_in_team"});
  name(proto::id::INVITED_FOLDER_MEMBER, "Tea", {"invitation"});
  name(proto::id::FOLDER_WORKGROUP, "Tea", {"link1", "link2"});
  name(proto::id::WORKGROUP, "Gro", {"workgroup", "other_workgroup"});
  // A full path is the ids from the topmost folder down to the folder itself, joined by commas.
  // The path of "drafts" extends that of "plans", so the order of these two lines matters, and
  // both need the ids from above.
  ids["plans_path"] = ids["work"] + "," + ids["plans"];
  ids["drafts_path"] = ids["plans_path"] + "," + ids["drafts"];
  Push(R"(
      folders { id: $work title: "Work" parent_id: $desktop full_path: $work affinity: 3 }
      folders { id: $plans title: "Plans" parent_id: $work full_path: $plans_path affinity: 2 }
      folders { id: $drafts title: "Drafts" parent_id: $plans full_path: $drafts_path affinity: 2 }
      folder_objects { id: $work_entry root_id: $personal folder_id: $personal object_id: $work
                       object_type: FOLDER position: "aab" }
      folder_objects { id: $plans_entry root_id: $work folder_id: $work object_id: $plans
                       object_type: FOLDER position: "aaa" }
      folder_objects { id: $drafts_entry root_id: $plans folder_id: $plans object_id: $drafts
                       object_type: FOLDER position: "aaa" }

      folders { id: $team title: "Team" folder_type: SHARED full_path: $team affinity: 1 }
      folder_objects { id: $team_entry root_id: $personal folder_id: $personal object_id: $team
                       object_type: FOLDER position: "aac" }
      folder_members { id: $me_in_team root_id: $team folder_id: $team user_id: $me }
      folder_members { id: $friend_in_team root_id: $team folder_id: $team user_id: $friend }
      invited_folder_members { id: $invitation root_id: $team folder_id: $team name: "Cleo" }

      workgroups { id: $workgroup folder_id: $group_folder }
      folders { id: $group_folder folder_type: SHARED folder_class: WORKGROUP
                full_path: $group_folder workgroup_id: $workgroup })");
  TakeMetrics();
}

// The answer must be there, or value() fails before the name is set. A name that was in use now
// stands for the new folder.
void UserWithFolders::CreateChild(const std::string& name, const std::string& request) {
  ids[name] = Call<calls::CreateChildFolder>(request).value().folder_id();
}

// Here the ids are looked up as they stand in the map, without a step to the real id. The folder
// must list the object, since value() needs an entry.
std::string UserWithFolders::EntryId(const std::string& folder, const std::string& object) {
  ReplicaReader reader(engine.database.database.get());
  return FindListedEntry(&reader, ids[folder], ids[object]).value().id();
}

std::vector<std::string> UserWithFolders::RealIds(const std::string& names) {
  ReplicaReader reader(engine.database.database.get());
  std::vector<std::string> real_ids;
  std::istringstream words(names);
  // Any white space separates the names, and order and repetitions are kept. An empty text gives
  // an empty list, so RealId, which takes the front, needs at least one name.
  for (std::string name; words >> name;) real_ids.push_back(reader.RealId(ids[name]));
  return real_ids;
}

std::vector<std::string> UserWithFolders::Contents(const std::string& folder) {
  std::vector<std::string> object_ids;
  for (const FolderObject& entry :
       LoadedList<FolderObject>(lists::kEntriesOfFolder + RealId(folder))) {
    object_ids.push_back(entry.object_id());
  }
  return object_ids;
}

std::vector<std::string> UserWithFolders::Written() const {
  std::vector<std::string> lines;
  ForEachObject(changes.data(), [&](const std::string&, const Type&, const Object& record) {
    std::string& line = lines.emplace_back(record.GetDescriptor()->name());
    // The number is taken from Folder but looked up in each record's own descriptor, so every kind
    // of record that gets here must keep its marks as repeated integers under that same number. A
    // record without marks gives its bare kind.
    const auto* const dirty = record.GetDescriptor()->FindFieldByNumber(Folder::kDirtyFieldNumber);
    for (const int mark : record.GetReflection()->GetRepeatedFieldRef<int>(record, dirty)) {
      line += " " + std::to_string(mark);
    }
    return true;
  });
  // The order is that of text, not of numbers: "Folder 10" comes before "Folder 7". Two equal
  // records stay two lines.
  std::sort(lines.begin(), lines.end());
  return lines;
}

}  // namespace syncer::testing
