// The main function of test programs without Qt. It keeps their settings in memory and their network traffic on
// loopback.
#include <gmock/gmock.h>

#include <cstdlib>

#include "platform/testing/sanitizers.h"

int main(int argc, char** argv) {
  setenv("PLATFORM_SETTINGS", ":memory:", 1);
  setenv("QUORLAN_LOCAL_IPV4", "127.0.0.1", 1);
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
