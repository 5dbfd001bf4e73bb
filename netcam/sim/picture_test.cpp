#include <gtest/gtest.h>

#include "netcam/include/iquorlan.h"
#include "netcam/sim/sim_picture.h"

namespace {

TEST(SimPicture, FollowsItsParametersAndMovesThem) {
  for (const uint32_t flags : {0u, QUORLAN_FLAG_CHECK, QUORLAN_FLAG_WBGAIN, QUORLAN_FLAG_UVC}) {
    SCOPED_TRACE(flags);
    netsim::Camera camera(1, {.flags = flags, .scene = sim::Setting{}});
    const auto take = [&] { return camera.live_picture()->take(160, 120); };
    const bool gains = flags == QUORLAN_FLAG_WBGAIN;
    const int balance = gains ? QUORLAN_PARA_WBGAIN_B : QUORLAN_PARA_TEMP, unbalanced = camera.para(balance);
    camera.set_para(QUORLAN_PARA_EXPOTIME, 1000);
    camera.set_para(QUORLAN_PARA_AWB, 1);
    for (int i = 0; i < 10; ++i) take();
    EXPECT_NEAR(camera.para(QUORLAN_PARA_EXPOTIME), 13000, 2000);
    EXPECT_NE(camera.para(balance), unbalanced);
    EXPECT_EQ(camera.para(QUORLAN_PARA_AWB), flags == QUORLAN_FLAG_CHECK || flags == QUORLAN_FLAG_UVC);

    camera.set_para(QUORLAN_PARA_AEXPO, 0);
    camera.set_para(QUORLAN_PARA_AWB, 0);
    for (const int id : std::initializer_list<int>{
             QUORLAN_PARA_EXPOTIME, QUORLAN_PARA_AGAIN, balance, gains ? QUORLAN_PARA_WBGAIN_G : QUORLAN_PARA_TINT,
             QUORLAN_PARA_CONTRAST, QUORLAN_PARA_HUE, QUORLAN_PARA_SATURATION, QUORLAN_PARA_BRIGHTNESS,
             QUORLAN_PARA_GAMMA, QUORLAN_PARA_BINSKIP, QUORLAN_PARA_SHARPNESS, QUORLAN_PARA_DENOISE}) {
      const auto before = take();
      ASSERT_EQ(take(), before);
      camera.set_para(id, camera.para(id) + 10);
      EXPECT_NE(take(), before) << id;
    }
  }
}

}  // namespace
