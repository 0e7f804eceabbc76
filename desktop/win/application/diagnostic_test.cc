/*
 * Points the process's folders at a temporary tree, generates a report there and compares it with
 * text built by the same rules as the report's sections. The tests cover a full install, an empty
 * one, paths at the limit of length, and the file itself. The last test runs a session with
 * logging on in a child process, then reads the report in the parent, to show that the log has the
 * complaints but not the secret paths in them.
 */
#include "desktop/win/application/diagnostic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <tuple>

#include "platform/folders.h"
#include "testing/files.h"
#include "testing/from_text.h"
#include "testing/signed_in_account.h"
#include "testing/temp_directory.h"
#include "testing/test_host.h"

namespace syncer::testing {
namespace {

using ::testing::ContainsRegex;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

class DiagnosticTest : public ::testing::Test {
 protected:
  // The folders belong to the whole process, so they are reset lest a later test inherit this
  // one's.
  ~DiagnosticTest() override { SetFolders({}); }

  std::string ReportPath(const std::string& local_data) {
    // The third folder is the local data and the fourth is where the report's file is made, so the
    // report stays within the test's directory.
    SetFolders({directory_.path(), directory_.path(), local_data, directory_.path()});
    return diagnostic::GenerateFile();
  }
  std::string Report() { return ReadFile(ReportPath(local_)); }

  static std::string Begin(const std::string& path) {
    return "====== BEGIN Dump " + path + " BEGIN ======\n";
  }
  static std::string Dump(const std::string& path, const std::string& content) {
    return Begin(path) + content + "====== END " + path + " END ======\n";
  }
  static std::string Missing(const std::string& path) {
    return Begin(path) + "Could not find " + path + ".\nWin32 Error: No such file or directory\n";
  }

