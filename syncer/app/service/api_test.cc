/*
 * Checks how the text of an answer maps to a sign-out reason, with a table of texts and results.
 */
#include "syncer/app/service/api.h"

#include <gtest/gtest.h>

#include "syncer/app/delegate.h"

namespace syncer {
namespace {

TEST(ApiTest, SignOutReason) {
  // The expiration mark alone means nothing, the case of letters matters, and the refusal phrase
  // may stand anywhere, with the mark on either side of it.
  const struct {
    const char* text;
    proto::api::SignOutReason_Code reason;
  } kCases[] = {
      {"", proto::api::SignOutReason::VALID_TOKEN},
      {"(simple expiration)", proto::api::SignOutReason::VALID_TOKEN},
      {"oauth token is invalid or expired", proto::api::SignOutReason::VALID_TOKEN},
      {"x OAuth token is invalid or expired", proto::api::SignOutReason::INVALID_TOKEN},
      {"OAuth token is invalid or expired (simple expiration)",
       proto::api::SignOutReason::EXPIRED_TOKEN},
      {"(simple expiration) OAuth token is invalid or expired",
       proto::api::SignOutReason::EXPIRED_TOKEN},
  };
  for (const auto& test : kCases) EXPECT_EQ(API::GetSignOutReason(test.text), test.reason);
}

}  // namespace
}  // namespace syncer
