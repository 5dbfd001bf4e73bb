// Tests which functions of a camera are called when the user changes the controls of the camera pane, for each kind of
// camera.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QRadioButton>
#include <QSlider>

#include "app/capture/panel/testing_ports.h"

namespace panel {
namespace {

// ---- Zentrix

struct NativePortTest : testing::Test {
  NativePortTest() {
    AttachCamera({.kind = kSourceNative, .camera = {.zentrix = &camera}});
    port = make_port(camera_context());
    port->changed = [this](P p) { changed.push_back(p); };
  }
  ~NativePortTest() override {
    port.reset();
    AttachCamera({});
  }
  void write(P p, V v) { port->write(p, v, 0, false); }
  SetCameraFake camera;
  FakeWindow window;
  std::unique_ptr<CameraPort> port;
  std::vector<P> changed;
};

TEST_F(NativePortTest, WritesReachTheCamera) {
  write(P::AutoExpo, {0});
  write(P::ExpoTarget, {99});
  write(P::Gain, {250});
  write(P::Hue, {-30});
  write(P::Gamma, {140});
  write(P::WbTempTint, {3200, 1500});
  write(P::WbOnePush, {1});
  write(P::Roi, {1});
  EXPECT_EQ(camera.AutoExpoEnable, 0);
  EXPECT_EQ(camera.AutoExpoTarget, 99);
  EXPECT_EQ(camera.ExpoAGain, 250);
  EXPECT_EQ(camera.Hue, -30);
  EXPECT_EQ(camera.Gamma, 140);
  EXPECT_EQ(camera.white, std::pair(3200, 1500));
  EXPECT_EQ(camera.one_pushes, 1);
  EXPECT_EQ(window.rois, std::vector{true});
}

TEST_F(NativePortTest, ExposureShowsWhatTheCameraMakesOfIt) {
  V v{54321};
  port->write(P::ExpoTime, v, 0, false);
  EXPECT_EQ(v, (V{54321, 50000}));
  write(P::ExpoTime, {57000});  // the camera still exposes for 50000 microseconds, so the live window isn't told again
  EXPECT_EQ(window.exposures, std::vector{50000u});
  camera.ExpoTime = 90000;  // automatic exposure has changed the time
  port->event(ZENTRIX_EVENT_EXPOSURE);
  EXPECT_EQ(changed, (std::vector{P::ExpoTime, P::Gain}));
  ASSERT_TRUE(port->read(P::ExpoTime, v));
  EXPECT_EQ(v, (V{90000, 90000}));
  EXPECT_EQ(window.exposures.back(), 90000u);
}

TEST_F(NativePortTest, BinningKeepsTheMethod) {
  write(P::Binning, {1, 1});
  write(P::Binning, {3, 1});
  write(P::Binning, {1, 1});
  write(P::Binning, {2, 1});
  write(P::Binning, {2, 0});
  EXPECT_EQ(window.binnings, (std::vector{1, 131, 1, 130, 2}));
  V v;
  camera.put_Option(ZENTRIX_OPTION_BINNING, 132);
  ASSERT_TRUE(port->read(P::Binning, v));
  EXPECT_EQ(v, (V{4, 1}));
}

TEST(NativePort, AMonochromeCameraHasNoColours) {
  SetCameraFake camera({.flags = ZENTRIX_FLAG_MONO});
  FakeWindow window;
  const auto port = make_port({.kind = kSourceNative, .camera = {.zentrix = &camera}, .colour = false});
  const auto group = group_named("CCameraHSBNtvDlg");
  group->attach(port.get());
  EXPECT_FALSE(control(*group, "hue")->isEnabled());
  EXPECT_TRUE(control(*group, "contrast")->isEnabled());
  EXPECT_EQ(control<QLabel>(*group, "gamma_value")->text(), "1.00");
  camera.Hue = 7;
  camera.Contrast = 7;
  control<QPushButton>(*group, "defaults")->click();
  EXPECT_EQ(camera.Hue, 7);
  EXPECT_EQ(camera.Contrast, 0);
}

TEST(NativePort, BlackFollowsTheBitDepth) {
  SetCameraFake camera;
  CameraContext context{.kind = kSourceNative, .camera = {.zentrix = &camera}, .colour = false};
  context.model.flags = ZENTRIX_FLAG_BITDEPTH12 | ZENTRIX_FLAG_BLACKLEVEL;
  auto port = make_port(context);
  const auto depth = group_named("CCameraBitDepthDlg"), level = group_named("CCameraBlackLevelDlg"),
             balance = group_named("CCameraAbbMonoDlg"), gain = group_named("CCameraCGDlg");
  for (const auto* group : {&depth, &level, &balance, &gain}) (*group)->attach(port.get());
  depth->wrote = [&](P p) { level->changed(p), balance->changed(p); };
  EXPECT_EQ(control<QSlider>(*level, "level")->maximum(), 31);
  EXPECT_EQ(control<QSlider>(*balance, "level")->maximum(), 255);
  EXPECT_EQ(control<QRadioButton>(*depth, "high_depth")->text(), "12 Bits");
  control<QRadioButton>(*depth, "high_depth")->click();
  EXPECT_EQ(control<QLabel>(*level, "level_high")->text(), "496");
  EXPECT_EQ(control<QSlider>(*balance, "level")->maximum(), 4095);
  control<QSlider>(*level, "level")->setValue(300);
  control<QSlider>(*balance, "level")->setValue(40);
  EXPECT_EQ(camera.option(ZENTRIX_OPTION_BLACKLEVEL), 300);
  EXPECT_EQ(camera.black, (std::array<uint16_t, 3>{40, 40, 40}));
  EXPECT_FALSE(control(*gain, "lcg")->isEnabled());

  context.model.flags = ZENTRIX_FLAG_CONVERSION_GAIN;
  port = make_port(context);
  for (const auto* group : {&depth, &level, &gain}) (*group)->attach(port.get());
  EXPECT_TRUE(control(*depth, "low_depth")->isEnabled());
  EXPECT_FALSE(control(*depth, "high_depth")->isEnabled());
  EXPECT_FALSE(control(*level, "level")->isEnabled());
  control<QRadioButton>(*gain, "lcg")->click();
  EXPECT_EQ(camera.option(ZENTRIX_OPTION_CG), 1);
}

// ---- Quorlan

using Puts = std::vector<std::pair<int, int>>;
std::map<int, int> g_paras;
Puts g_puts;

struct NetworkPort : testing::Test {
  NetworkPort() {
    QuorlanApi api;
    api.Quorlan_get_Para = [](HQuorlan, int id, int* value) {
      *value = g_paras[id];
      return S_OK;
    };
    api.Quorlan_put_Para = [](HQuorlan, int id, int value) {
      g_puts.emplace_back(id, g_paras[id] = value);
      return S_OK;
    };
    dovrin_install({}, api);
    for (QuorlanParaRange& range : context.network.para) range.absent = 1;
    g_paras.clear();
    g_puts.clear();
  }
  ~NetworkPort() override { dovrin_install({}); }
  CCameraBaseDlg& show(const char* name, uint32_t flags) {
    context.network.flags = flags;
    shown = group_named(name);
    shown_port = make_port(context);
    shown_port->changed = [this](P p) { shown->changed(p); };
    shown->attach(shown_port.get());
    return *shown;
  }
  CameraContext context{.kind = kSourceNetwork, .camera = {.quorlan = reinterpret_cast<HQuorlan>(this)}};
  std::unique_ptr<CameraPort> shown_port;
  std::unique_ptr<CCameraBaseDlg> shown;
};

TEST_F(NetworkPort, ParametersByTheirRecord) {
  context.network.para[QUORLAN_PARA_EXPOTIME] = {0, 100, 500000, 30000};
  context.network.para[QUORLAN_PARA_AGAIN] = {0, 1, 50, 2};
  context.network.para[QUORLAN_PARA_AEXPO] = {0, 0, 1, 1};
  context.network.para[QUORLAN_PARA_AEXPOTARGET] = {0, 0, 255, 240};
  context.network.para[QUORLAN_PARA_HUE] = {0, 100, 5, 7};  // this parameter has an impossible range
  g_paras = {{QUORLAN_PARA_EXPOTIME, 40000}, {QUORLAN_PARA_AEXPOTARGET, 240}};

  auto port = make_port(context);
  EXPECT_FALSE(port->info(P::Hue).usable);
  EXPECT_FALSE(port->info(P::Contrast).usable);
  const auto group = group_named("CCameraExposureNtvDlg");
  group->attach(port.get());
  EXPECT_EQ(control<QPushButton>(*group, "time_value")->text(), "40ms");
  // The camera's value is shown, though the slider ends at 220.
  EXPECT_EQ(control<QLabel>(*group, "target_value")->text(), "240");
  EXPECT_EQ(control<QSlider>(*group, "target")->value(), 220);
  control<QSlider>(*group, "gain")->setValue(17);
  EXPECT_EQ(g_paras[QUORLAN_PARA_AGAIN], 17);

  // The camera can't switch between automatic and manual exposure: time and gain can only be read.
  context.network.para[QUORLAN_PARA_AEXPO].absent = 1;
  port = make_port(context);
  group->attach(port.get());
  for (const char* id : {"auto_exposure", "time", "gain"}) EXPECT_FALSE(control(*group, id)->isEnabled());
  EXPECT_TRUE(control(*group, "target")->isEnabled());
  EXPECT_EQ(control<QPushButton>(*group, "time_value")->text(), "40ms");
}

TEST_F(NetworkPort, AGainThatIsAbsentIsNeverWritten) {
  context.network.para[QUORLAN_PARA_WBGAIN_R] = {0, 0, 1000, 300};
  context.network.para[QUORLAN_PARA_WBGAIN_B] = {0, 0, 900, 400};
  auto& group = show("CCameraNetOnePushGainWBDlg", QUORLAN_FLAG_WBGAIN);
  EXPECT_FALSE(control(group, "green")->isEnabled());
  EXPECT_FALSE(control(group, "one_push")->isEnabled());
  control<QSlider>(group, "blue")->setValue(850);
  control<QPushButton>(group, "defaults")->click();
  EXPECT_EQ(g_puts, (Puts{{21, 850}, {19, 300}, {21, 400}}));
  g_paras[QUORLAN_PARA_WBGAIN_B] = 77;
  for (const int id : {-5, 0, 21, 1000}) shown_port->event(id);
  EXPECT_EQ(control<QSlider>(group, "blue")->value(), 77);
}

TEST_F(NetworkPort, TemperatureNeedsTintUnlessTheCameraIsLikeAVideoDevice) {
  context.network.para[QUORLAN_PARA_TEMP] = {0, 3000, 8000, 5000};
  EXPECT_FALSE(control(show("CCameraNetOnePushWBDlg", 0), "temperature")->isEnabled());
  auto* const own_range = control<QSlider>(show("CCameraWBUvcDlg", QUORLAN_FLAG_UVC), "temperature");
  EXPECT_TRUE(own_range->isEnabled());
  own_range->setValue(20000);
  EXPECT_EQ(std::exchange(g_puts, {}), (Puts{{4, 8000}}));

  context.network.para[QUORLAN_PARA_TINT] = {0, 0, 9, 900};
  context.network.para[QUORLAN_PARA_AWB] = {0, 0, 1, 1};
  auto& group = show("CCameraNetCheckWBDlg", QUORLAN_FLAG_CHECK);
  EXPECT_EQ(control<QSlider>(group, "tint")->maximum(), 2500);
  control<QPushButton>(group, "defaults")->click();
  control<QCheckBox>(group, "auto_white")->click();
  EXPECT_EQ(g_puts, (Puts{{4, 5000}, {5, 900}, {12, 1}}));
  EXPECT_FALSE(control(group, "tint")->isEnabled());
}

TEST_F(NetworkPort, ValuesOnTheWire) {
  context.network.para[QUORLAN_PARA_BPS] = {0, 500, 8000, 1000};
  context.network.para[QUORLAN_PARA_HZ] = {0, 0, 2, 0};
  context.network.para[QUORLAN_PARA_AEXPO] = {0, 0, 1, 1};
  context.network.para[QUORLAN_PARA_EXPOTIME] = {0, 100, 500000, 30000};
  control<QSlider>(show("CCameraBpsDlg", 0), "bit_rate")->setValue(2048);
  control<QRadioButton>(show("CCameraLsUvcDlg", 0), "ac50")->click();
  control<QCheckBox>(show("CCameraExposureUvcDlg", QUORLAN_FLAG_UVC), "auto_exposure")->click();
  EXPECT_EQ(g_puts, (Puts{{15, 2048}, {14, 1}, {1, 30000}, {11, 1}}));
}

// ---- Video devices

struct VideoPortTest : testing::Test, DeviceControls {
  using Sets = std::vector<std::tuple<DeviceControl, int, uint32_t>>;
  std::optional<Range> range(DeviceControl id) override {
    return ranges.contains(id) ? std::optional(ranges[id]) : std::nullopt;
  }
  std::optional<Value> get(DeviceControl id) override {
    return ranges.contains(id) ? std::optional(values[id]) : std::nullopt;
  }
  bool set(DeviceControl id, int32_t value, uint32_t flags) override {
    sets.emplace_back(id, value, flags);
    values[id] = {value, flags};
    return true;
  }
  CCameraBaseDlg& show(const char* name, DeviceFamily family = kFamilyNone, DovrinHandle handle = 0) {
    group = group_named(name);
    port = make_port({.kind = kSourceVideo, .handle = handle, .camera = {.controls = this}, .feature = family});
    port->changed = [this](P p) { group->changed(p); };
    group->attach(port.get());
    return *group;
  }
  static constexpr uint32_t kBoth = kControlAuto | kControlManual;
  std::map<DeviceControl, Range> ranges;
  std::map<DeviceControl, Value> values;
  Sets sets;
  std::unique_ptr<CameraPort> port;
  std::unique_ptr<CCameraBaseDlg> group;
};

TEST_F(VideoPortTest, CapabilitiesDecide) {
  ranges = {{kControlHue, {-9, 9, 1, 0, kControlManual}},
            {kControlSaturation, {0, 9, 1, 5, kBoth}},
            {kControlExposure, {-13, 0, 1, -6, kControlManual}},
            {kControlWhiteBalance, {2800, 6500, 1, 4000, kControlAuto}}};
  EXPECT_TRUE(control(show("CCameraHSBUvcDlg"), "hue")->isEnabled());
  EXPECT_FALSE(control(*group, "saturation")->isEnabled());
  EXPECT_FALSE(control(show("CCameraHSBUvcDlg", kFamilyNxp), "hue")->isEnabled());
  for (const char* name : {"CCameraExposureUvcDlg", "CCameraWBUvcDlg"}) {
    for (const auto* button : show(name).findChildren<QAbstractButton*>()) EXPECT_FALSE(button->isEnabled()) << name;
  }
}

TEST_F(VideoPortTest, AutomaticModesAreFlagsAndAreWatched) {
  ranges = {{kControlExposure, {-13, 0, 1, -6, kBoth}}, {kControlWhiteBalance, {2800, 10000, 1, 0, kBoth}}};
  values[kControlExposure] = {-5, kControlManual};
  show("CCameraExposureUvcDlg");
  EXPECT_EQ(control<QLabel>(*group, "time_value")->text(), "31.250ms");
  control<QCheckBox>(*group, "auto_exposure")->click();
  EXPECT_FALSE(control(*group, "time")->isEnabled());
  EXPECT_EQ(std::exchange(sets, {}), (Sets{{kControlExposure, -6, kControlAuto}}));
  values[kControlExposure] = {-3, kControlManual};  // another program has changed the value
  port->poll();
  EXPECT_TRUE(control(*group, "time")->isEnabled());
  EXPECT_EQ(control<QSlider>(*group, "time")->value(), -3);

  // The default that the device reports is outside the control's range, so the pane sets its own default.
  control<QPushButton>(show("CCameraWBUvcDlg"), "defaults")->click();
  EXPECT_EQ(sets.back(), (Sets::value_type{kControlWhiteBalance, 6503, kControlAuto}));
  EXPECT_TRUE(control<QCheckBox>(*group, "auto_white")->isChecked());
}

TEST_F(VideoPortTest, EachFamilyCountsItsOwnWay) {
  ranges[kControlMains] = {0, 3, 1, 3, kControlManual};
  // The value 3 means that the device chooses the mains frequency itself. No button stands for that, so none may be
  // checked.
  values[kControlMains] = {3, kControlManual};
  for (const auto* button : show("CCameraLsUvcDlg").findChildren<QRadioButton*>()) EXPECT_FALSE(button->isChecked());
  for (const char* name : {"ac50", "ac60", "dc"}) control<QRadioButton>(*group, name)->click();
  EXPECT_EQ(sets, (Sets{{kControlMains, 1, 2}, {kControlMains, 2, 2}, {kControlMains, 0, 2}}));

  TestWindow window;
  int item = 0;
  const DovrinHandle fbs = dovrin_device(window.window_id(), {"usb#vid_5349&pid_4d32#simulated", "", kSourceVideo});
  EXPECT_TRUE(control<QRadioButton>(show("CCameraLsUvcDlg", kFamilyFbs, fbs), "ac50")->isChecked());
  control<QRadioButton>(*group, "ac60")->click();
  dovrin_get_fbs(fbs, 6, item);
  EXPECT_EQ(item, 1);
  dovrin_stop(fbs);

  const DovrinHandle nxp = dovrin_device(window.window_id(), {"usb#vid_5349&pid_4d33#simulated", "", kSourceVideo});
  auto* const blue = control<QSlider>(show("CCameraWBFbsNxpDlg", kFamilyNxp, nxp), "blue");
  control<QRadioButton>(*group, "manual")->click();
  blue->setValue(0x21);
  dovrin_get_nxp(nxp, 14, item);
  EXPECT_EQ(item, 0x2112);

  // In the mode "roi" the gains are read only a few times after each measurement. After that, the slider must not
  // follow a change until the next measurement.
  control<QRadioButton>(*group, "roi")->click();
  for (int i = 0; i < 5; ++i) port->frame_arrived(), port->poll();
  dovrin_put_nxp(nxp, 14, 0x3012);
  port->poll();
  EXPECT_EQ(blue->value(), 0x21);
  control<QPushButton>(*group, "one_push")->click();
  for (int i = 0; i < 5; ++i) port->frame_arrived();
  dovrin_put_nxp(nxp, 14, 0x3112);
  port->poll();
  EXPECT_EQ(blue->value(), 0x31);
  dovrin_stop(nxp);
}

}  // namespace
}  // namespace panel
