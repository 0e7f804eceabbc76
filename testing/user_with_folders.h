#ifndef TESTING_USER_WITH_FOLDERS_H_
#define TESTING_USER_WITH_FOLDERS_H_

#include <string>
#include <vector>

#include "testing/signed_in_user.h"

namespace syncer::testing {

// A signed-in user who also has:
//
//   $work > $plans > $drafts   private folders in $personal, filed by $work_entry, $plans_entry and
//                              $drafts_entry; the parent of $work is $desktop
//   $team                      a shared root folder in $personal ($team_entry), with $me_in_team,
//                              $friend_in_team and an open $invitation
//   $workgroup                 whose folder is $group_folder
//
// $x1 to $x3 are free ids of entries, $link1 and $link2 of links to workgroups.
class UserWithFolders : public SignedInUser {
 public:
  UserWithFolders();

  // Creates a folder, and gives its temporary id the name.
  void CreateChild(const std::string& name, const std::string& request);
  // The id of the entry by which a folder lists an object.
  std::string EntryId(const std::string& folder, const std::string& object);

  // The real ids of these names, which are separated by spaces.
  std::vector<std::string> RealIds(const std::string& names);
  std::string RealId(const std::string& name) { return RealIds(name).front(); }
  // The objects that a window gets for a folder.
  std::vector<std::string> Contents(const std::string& folder);
  // What the last call wrote, sorted: each record as its kind and its marks, like "Folder 7 10".
  std::vector<std::string> Written() const;
};

}  // namespace syncer::testing

#endif  // TESTING_USER_WITH_FOLDERS_H_
