#ifndef SYNCER_APP_SERVICE_URL_H_
#define SYNCER_APP_SERVICE_URL_H_

#include <string>

namespace syncer {

// The parts of a URL that decide who is called, read as the HTTP client itself reads them.
struct UrlOrigin {
  std::string scheme;
  std::string host;
};

// Returns 0, or the parser's error number where the URL can't be called: malformed, without a
// scheme, or its host is too long.
int ParseUrl(const std::string& url, UrlOrigin* origin);

// The URL without its query, which may hold a signature that lets anyone in.
std::string UrlForLog(const std::string& url);

}  // namespace syncer

#endif  // SYNCER_APP_SERVICE_URL_H_
