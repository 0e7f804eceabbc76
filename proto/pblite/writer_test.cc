/*
 * Pins the text form character by character: a test fills a generated message, serializes it
 * through Write and compares the result with literal text, which for a failure includes what had
 * been written before it. Two tests also parse their text again. The last two change the
 * surroundings: a stream that gives three bytes at a time, and a locale with a decimal comma.
 */
#include "proto/pblite/writer.h"

#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>
#include <string>

#include "files.pb.h"
#include "formula.pb.h"
#include "id.pb.h"
#include "localization.pb.h"
#include "metrics.pb.h"
#include "threads-common.pb.h"

namespace pblite {
namespace {

using google::protobuf::io::ArrayOutputStream;
using proto::formula::Result;
using proto::localization::Language;

constexpr double kInfinity = std::numeric_limits<double>::infinity();

template <typename Message>
std::string Write(const Message& message) {
  // If this were not cleared, it would show up in the comparison.
  std::string text = "old text";
  return message.SerializePartialToPbLiteString(&text) ? text : "fails: " + text;
}

TEST(WriterTest, PadsToTheFieldsPosition) {
  proto::files::Node node;
  EXPECT_EQ(Write(node), "[]");
  node.set_mime_type("");
  node.set_is_dir(true);
  node.add_contents();
  node.add_contents()->set_size(0);
  // mime_type was set first but stands last, at position 7. The empty string and the 0 are written
  // because they were set, and the empty node keeps its place as [].
  EXPECT_EQ(Write(node), R"([null,null,1,null,null,[[],[null,null,null,null,0]],null,""])");
}

TEST(WriterTest, WritesIntegers) {
  proto::id::RootChecksumForUser checksum;
  checksum.set_sequence(-1);
  checksum.set_checksum(5);
  EXPECT_EQ(Write(checksum), R"([null,-1,"5"])");
}

TEST(WriterTest, WritesDoublesWithTheDigitsOfTheirFile) {
  // A Result writes 18 digits and a ClientperfMetric 21. For 1e18 this changes the form: its
  // exponent reaches the limit of 18 digits, which gives 1e+18, while 21 digits hold it in full.
  const struct {
    double value;
    std::string expected;
    std::string expected_long;
  } cases[] = {
      {0.1, "0.100000000000000006", "0.100000000000000005551"},
      {1e300, "1.00000000000000005e+300", "1.0000000000000000525e+300"},
      {-1.7976931348623157e-308, "-1.79769313486231555e-308", "-1.79769313486231554506e-308"},
      {1, "1", "1"},
      {-0.0, "-0", "-0"},
      {-123456789, "-123456789", "-123456789"},
      {1e15, "1000000000000000", "1000000000000000"},
      {1e18, "1e+18", "1000000000000000000"},
      {0.0001, "0.000100000000000000005", "0.000100000000000000004792"},
      {kInfinity, "Infinity", "Infinity"},
      {-kInfinity, "Infinity", "Infinity"},
      {std::nan(""), "Infinity", "Infinity"},
  };
  for (const auto& c : cases) {
    Result result;
    result.set_number_value(c.value);
    EXPECT_EQ(Write(result), "[null,null," + c.expected + "]");
    proto::metrics::ClientperfMetric metric;
    metric.set_time(c.value);
    EXPECT_EQ(Write(metric), "[null,null," + c.expected_long + "]");
  }

  proto::threads::ThreadPhrases::Phrase phrase;
  phrase.set_score(0.1F);
  phrase.add_weights(1);
  phrase.add_weights(std::numeric_limits<float>::infinity());
  phrase.add_weights(2);
  EXPECT_EQ(Write(phrase), "[null,null,0.100000001490116119,[1,Infinity,2]]");
}

TEST(WriterTest, EscapesStrings) {
  // The NUL case needs the counted constructor, as a plain literal would end there. In the last
  // three a cut-off character, a stray continuation byte and an impossible lead make the call
  // fail, with the a before them already written.
  const struct {
    std::string value;
    std::string expected;
  } cases[] = {
      {"a\"b\\c/", R"([null,"a\"b\\c/"])"},
      {"\b\t\n\v\f\r\x1F\x7F", "[null,\"\\b\\t\\n\\u000b\\f\\r\\u001f\x7F\"]"},
      {std::string(1, '\0'), R"([null,"\u0000"])"},
      {"\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80", "[null,\"\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80\"]"},
      {"\xE2\x80\xA8\xE2\x80\xA9", R"([null,"\u2028\u2029"])"},
      {"a\xC3", "fails: [null,\"a"},
      {"a\x80", "fails: [null,\"a"},
      {"a\xF8", "fails: [null,\"a"},
  };
  for (const auto& c : cases) {
    Language message;
    message.set_code(c.value);
    EXPECT_EQ(Write(message), c.expected);
  }
}

// The text is run as a script: a broken character must not hide the quote behind it.
TEST(WriterTest, KeepsBrokenCharactersInsideTheirLiteral) {
  // In the third case one U+FFFD stands for both F0 and 9F. In the fourth F0 meets C3, which
  // starts a character itself, so F0 alone is replaced and the two bytes behind it survive.
  const struct {
    std::string value;
    std::string literal;
    std::string read_back;
  } cases[] = {
      {"\xC3\"]);x=1;//", "\xEF\xBF\xBD\\\"]);x=1;//", "\xEF\xBF\xBD\"]);x=1;//"},
      {"\xE2\x80\"", "\xEF\xBF\xBD\\\"", "\xEF\xBF\xBD\""},
      {"\xF0\x9F\\", "\xEF\xBF\xBD\\\\", "\xEF\xBF\xBD\\"},
      {"\xF0\xC3\xA9", "\xEF\xBF\xBD\xC3\xA9", "\xEF\xBF\xBD\xC3\xA9"},
  };
  for (const auto& c : cases) {
    Language message;
    message.set_code(c.value);
    const std::string text = Write(message);
    EXPECT_EQ(text, "[null,\"" + c.literal + "\"]");
    ASSERT_TRUE(message.ParsePartialFromPbLiteString(text));
    EXPECT_EQ(message.code(), c.read_back);
  }
}

TEST(WriterTest, WritesAcrossBlocksUntilTheStreamIsFull) {
  Result message;
  message.set_number_value(0.1);
  message.set_boolean_value(true);
  message.set_string_value("a\nb");
  const std::string expected = "[null,null,0.100000000000000006,true,\"a\\nb\"]";
  std::string room(expected.size(), ' ');
  // Below the full length the call must fail, yet with its room filled to the last byte. Blocks of
  // 3 are smaller than kRoom, so the number is formed in a buffer and split.
  for (int size = 0; size <= std::ssize(expected); ++size) {
    ArrayOutputStream output(room.data(), size, 3);
    EXPECT_EQ(message.SerializePartialToZeroCopyJsonStream(false, &output),
              size == std::ssize(expected));
    EXPECT_EQ(room.substr(0, size), expected.substr(0, size));
  }
}

// Sets a locale with a decimal comma. No such locale need be installed: it is made from C.utf8.
bool SetDecimalComma() {
  std::ifstream source("/usr/lib/locale/C.utf8/LC_NUMERIC", std::ios::binary);
  std::string numeric((std::istreambuf_iterator<char>(source)), {});
  // One byte replaces one, so the file keeps its length. Where the source is missing, the text is
  // empty and no comma can take effect.
  std::replace(numeric.begin(), numeric.end(), '.', ',');
  const std::string folder = testing::TempDir() + "pblite_locale_" + std::to_string(getpid());
  std::filesystem::create_directories(folder + "/comma");
  std::ofstream(folder + "/comma/LC_NUMERIC", std::ios::binary) << numeric;
  // glibc reads LOCPATH when setlocale loads a locale, so it is set for that call alone.
  setenv("LOCPATH", folder.c_str(), 1);
  const bool ok = setlocale(LC_NUMERIC, "comma") != nullptr;
  unsetenv("LOCPATH");
  std::filesystem::remove_all(folder);
  return ok && localeconv()->decimal_point == std::string(",");
}

TEST(WriterTest, IgnoresTheLocale) {
  if (!SetDecimalComma()) GTEST_SKIP() << "this machine lacks the locale C.utf8";
  Result message;
  message.set_number_value(0.5);
  message.set_error_value(1234567);
  // A decimal comma in 0.5 would split the value into two array elements and move those behind it.
  const std::string text = Write(message);
  EXPECT_EQ(text, "[null,null,0.5,null,null,1234567]");
  Result read;
  EXPECT_TRUE(read.ParsePartialFromPbLiteString(text));
  EXPECT_EQ(read.number_value(), 0.5);
  // The locale belongs to the whole process, so later tests would inherit the comma.
  setlocale(LC_NUMERIC, "C");
}

}  // namespace
}  // namespace pblite
