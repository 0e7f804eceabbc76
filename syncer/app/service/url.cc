/*
 * Reads with libcurl's own parser whom a URL calls, and shortens URLs for the log.
 */
#include "syncer/app/service/url.h"

#include <curl/curl.h>

#include <memory>

namespace syncer {
namespace {

constexpr size_t kMaxHostLength = 255;

// curl_url_get allocates the text, so it is copied and then freed. On an error out stays as it
// was.
CURLUcode GetPart(CURLU* url, CURLUPart part, std::string* out) {
  char* text = nullptr;
  const CURLUcode result = curl_url_get(url, part, &text, 0);
  if (result == CURLUE_OK) *out = text;
  curl_free(text);
  return result;
}

}  // namespace

int ParseUrl(const std::string& url, UrlOrigin* origin) {
  const std::unique_ptr<CURLU, void (*)(CURLU*)> parsed(curl_url(), curl_url_cleanup);
  if (parsed == nullptr) return CURLUE_OUT_OF_MEMORY;
  CURLUcode result = curl_url_set(parsed.get(), CURLUPART_URL, url.c_str(), 0);
  if (result == CURLUE_OK) result = GetPart(parsed.get(), CURLUPART_SCHEME, &origin->scheme);
  if (result == CURLUE_OK) result = GetPart(parsed.get(), CURLUPART_HOST, &origin->host);
  // A host of 255 characters passes, one of 256 doesn't, though origin holds it by then.
  if (result == CURLUE_OK && origin->host.size() > kMaxHostLength) result = CURLUE_BAD_HOSTNAME;
  return result;
}

std::string UrlForLog(const std::string& url) { return url.substr(0, url.find_first_of("?#")); }

}  // namespace syncer
