/*
 * Stores the settings that implementations of the client share, and tells from an answer's text
 * why a session token was refused.
 */
#include "syncer/app/service/api.h"

namespace syncer {

API::API(Delegate* delegate, const std::string& base_url, const std::string& oauth_token,
         const std::string& cdn_base_url)
    : delegate_(delegate),
      base_url_(base_url),
      oauth_token_(oauth_token),
      cdn_base_url_(cdn_base_url) {}

proto::api::SignOutReason_Code API::GetSignOutReason(const std::string& data) {
  if (data.find("OAuth token is invalid or expired") == std::string::npos) {
    return proto::api::SignOutReason::VALID_TOKEN;
  }
  // Counts only together with the phrase above, before or after it; alone it gives VALID_TOKEN.
  if (data.find("(simple expiration)") != std::string::npos) {
    return proto::api::SignOutReason::EXPIRED_TOKEN;
  }
  return proto::api::SignOutReason::INVALID_TOKEN;
}

}  // namespace syncer
