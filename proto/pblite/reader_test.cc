/*
 * Tests the reader through the parse functions of generated messages, chosen so that each form of
 * value occurs. The tables of arrays and numbers go through Check and Reread, which parses a text
 * both whole and in blocks of one byte, compares the two and writes the message out again for
 * comparison with the expected text. The remaining tests parse directly, because they look at
 * single fields, the stream's position, long booleans or the nesting limit.
 */
#include "proto/pblite/reader.h"

#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "files.pb.h"
#include "formula.pb.h"
#include "handlers.pb.h"
#include "http-common.pb.h"
#include "id.pb.h"
#include "localization.pb.h"
#include "syncer.pb.h"
#include "threads-common.pb.h"

namespace pblite {
namespace {

using google::protobuf::io::ArrayInputStream;
using proto::formula::Result;
using proto::localization::Language;

// Stands in the tables for a parse that returned false. Written messages start with a bracket, so
// they can't be mistaken for it.
constexpr char kFails[] = "fails";

// What a message reads from the text, written again. Blocks of one byte put every boundary to the
// test, and must make no difference.
template <typename Message>
std::string Reread(const std::string& text) {
  Message message;
  const bool ok = message.ParsePartialFromPbLiteString(text);
  Message split;
  ArrayInputStream bytes(text.data(), static_cast<int>(text.size()), 1);
  // The true asks for booleans as 1 and 0, the form that the other parse reads as well.
  EXPECT_EQ(ok, split.ParsePartialFromZeroCopyJsonStream(true, &bytes)) << text;
  // Compared after failures too: both parses must have kept the same fields before they stopped.
  // The partial form is used so that missing required fields don't matter.
  EXPECT_EQ(message.SerializePartialAsString(), split.SerializePartialAsString()) << text;
  std::string result;
  EXPECT_TRUE(message.SerializePartialToPbLiteString(&result)) << text;
  return ok ? result : kFails;
}

// The function pointer carries the message type, so one table can mix messages of different types.
struct Case {
  std::string (*reread)(const std::string&);
  std::string text;
  std::string expected;
};

void Check(std::initializer_list<Case> cases) {
  for (const Case& c : cases) EXPECT_EQ(c.reread(c.text), c.expected) << c.text;
}

// One instance of Reread for each message type. The numbers in the comments below are the fields'
// positions, which equal the count of commas in front of the value.
constexpr auto kNoFields = Reread<proto::http::Device>;
constexpr auto kStrings = Reread<Language>;
// 1 enum, 2 double, 3 bool, 4 string, 5 int32
constexpr auto kValues = Reread<Result>;
// 1 int64, 2 fixed64
constexpr auto kChecksum = Reread<proto::id::RootChecksumForUser>;
// 2 uint64
constexpr auto kUint64 = Reread<proto::handlers::SearchAutocomplete::Request>;
// 1 repeated int32
constexpr auto kList = Reread<syncer::User::FeatureUsage>;
// 1 repeated string
constexpr auto kStringList = Reread<proto::section::EncodedChunks>;
// 2 float
constexpr auto kFloat = Reread<proto::threads::ThreadPhrases::Phrase>;

// Only commas move the position. In [nullnull,"a""b",] both nulls stand at 0 and both strings at
// 1, where the second replaces the first. For a repeated field, two arrays at one position add up
// instead. Text behind the closing bracket is ignored, but a space inside the array fails.
TEST(ReaderTest, ReadsArrays) {
  Check({{kNoFields, "[]", "[]"},
         {kNoFields, "[null,null,]", "[]"},
         {kNoFields, "[,]", "[]"},
         {kNoFields, "[null,5]", kFails},
         {kNoFields, "[null,[]]", kFails},
         {kNoFields, "[1]", kFails},
         {kStrings, R"([null,"a"]xyz)", R"([null,"a"])"},
         {kStrings, R"([,,"a"])", R"([null,null,"a"])"},
         {kStrings, R"([nullnull,"a""b",])", R"([null,"b"])"},
         {kStrings, R"(["a"])", kFails},
         {kStrings, R"([,,,"a"])", kFails},
         {kStrings, R"([null, "a"])", kFails},
         {kStrings, "", kFails},
         {kStrings, "null", kFails},
         {kStrings, "{}", kFails},
         {kStrings, R"([null,"a")", kFails},
         {kStrings, "[nul", kFails},
         {kStrings, "[null,5]", kFails},
         {kList, "[,[]]", "[]"},
         {kList, "[,[1,2,]]", "[null,[1,2]]"},
         {kList, "[,[,1]]", kFails},
         {kList, "[,[1,,2]]", kFails},
         {kList, "[,[1,null]]", kFails},
         {kList, R"([,["1"]])", kFails},
         {kList, "[,1]", kFails},
         {kList, "[,[1", kFails},
         {kStringList, R"([,["a"]["b"]])", R"([null,["a","b"]])"}});
}

// Covers the limits of each type, then the grammar. Integers drop their fraction, so 2.9 gives 2,
// and an unsigned field takes -0.5 as 0 but refuses -1. Floating-point numbers out of range become
// infinity or zero rather than fail: 1e39 would fit a double but not a float. The exponent of
// 0.001e99999999999 doesn't even fit an int.
TEST(ReaderTest, ReadsNumbers) {
  Check({// An enum keeps a number that it doesn't have.
         {kValues, "[,77]", "[null,77]"},
         {kValues, "[,,,,,-0]", "[null,null,null,null,null,0]"},
         {kValues, "[,,,,,2.9]", "[null,null,null,null,null,2]"},
         {kValues, "[,,,,,2147483648]", kFails},
         {kValues, "[,,,,,Infinity]", kFails},
         {kChecksum, "[,-9223372036854775808]", "[null,-9223372036854775808]"},
         {kChecksum, "[,9223372036854775808]", kFails},
         {kChecksum, R"([,"5"])", kFails},
         {kChecksum, R"([,,"18446744073709551615"])", R"([null,null,"18446744073709551615"])"},
         {kChecksum, R"([,,"18446744073709551616"])", kFails},
         {kChecksum, "[,,5]", kFails},
         {kUint64, "[,,18446744073709551615]", "[null,null,18446744073709551615]"},
         {kUint64, "[,,-0.5]", "[null,null,0]"},
         {kUint64, "[,,-1]", kFails},
         {kValues, "[,,,1]", "[null,null,null,1]"},
         {kValues, "[,,,0]", "[null,null,null,0]"},
         {kValues, "[,,,true]", kFails},
         {kValues, "[,,,1.0]", kFails},
         {kValues, R"([,,,"1"])", kFails},
         {kValues, "[,,,-0]", kFails},
         {kValues, "[,,1.5e3]", "[null,null,1500]"},
         {kValues, "[,,1.]", "[null,null,1]"},
         {kValues, "[,,1.e+2]", "[null,null,100]"},
         {kValues, "[,,Infinity]", "[null,null,Infinity]"},
         {kValues, "[,,1e999]", "[null,null,Infinity]"},
         {kValues, "[,,-1e-999]", "[null,null,-0]"},
         {kValues, "[,,0.001e99999999999]", "[null,null,Infinity]"},
         {kFloat, "[,,1e39]", "[null,null,Infinity]"},
         {kFloat, "[,,1e-60]", "[null,null,0]"},
         {kValues, "[,,-Infinity]", kFails},
         {kValues, "[,,NaN]", kFails},
         {kValues, "[,,+1]", kFails},
         {kValues, "[,,.5]", kFails},
         {kValues, "[,,01]", kFails},
         {kValues, "[,,1e]", kFails},
         {kValues, "[,,1-2]", kFails},
         {kValues, "[,,-]", kFails},
         {kValues, "[,,1 ]", kFails},
         {kValues, "[,,1", kFails}});
}

// A high surrogate pairs only with a low one right behind it; otherwise each stays as three bytes
// of its own, as ED A0 BD does for d83d. In the last case the backslash takes the closing quote,
// so the string never ends.
TEST(ReaderTest, ReadsStrings) {
  const struct {
    // What stands between the quotes, with its escapes still unread.
    std::string literal;
    std::string expected;
  } cases[] = {
      {R"(\"\\\/\b\f\n\r\t)", "\"\\/\b\f\n\r\t"},
      {R"(\u0041\u00e9\u20AC)", "A\xC3\xA9\xE2\x82\xAC"},
      {R"(a\u0000b)", std::string("a\0b", 3)},
      {R"(\ud83d\ude00)", "\xF0\x9F\x98\x80"},
      {R"(\ud83d\ud83d\ude00)", "\xED\xA0\xBD\xF0\x9F\x98\x80"},
      {R"(\ud83d-\ude00)", "\xED\xA0\xBD-\xED\xB8\x80"},
      {R"(\ud83d\n\ude00)", "\xED\xA0\xBD\n\xED\xB8\x80"},
      {"a\n\xFF", "a\n\xFF"},
      {R"(\u12G4)", kFails},
      {R"(\u+123)", kFails},
      {R"(\x41)", kFails},
      {R"(a\)", kFails},
  };
  for (const auto& c : cases) {
    const std::string text = "[,\"" + c.literal + "\"]";
    // With 1 each escape is split over several blocks; with 1000 the whole text lies in one, so
    // strings without escapes are read where they stand.
    for (const int block_size : {1, 1000}) {
      ArrayInputStream input(text.data(), static_cast<int>(text.size()), block_size);
      Language message;
      const bool ok = message.ParsePartialFromZeroCopyJsonStream(true, &input);
      EXPECT_EQ(ok ? message.code() : kFails, c.expected) << c.literal;
    }
  }
}

TEST(ReaderTest, MergesAndKeepsWhatCameBeforeAFault) {
  Language language;
  language.set_local_name("x");
  // Parsing doesn't clear the message first: the field at position 1 is set, and the other keeps
  // its value.
  ASSERT_TRUE(language.ParsePartialFromPbLiteString(R"([null,"b"])"));
  EXPECT_EQ(language.code(), "b");
  EXPECT_EQ(language.local_name(), "x");

  syncer::User::FeatureUsage list;
  list.add_dirty(1);
  ASSERT_TRUE(list.ParsePartialFromPbLiteString("[,[2]]"));
  // The element from the text joins the one added before, rather than replacing it.
  EXPECT_EQ(list.dirty_size(), 2);

  proto::localization::Country country;
  // The 5 is no boolean, so the parse fails at position 3. The fields before it keep what they
  // read, and the faulty one counts as set.
  EXPECT_FALSE(country.ParsePartialFromPbLiteString(R"([null,"US","x",5])"));
  EXPECT_EQ(country.code(), "US");
  EXPECT_EQ(country.best_name_available(), "x");
  EXPECT_TRUE(country.has_country_based_formatting());
}

// The stream hands out all 20 bytes in one block, so the reader must give back what it didn't use.
TEST(ReaderTest, LeavesTheStreamBehindTheArray) {
  const std::string text = R"([null,"a"][null,"b"])";
  ArrayInputStream input(text.data(), static_cast<int>(text.size()));
  Language message;
  ASSERT_TRUE(message.ParsePartialFromZeroCopyJsonStream(true, &input));
  // The first array is 10 bytes long, from its bracket to the closing one.
  EXPECT_EQ(input.ByteCount(), 10);
  ASSERT_TRUE(message.ParsePartialFromZeroCopyJsonStream(true, &input));
  EXPECT_EQ(message.code(), "b");
}

TEST(ReaderTest, ReadsLongBooleans) {
  // With compact_bools false the keywords are read and a plain 1 is refused; -1 stands for a
  // failed parse.
  for (const auto& [text, expected] :
       {std::pair("[,,,true]", 1), {"[,,,false]", 0}, {"[,,,1]", -1}}) {
    ArrayInputStream input(text, static_cast<int>(strlen(text)));
    Result message;
    const bool ok = message.ParsePartialFromZeroCopyJsonStream(false, &input);
    EXPECT_EQ(ok ? message.boolean_value() : -1, expected) << text;
  }
}

// Text from outside must not exhaust the stack.
TEST(ReaderTest, BoundsTheDepth) {
  const auto read = [](int depth) {
    std::string text;
    // Each round opens a message and, at its position 5, a list that holds the next message.
    for (int i = 0; i < depth; ++i) text += "[,,,,,[";
    text += "[]";
    for (int i = 0; i < depth; ++i) text += "]]";
    return proto::files::Node().ParsePartialFromPbLiteString(text);
  };
  // With the innermost [] that makes 101 messages, the last entered at depth 100, which is just
  // allowed. One more enters at 101 and fails.
  EXPECT_TRUE(read(100));
  EXPECT_FALSE(read(101));
  // Fails at the same depth as the line before, however long the text is, so the recursion stays
  // bounded.
  EXPECT_FALSE(read(1000000));
}

}  // namespace
}  // namespace pblite
