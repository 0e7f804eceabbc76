/*
 * Checks the search normalisation from the bottom up: single code points, then whole strings, then
 * words. Most tests run a table of inputs and expected results through the functions. The one for
 * malformed text also reads the log back, since that is where the rejected bytes are reported.
 */
#include "syncer/core/search/search_text.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "syncer.pb.h"
#include "syncer/core/base/log.h"

namespace syncer {
namespace {

// Collects the words in the order of the callbacks, repeated ones included.
std::vector<std::string> Words(const std::string& text) {
  std::vector<std::string> words;
  ForEachToken(text, [&words](const std::string& word) { words.push_back(word); });
  return words;
}

TEST(SearchTextTest, CodePoints) {
  const struct {
    uint32_t code_point;
    uint32_t lower;
    uint32_t base;  // of the lower one
  } cases[] = {
      {'A', 'a', 'a'},
      {0xC9, 0xE9, 'e'},
      {0x1D5, 0x1D6, 'u'},
      {0xC5, 0xE5, 'a'},
      {0x212B, 0xE5, 'a'},
      {0x178, 0xFF, 'y'},
      {0x130, 'i', 'i'},
      {0x1E9E, 0xDF, 0xDF},
      {0x141, 0x142, 0x142},
      {0xD8, 0xF8, 0xF8},
      {0xC6, 0xE6, 0xE6},
      {0x386, 0x3AC, 0x3B1},
      {0x3A3, 0x3C3, 0x3C3},
      {0x3C2, 0x3C2, 0x3C2},
      {0x419, 0x439, 0x438},
      {0x401, 0x451, 0x435},
      {0x2126, 0x3C9, 0x3C9},
      {0x1C4, 0x1C6, 0x1C6},
      {0x1C5, 0x1C5, 0x1C5},
      {0x1F88, 0x1F88, 0x391},
      {0xFF21, 0xFF41, 0xFF41},
      {0xFB01, 0xFB01, 0xFB01},
      {0x304C, 0x304C, 0x304B},
      {0x929, 0x929, 0x928},
      {0xF900, 0xF900, 0x8C48},
      {0xAC00, 0xAC00, 0xAC00},
      {0x2260, 0x2260, '='},
      {0xA7AE, 0xA7AE, 0xA7AE},  // younger than the tables
      {0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ToLowerCodePoint(c.code_point), c.lower) << std::hex << c.code_point;
    // Folding is given the lower-case form, the same order as in Normalize: 0x1D5 becomes 0x1D6
    // and then "u".
    EXPECT_EQ(FoldToBaseCodePoint(c.lower), c.base) << std::hex << c.code_point;
  }
}

// Sweeps the whole code point range and counts those that change, so an entry lost from or added
// to either table shows up even if no case above names it.
TEST(SearchTextTest, NumberOfMappedCodePoints) {
  int lowered = 0;
  int folded = 0;
  for (uint32_t code_point = 0; code_point <= 0x10FFFF; ++code_point) {
    lowered += ToLowerCodePoint(code_point) != code_point;
    folded += FoldToBaseCodePoint(code_point) != code_point;
  }
  EXPECT_EQ(lowered, 1160);
  EXPECT_EQ(folded, 2060);
}

// The overlong cases decode to a plain letter: 0xC1 0x81 gives 1 << 6 | 1, which is 0x41 or "A",
// and is then lowered.
TEST(SearchTextTest, Normalize) {
  const struct {
    const char* text;
    const char* expected;
  } cases[] = {
      {"", ""},
      {"Foo/Bar-Baz", "foo bar baz"},
      {"Crème Brûlée/1", "creme brulee 1"},
      {"ÉLAN", "elan"},
      {"Straße", "straße"},
      {"e\u0301", "e\u0301"},
      {"A  B", "a  b"},
      {"(Draft)", "(draft)"},
      {"a\u00A0b", "a b"},
      {"\U0001F600 É", "\U0001F600 e"},
      {"\xC1\x81", "a"},                // an overlong "A"
      {"\xF8\x80\x80\x81\x81", "a"},    // longer still
      {"\xED\xA0\x80", "\xED\xA0\x80"}  // half of a surrogate pair
  };
  for (const auto& c : cases) EXPECT_EQ(Normalize(c.text), c.expected) << c.text;
}

TEST(SearchTextTest, TextThatIsNoUtf8HasNoWords) {
  // In turn: a byte that doesn't continue the sequence, a sequence cut short, a continuation byte
  // with nothing before it, 0x110000 (one above the largest code point), a six-byte form whose
  // value is far too large, and another sequence cut short.
  for (const char* text : {"good \xC3\x28", "good \xC3", "\x80", "\xF4\x90\x80\x80",
                           "\xFE\x80\x80\x80\x80\x80", "\xE2\x82"}) {
    EXPECT_EQ(Normalize(text), "");
    EXPECT_TRUE(Words(text).empty());
  }
  // The line break is logged as \xa because the hexadecimal digits aren't padded. The log is read
  // straight after this call, as a later message would take its place.
  Normalize("\n\xC3\x28");
  google::protobuf::RepeatedPtrField<LogMessage> log;
  Log::instance()->GetRecentMessages(&log, 1);
  EXPECT_EQ(log[0].message(), "Error converting UTF-8 to UTF-32: \\xa\\xc3\\x28");
}

// Only punctuation at the start of a word goes, so "(hello)" keeps its closing bracket. U+3000
// doesn't separate words, unlike the no-break space, which normalising has made a plain space.
TEST(SearchTextTest, ForEachToken) {
  const struct {
    const char* text;
    std::vector<std::string> expected;
  } cases[] = {
      {"", {}},
      {" \t\r\n", {}},
      {"... --", {}},
      {"Foo/Bar-Baz", {"foo", "bar", "baz"}},
      {" a\tb\nc\rd\ve\ff ", {"a", "b", "c", "d", "e", "f"}},
      {"one\u00A0two", {"one", "two"}},
      {"one\u3000two", {"one\u3000two"}},
      {"(hello) #tag $100 .plan", {"hello)", "tag", "100", "plan"}},
      {"¿Qué? “quoted” €100", {"que?", "quoted”", "€100"}},
      {"a++ 3.14", {"a++", "3.14"}},
  };
  for (const auto& c : cases) EXPECT_EQ(Words(c.text), c.expected) << c.text;
}

}  // namespace
}  // namespace syncer
