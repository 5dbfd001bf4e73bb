// Tests which settings are stored and limited, and which ones stay when the size or the depth changes.
#include <gtest/gtest.h>

#include <cmath>

#include "camlib/isp/context.h"
#include "platform/settings.h"

namespace {

IspParams kept_params(const char* key) {
  IspParams p;
  p.width = 640;
  p.height = 480;
  p.key = key;
  p.gain = {100, 400, 150};
  p.exposure = {50, 100000, 7000};
  return p;
}

TEST(Settings, FreshKey) {
  const auto p = isp_create(kept_params("isp_test/fresh"), nullptr);
  const IspSettings s = isp_settings(p.get());
  EXPECT_EQ(s.process_flags, 0x3F);
  EXPECT_EQ(s.ae_enabled, 1u);
  EXPECT_EQ(s.exposure_time, 7000u);
  EXPECT_EQ(s.gain, 150);
  EXPECT_EQ(s.temperature, 6503);
  EXPECT_EQ(s.ae_rect, (UnitRect{4000000, 4000000, 6000000, 6000000}));
  EXPECT_EQ(isp_get_rect(p.get(), IspArea::BlackBalance), (PictureRect{256, 192, 384, 288}));
  IspParams rgb = kept_params("");
  rgb.temp_tint = false;
  EXPECT_EQ(isp_settings(isp_create(rgb, nullptr).get()).ae_enabled, 0u);
  rgb.width = 0;
  EXPECT_FALSE(isp_create(rgb, nullptr));
}

TEST(Settings, StoredValuesAreLimited) {
  const struct {
    const char* name;
    uint32_t stored;
    int64_t read;
    int64_t (*get)(const IspSettings&);
  } cases[] = {
      {"AutoExposureTarget", 300, 220, [](const IspSettings& s) -> int64_t { return s.ae_target; }},
      {"AutoExposureTarget", 0xFFFFFFFF, 220, [](const IspSettings& s) -> int64_t { return s.ae_target; }},
      {"Hue", static_cast<uint32_t>(-500), -180, [](const IspSettings& s) -> int64_t { return s.hue; }},
      {"AERectLeft", static_cast<uint32_t>(-5), 0, [](const IspSettings& s) -> int64_t { return s.ae_rect.left; }},
      {"ExposureTime", 0, 50, [](const IspSettings& s) -> int64_t { return s.exposure_time; }},
      {"ExposureAGain", 0xFFFFFFFF, 400, [](const IspSettings& s) -> int64_t { return s.gain; }},
      {"Rotate", 45, 0, [](const IspSettings& s) -> int64_t { return s.options; }},
      {"Rotate", 270, kIspRotate270, [](const IspSettings& s) -> int64_t { return s.options; }},
      {"Negative", 7, kIspNegative, [](const IspSettings& s) -> int64_t { return s.options; }},
  };
  int n = 0;
  for (const auto& c : cases) {
    const std::string key = "isp_test/limited" + std::to_string(n++);
    platform::SettingsKey(key).put_dword(c.name, c.stored);
    EXPECT_EQ(c.get(isp_settings(isp_create(kept_params(key.c_str()), nullptr).get())), c.read)
        << c.name << " " << c.stored;
  }
  platform::SettingsKey("isp_test/text").put_text("Gamma", "50");
  EXPECT_EQ(isp_settings(isp_create(kept_params("isp_test/text"), nullptr).get()).gamma, 100);
}

TEST(Settings, SurviveClosingAndAnotherResolution) {
  IspParams params = kept_params("isp_test/kept");
  params.exposure_per_resolution = params.mains = params.high_depth_allowed = params.conversion_gain = params.usb3 =
      true;
  params.resolution = 2;
  auto p = isp_create(params, nullptr);
  isp_put_hsb(p.get(), -30, 200, 12);
  isp_put_contrast_gamma(p.get(), -7, 130);
  isp_put_temp_tint(p.get(), 5000, 1100);
  isp_put_expo_time(p.get(), 5000);
  isp_put_auto_expo_target(p.get(), 90);
  isp_put_mirror(p.get(), true, false);
  isp_put_rotate(p.get(), 90);
  isp_put_mains(p.get(), 1);
  for (IspOption o : {kIspNegative, kIspGainLocked, kIspHighDepth, kIspConversionGain})
    isp_put_option(p.get(), o, true);
  isp_put_rect(p.get(), IspArea::Exposure, {64, 48, 320, 240});
  isp_put_rect(p.get(), IspArea::BlackBalance, {0, 0, 32, 24});
  const IspSettings before = isp_settings(p.get());
  p.reset();
  const platform::SettingsKey key("isp_test/kept");
  EXPECT_EQ(key.dword("ExposureTime2"), 5000u);
  EXPECT_FALSE(key.dword("ExposureTime"));
  EXPECT_EQ(key.dword("HZ50"), 1u);
  EXPECT_EQ(key.dword("BitDepth30"), 1u);
  EXPECT_EQ(key.dword("Hue"), static_cast<uint32_t>(-30));

  params.width = 320;
  params.height = 240;
  p = isp_create(params, nullptr);
  EXPECT_EQ(isp_settings(p.get()), before);
  EXPECT_EQ(isp_get_rect(p.get(), IspArea::Exposure), (PictureRect{32, 24, 160, 120}));

  // Without a key nothing is read from the store: the settings come from params.settings.
  params.key.clear();
  params.settings = &before;
  p = isp_create(params, nullptr);
  EXPECT_EQ(isp_settings(p.get()), before);
}

TEST(Settings, GainsOfTheRgbMode) {
  IspParams params = kept_params("isp_test/rgb");
  params.temp_tint = false;
  auto p = isp_create(params, nullptr);
  isp_put_wb_gain(p.get(), {-200, 0, 200});
  EXPECT_EQ(isp_wb_gain(p.get()), (std::array{-127, 0, 127}));
  const platform::SettingsKey key("isp_test/rgb");
  EXPECT_EQ(key.dword("WBGainR"), static_cast<uint32_t>(-127));
  const IspSettings block = isp_settings(p.get());
  EXPECT_EQ(block.temperature, 1 | 128 << 16);
  EXPECT_EQ(block.tint, 255);
  params.settings = &block;
  params.key.clear();
  EXPECT_EQ(isp_wb_gain(isp_create(params, nullptr).get()), (std::array{-127, 0, 127}));
}

TEST(Settings, HostileBlock) {
  IspSettings s;
  // With all bits set, whole numbers are out of range, and floating-point numbers are NaN.
  memset(static_cast<void*>(&s), 0xFF, sizeof s);
  s.level_low = s.level_high = {5, 5, 5, 5};
  s.process_flags = 0;
  s.vignetting = 1;
  s.exposure_time = 0;
  s.gain = 0;
  const auto p = isp_create(kept_params(""), nullptr);
  isp_use_threads(p.get(), 4);
  EXPECT_TRUE(isp_apply_param_group(p.get(), s));
  const IspSettings now = isp_settings(p.get());
  EXPECT_EQ(now.level_high[0], 255);
  EXPECT_EQ(now.vignetting_amount, 0);
  EXPECT_EQ(now.exposure_time, 50u);
  EXPECT_EQ(now.gain, 100);
  EXPECT_EQ(now.gamma, 20);
  EXPECT_EQ(now.abb_rect, UnitRect{});
  const std::vector<uint8_t> raw(640 * 480, 128);
  std::vector<uint8_t> picture(640 * 480 * 3);
  EXPECT_TRUE(isp_process_frame(p.get(), {raw, {}}, picture));
  EXPECT_EQ(isp_settings(nullptr).gamma, 100);
  EXPECT_FALSE(isp_apply_param_group(nullptr, s));
}

TEST(Settings, SettersLimit) {
  const auto p = isp_create(kept_params(""), nullptr);
  isp_put_hsb(p.get(), 200, -5, 99);
  isp_put_vignet(p.get(), std::nan(""), 0.3);
  isp_put_level_range(p.get(), {200, 1, 2, 3}, {100, 9, 9, 9});
  isp_put_process_flags(p.get(), 0xFF);
  const IspSettings s = isp_settings(p.get());
  EXPECT_EQ(s.hue, 180);
  EXPECT_EQ(s.saturation, 0);
  EXPECT_EQ(s.brightness, 64);
  EXPECT_EQ(s.vignetting_amount, 0);
  EXPECT_EQ(s.vignetting_mid_point, 0.25);
  EXPECT_EQ(s.level_low[0], 0);
  EXPECT_EQ(s.level_high[1], 9);
  EXPECT_EQ(s.process_flags, 0x3F);
  EXPECT_TRUE(isp_put_rotate(p.get(), 90));
  EXPECT_FALSE(isp_put_rotate(p.get(), 90));
  EXPECT_EQ(isp_rect_from_units({10000000, 0, 0, 10000000}, 640, 480), (PictureRect{0, 0, 639, 479}));
}

TEST(Settings, KeptOverAChangeOfDepth) {
  IspParams params = kept_params("");
  auto p = isp_create(params, nullptr);
  isp_put_black_levels(p.get(), {3, 4, 5});
  isp_put_demosaic_method(p.get(), IspMethod::Vng, IspMethod::Ppg);
  isp_dark_field(p.get())->put_image(static_cast<uint8_t*>(calloc(640 * 480, 3)), 640, 480);
  isp_dark_field(p.get())->enable(true);
  IspKept kept = isp_keep(p.get());
  params.wide = true;
  params.raw_depth = 12;
  p = isp_create(params, nullptr);
  isp_restore(p.get(), std::move(kept));
  EXPECT_EQ(isp_black_levels(p.get()), (std::array<uint16_t, 3>{48, 64, 80}));
  EXPECT_EQ(isp_demosaic_method(p.get()), (std::array{IspMethod::Vng, IspMethod::Ppg}));
  EXPECT_TRUE(isp_dark_field(p.get())->wants(3, 640, 480));
}

// A camera that processes colour itself must get every change of the colour settings, and the pipeline must not process
// the colours again.
TEST(Settings, CameraProcessesColor) {
  struct Camera : IspClient {
    std::array<double, 9> matrix{};
    std::array<uint16_t, 3> gains{};
    std::vector<uint16_t> tone;
    void send_matrix(const std::array<double, 9>& m) override { matrix = m; }
    void send_wb_gains(const std::array<uint16_t, 3>& g) override { gains = g; }
    void send_tone_table(std::span<const uint16_t> t) override { tone.assign(t.begin(), t.end()); }
  } camera;
  IspParams params = kept_params("");
  params.raw_depth = 12;
  params.camera_color = params.curve_allowed = true;
  const auto p = isp_create(params, &camera);
  EXPECT_TRUE(camera.tone.empty());  // nothing is sent before isp_send_to_camera
  isp_send_to_camera(p.get());
  EXPECT_EQ(camera.matrix, (std::array<double, 9>{1, 0, 0, 0, 1, 0, 0, 0, 1}));
  EXPECT_EQ(camera.gains, (std::array<uint16_t, 3>{256, 256, 256}));
  ASSERT_EQ(camera.tone.size(), 4096u);
  EXPECT_EQ(camera.tone[2048], 3108);  // the table includes the output curve
  isp_put_temp_tint(p.get(), 5000, 1000);
  EXPECT_EQ(camera.gains, (std::array<uint16_t, 3>{256, 308, 417}));
  isp_put_contrast_gamma(p.get(), 0, 50);
  EXPECT_NE(camera.tone[2048], 3108);
  EXPECT_EQ(isp_start_workers(p.get()), 0);
}

}  // namespace
