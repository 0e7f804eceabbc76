/*
 * Writes log records to the console and to a file. InitializeLogChannels hangs both channels on
 * the process-wide Log, and LogFromHost feeds the host's records into that same Log, so they come
 * out like any others. Both channels share RecordText, so their lines differ only in the file's
 * time and line ending.
 */
#include "desktop/win/application/log_channels.h"

#include <atomic>
#include <memory>

#include "platform/console.h"
#include "platform/folders.h"
#include "platform/local_time.h"
#include "platform/utf8.h"
#include "syncer.pb.h"
#include "syncer/core/base/timestamp.h"

namespace syncer {
namespace {

struct Style {
  const char* label;
  platform::ConsoleColor color;
};

// Any level without a case of its own, numbers outside the enum included, ends up as NOCOMMIT.
Style StyleOf(const LogMessage& message) {
  switch (message.level()) {
    case LogMessage::DATA:
      return {"DATA", platform::ConsoleColor::kGray};
    case LogMessage::INFO:
      return {"INFO", platform::ConsoleColor::kGreen};
    case LogMessage::WARN:
      return {"WARN", platform::ConsoleColor::kYellow};
    case LogMessage::ERROR:
      return {"ERROR", platform::ConsoleColor::kRed};
    default:
      return {"NOCOMMIT", platform::ConsoleColor::kDefault};
  }
}

std::string RecordText(const LogMessage& message) {
  // Either slash counts: "a\b\c.cc" has its last separator at 3, so the name starts at 4, "c.cc".
  // Without one the whole text stays.
  const size_t separator = message.file().find_last_of("/\\");
  const std::string file =
      message.file().substr(separator == std::string::npos ? 0 : separator + 1);
  return StyleOf(message).label + (" [" + file) + ":" + std::to_string(message.line()) + "] " +
         message.message();
}

}  // namespace

void CLRLogChannel::AddMessage(const LogMessage& message) {
  platform::WriteConsoleLine(RecordText(message), StyleOf(message).color);
}

FileLogChannel::FileLogChannel() {
  const std::string folder = GetFolders().application;
  // An empty folder would turn the path into one at the root. Binary mode keeps "\r\n" as it is,
  // where Windows text mode would write "\r\r\n".
  if (!folder.empty()) file_.open(folder + "/" + kLogFileName, std::ios::app | std::ios::binary);
  if (!file_.is_open()) platform::WriteConsoleLine("ERROR Could not open log file for output.");
}

void FileLogChannel::AddMessage(const LogMessage& message) {
  // Nothing clears the stream's error state, so one failed open or write silences the channel for
  // good.
  if (!file_) return;
  // In one piece, as other processes append to the same file.
  file_ << platform::FormatLocalTime("%Y-%m-%dT%H:%M:%S") + " " + RecordText(message) + "\r\n"
        << std::flush;
}

void InitializeLogChannels() {
  static std::atomic<bool> initialized = false;
  // The exchange gives back the old value, so of several threads just one sees false and adds the
  // channels.
  if (initialized.exchange(true)) return;
  Log::instance()->AddChannel(std::make_shared<CLRLogChannel>());
  Log::instance()->AddChannel(std::make_shared<FileLogChannel>());
}

void LogFromHost(int level, const std::string& file, int line, const std::string& function,
                 const std::string& message) {
  LogMessage record;
  record.set_level(static_cast<LogMessage::Level>(level));
  record.set_file(platform::ValidUtf8(file));
  record.set_line(line);
  record.set_function(platform::ValidUtf8(function));
  record.set_message(platform::ValidUtf8(message));
  record.set_time(timestamp());
  Log::instance()->AddMessage(record);
}

}  // namespace syncer
