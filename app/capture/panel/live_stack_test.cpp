// Stacks the frames of a simulated camera, and compares the result with the scene without noise.
#include <cmath>

#include "app/capture/panel/testing_sim.h"
#include "imaging/bitmap/bridge.h"
#include "imaging/livestack/testing_livestack.h"
#include "ui/number_box.h"

namespace panel {
namespace {

struct Sky {
  const char *scene, *type;
  sim::Subject subject;
};

// Returns how much `image` differs from the noiseless scene that the simulated camera shows in frame number `frame`.
// The camera's gain and offset have no influence on the result. Only the middle is compared: the scene moves, so its
// edges aren't in every frame.
double error_of(const PackedDib& image, sim::Subject subject, uint32_t frame) {
  cv::Mat picture;
  cv::flip(ipex_mat_from_dib(image), picture, 0);
  const cv::Rect middle(cv::Point(picture.size() / 4), picture.size() / 2);
  const auto green = [&](const cv::Mat& colour) {
    cv::Mat1f plane;
    cv::extractChannel(cv::Mat3f(colour(middle)), plane, 1);
    return cv::Mat1f(plane - cv::mean(plane));
  };
  const cv::Mat1f seen = green(picture), truth = green(livestack::sky_frame(subject, picture.size(), frame, 0));
  return cv::norm(seen, truth * (seen.dot(truth) / truth.dot(truth))) / std::sqrt(middle.area());
}

// Returns the number of a simulated frame, which is in the frame's first bytes.
uint32_t number_of(const PackedDib& frame) {
  const uint8_t* const row = frame.view().row(0);
  return row[0] + 256u * row[3];
}

struct Observatory : Simulated {
  Observatory() {
    g_astro_mode = true;
    pane->RebuildGroups();
  }
};

TEST_F(Observatory, AStackShowsTheNumberThatItTakes) {
  const char* const group = "CCameraLiveStackDlg";
  ASSERT_NO_FATAL_FAILURE(open("Usb3SonyCmos2M3Mono"));
  push(group, "additive");
  type(at(group, "number"), "0");
  push(group, "enable");
  EXPECT_EQ(answers.asked.size(), 1);
  EXPECT_EQ(at<ui::NumberBox>(group, "number")->text(), "10");
}

struct StackedSky : Observatory, testing::WithParamInterface<Sky> {
  StackedSky() { setenv("ZENTRIX_SIM_SCENE", GetParam().scene, 1); }
  ~StackedSky() override { unsetenv("ZENTRIX_SIM_SCENE"); }
};

TEST_P(StackedSky, TheMeanOf64FramesHasAQuarterOfTheError) {
  const char* const group = "CCameraLiveStackDlg";
  const sim::Subject subject = GetParam().subject;
  ASSERT_NO_FATAL_FAILURE(open("Usb3SonyCmos2M3Mono"));
  choose(at<QComboBox>("CCameraPreviewDlg", "format"), kFormatRgb);
  const PackedDib single = picture();
  for (const char* name : {"average", GetParam().type, "enable"}) push(group, name);
  for (const int frames : {16, 32, 48, 63})
    ASSERT_TRUE(eventually([&] { return at<QLabel>(group, "output")->text().toInt() >= frames; }));
  current_live_run()->snaps().CaptureImage();
  ASSERT_EQ(shell.views().size(), 2u);
  const PackedDib stack = shell.views()[1]->image();
  close_windows();

  const uint32_t first = number_of(single);
  const double noise = error_of(single, subject, first);
  ASSERT_LT(noise, 5.5);
  uint32_t later = 0;  // number of frames from `first` to the stack's reference frame
  while (later < 200 && error_of(stack, subject, first + later) >= noise / 4) ++later;
  EXPECT_LT(later, 200u);
}

TEST_F(Simulated, AStackBeginsAnewWhenAParameterGroupBringsOtherBits) {
  g_astro_mode = true;
  pane->RebuildGroups();
  const char* const group = "CCameraLiveStackDlg";
  ASSERT_NO_FATAL_FAILURE(open("Usb3SonyCmos2M3Mono"));
  push(group, "align");
  push(group, "enable");
  const auto output = [&] { return at<QLabel>(group, "output")->text().toInt(); };
  ASSERT_TRUE(eventually([&] { return output() > 0; }));
  const int before = output();
  int deep = 0;
  const HZentrix camera = camera_context().camera.zentrix;
  camera->get_Option(ZENTRIX_OPTION_BITDEPTH, &deep);
  ASSERT_GE(camera->put_Option(ZENTRIX_OPTION_BITDEPTH, !deep), 0);
  pane->ReadBack();
  EXPECT_EQ(shell.views().size(), 2u);
  // A few frames of the old depth may still be queued. The test waits for more frames, so that some have the new depth.
  EXPECT_TRUE(eventually([&] { return output() > before + 9; }));
  push(group, "align");
  camera->put_Option(ZENTRIX_OPTION_BITDEPTH, deep);  // resets the depth, which the camera would keep for the next test
}

// The user changes a setting of the camera during a run. The run still goes on until the next click on "Enable".
TEST_F(Observatory, AStackGoesOnWhileASliderMoves) {
  const char* const group = "CCameraLiveStackDlg";
  ASSERT_NO_FATAL_FAILURE(open("Usb3SonyCmos2M3Mono"));
  const auto output = [&] { return at<QLabel>(group, "output")->text().toInt(); };
  const HZentrix camera = camera_context().camera.zentrix;
  push(group, "align");
  push(group, "enable");
  ASSERT_TRUE(eventually([&] { return output() > 0; }));
  const int before = output();
  camera->put_Gamma(40);
  ASSERT_TRUE(eventually([&] { return output() > before + 20; }));
  EXPECT_EQ(shell.views().size(), 1u);
  push(group, "enable");
  EXPECT_EQ(shell.views().size(), 2u);
  push(group, "align");
  camera->put_Gamma(100);  // resets the gamma, which the camera would keep for the next test
}

INSTANTIATE_TEST_SUITE_P(, StackedSky,
                         testing::Values(Sky{"planet", "planet", sim::Subject::Planet},
                                         Sky{"stars", "deep_sky", sim::Subject::Stars}),
                         [](const auto& given) { return given.param.scene; });

}  // namespace
}  // namespace panel
