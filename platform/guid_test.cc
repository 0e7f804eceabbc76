/*
 * Draws 200 GUIDs and checks the form of each and that none comes twice.
 */
#include "platform/guid.h"

#include <gmock/gmock.h>

#include <set>

namespace platform {
namespace {

TEST(GuidTest, AreOfVersionFourAndDiffer) {
  std::set<std::string> seen;
  for (int i = 0; i < 200; ++i) {
    const std::string guid = NewGuid();
    EXPECT_THAT(guid, testing::MatchesRegex(
                          "[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
    // The second member is false where the set already had it.
    EXPECT_TRUE(seen.insert(guid).second);
  }
}

}  // namespace
}  // namespace platform
