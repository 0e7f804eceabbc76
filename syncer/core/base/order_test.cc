/*
 * Checks order keys against fixed cases, then inserts into growing lists at random places and
 * compares each new key with its neighbours, both as it is and inverted.
 */
#include "syncer/core/base/order.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace syncer {
namespace {

// "aaz" wraps its z to B and carries, which gives "abB". Between "aab" and "aac" neither the next
// nor the previous key fits, so "aaaa" is appended. Nothing fits between "abc" and "abcA", which
// gives "aaa".
TEST(OrderTest, Generate) {
  const struct {
    const char* before;
    const char* after;
    const char* expected;
  } cases[] = {
      {"", "", "aaa"},
      {"b", "a", "aaa"},
      {"a", "a", "aaa"},
      {"aaa", "", "aab"},
      {"aaz", "", "abB"},
      {"aZ", "ab", "aa"},
      {"", "aaa", "aaZ"},
      {"", "aaB", "aZz"},
      {"", "zzz", "zzy"},
      {"abc", "abcC", "abcB"},
      {"aaa", "aaaa", "aaaZ"},
      {"zzz", "", "zzzaaaa"},
      {"a", "b", "aaaaa"},
      {"aab", "aac", "aabaaaa"},
      {"aZz", "aaB", "aZzaaaa"},
      {"", "B", "Aaaaaaa"},
      {"abc", "abcB", "abcAaaaaaa"},
      {"", "A", "aaa"},
      {"abc", "abcA", "aaa"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Order::Generate(c.before, c.after), c.expected) << c.before << " - " << c.after;
  }
}

// Characters that aren't letters all become a, so "a-1" gives "Zaa" and the closing tilde.
TEST(OrderTest, Invert) {
  const struct {
    const char* key;
    const char* expected;
  } cases[] = {
      {"aaa", "ZZZ~"},   {"ab", "ZY~"},   {"abc", "ZYX~"},
      {"AZaz", "zaZA~"}, {"a-1", "Zaa~"}, {"", "~"},
  };
  for (const auto& c : cases) EXPECT_EQ(Order::Invert(c.key), c.expected);
}

// However a user drags things about, there is room for the next one, and both orders hold.
TEST(OrderTest, ThereIsAlwaysRoom) {
  std::mt19937 random(1);
  for (const size_t spread : {1, 3, 1000}) {  // 1: always at the head
    std::vector<std::string> keys;
    for (int i = 0; i < 1000; ++i) {
      // With 10 keys, a spread of 3 gives 0, 1 or 2; one of 1000 gives up to 10, behind the last
      // key.
      const size_t at = random() % std::min(spread, keys.size() + 1);
      const std::string before = at > 0 ? keys[at - 1] : "";
      const std::string after = at < keys.size() ? keys[at] : "";
      const std::string key = Order::Generate(before, after);
      ASSERT_NE(key.back(), 'A');
      ASSERT_NE(key, before + "A");
      if (!before.empty()) {
        ASSERT_LT(before, key);
        ASSERT_GT(Order::Invert(before), Order::Invert(key));
      }
      if (!after.empty()) {
        ASSERT_LT(key, after);
        ASSERT_GT(Order::Invert(key), Order::Invert(after));
      }
      keys.insert(keys.begin() + static_cast<std::ptrdiff_t>(at), key);
    }
  }
}

}  // namespace
}  // namespace syncer
