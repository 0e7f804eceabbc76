/*
 * Checks what the log channels write, and how the process ends after a crash. Each scenario runs
 * in a child process under EXPECT_EXIT, and the parent then reads what the child left in the files
 * or on the terminal. StartLogging prepares the child, so it has to come before the first record.
 */
#include "desktop/win/application/log_channels.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>

#include "desktop/win/application/crash.h"
#include "platform/folders.h"
#include "testing/files.h"
#include "testing/temp_directory.h"

namespace syncer::testing {
namespace {

using ::testing::ExitedWithCode;
using ::testing::KilledBySignal;
using ::testing::MatchesRegex;

// Channels stay for good, so each test logs in a process of its own.
class LogChannelsDeathTest : public ::testing::Test {
 protected:
  // Standard output goes to a file first, so that the parent can read it. The folders must be set
  // before the channels are made, as the file channel opens its log in its constructor.
  void StartLogging(const std::string& folder) {
    dup2(creat(console_.c_str(), 0600), STDOUT_FILENO);
    Folders folders;
    folders.application = folder;
    SetFolders(folders);
    InitializeLogChannels();
  }

  const TempDirectory directory_;
  const std::string console_ = directory_.path() + "/console";
  const std::string log_ = directory_.path() + "/vorn.log";
  const std::string time_ = "20[0-9]{2}-[01][0-9]-[0-3][0-9]T[0-9]{2}:[0-9]{2}:[0-9]{2} ";
};

TEST_F(LogChannelsDeathTest, EachRecordIsWrittenOnceAndTheLastSurvivesACrash) {
  WriteFile(log_, "earlier\r\n");
  const auto run = [&] {
    StartLogging(directory_.path());
    // A second call must add nothing, or each record would show up twice.
    InitializeLogChannels();
    LogFromHost(2, "a\\b\\c.cc", 7, "f", "two\nlines");
    LogFromHost(0, "a/b.cc", -1, "f", "gr\u00FC\u00DF\xFF");
    LogFromHost(1, "plain", 2, "f", "x");
    // A level far outside the enum, and no file name: this should give "NOCOMMIT [:3] y".
    LogFromHost(-70'000, "", 3, "f", "y");
    Crash::CheckFail();
  };
  EXPECT_EXIT(run(), KilledBySignal(SIGABRT), "");

  std::string console;
  // The earlier line has to survive, which shows that the file is appended to.
  std::string log = "earlier\r\n";
  for (const std::string record :
       {"WARN \\[c.cc:7] two\nlines", "DATA \\[b.cc:-1] gr\u00FC\u00DF\uFFFD", "INFO \\[plain:2] x",
        "NOCOMMIT \\[:3] y", "ERROR \\[crash.cc:[0-9]+] CHECK failed: false"}) {
    console += record + "\n";
    log += time_ + record + "\r\n";
  }
  EXPECT_THAT(ReadFile(console_), MatchesRegex(console));
  EXPECT_THAT(ReadFile(log_), MatchesRegex(log));
}

TEST_F(LogChannelsDeathTest, TheConsoleGoesOnWithoutTheFile) {
  const auto run = [&] {
    // The folder doesn't exist, so the open fails, and only the console gets the record.
    StartLogging(directory_.path() + "/missing");
    LogFromHost(1, "a.cc", 1, "f", "x");
    Crash::Abort();
  };
  EXPECT_EXIT(run(), KilledBySignal(SIGABRT), "");
  EXPECT_EQ(ReadFile(console_), "ERROR Could not open log file for output.\nINFO [a.cc:1] x\n");
}

TEST_F(LogChannelsDeathTest, ATerminalGetsColours) {
  int screen = -1;
  int terminal = -1;
  if (openpty(&screen, &terminal, nullptr, nullptr, nullptr) != 0) GTEST_SKIP() << "no terminal";
  const auto run = [&] {
    StartLogging(directory_.path());
    // Has to follow StartLogging, which points standard output at the file.
    dup2(terminal, STDOUT_FILENO);
    LogFromHost(3, "a.cc", 1, "f", "x");
    LogFromHost(4, "a.cc", 2, "f", "y");
    // Ends the child without destructors or exit handlers, so no late flush can help the output
    // along.
    std::_Exit(0);
  };
  EXPECT_EXIT(run(), ExitedWithCode(0), "");

  // The read below ends only when no process holds the terminal's side open; with this copy left
  // open it would block.
  close(terminal);
  std::string shown;
  for (char byte; read(screen, &byte, 1) == 1;) shown += byte;
  close(screen);
  // The terminal turns "\n" into "\r\n". Red wraps the ERROR line, while the default colour adds
  // no codes.
  EXPECT_EQ(shown, "\x1B[31mERROR [a.cc:1] x\x1B[0m\r\nNOCOMMIT [a.cc:2] y\r\n");
}

TEST(CrashDeathTest, ASegfaultReachesTheHostsHandlerAndEndsTheProcessAllTheSame) {
  const auto run = [] {
    // The handler returns instead of exiting, and still the process must die of the signal.
    std::signal(SIGSEGV, [](int) { std::ignore = write(STDERR_FILENO, "handled", 7); });
    Crash::Segfault();
  };
  EXPECT_EXIT(run(), KilledBySignal(SIGSEGV), "handled");
}

}  // namespace
}  // namespace syncer::testing
