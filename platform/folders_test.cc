/*
 * Checks which source wins for each folder, by changing the environment in a child process and
 * matching what it prints, and finds the running test beside its own log folder.
 */
#include "platform/folders.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <iostream>

namespace {

void PrintUserFolders() {
  const Folders folders = GetFolders();
  std::cerr << "[" << folders.roaming_data << " " << folders.local_data << "]";
}

// In a process of its own, as it changes the environment.
TEST(FoldersDeathTest, TheHostComesBeforeTheEnvironmentAndThatBeforeTheHomeFolder) {
  const auto ask = [] {
    setenv("HOME", "/home/ada", 1);
    // Must be passed over for the folder below HOME.
    setenv("XDG_CONFIG_HOME", "relative", 1);
    setenv("XDG_DATA_HOME", "/data", 1);
    PrintUserFolders();
    unsetenv("HOME");
    Folders folders;
    folders.local_data = "/chosen";
    SetFolders(folders);
    PrintUserFolders();
    std::_Exit(0);
  };
  // The second pair begins with a space, as without HOME the settings' folder is empty.
  EXPECT_EXIT(ask(), testing::ExitedWithCode(0), R"(\[/home/ada/.config /data\]\[ /chosen\])");
}

TEST(FoldersTest, TheLogGoesBesideTheExecutable) {
  EXPECT_TRUE(std::filesystem::exists(GetFolders().application + "/platform_test"));
}

}  // namespace
