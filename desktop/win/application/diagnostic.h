#ifndef DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_
#define DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_

#include <cstdio>
#include <string>

// The report that a user sends to support: the installer's logs, a listing of the install folder,
// and the logs of each installed version. It needs only the file system, so it works when the
// engine doesn't. What can't be read is said in the report, which then goes on.
namespace diagnostic {

// Writes the report to a new temporary file that only the user can read, and returns its path;
// empty where there can't be one.
std::string GenerateFile();

// False where the report ends early, as a path could not be determined.
bool GenerateDiagnostic(std::FILE* report);

}  // namespace diagnostic

#endif  // DESKTOP_WIN_APPLICATION_DIAGNOSTIC_H_
