// Live stacking of what a simulated camera sees, against the scene without noise.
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

// Against a frame of the scene, whatever the camera's gain and offset; of the middle, which every frame covers.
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

// A simulated frame begins with its number.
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
  uint32_t later = 0;  // the reference is one of the next frames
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
  const CScopeView* const other = shell.open_image({.image = plain(8, 6, 60)});
  const int before = output();
  int deep = 0;
  const HZentrix camera = camera_context().camera.zentrix;
  camera->get_Option(ZENTRIX_OPTION_BITDEPTH, &deep);
  ASSERT_GE(camera->put_Option(ZENTRIX_OPTION_BITDEPTH, !deep), 0);
  pane->ReadBack();
  EXPECT_EQ(shell.views().size(), 3u);
  EXPECT_EQ(shell.active_view(), other) << "where the user works";
  EXPECT_TRUE(eventually([&] { return output() > before + 9; }));  // more than could wait
  push(group, "align");
  camera->put_Option(ZENTRIX_OPTION_BITDEPTH, deep);  // both are kept
}

// While a slider is dragged the stack waits; it goes on if all is as before in the end.
TEST_F(Observatory, AStackNeverMixesLooks) {
  const char* const group = "CCameraLiveStackDlg";
  ASSERT_NO_FATAL_FAILURE(open("Usb3SonyCmos2M3Mono"));
  const auto mean = [](const PackedDib& image) { return cv::mean(ipex_mat_from_dib(image))[0]; };
  const auto output = [&] { return at<QLabel>(group, "output")->text().toInt(); };
  const HZentrix camera = camera_context().camera.zentrix;
  const double plain = mean(picture());
  push(group, "align");
  push(group, "enable");
  ASSERT_TRUE(eventually([&] { return output() > 0; }));
  for (const int last : {100, 40}) {
    const int before = output();
    for (int gamma = 97; gamma > 40; gamma -= 3) {
      camera->put_Gamma(gamma);
      ASSERT_NO_FATAL_FAILURE(wait_for_frames(2));
    }
    camera->put_Gamma(last);
    EXPECT_EQ(shell.views().size(), 1u);
    ASSERT_TRUE(eventually([&] { return last == 100 ? output() > before + 9 : shell.views().size() > 1; }));
  }
  ASSERT_TRUE(eventually([&] { return output() > 0 && dovrin_fstacked(handle()); }));
  const double toned = mean(dovrin_grabber(handle(), kFormatFrame));
  push(group, "enable");
  push(group, "align");
  camera->put_Gamma(100);
  ASSERT_EQ(shell.views().size(), 3u) << "one for each stack";
  ASSERT_GT(toned, plain + 30);
  EXPECT_NEAR(mean(shell.views()[1]->image()), plain, 1);
  EXPECT_NEAR(mean(shell.views()[2]->image()), toned, 1);
  EXPECT_FALSE(shell.views()[1]->info().toned);
  EXPECT_TRUE(shell.views()[2]->info().toned);
}

// Hours may pass until it ends.
TEST_F(Observatory, TheNextStackBeginsInFullScreenToo) {
  const char* const group = "CCameraLiveStackDlg";
  ASSERT_NO_FATAL_FAILURE(open("Usb3SonyCmos2M3Mono"));
  const HZentrix camera = camera_context().camera.zentrix;
  const auto output = [&] { return at<QLabel>(group, "output")->text().toInt(); };
  push(group, "align");
  push(group, "enable");
  ASSERT_TRUE(eventually([&] { return output() > 20; }));
  g_full_screen = true;
  camera->put_Gamma(40);
  EXPECT_TRUE(eventually([&] { return output() < 20; }));
  wait_for_frames(20);
  EXPECT_EQ(shell.views().size(), 1u);
  g_full_screen = false;
  EXPECT_TRUE(eventually([&] { return shell.views().size() == 2; }));
  push(group, "enable");
  push(group, "align");
  EXPECT_EQ(shell.views().size(), 3u);
  camera->put_Gamma(100);  // settings are kept
}

// Also what the camera does itself. Automatic exposure changes the frames of a planet all the time.
TEST_F(Observatory, WhatTheUserChangesIsAnotherLook) {
  ASSERT_NO_FATAL_FAILURE(open("Usb3SonyIspCmos5M0"));
  const HZentrix camera = camera_context().camera.zentrix;
  const auto look = [&] {
    wait_for_frames(3);
    return dovrin_facts(handle())->look;
  };
  camera->put_AutoExpoEnable(0);
  camera->put_ExpoTime(20000);
  const std::function<void(int)> changes[] = {
      [&](int n) { camera->put_Saturation(128 + n); },
      [&](int n) { camera->put_ExpoAGain(static_cast<uint16_t>(100 + n)); },
      [&](int n) { camera->put_ExpoTime(static_cast<uint32_t>(20000 + 1000 * n)); },
      [&](int n) {
        int gains[] = {n, 0, 0};
        camera->put_WhiteBalanceGain(gains);
      },
      [&](int n) { live_host().SetBinning(n ? 0x82 : 2); },
      [&](int n) {
        if (n) dovrin_dfc_capture(handle(), 1);
        dovrin_dfc_enable(handle(), n);
      }};
  for (const auto& change : changes) change(0);
  ASSERT_TRUE(eventually([&] { return dovrin_facts(handle())->exposure == std::chrono::microseconds(20000); }));
  const uint32_t before = look();
  for (const auto& change : changes) {
    change(20);
    EXPECT_TRUE(eventually([&] { return look() != before; }));
    change(0);
    EXPECT_TRUE(eventually([&] { return look() == before; }));
  }
  camera->put_AutoExpoEnable(1);
  EXPECT_TRUE(eventually([&] { return look() != before; }));
  const uint32_t automatic = look();
  const auto exposure = dovrin_facts(handle())->exposure;
  camera->put_AutoExpoTarget(200);
  ASSERT_TRUE(eventually([&] { return dovrin_facts(handle())->exposure != exposure; }));
  EXPECT_EQ(look(), automatic);
}

// Automatic exposure rests then, though it is on. The first one counts: it may have taken hours.
TEST_F(Observatory, AnotherTriggeredExposureBeginsTheNextStack) {
  const char* const group = "CCameraLiveStackDlg";
  ASSERT_NO_FATAL_FAILURE(open("Usb3CooledCcd1M43"));
  const HZentrix camera = camera_context().camera.zentrix;
  camera->put_AutoExpoEnable(1);
  ASSERT_EQ(camera->put_Option(ZENTRIX_OPTION_TRIGGER, ZENTRIX_TRIGGER_SOFTWARE), S_OK);
  push(group, "align");
  push(group, "enable");
  for (const size_t stacks : {1, 2}) {
    camera->put_ExpoTime(static_cast<uint32_t>(20000 * stacks));
    for (int i = 0; i < 2; ++i) {
      const unsigned before = frames();
      ASSERT_EQ(camera->Trigger(1), S_OK);
      ASSERT_TRUE(eventually([&] { return frames() > before && shell.views().size() == stacks; }));
    }
    EXPECT_TRUE(eventually([&] { return at<QLabel>(group, "output")->text() == "1"; })) << stacks;
  }
  push(group, "align");
}

INSTANTIATE_TEST_SUITE_P(, StackedSky,
                         testing::Values(Sky{"planet", "planet", sim::Subject::Planet},
                                         Sky{"stars", "deep_sky", sim::Subject::Stars}),
                         [](const auto& given) { return given.param.scene; });

}  // namespace
}  // namespace panel
