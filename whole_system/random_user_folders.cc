// What a user does with folders and their entries.

#include "testing/signed_in_account.h"
#include "whole_system/random_user.h"

namespace syncer::testing {

// Makes, changes, shares and stars folders, and moves or removes their entries, each time with one
// call to a handler. PickOwnFolder guards the deeds that change a folder itself: it draws up to
// eight times for one of the standard class, and its null makes them do nothing. Places to put
// things come from PickFolder, which may return a special folder. Only a new folder title is noted
// by the deed itself; the rest is left to what Call passes on.
const Folder* RandomUser::PickOwnFolder() {
  for (int attempt = 0; attempt < 8; ++attempt) {
    const Folder* const folder = PickFolder();
    if (folder && folder->folder_class() == proto::folders::FolderEnum::STANDARD) return folder;
  }
  return nullptr;
}

void RandomUser::MakeFolder() {
  const Folder* const parent = PickFolder();
  const std::string title = With("title", NewText());
  // Without a parent only a shared folder can be made; with one, that still happens one time in
  // four.
  if (parent == nullptr || dice_.OneIn(4)) {
    Call<calls::CreateSharedFolder>(calls::CREATE_SHARED_FOLDER, title);
  } else {
    Call<calls::CreateChildFolder>(calls::CREATE_CHILD_FOLDER,
                                   title + With("parent_id", KnownId(*parent)));
  }
}

void RandomUser::ChangeFolder() {
  const Folder* const folder = PickOwnFolder();
  if (folder == nullptr) return;
  const std::string which = With("folder_id", KnownId(*folder));
  // The second roll only follows a miss of the first: of 18 turns about 3 delete, 5 delete and
  // archive, and 10 rename.
  if (dice_.OneIn(6)) {
    Call<calls::DeleteFolder>(calls::DELETE_FOLDER, which);
  } else if (dice_.OneIn(3)) {
    Call<calls::FolderDeleteAndArchive>(calls::FOLDER_DELETE_AND_ARCHIVE, which);
  } else {
    Folder edited = *folder;
    edited.set_title(NewText());
    const bool succeeded =
        Call<calls::UpdateFolder>(calls::UPDATE_FOLDER, which + With("title", edited.title()));
    promises_->Note(name_, edited, Folder::kTitleFieldNumber, succeeded);
  }
}

void RandomUser::ShareFolder() {
  const Folder* const folder = PickOwnFolder();
  if (folder == nullptr) return;
  NamedIds ids;
  const std::string changes[] = {
      With("add_user_ids", ids["friend"]),
      With("add_user_ids", ids["me"]),
      With("remove_user_ids", ids["friend"]),
      With("remove_user_ids", ids["me"]),
  };
  Call<calls::UpdateFolderMembers>(
      calls::UPDATE_FOLDER_MEMBERS,
      With("folder_id", KnownId(*folder)) + changes[dice_.Draw(std::size(changes))]);
}

void RandomUser::ChangeEntry() {
  const FolderObject* const entry = Pick<FolderObject>(proto::id::FOLDER_OBJECT);
  const Folder* const target = PickFolder();
  // Only a move uses the target, but all three changes wait until there is a folder.
  if (entry == nullptr || target == nullptr) return;
  const std::string which = With("folder_object_id", KnownId(*entry));
  // About 4 turns in 8 move the entry, 1 deletes it and 3 give it a new position.
  if (dice_.OneIn(2)) {
    Call<calls::MoveFolderObject>(calls::MOVE_FOLDER_OBJECT,
                                  which + With("new_folder_id", KnownId(*target)));
  } else if (dice_.OneIn(4)) {
    Call<calls::DeleteFolderObject>(calls::DELETE_FOLDER_OBJECT, which);
  } else {
    Call<calls::UpdateFolderObject>(calls::UPDATE_FOLDER_OBJECT,
                                    which + With("position", NewText()));
  }
}

void RandomUser::Star() {
  const Thread* const thread = Pick<Thread>(proto::id::THREAD);
  // Null here, by the roll or for want of a standard folder, means that the thread is starred
  // instead. A thread is needed even when a folder was found.
  const Folder* const folder = dice_.OneIn(2) ? PickOwnFolder() : nullptr;
  if (thread == nullptr) return;
  Call<calls::Pin>(calls::PIN,
                   With("object_id", folder != nullptr ? KnownId(*folder) : KnownId(*thread)) +
                       (dice_.OneIn(3) ? "starred: false" : "starred: true"));
}

}  // namespace syncer::testing
