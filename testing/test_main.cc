#include <gtest/gtest.h>

#include <cstdlib>

#include "desktop/win/application/device_version.h"
#include "syncer/app/service/http_request.h"

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  setenv("no_proxy", "127.0.0.1", 1);  // a proxy must not get the calls to the loopback service
  DeviceVersion::Init("1.0", 1, "test", "");
  const int result = RUN_ALL_TESTS();
  HttpRequest::WaitForWorkers();
  return result;
}
