// Tests that settings which the library has accepted stay when the picture's pipeline is replaced, whatever the reason.
#include <gmock/gmock.h>

#include "camlib/core/testing_core.h"
#include "camlib/models/model_table.h"

namespace {

using testing::ElementsAre;

int option(OpenCameraForTest& c, uint32_t code) {
  int value = -1;
  Zentrix_get_Option(c.camera, code, &value);
  return value;
}
void restart(OpenCameraForTest& c) {
  ASSERT_EQ(Zentrix_Stop(c.camera), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
}

TEST(LastingSettings, AGainAboveTheAutomaticCeiling) {
  OpenCameraForTest c(u"Usb3SonyCmos2M3");
  ASSERT_EQ(Zentrix_put_eSize(c.camera, 1), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_EQ(Zentrix_put_ExpoAGain(c.camera, 3000), S_OK);
  const auto at_sensor = c.sim->frame().gain;
  const std::function<void()> changes[] = {
      [&] { restart(c); },
      [&] { Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BITDEPTH, !option(c, ZENTRIX_OPTION_BITDEPTH)); },
      [&] { Zentrix_Snap(c.camera, 0), c.wait(ZENTRIX_EVENT_STILLIMAGE); },
  };
  uint16_t gain = 0;
  for (const auto& change : changes) {
    change();
    Zentrix_get_ExpoAGain(c.camera, &gain);
    EXPECT_EQ(gain, 3000);
    EXPECT_EQ(c.sim->frame().gain, at_sensor);
  }
  ASSERT_EQ(Zentrix_put_AutoExpoEnable(c.camera, 1), S_OK);
  for (int i = 0, width, height; i < 20 && gain > 500; i++) {
    c.pull(24, &width, &height);
    Zentrix_get_ExpoAGain(c.camera, &gain);
  }
  EXPECT_LE(gain, 500);
}

TEST(LastingSettings, BlackLevelsOfACameraThatStartsAtHighDepth) {
  OpenCameraForTest c(u"Usb3CooledCcd1M43Mono");
  ASSERT_EQ(option(c, ZENTRIX_OPTION_BITDEPTH), 1);
  uint16_t levels[] = {100, 300, 0};
  ASSERT_EQ(Zentrix_put_BlackBalance(c.camera, levels), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  Zentrix_get_BlackBalance(c.camera, levels);
  EXPECT_THAT(levels, ElementsAre(100, 300, 0));
}

TEST(LastingSettings, StagesMethodsAndDarkField) {
  const std::pair<uint32_t, int> options[] = {{ZENTRIX_OPTION_DEMOSAIC_VIDEO, ZENTRIX_DEMOSAIC_PPG},
                                              {ZENTRIX_OPTION_DEMOSAIC_STILL, ZENTRIX_DEMOSAIC_AHD},
                                              {ZENTRIX_OPTION_LINEAR, 0},
                                              {ZENTRIX_OPTION_CURVE, 0}};
  for (const char16_t* prefix : {u"@", u"$"}) {
    OpenCameraForTest c(u"Usb2CmosF3M1", prefix);
    IDfc* const dark = face_of<IDfc>(c.camera, kIidDfc);
    ASSERT_EQ(Zentrix_put_Roi(c.camera, 0, 0, 64, 48), S_OK);
    ASSERT_EQ(dark->PutImage(static_cast<uint8_t*>(calloc(64 * 48, 3)), 64, 48), S_OK);
    dark->Enable(1);
    for (const auto& [code, value] : options) ASSERT_EQ(Zentrix_put_Option(c.camera, code, value), S_OK);
    Zentrix_put_VignetEnable(c.camera, 1);
    Zentrix_put_VignetAmountInt(c.camera, 37);
    for (const uint32_t size : {1u, 1u, 2u, 1u}) {
      const bool same_size = dark->HasImage() && size == 1;
      ASSERT_EQ(Zentrix_put_eSize(c.camera, size), S_OK);
      ASSERT_EQ(c.pull_mode(), S_OK);
      for (const auto& [code, value] : options) EXPECT_EQ(option(c, code), value) << code;
      int on = 0, amount = 0;
      Zentrix_get_VignetEnable(c.camera, &on);
      Zentrix_get_VignetAmountInt(c.camera, &amount);
      EXPECT_EQ(std::pair(on, amount), std::pair(1, 37));
      EXPECT_EQ(dark->HasImage(), same_size);
      EXPECT_EQ(dark->IsEnabled(), same_size);
      Zentrix_Stop(c.camera);
    }
  }
}

TEST(DarkField, StaysWhenTheCameraStarts) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  IDfc* const dark = face_of<IDfc>(c.camera, kIidDfc);
  int width = 0, height = 0;
  Zentrix_get_Size(c.camera, &width, &height);
  ASSERT_EQ(dark->PutImage(static_cast<uint8_t*>(calloc(static_cast<size_t>(width * height), 3)), width, height), S_OK);
  dark->Enable(1);
  ASSERT_EQ(Zentrix_StartPullModeWithCallback(c.camera, nullptr, nullptr), S_OK);
  EXPECT_TRUE(dark->IsEnabled());
}

TEST(DarkField, EndsWhereSamplesAreOthersThoughTheSizeStays) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  IDfc* const dark = face_of<IDfc>(c.camera, kIidDfc);
  const auto region = [&](uint32_t left) { return Zentrix_put_Roi(c.camera, left, 32, 64, 48); };
  const auto binning = [&](int how) { return Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BINNING, how); };
  ASSERT_EQ(region(64), S_OK);
  ASSERT_EQ(binning(2), S_OK);
  const std::pair<std::function<HRESULT()>, bool> changes[] = {{[&] { return region(64); }, true},
                                                               {[&] { return region(128); }, false},
                                                               {[&] { return binning(2); }, true},
                                                               {[&] { return binning(0x82); }, false}};
  for (const auto& [change, stays] : changes) {
    ASSERT_EQ(dark->PutImage(static_cast<uint8_t*>(calloc(32 * 24, 3)), 32, 24), S_OK);
    dark->Enable(1);
    ASSERT_TRUE(succeeded(change()));
    EXPECT_EQ(dark->HasImage(), stays);
    EXPECT_EQ(dark->IsEnabled(), stays);
  }
}

