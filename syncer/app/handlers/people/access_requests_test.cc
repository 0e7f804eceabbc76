#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/signed_in_user.h"

namespace syncer {
namespace {

class AccessRequestTest : public ::testing::Test, public testing::SignedInUser {};

TEST_F(AccessRequestTest, AResponseClosesTheRequestAtOnceAndGoesUpLater) {
  ids["asked"] = testing::TestId(proto::id::USER_REQUEST, 1);
  ids["absent"] = testing::TestId(proto::id::USER_REQUEST, 2);
  Push("user_requests { id: $asked sender_id: $friend object_id: $thread }");
  ASSERT_THAT(LoadedIds("UserRequest/all"), ::testing::SizeIs(1));
  ASSERT_TRUE(Call<calls::RespondToAccessRequests>(
      "user_request_ids: [$absent, $chat, $asked] user_response: ACCEPT"));
  EXPECT_THAT(changes.ids(), ::testing::ElementsAre(ids["asked"]));
  EXPECT_THAT(LoadedIds("UserRequest/all"), ::testing::IsEmpty());
  Upload();
  EXPECT_EQ(service.Contents().user_requests().at(0).user_response(),
            proto::user_requests::Button::ACCEPT);
}

}  // namespace
}  // namespace syncer
