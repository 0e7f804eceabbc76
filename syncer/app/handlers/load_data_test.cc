/*
 * Loads objects and lists as a signed-in user: an id that isn't stored gives a record without even
 * its id, and the order of a list counts too.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/signed_in_user.h"

namespace syncer {
namespace {

using ::testing::ElementsAre;

class LoadDataTest : public ::testing::Test, public testing::SignedInUser {};

TEST_F(LoadDataTest, LoadsObjectsAndLists) {
  EXPECT_EQ(Loaded<Thread>("thread").title(), "Travel plans");
  EXPECT_FALSE(LoadedById<Thread>(testing::TestId(proto::id::THREAD, 1)).has_id());
  EXPECT_THAT(LoadedIds("Thread/all"), ElementsAre(ids["chat"], ids["thread"]));
  EXPECT_EQ(LoadedList<Message>("Message/" + ids["chat"]).at(0).text(), "Lunch?");
}

}  // namespace
}  // namespace syncer
