#include "whole_system/weather.h"

#include <random>

namespace syncer::testing {

HttpServer::Reply Weather::operator()(const HttpServer::Request& request) {
  HttpServer::Reply reply;
  if (calm) return reply;
  std::seed_seq seed{seed_, static_cast<unsigned>(std::hash<std::string>()(request.path)),
                     ++counts_[request.path]};
  std::mt19937 random(seed);
  reply.held = random() % 8 == 0;
  reply.gzip = random() % 4 == 0;
  switch (random() % 24) {
    case 0:  // the connection breaks before the service has read the request
      reply.status = 0;
      reply.body = "";
      break;
    case 1:  // ... after it has done its work
    case 2:
      reply.status = 0;
      break;
    case 3:
    case 4:
      reply.cut_off = true;
      break;
    case 5:
      reply.status = 503;
      reply.body = "busy";
      break;
    case 6:
      reply.status = 500;
      break;
    case 7:  // a proxy's own page
      reply.body = "";
      break;
    case 8:
      reply.body = "<html>Please sign in to this network</html>";
      break;
  }
  return reply;
}

}  // namespace syncer::testing
