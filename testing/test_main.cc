#include <gtest/gtest.h>

#include <cstdlib>

#include "desktop/win/application/application_bridge.h"
#include "desktop/win/application/device_version.h"

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  setenv("no_proxy", "127.0.0.1", 1);  // a proxy must not get the calls to the loopback service
  ApplicationBridge::SetMainThread();
  DeviceVersion::Init("1.0", 1, "test", "");
  const int result = RUN_ALL_TESTS();
  ApplicationBridge::WaitForWorkers();
  return result;
}
