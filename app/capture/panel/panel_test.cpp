// Scale and texts of exposure times, the groups' rows, the ports.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QDoubleSpinBox>
#include <QRadioButton>
#include <QSlider>
#include <QSpinBox>

#include "app/base/app_state.h"
#include "app/capture/panel/exposure_entry.h"
#include "app/capture/panel/exposure_scale.h"
#include "app/capture/panel/group_table.h"
#include "app/capture/panel/testing.h"
#include "ui/ask.h"

namespace panel {
namespace {

TEST(ExposureScale, PositionsAndTimes) {
  const struct {
    uint32_t min, max;
    int low, high;
  } ranges[] = {{100, 10000000, 216, 10000}, {244, 2000000, 100, 2000}, {50, 999, 1, 0}};
  for (const auto& r : ranges) {
    const SliderRange range = exposure_slider_range(r.min, r.max);
    EXPECT_EQ(range.low, r.low);
    EXPECT_EQ(range.high, r.high);
  }
  const auto position = [](uint32_t time) { return exposure_slider_position(time, 100, 10000000); };
  EXPECT_EQ(position(1000000), 4641);
  EXPECT_EQ(position(16667), 1185);
  EXPECT_EQ(position(1), 216);
  EXPECT_EQ(position(4000000000), 10000);
  EXPECT_EQ(exposure_slider_position(70, 50, 999), 1);
  const auto time = [](int place) { return exposure_slider_time(place, 100, 10000000); };
  EXPECT_EQ(time(5000), 1250000u);
  EXPECT_EQ(time(216), 100u);
  EXPECT_EQ(time(10000), 10000000u);
}

TEST(ExposureScale, Texts) {
  const std::pair<uint32_t, const char*> cases[] = {
      {1010, "1.01ms"},   {50000, "50ms"},           {60000000, "60000ms"},
      {61000000, "1m1s"}, {90000500, "1m30s0.5ms"},  {150250000, "2m30s250ms"},
      {3600000000, "1h"}, {3600000001, "1h0.001ms"}, {3661500000, "1h1m1s500ms"}};
  for (const auto& [time, text] : cases) EXPECT_EQ(format_exposure_short(time).toStdString(), text);
}

TEST(ExposureEntry, BoxesByTheLongestTime) {
  ui::Answers answers;
  {
    ExposureEntry dialog(nullptr, 100, 10000000, 16667);
    auto* const box = dialog.at<QDoubleSpinBox>(1039);
    EXPECT_EQ(box->text(), "16.667");
    box->setValue(1.001);
    dialog.accept();
    EXPECT_EQ(dialog.result(), QDialog::Accepted);
    EXPECT_EQ(dialog.time(), 1001u);
    box->setValue(0.05);
    dialog.setResult(QDialog::Rejected);
    dialog.accept();
    EXPECT_EQ(dialog.result(), QDialog::Rejected);
    ASSERT_EQ(answers.asked.size(), 1);
    EXPECT_TRUE(answers.asked[0].contains("0.1ms") && answers.asked[0].contains("10000ms"));
  }
  ExposureEntry minutes(nullptr, 100, 3600000000, 150250030);
  EXPECT_FALSE(minutes.has(1432));
  EXPECT_EQ(minutes.at<QSpinBox>(1433)->value(), 2);
  EXPECT_EQ(minutes.at<QSpinBox>(1433)->maximum(), 60);
  EXPECT_EQ(minutes.at<QSpinBox>(1434)->value(), 30);
  EXPECT_EQ(minutes.time(), 150250030u);
  ExposureEntry hours(nullptr, 100, 4000000000, 3661500000);
  EXPECT_EQ(hours.at<QSpinBox>(1432)->value(), 1);
  EXPECT_EQ(hours.time(), 3661500000u);
  hours.at<QSpinBox>(1433)->setValue(59);  // 1 h 59 m: beyond the range, and beyond 32 bits
  hours.accept();
  EXPECT_EQ(hours.result(), QDialog::Rejected);
}

const GroupSpec& spec(const char* name) {
  for (const GroupSpec& s : group_table()) {
    if (!strcmp(s.name, name)) return s;
  }
  throw std::runtime_error(name);
}

struct Groups : testing::Test {
  Groups() { g_astro_mode = false; }
  FakePort port;
};

TEST_F(Groups, WithoutACameraNothingCanBeUsed) {
  for (const GroupSpec& s : group_table()) {
    if (s.rows.empty()) continue;
    const PropertyGroup group(s);
    for (const Row& row : s.rows) {
      const bool text = row.kind == Kind::Title || row.kind == Kind::Note;
      EXPECT_EQ(group.at(row.id)->isEnabled(), text) << s.name << " " << row.id;
    }
  }
}

TEST_F(Groups, ASliderThatIsHeldDoesNotJump) {
  port.infos[P::Gain] = {true, {0}, {100}, {0}};
  port.values[P::Gain] = {20};
  PropertyGroup group(spec("CCameraExposureNtvDlg"));
  group.attach(&port);
  auto* const slider = group.at<QSlider>(1142);
  EXPECT_EQ(slider->value(), 20);
  slider->setSliderDown(true);
  slider->setValue(50);
  EXPECT_EQ(port.writes.back(), (FakePort::Write{P::Gain, {50}, 0, true}));
  port.values[P::Gain] = {80};
  group.changed(P::Gain);
  EXPECT_EQ(slider->value(), 50);
  port.reads = 0;
  slider->setSliderDown(false);
  EXPECT_EQ(slider->value(), 80);
  EXPECT_EQ(port.reads, 1);
  EXPECT_EQ(port.writes.size(), 1u);
}

TEST_F(Groups, AutomaticExposureSwitchesTheOtherRows) {
  for (P p : {P::AutoExpo, P::ExpoTarget, P::ExpoTime, P::Gain}) port.infos[p] = {true, {16}, {220}, {120}};
  port.infos[P::ExpoTime] = {true, {100, 100}, {10000000, 10000000}, {20000, 20000}};
  port.values = {{P::AutoExpo, {1}}, {P::ExpoTime, {20000, 20000}}};
  PropertyGroup group(spec("CCameraExposureNtvDlg"));
  group.attach(&port);
  const auto by_hand = [&] {
    EXPECT_NE(group.at(1132)->isEnabled(), group.at(1137)->isEnabled());
    for (int id : {1144, 1142}) EXPECT_EQ(group.at(id)->isEnabled(), group.at(1137)->isEnabled());
    return group.at(1137)->isEnabled();
  };
  EXPECT_FALSE(by_hand());
  group.at<QCheckBox>(1129)->click();
  EXPECT_TRUE(by_hand());
  port.values[P::AutoExpo] = {1};
  group.changed(P::AutoExpo);
  EXPECT_FALSE(by_hand());

  // Defaults leave the switch as it is.
  port.writes.clear();
  group.at<QPushButton>(1316)->click();
  ASSERT_EQ(port.writes.size(), 3u);
  EXPECT_EQ(port.writes[0].prop, P::ExpoTarget);
  EXPECT_EQ(port.writes[1], (FakePort::Write{P::ExpoTime, {20000, 20000}, -1, false}));
  EXPECT_EQ(port.writes[2].prop, P::Gain);
}

// A position stands for several times, so the camera's answer must not push the slider back by one.
TEST_F(Groups, EveryStepOfTheExposureSliderCounts) {
  port.infos[P::ExpoTime] = {true, {100, 100}, {10000000, 10000000}, {20000, 20000}};
  port.values[P::ExpoTime] = {100, 100};
  PropertyGroup group(spec("CCameraExposureNtvDlg"));
  group.attach(&port);
  auto* const slider = group.at<QSlider>(1137);
  for (int i = 1; i <= 500; ++i) {
    slider->triggerAction(QSlider::SliderSingleStepAdd);
    group.changed(P::ExpoTime);
    ASSERT_EQ(slider->value(), 216 + i);
  }
  port.values[P::ExpoTime] = {1000000, 990000};  // the camera changes it by itself
  group.changed(P::ExpoTime);
  EXPECT_EQ(slider->value(), 4641);
  EXPECT_EQ(group.at<QPushButton>(1144)->text(), "990ms");
}

// ---- Ports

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
  write(P::ExpoTime, {57000});  // the same for the camera: nothing to count anew
  EXPECT_EQ(window.exposures, std::vector{50000u});
  camera.ExpoTime = 90000;  // automatic exposure
  port->event(ZENTRIX_EVENT_EXPOSURE, 0);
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
  PropertyGroup group(spec("CCameraHSBNtvDlg"));
  group.attach(port.get());
  EXPECT_FALSE(group.at(1388)->isEnabled());
  EXPECT_TRUE(group.at(1223)->isEnabled());
  EXPECT_EQ(group.at<QLabel>(1203)->text(), "1.00");
  camera.Hue = 7;
  camera.Contrast = 7;
  group.at<QPushButton>(1024)->click();
  EXPECT_EQ(camera.Hue, 7);
  EXPECT_EQ(camera.Contrast, 0);
}

std::map<int, int> g_paras;

TEST(NetworkPort, ParametersByTheirRecord) {
  QuorlanApi api;
  api.Quorlan_get_Para = [](HQuorlan, int id, int* value) {
    *value = g_paras[id];
    return S_OK;
  };
  api.Quorlan_put_Para = [](HQuorlan, int id, int value) {
    g_paras[id] = value;
    return S_OK;
  };
  dovrin_install({}, api);
  CameraContext context{.kind = kSourceNetwork, .camera = {.quorlan = reinterpret_cast<HQuorlan>(&api)}};
  for (QuorlanParaRange& range : context.network.para) range.absent = 1;
  context.network.para[QUORLAN_PARA_EXPOTIME] = {0, 100, 500000, 30000};
  context.network.para[QUORLAN_PARA_AGAIN] = {0, 1, 50, 2};
  context.network.para[QUORLAN_PARA_AEXPO] = {0, 0, 1, 1};
  context.network.para[QUORLAN_PARA_AEXPOTARGET] = {0, 0, 255, 240};
  context.network.para[QUORLAN_PARA_HUE] = {0, 100, 5, 7};  // no range at all
  g_paras = {{QUORLAN_PARA_EXPOTIME, 40000}, {QUORLAN_PARA_AEXPOTARGET, 240}};

  auto port = make_port(context);
  EXPECT_FALSE(port->info(P::Hue).usable);
  EXPECT_FALSE(port->info(P::Contrast).usable);
  PropertyGroup group(spec("CCameraExposureNtvDlg"));
  group.attach(port.get());
  EXPECT_EQ(group.at<QPushButton>(1144)->text(), "40ms");
  EXPECT_EQ(group.at<QLabel>(1139)->text(), "240");  // the slider ends at 220
  EXPECT_EQ(group.at<QSlider>(1132)->value(), 220);
  group.at<QSlider>(1142)->setValue(17);
  EXPECT_EQ(g_paras[QUORLAN_PARA_AGAIN], 17);

  // Without the switch between automatic and manual exposure the values can only be watched.
  context.network.para[QUORLAN_PARA_AEXPO].absent = 1;
  port = make_port(context);
  group.attach(port.get());
  for (int id : {1129, 1137, 1142}) EXPECT_FALSE(group.at(id)->isEnabled());
  EXPECT_TRUE(group.at(1132)->isEnabled());
  EXPECT_EQ(group.at<QPushButton>(1144)->text(), "40ms");
  group.Detach();
  dovrin_install({});
}

}  // namespace
}  // namespace panel
