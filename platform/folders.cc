/*
 * Keeps the host's choice of folders behind one mutex and fills its gaps at the time of asking.
 * SetFolders stores the choice as it is, while GetFolders works on a copy, so no default is ever
 * stored and a change of the environment shows in the next call.
 */
#include "platform/folders.h"

#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <system_error>

namespace {

struct Choice {
  std::mutex mutex;
  Folders folders;
};

// Never destroyed: a crash handler may ask for a report while the process ends.
Choice& HostsChoice() {
  static Choice* const choice = new Choice;
  return *choice;
}

// A relative path counts as none, as the XDG rules say.
std::string FromEnvironment(const char* variable) {
  const char* const path = std::getenv(variable);
  return path != nullptr && path[0] == '/' ? path : "";
}

std::string UserFolder(const char* variable, const char* below_home) {
  const std::string path = FromEnvironment(variable);
  const std::string home = FromEnvironment("HOME");
  // With HOME=/home/ada and no variable this gives /home/ada/.config. Without HOME the result
  // stays empty, rather than becoming /.config at the root.
  return !path.empty() || home.empty() ? path : home + below_home;
}

std::string ExecutableFolder() {
  std::error_code error;
  // On failure the link reads as an empty path, whose parent is empty too.
  return std::filesystem::read_symlink("/proc/self/exe", error).parent_path();
}

}  // namespace

void SetFolders(const Folders& folders) {
  const std::lock_guard lock(HostsChoice().mutex);
  HostsChoice().folders = folders;
}

Folders GetFolders() {
  const std::lock_guard lock(HostsChoice().mutex);
  Folders folders = HostsChoice().folders;
  if (folders.application.empty()) folders.application = ExecutableFolder();
  if (folders.roaming_data.empty())
    folders.roaming_data = UserFolder("XDG_CONFIG_HOME", "/.config");
  if (folders.local_data.empty()) folders.local_data = UserFolder("XDG_DATA_HOME", "/.local/share");
  if (folders.temporary.empty()) folders.temporary = FromEnvironment("TMPDIR");
  if (folders.temporary.empty()) folders.temporary = "/tmp";
  return folders;
}
