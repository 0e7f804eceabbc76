/*
 * Checks known sums for inputs below the sixteen-byte step, of exactly two steps, and of two steps
 * with a rest.
 */
#include "platform/crc32c.h"

#include <gtest/gtest.h>

#include <string>

namespace platform {
namespace {

TEST(Crc32cTest, KnownValues) {
  EXPECT_EQ(Crc32c(""), 0u);
  EXPECT_EQ(Crc32c("123456789"), 0xe3069283);
  EXPECT_EQ(Crc32c(std::string(32, '\xff')), 0x62a8ab43u);
  EXPECT_EQ(Crc32c("The quick brown fox jumps over the lazy dog"), 0x22620404u);
}

}  // namespace
}  // namespace platform
