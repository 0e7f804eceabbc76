#ifndef WHOLE_SYSTEM_WEATHER_H_
#define WHOLE_SYSTEM_WEATHER_H_

#include <atomic>
#include <map>
#include <string>

#include "testing/service/http_server.h"

namespace syncer::testing {

// The network and the service on a bad day. What happens to the n-th request for a path is up to
// the seed.
class Weather {
 public:
  explicit Weather(unsigned seed) : seed_(seed) {}

  // For HttpServer::set_default_reply.
  HttpServer::Reply operator()(const HttpServer::Request& request);

  std::atomic<bool> calm = true;

 private:
  const unsigned seed_;
  std::map<std::string, unsigned> counts_;
};

}  // namespace syncer::testing

#endif  // WHOLE_SYSTEM_WEATHER_H_
