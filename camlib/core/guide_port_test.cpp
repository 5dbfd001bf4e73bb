#include <gmock/gmock.h>

#include "camlib/include/zentrix.h"
#include "camlib/sim/sim_camera.h"

namespace {

TEST(GuidePort, NothingIsConnectedWhereNothingHasOne) {
  sim_plug(u"Usb2CmosF3M1");
  EXPECT_EQ(DllST4PlusGuide(0, 100), 0);
  EXPECT_EQ(DllST4Connect(1), 0);
  EXPECT_EQ(DllST4PlusGuide(0, 100), 0);
  EXPECT_EQ(DllST4PlusGuideState(), 0);
  EXPECT_EQ(DllST4Connect(0), 1);
  sim_remove_all();
}

}  // namespace
