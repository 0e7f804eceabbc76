#ifndef PLATFORM_FOLDERS_H_
#define PLATFORM_FOLDERS_H_

#include <string>

// Where the process keeps what belongs to no account.
struct Folders {
  // Gets the log file. By default the executable's folder, where an installed program can't write.
  std::string application;
  // The user's settings. By default $XDG_CONFIG_HOME, or ~/.config.
  std::string roaming_data;
  // Where the diagnostic report looks for installed versions and their logs. By default
  // $XDG_DATA_HOME, or ~/.local/share.
  std::string local_data;
  // Gets the diagnostic report. By default $TMPDIR, or /tmp.
  std::string temporary;
};

// Chooses the folders, which must exist; an empty one has its default. Any thread; the log file is
// opened once, so call it before ApplicationBridge::InitializeLogging.
void SetFolders(const Folders& folders);

// The folders in use; one that can't be determined is empty. Any thread.
Folders GetFolders();

#endif  // PLATFORM_FOLDERS_H_
