// Live stacking of what a simulated camera sees, against the scene without noise.
#include <gtest/gtest.h>

#include <QAbstractButton>
#include <opencv2/imgproc.hpp>

#include "app/base/app_state.h"
#include "app/bitmap/bridge.h"
#include "app/capture/devices.h"
#include "app/capture/live_run.h"
#include "app/capture/livestack/testing.h"
#include "app/capture/module.h"
#include "app/capture/panel/camera_pane.h"
#include "app/imagewin/fake_shell.h"
#include "dovrin/testing.h"
#include "lintavo/lintavo.h"
#include "ui/testing.h"

namespace {

struct Sky {
  const char *scene, *type;
  sim::Subject subject;
};

// Of the middle, which every frame covers; in levels of the picture, whatever the camera's gain and offset.
double error_against(const cv::Mat& picture, const cv::Mat& truth) {
  const cv::Rect middle(cv::Point(picture.size() / 4), picture.size() / 2);
  cv::Mat1f a, b, fit;
  cv::extractChannel(cv::Mat3f(picture(middle)), a, 1);
  cv::extractChannel(cv::Mat3f(truth(middle)), b, 1);
  cv::Scalar mean, deviation;
  cv::meanStdDev(a, mean, deviation);
  a -= mean, b -= cv::mean(b);
  return cv::norm(a, b * (a.dot(b) / b.dot(b))) / std::sqrt(middle.area());
}

// Against the frame of the scene that it is closest to, among the first so many.
double least_error(const PackedDib& image, sim::Subject subject, uint32_t first, uint32_t end) {
  cv::Mat picture;
  cv::flip(ipex_mat_from_dib(image), picture, 0);
  double least = 255;
  for (uint32_t n = first; n < end; ++n)
    least = std::min(least, error_against(picture, livestack::sky_frame(subject, picture.size(), n, 0)));
  return least;
}

struct StackedSky : testing::TestWithParam<Sky> {};

TEST_P(StackedSky, TheMeanOf64FramesHasAFifthOfTheError) {
  setenv("ZENTRIX_SIM_SCENE", GetParam().scene, 1);
  setenv("ZENTRIX_SIM", "Usb2CmosE1M2", 1);
  g_astro_mode = true;
  TestWindow main;
  ASSERT_TRUE(dovrin_init({.main_window = main.window_id(), .zentrix = "libzentrix_sim.so", .astronomy = true}));
  {
    FakeShell shell([](ViewHost& host, Where kind) { return capture_module().parts(host, kind); });
    panel::CCameraPane pane;
    open_source(dovrin_enum().at(0));
    const auto handle = [] { return camera_context().handle; };
    const auto frames = [&] { return dovrin_get_property(handle()).frames.toUInt(); };
    ASSERT_TRUE(eventually([&] { return frames() > 0; }));
    const uint32_t first = frames() - 1;
    const PackedDib single = dovrin_grabber(handle(), kFormatRgb);
    const QWidget& group = *ui::control(pane, "CCameraLiveStackDlg");
    for (const char* name : {"average", GetParam().type, "enable"}) ui::control<QAbstractButton>(group, name)->click();
    const uint32_t end = frames() + 6;
    ASSERT_TRUE(eventually([&] { return ui::control<QLabel>(group, "output")->text().toInt() >= 63; }));
    printf("%s of %s\n", qPrintable(ui::control<QLabel>(group, "output")->text()), qPrintable(ui::control<QLabel>(group, "input")->text()));
    EXPECT_EQ(ui::control<QLabel>(group, "status")->text(), lintavo_string("ids_livestack_normal"));
    current_live_run()->CaptureImage();
    ASSERT_EQ(shell.views().size(), 2u);
    const PackedDib stack = shell.views()[1]->image();
    shell.live_window()->close_now();
    printf("%f %f %u %u\n", least_error(stack, GetParam().subject, first, end), least_error(single, GetParam().subject, 0, end), first, end);
    EXPECT_LT(5 * least_error(stack, GetParam().subject, first, end), least_error(single, GetParam().subject, 0, end));
  }
  dovrin_fini();
  dovrin_install({});
  g_astro_mode = false;
  for (const char* name : {"ZENTRIX_SIM_SCENE", "ZENTRIX_SIM"}) unsetenv(name);
}

INSTANTIATE_TEST_SUITE_P(, StackedSky,
                         testing::Values(Sky{"planet", "planet", sim::Subject::Planet},
                                         Sky{"stars", "deep_sky", sim::Subject::Stars}),
                         [](const auto& given) { return given.param.scene; });

}  // namespace
