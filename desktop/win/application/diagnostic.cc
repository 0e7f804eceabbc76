/*
 * Writes the report section by section: the installer's log from its temporary folder, the listing
 * of the install folder, the installer's log there, then the logs in each version's folder.
 * Helpers write their own complaint at the point of failure and return false. Callers mostly drop
 * that result, so a log that is missing or unreadable costs only its own section. The report ends
 * early just where a base folder is unknown or a path to an installer's log or the install folder
 * is too long.
 */
#include "desktop/win/application/diagnostic.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <optional>
#include <string_view>
#include <system_error>

#include "desktop/win/application/log_channels.h"
#include "platform/directory.h"
#include "platform/folders.h"
#include "platform/local_time.h"

namespace diagnostic {
namespace {

using platform::DirectoryEntry;

// Counts characters, not bytes, and includes the slashes; a path of exactly this length still
// passes.
constexpr int kMaxPathCharacters = 259;

// Nothing where the path would be too long.
std::optional<std::string> Join(const std::string& folder, const std::string& name) {
  const std::string path = folder + "/" + name;
  // In UTF-8 the bytes after a character's first have the form 10xxxxxx and are not counted: "é"
  // is C3 A9, two bytes but one character.
  const auto begins_character = [](char byte) { return (byte & 0xC0) != 0x80; };
  if (std::ranges::count_if(path, begins_character) > kMaxPathCharacters) return std::nullopt;
  return path;
}

bool IsDirectory(const std::string& path) {
  // With an error code the call doesn't throw; a path that is missing or can't be examined is
  // simply no directory.
  std::error_code error;
  return std::filesystem::is_directory(path, error);
}

// Flushes, so that the file has all that came before a crash.
void Write(std::FILE* report, std::string_view bytes) {
  // Written by length and not as a format, so zero bytes and percent signs in a log arrive
  // unchanged.
  std::fwrite(bytes.data(), 1, bytes.size(), report);
  std::fflush(report);
}

void WriteLine(std::FILE* report, const std::string& line) { Write(report, line + "\n"); }

void WriteWin32Error(std::FILE* report, int error) {
  WriteLine(report, "Win32 Error: " + std::generic_category().message(error));
}

// These two write why a step failed, and return false.
bool Fail(std::FILE* report, const std::string& line) {
  WriteLine(report, line);
  return false;
}

bool Fail(std::FILE* report, const std::string& line, int error) {
  WriteLine(report, line);
  WriteWin32Error(report, error);
  return false;
}

// Visits the entries whose names begin with the prefix; true when that was all of them.
bool ForEachEntry(std::FILE* report, const std::string& folder, const std::string& prefix,
                  const std::function<void(const DirectoryEntry&)>& visit) {
  if (!IsDirectory(folder)) return Fail(report, "File is not a directory: " + folder);
  // Serves the length check and the complaint below; the matching itself is done by starts_with,
  // so an empty prefix keeps all entries.
  const std::optional<std::string> pattern = Join(folder, prefix + "*");
  if (!pattern) return Fail(report, "File name too long: " + folder);

  platform::DirectoryListing listing = platform::ReadDirectory(folder);
  std::erase_if(listing.entries,
                [&](const DirectoryEntry& entry) { return !entry.name.starts_with(prefix); });
  if (listing.entries.empty()) return Fail(report, "Could not find first file: " + *pattern);
  std::ranges::for_each(listing.entries, visit);
  // An error part way through still leaves the entries read before it, which have been visited by
  // now.
  if (listing.error != 0) {
    return Fail(report, "Unknown error listing directory: " + folder, listing.error);
  }
  return true;
}

bool ListDirectory(std::FILE* report, const std::string& folder) {
  WriteLine(report, "====== BEGIN Dir " + folder + " BEGIN ======");
  const bool complete = ForEachEntry(report, folder, "", [&](const DirectoryEntry& entry) {
    WriteLine(report, "  " + entry.name + "   " +
                          (entry.is_directory ? "<DIR>" : std::to_string(entry.size) + " bytes"));
  });
  // A listing without its END line is thus known to be incomplete; the complaint stands in its
  // place.
  if (complete) WriteLine(report, "====== END Dir " + folder + " END ======");
  return complete;
}

// Returns the errno of the read that failed, or 0.
int Copy(int file, std::FILE* report) {
  char chunk[1024];
  for (;;) {
    const ssize_t size = read(file, chunk, sizeof chunk);
    if (size == 0) return 0;
    // A read interrupted by a signal passes both this line and the next, and is tried again.
    if (size < 0 && errno != EINTR) return errno;
    if (size > 0) Write(report, std::string_view(chunk, size));
  }
}

bool DumpFile(std::FILE* report, const std::string& path) {
  WriteLine(report, "====== BEGIN Dump " + path + " BEGIN ======");
  if (access(path.c_str(), F_OK) != 0) {
    // Saved at once, since building and writing the complaint may change errno.
    const int error = errno;
    return Fail(report, "Could not find " + path + ".", error);
  }
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) {
    const int error = errno;
    return Fail(report, "Could not open " + path + ".", error);
  }
  // Copy hands back the errno as a value, so close can't overwrite it before it is reported.
  const int error = Copy(file, report);
  close(file);
  if (error != 0) return Fail(report, "Could not read " + path + ".", error);
  WriteLine(report, "====== END " + path + " END ======");
  return true;
}

void DumpLogFiles(std::FILE* report, const std::string& folder) {
  for (const std::string name : {"cef.log", syncer::kLogFileName}) {
    if (const std::optional<std::string> path = Join(folder, name)) {
      // The result is dropped: the complaint is in the report already, and the next log may still
      // be there.
      DumpFile(report, *path);
    } else {
      WriteLine(report, "Could not determine the " + name + " path.");
    }
  }
}

bool DumpVersionFolders(std::FILE* report, const std::string& install_folder) {
  return ForEachEntry(report, install_folder, "app-", [&](const DirectoryEntry& entry) {
    // A plain file whose name begins with "app-" is passed over without a word; the listing has
    // shown it.
    if (!entry.is_directory) return;
    if (const std::optional<std::string> folder = Join(install_folder, entry.name)) {
      DumpLogFiles(report, *folder);
    } else {
      WriteLine(report, "Skipping " + entry.name + ", could not generate path.");
    }
  });
}

// False only where the log's path would be too long.
bool DumpSetupLog(std::FILE* report, const std::string& folder) {
  const std::optional<std::string> path = Join(folder, "SquirrelSetup.log");
  if (!path) return Fail(report, "Could not determine the Squirrel path.");
  // A log that can't be read still counts as success here, so the caller goes on.
  DumpFile(report, *path);
  return true;
}

}  // namespace