  // Has to stay first: members are initialised in order of declaration, and the two below are
  // built from it.
  const TempDirectory directory_;
  // The "%s" would garble the report if a path were ever used as a format.
  const std::string local_ = directory_.path() + "/100%s local";
  const std::string install_ = local_ + "/Vorn";
};

TEST_F(DiagnosticTest, GathersTheLogsOfEachVersion) {
  // 3005 bytes, more than two of the 1024-byte chunks in which logs are copied. The length 5 is
  // given because the text begins with a zero byte, where a plain literal would end.
  const std::string long_log = std::string(3000, 'x') + std::string("\0%n\r\n", 5);
  WriteFile(local_ + "/SquirrelTemp/SquirrelSetup.log", "no line end");
  WriteFile(install_ + "/SquirrelSetup.log", "");
  WriteFile(install_ + "/app-1/vorn.log", long_log);
  WriteFile(install_ + "/app-2/cef.log", "view\n");
  // Makes vorn.log a directory, which can be opened for reading but fails at the first read.
  WriteFile(install_ + "/app-2/vorn.log/not a file", "");
  WriteFile(install_ + "/packages/vorn.log", "not a version");
  WriteFile(install_ + "/app-file", "");
  // More bytes than 32 bits can count, set as a size without writing the content.
  std::filesystem::resize_file(install_ + "/app-file", 5'000'000'000);

  const std::string report = Report();
  EXPECT_THAT(report, ContainsRegex("^\n{4}={56}\nBeginning diagnostics at [A-Z][a-z]{2} "
                                    "[A-Z][a-z]{2} [0-9]{2} [0-9:]{8} 20[0-9]{2}\n====== BEGIN"));
  const std::string unreadable = install_ + "/app-2/vorn.log";
  // The entries and the version folders are looked for in separate parts, so their order in the
  // directory doesn't matter.
  for (const std::string& part : {
           Dump(local_ + "/SquirrelTemp/SquirrelSetup.log", "no line end") + "====== BEGIN Dir " +
               install_ + " BEGIN ======\n",
           std::string("\n  app-1   <DIR>\n"),
           std::string("\n  app-file   5000000000 bytes\n"),
           "====== END Dir " + install_ + " END ======\n" +
               Dump(install_ + "/SquirrelSetup.log", ""),
           Missing(install_ + "/app-1/cef.log") + Dump(install_ + "/app-1/vorn.log", long_log),
           Dump(install_ + "/app-2/cef.log", "view\n") + Begin(unreadable) + "Could not read " +
               unreadable + ".\nWin32 Error: Is a directory\n",
       }) {
    EXPECT_THAT(report, HasSubstr(part));
  }
  EXPECT_THAT(report, Not(HasSubstr("not a version")));
  EXPECT_THAT(report, Not(HasSubstr("app-file/")));
}

TEST_F(DiagnosticTest, SaysWhatIsMissingAndGoesOn) {
  // Expected twice: once from the listing, once from the search for version folders.
  const std::string no_folder = "File is not a directory: " + install_ + "\n";
  EXPECT_THAT(Report(), EndsWith(Missing(local_ + "/SquirrelTemp/SquirrelSetup.log") +
                                 "====== BEGIN Dir " + install_ + " BEGIN ======\n" + no_folder +
                                 Missing(install_ + "/SquirrelSetup.log") + no_folder));

  // The folder now exists but is empty, so the search gets as far as matching names, and its
  // complaint ends the report.
  std::filesystem::create_directories(install_);
  EXPECT_THAT(Report(), EndsWith("Could not find first file: " + install_ + "/app-*\n"));
}

TEST_F(DiagnosticTest, APathThatIsTooLongIsNeverUsed) {
  std::string version = install_ + "/app-";
  // Leaves 251 characters for the folder: with "/cef.log" the path has 259 and just fits, with
  // "/vorn.log" it has 260 and doesn't.
  version.resize(259 - std::string("/cef.log").size(), '1');
  WriteFile(version + "/cef.log", "fits");
  // The name has 254 characters, which a file system commonly takes, but with the install folder
  // before it the path is too long, so the whole version is skipped.
  WriteFile(install_ + "/app-" + std::string(250, '2') + "/cef.log", "");

  const std::string report = Report();
  EXPECT_THAT(report, HasSubstr(Dump(version + "/cef.log", "fits") +
                                "Could not determine the vorn.log path.\n"));
  EXPECT_THAT(report, ContainsRegex("Skipping app-2{250}, could not generate path.\n"));
  // With the long folder as local data, even the first installer's log is out of reach, and the
  // report stops there.
  EXPECT_THAT(ReadFile(ReportPath(version)), EndsWith("Could not determine the Squirrel path.\n"));
}

TEST_F(DiagnosticTest, EachReportIsANewFileThatOnlyTheUserReads) {
  const std::string path = ReportPath(local_);
  EXPECT_NE(ReportPath(local_), path);
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms{0600});

  // mkostemp can't create a file in a folder that doesn't exist.
  SetFolders({"", "", "", directory_.path() + "/missing"});
  EXPECT_EQ(diagnostic::GenerateFile(), "");
}

// A session in which a secret path goes every way that ends in a complaint.
void RunSession() {
  LoopbackService service;
  service.Put(SignedInAccount());
  service.Put(FromText<Payload>(NamedIds().Expand("threads { id: $thread secret_path: 'hush' }")));
  TestHost host(&service);
  host.Open();
  host.StartUpdating();
  // Comes after the session has been opened and is updating, so that the failures hit only what
  // follows.
  service.server().set_default_reply(
      [](const HttpServer::Request&) { return HttpServer::Reply{.status = 500}; });

  TestWindow& window = host.OpenWindow();
  window->InitOptions(std::nullopt, "hush", false, false);
  // The text breaks off within a string, so it can't be parsed, and the complaint is made while
  // the secret is at hand.
  window->handleMessagePbLiteWithCode("[null,97,1,\"hush", 97);
  window.Send(FromText<proto::bridge::FromJs>(
      "op: OPEN_OBJECT_IN_NEW_WINDOW open_object_in_new_window { secret_path: 'hush-hush' }"));
  // The first request is cut short and the second is well formed but names a path that was not put
  // into the service. Both handlers get both.
  for (const std::string request : {"[null,null,\"hush", "[null,null,\"hush-hush\"]"}) {
    window.AwaitAnswer(window.StartCall(proto::handlers::DOWNLOAD_OBJECT, request));
    window.AwaitAnswer(window.StartCall(proto::handlers::RESOLVE_SECRET_PATH, request));
  }
  host.InBackground([&] { host->UpdateInbox(); });
}

// Logging can't be undone, so it gets a process of its own.
using DiagnosticDeathTest = DiagnosticTest;

TEST_F(DiagnosticDeathTest, TheReportHasASessionsLogAndNoneOfItsSecrets) {
  const std::string version = install_ + "/app-1";
  std::filesystem::create_directories(version);
  const auto run = [&] {
    // Discards what the child prints; the result is assigned only because it may not be ignored.
    std::ignore = std::freopen("/dev/null", "w", stdout);
    // The first folder is the version's own, where the report looks for vorn.log, so the log of
    // this session ends up in it.
    SetFolders({version, local_, local_, local_});
    ApplicationBridge::InitializeLogging();
    RunSession();
    ApplicationBridge::Log(1, "host.cc", 1, "main", "the host's last word");
    // The parent can't know the random name, so the report gets a fixed one.
    std::filesystem::rename(ApplicationBridge::GenerateDiagnostic(), local_ + "/report");
    // Exits without running destructors, so the child doesn't clear away the directory that the
    // parent reads next.
    std::_Exit(0);
  };
  EXPECT_EXIT(run(), ::testing::ExitedWithCode(0), "");

  const std::string report = ReadFile(local_ + "/report");
  // These show that the log was really gathered; without them the absence of the secret would
  // prove nothing.
  for (const char* line : {"APPLICATION Initialized in ", "Could not parse pblite-encoded",
                           "Unknown secret path", "HTTP status: 500", "the host's last word\r\n"}) {
    EXPECT_THAT(report, HasSubstr(line));
  }
  // Finds "hush-hush" as well, since that contains it.
  EXPECT_THAT(report, Not(HasSubstr("hush")));
  EXPECT_THAT(report, Not(HasSubstr("session token")));
}

}  // namespace
}  // namespace syncer::testing
