/*
 * Checks the encoder with full and partial groups, with no input, and with bytes that reach '+',
 * '/' and zero.
 */
#include "platform/base64.h"

#include <gtest/gtest.h>

namespace platform {

TEST(Base64Test, Encode) {
  const std::pair<std::string, std::string> kCases[] = {
      {"", ""},        {"f", "Zg=="},          {"fo", "Zm8="},
      {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}, {std::string("\xfb\xff\x00", 3), "+/8A"},
  };
  for (const auto& [data, text] : kCases) EXPECT_EQ(Base64Encode(data), text);
}

}  // namespace platform
