#ifndef DESKTOP_WIN_APPLICATION_LOG_CHANNELS_H_
#define DESKTOP_WIN_APPLICATION_LOG_CHANNELS_H_

#include <fstream>
#include <string>

#include "syncer/core/base/log.h"

namespace syncer {

// The log's file, in the application's folder.
inline constexpr char kLogFileName[] = "vorn.log";

// Writes "WARN [file.cc:7] message" to standard output, in the level's colour.
class CLRLogChannel : public Log::Channel {
 public:
  void AddMessage(const LogMessage& message) override;
};

// Appends the same to the log's file, behind the local time. A record has left the process when the
// call returns, so a crash loses none. After a failure it writes nothing more.
class FileLogChannel : public Log::Channel {
 public:
  FileLogChannel();
  void AddMessage(const LogMessage& message) override;

 private:
  std::ofstream file_;
};

// Adds the two channels to the log, once in a process.
void InitializeLogChannels();

// Puts a record of the host's among the engine's. The level may be any number.
void LogFromHost(int level, const std::string& file, int line, const std::string& function,
                 const std::string& message);

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_LOG_CHANNELS_H_
