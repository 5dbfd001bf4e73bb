#include <gmock/gmock.h>

#include "camlib/core/testing.h"

namespace {

using testing::ElementsAre;

TEST(GuidePort, NothingIsConnectedWhereNothingHasOne) {
  sim_plug(u"Usb2CmosF3M1");
  EXPECT_EQ(DllST4PlusGuide(0, 100), 0);
  EXPECT_EQ(DllST4Connect(1), 0);
  EXPECT_EQ(DllST4PlusGuide(0, 100), 0);
  EXPECT_EQ(DllST4PlusGuideState(), 0);
  EXPECT_EQ(DllST4Connect(0), 1);
  sim_remove_all();
}

TEST(GuidePort, GuidesBesideTheStreamOfItsCamera) {
  OpenCameraForTest c(u"Usb2CmosE1M2");
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_EQ(DllST4Connect(1), 1);
  c.sim->take_trace();
  EXPECT_EQ(DllST4PlusGuide(2, 60000), S_OK);
  EXPECT_EQ(DllST4PlusGuideState(), 1);
  EXPECT_EQ(Zentrix_ST4PlusGuideState(c.camera), S_OK);
  EXPECT_EQ(DllST4PlusGuide(5, 100), E_FAIL);
  EXPECT_EQ(Zentrix_ST4PlusGuide(c.camera, 5, 100), E_INVALIDARG);
  EXPECT_EQ(Zentrix_ST4PlusGuide(c.camera, 4, 0), S_OK);
  EXPECT_EQ(DllST4PlusGuideState(), 0);
  EXPECT_EQ(Zentrix_ST4PlusGuide(c.camera, 0, 1000), S_OK);
  std::vector<SimRequest> pulses;
  for (const SimRequest& r : c.sim->take_trace())
    if (r.request >= kRequestGuidePulse && r.request < kRequestGamma) pulses.push_back(r);
  EXPECT_THAT(pulses,
              ElementsAre(SimRequest{0x84, 2000, 0, 0}, SimRequest{0x86, 0, 0, 0}, SimRequest{0x82, 33, 10, 0}));
  EXPECT_EQ(DllST4Connect(0), 1);
  int width = 0, height = 0;
  for (int i = 0; i < 5; i++) EXPECT_FALSE(c.pull(24, &width, &height).empty()) << "it still streams";
}

}  // namespace
