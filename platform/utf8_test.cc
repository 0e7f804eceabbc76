/*
 * Checks ValidUtf8 on texts that must stay as they are, on broken ones beside intact neighbours,
 * and on one bad byte at each place of a long text.
 */
#include "platform/utf8.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

namespace platform {
namespace {

TEST(Utf8Test, KeepsWhatIsValid) {
  // The length is given because the text holds a null. The others stand at the edges of what two,
  // three and four bytes can encode, and on both sides of the surrogates.
  const std::string texts[] = {"", std::string("a\0b", 3), "\u0080\u07FF\u0800\uD7FF\uE000\uFFFF",
                               "\U00010000\U000FFFFF\U0010FFFF"};
  for (const std::string& text : texts) EXPECT_EQ(ValidUtf8(text), text);
}

TEST(Utf8Test, ReplacesWhatIsNotAndKeepsItsNeighbours) {
  const std::pair<std::string, std::string> cases[] = {
      {"a\xFFz", "a\uFFFDz"},
      {"\x80\u00E9\x80", "\uFFFD\u00E9\uFFFD"},
      {"\xC3\"", "\uFFFD\""},                            // breaks off before a quote
      {"\xF0\x9F\x98\u00E9", "\uFFFD\u00E9"},            // before another character
      {"a\xE2\x82", "a\uFFFD"},                          // at the end
      {"\xC0\xA2", "\uFFFD\uFFFD"},                      // a quote, in two bytes
      {"\xE0\x80\xA2", "\uFFFD\uFFFD\uFFFD"},            // and in three
      {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},            // a surrogate
      {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // above U+10FFFF
  };
  for (const auto& [text, valid] : cases) EXPECT_EQ(ValidUtf8(text), valid);
}

TEST(Utf8Test, FindsABadByteAnywhereInALongText) {
  // The text has 41 bytes, so the bad one visits each offset within the steps of eight, and at
  // place 40 the single byte left after five of them.
  for (size_t place = 0; place <= 40; ++place) {
    const std::string start(place, 'a'), end(40 - place, 'z');
    EXPECT_EQ(ValidUtf8(start + "\x80" + end), start + "\uFFFD" + end);
  }
}

}  // namespace
}  // namespace platform
