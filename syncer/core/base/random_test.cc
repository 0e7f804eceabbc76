/*
 * Tests the range of the numbers, the characters of the strings and draws from several threads at
 * once. The seed isn't fixed, so the tests draw often enough that a missing value is practically
 * impossible.
 */
#include "syncer/core/base/random.h"

#include <gtest/gtest.h>

#include <cctype>
#include <set>
#include <thread>
#include <vector>

namespace syncer {
namespace {

TEST(RandomTest, IntIncludesBothEnds) {
  std::set<uint32_t> seen;
  for (int i = 0; i < 1000; ++i) {
    EXPECT_EQ(RandomInt(0), 0u);
    seen.insert(RandomInt(3));
  }
  EXPECT_EQ(seen, (std::set<uint32_t>{0, 1, 2, 3}));
}

TEST(RandomTest, StringsAreDigitsAndLetters) {
  EXPECT_EQ(RandomString(0), "");
  const std::string text = RandomString(10000);
  ASSERT_EQ(text.size(), 10000u);
  // In 10000 draws each of the 62 characters is expected about 161 times, so all should turn up.
  EXPECT_EQ(std::set<char>(text.begin(), text.end()).size(), 62u);
  for (const char c : text) ASSERT_TRUE(std::isalnum(static_cast<unsigned char>(c))) << int{c};
}

TEST(RandomTest, ThreadsNeverDrawTheSame) {
  std::vector<std::vector<std::string>> drawn(4);
  std::vector<std::thread> threads;
  // Each thread fills a vector of its own, so the threads share only the generator.
  for (std::vector<std::string>& mine : drawn) {
    threads.emplace_back([&mine] {
      for (int i = 0; i < 1000; ++i) mine.push_back(RandomString(20));
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::set<std::string> all;
  for (const std::vector<std::string>& mine : drawn) all.insert(mine.begin(), mine.end());
  EXPECT_EQ(all.size(), 4000u);
}

}  // namespace
}  // namespace syncer
