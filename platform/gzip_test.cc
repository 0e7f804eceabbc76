/*
 * Sends an empty, a very regular and a noisy text through Gzip and back, then checks that a
 * missing or an extra byte is refused.
 */
#include "platform/gzip.h"

#include <gtest/gtest.h>

namespace platform {

TEST(GzipTest, ComesBackWhole) {
  std::string noise;
  // The upper byte of each step looks random, so it hardly compresses.
  uint32_t value = 1;
  while (noise.size() < 100000) noise += static_cast<char>((value = value * 1664525 + 1) >> 24);
  for (const std::string& data : {std::string(), std::string(1000000, 'a'), noise}) {
    const std::string gzipped = Gzip(data);
    std::string back;
    EXPECT_TRUE(Gunzip(gzipped, &back));
    EXPECT_EQ(back, data);
    EXPECT_FALSE(Gunzip(gzipped.substr(0, gzipped.size() - 1), &back));
    EXPECT_FALSE(Gunzip(gzipped + "x", &back));
  }
}

}  // namespace platform
