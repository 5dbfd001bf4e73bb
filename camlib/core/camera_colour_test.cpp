// Tests cameras that have an image processor of their own. They send sums of the colours with each picture, and from
// these the library controls the exposure and the white balance in the camera.
#include <gtest/gtest.h>

#include <cmath>

#include "camlib/core/testing_core.h"

namespace {

TEST(ColoursInTheCamera, BecomeNeutralAndBright) {
  OpenCameraForTest c(u"Usb3SonyIspCmos5M0");
  ASSERT_EQ(Zentrix_put_eSize(c.camera, 1), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  const PictureRect white{16, 16, 176, 400};  // the light patch of the chart
  Zentrix_put_AEAuxRect(c.camera, &white);
  Zentrix_put_AWBAuxRect(c.camera, &white);
  Zentrix_put_AutoExpoEnable(c.camera, 1);
  // Returns the mean blue, green and red of the light patch at the upper left. The image begins with its bottom row.
  const auto patch = [&] {
    int width = 0, height = 0;
    const std::vector<uint8_t> image = c.pull(24, &width, &height);
    std::array<double, 3> mean{};
    const size_t pitch = (size_t(width) * 3 + 3) / 4 * 4, n = 32;
    for (size_t y = size_t(height) - 200; y < size_t(height) - 200 + n; y++)
      for (size_t x = 64 * 3; x < (64 + n) * 3; x++) mean[x % 3] += image[y * pitch + x] / double(n * n);
    return mean;
  };
  const auto settled = [&](auto good) {
    for (int i = 0; i < 500; i++)
      if (good(patch())) return true;
    return false;
  };
  EXPECT_TRUE(settled([](const auto& p) { return p[1] > 100 && p[1] < 254 && std::abs(p[0] - p[1]) > 8; }));
  std::atomic<bool> told{false};
  const auto balanced = [](const int*, void* ctx) { *static_cast<std::atomic<bool>*>(ctx) = true; };
  ASSERT_EQ(Zentrix_AwbInit(c.camera, balanced, &told), S_OK);
  EXPECT_TRUE(settled([&](const auto& p) {
    return told && std::abs(p[0] - p[1]) < 6 && std::abs(p[2] - p[1]) < 6 && p[1] > 100 && p[1] < 254;
  }));
}

}  // namespace