bool GenerateDiagnostic(std::FILE* report) {
  WriteLine(report, "\n\n\n\n========================================================");
  WriteLine(report,
            "Beginning diagnostics at " + platform::FormatLocalTime("%a %b %d %H:%M:%S %Y"));

  const Folders folders = GetFolders();
  if (folders.roaming_data.empty()) return Fail(report, "Could not determine CSIDL_APPDATA.");
  if (folders.local_data.empty()) return Fail(report, "Could not determine CSIDL_LOCAL_APPDATA.");
  if (!DumpSetupLog(report, folders.local_data + "/SquirrelTemp")) return false;

  const std::optional<std::string> install_folder = Join(folders.local_data, "Vorn");
  if (!install_folder) return Fail(report, "Could not determine the Vorn path.");
  // Goes on even when there is no install folder; the steps below then make their own complaints.
  ListDirectory(report, *install_folder);
  if (!DumpSetupLog(report, *install_folder)) return false;
  DumpVersionFolders(report, *install_folder);
  return true;
}

std::string GenerateFile() {
  std::string path = GetFolders().temporary + "/diagnostic-XXXXXX";
  // Replaces the X's within path itself, so path names the new file afterwards. The file is
  // created with mode 0600.
  const int file = mkostemp(path.data(), O_CLOEXEC);
  if (file < 0) return "";
  std::FILE* const report = fdopen(file, "w");
  if (report == nullptr) {
    // Without a stream the descriptor is still ours to close; once there is one, fclose closes
    // both.
    close(file);
    return "";
  }
  // A report that ended early is returned all the same, as its last line says why.
  GenerateDiagnostic(report);
  std::fclose(report);
  return path;
}

}  // namespace diagnostic
