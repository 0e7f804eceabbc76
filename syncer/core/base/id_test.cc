/*
 * Checks how ids are told apart, taken to pieces and made. Tables hold the cases just inside and
 * outside each limit of length, prefix and type character. Random ids are matched against
 * patterns, as only their form is known beforehand.
 */
#include "syncer/core/base/id.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace syncer {
namespace {

using namespace proto::id;
using testing::MatchesRegex;

// Type, IsTempId and IsNewSectionId are checked together, since they depend on each other: an id
// can be temporary or new but not both. "temp:C:x" has 8 characters, one too few for a new
// section, so it is a temporary section; "temp:C:xy" is long enough.
TEST(IdTest, WhatAnIdTells) {
  enum Kind { PLAIN, TEMP, NEW };
  const struct {
    const char* id;
    int type;
    Kind kind;
  } cases[] = {
      {"", ID::kNoType, PLAIN},
      {"abcAOAxyzuv", FOLDER, PLAIN},
      {"abc9jAxyzuv", ELEMENT_CONFIG, PLAIN},
      {"abcBOAxyzuv", ID::kNoType, PLAIN},
      {"abcA-Axyzuv", ID::kNoType, PLAIN},
      {"abcAOAxyzu", ID::kNoType, PLAIN},
      {"abcAOAxyzuvw", ID::kNoType, PLAIN},
      {"temp:A", ID::kNoType, PLAIN},
      {"temp:Ax", THREAD, TEMP},
      {"temp:-x", ID::kNoType, TEMP},
      {"temp:Cxyz", SECTION, TEMP},
      {"temp:C:x", SECTION, TEMP},
      {"temp:C:xy", SECTION, NEW},
      {"s:", CELL_SECTION, PLAIN},
      {"s:temp:Bxy;C", CELL_SECTION, PLAIN},
      {"temp:s:a", 44, TEMP},  // too short for a cell: "s" is its type
      {"temp:s:abcACAxyzuv;abcACAxyzuw", CELL_SECTION, NEW},
      {"temp:s:temp:C:xy;temp:C:xz", CELL_SECTION, NEW},
      {"temp:s:temp:Bxy;abcACAxyzuw", CELL_SECTION, TEMP},
      {"temp:s:abcACAxyzuv;temp:Bxy", CELL_SECTION, TEMP},
      {"navigation:", ID::kNoType, PLAIN},
      {"navigation:x", NAVIGATION_OBJECT, PLAIN},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ID::Type(c.id), c.type) << c.id;
    EXPECT_EQ(ID::IsTempId(c.id), c.kind == TEMP) << c.id;
    EXPECT_EQ(ID::IsNewSectionId(c.id), c.kind == NEW) << c.id;
  }
}

// Ids of these forms once had IsTempId and IsNewSectionId call each other until the stack ran out.
TEST(IdTest, MalformedCellIdsAreTemporary) {
  // The column of this chain is nearly as long as the chain itself and begins with "temp:s:"
  // again. A function that followed the columns would go a million calls deep.
  std::string chain;
  for (int i = 0; i < 1000000; ++i) chain += "temp:s:R;";
  for (const std::string& id : {std::string("temp:s:RC"), std::string("temp:s:R;temp:s:R;C"),
                                std::string("temp:s:temp:s:R;C"), chain}) {
    EXPECT_TRUE(ID::IsTempId(id));
    EXPECT_FALSE(ID::IsNewSectionId(id));
    EXPECT_EQ(ID::Type(id), CELL_SECTION);
  }
}

// The first ";" separates, so a column may contain others. Without one the column is the whole id,
// prefix included.
TEST(IdTest, RowAndColumn) {
  const struct {
    const char* id;
    const char* row;
    const char* col;
  } cases[] = {
      {"s:R;C", "R", "C"}, {"temp:s:R;C", "R", "C"}, {"s:R;C;D", "R", "C;D"},
      {"s:R", "R", "s:R"}, {"s:", "", "s:"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ID::GetRowId(c.id), c.row) << c.id;
    EXPECT_EQ(ID::GetColId(c.id), c.col) << c.id;
  }
}

TEST(IdTest, TypeCharacters) {
  const std::string alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
  // Goes through each value a char can have, negative ones included. The null character isn't
  // found either, as find doesn't look at the end of the string.
  for (int c = -128; c < 128; ++c) {
    const size_t type = alphabet.find(static_cast<char>(c));
    const int expected = type != std::string::npos ? static_cast<int>(type) : ID::kNoType;
    EXPECT_EQ(ID::TypeFromChar(static_cast<char>(c)), expected) << c;
    if (expected != ID::kNoType) {
      EXPECT_EQ(ID::CharFromType(ID::TypeFromChar(static_cast<char>(c))), c);
    }
  }
  EXPECT_DEATH(ID::CharFromType(PRESENCE_USER_SESSION), "CHECK failed: type < 62");
}

TEST(IdTest, NewIds) {
  // The type's character takes the place of one of the 32 digits. A thread's id below keeps all
  // 32, as they follow its code.
  EXPECT_THAT(ID::NewTempId(DOCUMENT), MatchesRegex("temp:B[0-9a-f]{31}"));
  EXPECT_NE(ID::NewTempId(DOCUMENT), ID::NewTempId(DOCUMENT));
  EXPECT_THAT(ID::NewTempThreadId("AAB"), MatchesRegex("temp:A:AAB[0-9a-f]{32}"));
  EXPECT_EQ(ID::Type(ID::NewTempThreadId("AAB")), THREAD);

  EXPECT_THAT(ID::NewId(FOLDER, ""), MatchesRegex("[a-zA-Z]{3}AOA[a-zA-Z]{5}"));
  // Only "xy79" is taken over; the type comes from the call, not from the related id.
  EXPECT_THAT(ID::NewId(FOLDER, "xy79AAbcdef"), MatchesRegex("xy79OA[a-zA-Z]{5}"));
  // Too short to be an id that anything could be related to.
  EXPECT_THAT(ID::NewId(FOLDER, "xy7"), MatchesRegex("[a-zA-Z]{3}AOA[a-zA-Z]{5}"));
}

TEST(IdTest, ThreadCodes) {
  EXPECT_EQ(ID::FifteenBitsToString(0), "AAA");
  EXPECT_EQ(ID::FifteenBitsToString(1), "AAB");
  EXPECT_EQ(ID::FifteenBitsToString(32), "ABA");
  // All fifteen bits set give 31 three times, the last letter of the alphabet used. 32768 has only
  // the sixteenth bit, which is ignored.
  EXPECT_EQ(ID::FifteenBitsToString(32767), "fff");
  EXPECT_EQ(ID::FifteenBitsToString(32768), "AAA");
}

}  // namespace
}  // namespace syncer