TEST(DarkField, RefusesImagesThatItCannotCorrect) {
  OpenCameraForTest c(u"Usb3CooledCcd1M43Mono");
  IDfc* const dark = face_of<IDfc>(c.camera, kIidDfc);
  const std::pair<int, HRESULT> formats[] = {
      {ZENTRIX_RGB48, S_OK}, {ZENTRIX_GREY8, E_UNEXPECTED}, {ZENTRIX_GREY16, E_UNEXPECTED}, {ZENTRIX_RGB24, S_OK}};
  for (const auto& [format, result] : formats) {
    ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_RGB, format), S_OK);
    EXPECT_EQ(dark->Enable(1), result) << format;
  }
  Zentrix_put_Option(c.camera, ZENTRIX_OPTION_RAW, 1);
  EXPECT_EQ(dark->Capture(1, nullptr, nullptr), E_UNEXPECTED);
}

// Every model gets settings before its first start. No device is open yet, so nothing can be sent; that is no error.
TEST(LastingSettings, BeforeTheStartLogNoErrors) {
  Zentrix_put_Dbgview(1);
  testing::internal::CaptureStderr();
  for (const ModelTableEntry& row : model_table()) {
    OpenCameraForTest c(row.model.name);
    Zentrix_put_AutoExpoEnable(c.camera, 0);
    Zentrix_put_ExpoTime(c.camera, 20000);
    Zentrix_put_ExpoAGain(c.camera, 150);
    Zentrix_put_Speed(c.camera, 0);
    Zentrix_put_Mode(c.camera, 0);
    Zentrix_put_ProcessMode(c.camera, 1);
    Zentrix_put_Roi(c.camera, 0, 0, 64, 64);
    for (const uint32_t code : {ZENTRIX_OPTION_BITDEPTH, ZENTRIX_OPTION_TRIGGER, ZENTRIX_OPTION_BINNING})
      Zentrix_put_Option(c.camera, code, 1 - option(c, code));
  }
  Zentrix_put_Dbgview(0);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(LastingSettings, TheExposureThatATriggerCameraHasFound) {
  OpenCameraForTest c(u"Usb2CmosF3M1Rev2");
  uint32_t first = 0, found = 0, later = 0;
  Zentrix_get_ExpoTime(c.camera, &first);
  Zentrix_put_AutoExpoEnable(c.camera, 1);
  Zentrix_put_AutoExpoTarget(c.camera, 30);
  ASSERT_EQ(c.pull_mode(), S_OK);
  for (int i = 0, width, height; i < 12; i++) c.pull(24, &width, &height);
  Zentrix_put_AutoExpoEnable(c.camera, 0);
  Zentrix_get_ExpoTime(c.camera, &found);
  ASSERT_NE(found, first);
  restart(c);
  Zentrix_get_ExpoTime(c.camera, &later);
  EXPECT_EQ(later, found);
}

TEST(LastingSettings, OneExposureForVideoAndOneForTriggers) {
  OpenCameraForTest c(u"Usb2CmosF3M1Rev2", u"$");
  Zentrix_put_AutoExpoEnable(c.camera, 0);
  ASSERT_EQ(Zentrix_put_ExpoTime(c.camera, 11111), S_OK);
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_TRIGGER, 1), S_OK);
  ASSERT_EQ(Zentrix_put_ExpoTime(c.camera, 33333), S_OK);
  c.reopen(u"!");
  uint32_t opened = 0, started = 0, triggered = 0;
  Zentrix_get_ExpoTime(c.camera, &opened);
  ASSERT_EQ(c.pull_mode(), S_OK);
  Zentrix_get_ExpoTime(c.camera, &started);
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_TRIGGER, 1), S_OK);
  Zentrix_get_ExpoTime(c.camera, &triggered);
  EXPECT_THAT((std::array{opened, started, triggered}), ElementsAre(11111, 11111, 33333));
}

TEST(LastingSettings, PicturesHaveTheSizeThatIsTold) {
  OpenCameraForTest c(u"Usb2CmosF3M1", u"$");
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BINNING, 2), S_OK);
  c.reopen(u"!");
  EXPECT_EQ(option(c, ZENTRIX_OPTION_BINNING), 1);
}

}  // namespace
