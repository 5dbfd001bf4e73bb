// Tests the texts of exposure times, the scale of their slider, the dialog that asks for an exposure time, and how the
// groups of the camera pane show and set the camera's values.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QRadioButton>
#include <QSlider>

#include "app/base/app_state.h"
#include "app/capture/panel/exposure_entry.h"
#include "app/capture/panel/exposure_scale.h"
#include "app/capture/panel/group_table.h"
#include "app/capture/panel/testing_ports.h"
#include "ui/ask.h"
#include "ui/number_box.h"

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

TEST(ExposureEntry, TakesOnlyATimeOfItsRange) {
  const struct {
    const char* typed;
    uint32_t time;
    const char* message = nullptr;
  } cases[] = {{"1.001", 1001},
               {" 1.5 ", 1500},
               {"2,5", 2500},
               {"1.5x", 0, "not a valid"},
               {"nan", 0, "not a valid"},
               {" ", 0, "enter an exposure time."},
               {"0.05", 0, "0.1ms to 10000ms"},
               {"1e300", 0, "0.1ms to 10000ms"}};
  for (const auto& c : cases) {
    ui::Answers answers;
    ExposureEntry dialog(nullptr, 100, 10000000, 16667);
    auto* const box = control<ui::NumberBox>(dialog, "milliseconds");
    EXPECT_EQ(box->text(), "16.667");
    type(box, c.typed);
    dialog.accept();
    EXPECT_EQ(dialog.result() == QDialog::Accepted, !c.message) << c.typed;
    EXPECT_EQ(dialog.time(), c.message ? 16667 : c.time);
    EXPECT_TRUE(c.message ? answers.asked.value(0).contains(c.message) : answers.asked.isEmpty()) << c.typed;
  }
}

TEST(ExposureEntry, BoxesByTheLongestTime) {
  ui::Answers answers;
  const auto confirmed = [](ExposureEntry& dialog) {
    dialog.setResult(QDialog::Rejected);
    dialog.accept();
    return dialog.result() == QDialog::Accepted ? dialog.time() : 0;
  };
  ExposureEntry minutes(nullptr, 100, 3600000000, 150250030);
  EXPECT_FALSE(minutes.findChild<ui::NumberBox*>("hours"));
  EXPECT_EQ(control<ui::NumberBox>(minutes, "minutes")->text(), "2");
  EXPECT_EQ(control<ui::NumberBox>(minutes, "seconds")->text(), "30");
  EXPECT_EQ(confirmed(minutes), 150250030u);
  type(control(minutes, "seconds"), "1,5");
  EXPECT_EQ(confirmed(minutes), 0u);

  ExposureEntry hours(nullptr, 100, 4000000000, 3661500000);
  EXPECT_EQ(control<ui::NumberBox>(hours, "hours")->text(), "1");
  EXPECT_EQ(confirmed(hours), 3661500000u);
  // With 59 minutes the time is 1 h 59 m. That is out of range, and has too many microseconds for 32 bits.
  type(control(hours, "minutes"), "59");
  EXPECT_EQ(confirmed(hours), 0u);

  ExposureEntry whole(nullptr, 1, 999, 16, ExposureEntry::Unit::Milliseconds);
  control<ui::NumberBox>(whole, "milliseconds")->stepBy(1);
  EXPECT_EQ(confirmed(whole), 17u);
  type(control(whole, "milliseconds"), "1000");
  EXPECT_EQ(confirmed(whole), 0u);
  EXPECT_TRUE(answers.asked.last().contains("1ms to 999ms"));
}

struct Groups : testing::Test {
  Groups() { g_astro_mode = false; }
  FakePort port;
};

TEST_F(Groups, WithoutACameraNothingCanBeUsed) {
  for (const GroupSpec& s : group_table()) {
    if (s.rows.empty()) continue;
    const std::unique_ptr<CCameraBaseDlg> group(make_group(s));
    for (const Row& row : s.rows) {
      const bool text = row.kind == Kind::Title || row.kind == Kind::Note;
      EXPECT_EQ(control(*group, row.name)->isEnabled(), text) << s.name << " " << row.name;
    }
    for (const auto* button : group->findChildren<QAbstractButton*>()) {
      EXPECT_TRUE(!button->text().isEmpty() || button->objectName() == "time_value") << s.name;
    }
  }
}

TEST_F(Groups, AValueWithoutARadioButtonChecksNone) {
  port.infos[P::Rotation] = {.usable = true};
  port.values[P::Rotation] = {90};
  const auto group = group_named("CCameraRotateDlg");
  group->attach(&port);
  EXPECT_TRUE(control<QRadioButton>(*group, "angle90")->isChecked());
  port.values[P::Rotation] = {45};
  group->changed(P::Rotation);
  for (const auto* button : group->findChildren<QRadioButton*>()) EXPECT_FALSE(button->isChecked());
}

TEST_F(Groups, ASliderThatIsHeldDoesNotJump) {
  port.infos[P::Gain] = {true, {0}, {100}, {0}};
  port.values[P::Gain] = {20};
  const auto group = group_named("CCameraExposureNtvDlg");
  group->attach(&port);
  auto* const slider = control<QSlider>(*group, "gain");
  EXPECT_EQ(slider->value(), 20);
  slider->setSliderDown(true);
  slider->setValue(50);
  EXPECT_EQ(port.writes.back(), (FakePort::Write{P::Gain, {50}, 0, true}));
  port.values[P::Gain] = {80};
  group->changed(P::Gain);
  EXPECT_EQ(slider->value(), 50);
  port.reads = 0;
  slider->setSliderDown(false);
  EXPECT_EQ(slider->value(), 80);
  EXPECT_EQ(port.reads, 1);
  EXPECT_EQ(port.writes.size(), 1u);
}

TEST_F(Groups, AutomaticExposureSwitchesTheOtherRows) {
  for (P p : {P::AutoExpo, P::ExpoTarget, P::ExpoTime, P::Gain}) port.infos[p] = {true, {16}, {220}, {120}};
  port.infos[P::ExpoTime] = {true, {100, 100}, {10000000, 10000000}, {20000, 20000}, Scale::Cubic};
  port.values = {{P::AutoExpo, {1}}, {P::ExpoTime, {20000, 20000}}};
  const auto group = group_named("CCameraExposureNtvDlg");
  group->attach(&port);
  const auto by_hand = [&] {
    EXPECT_NE(control(*group, "target")->isEnabled(), control(*group, "time")->isEnabled());
    for (const char* id : {"time_value", "gain"})
      EXPECT_EQ(control(*group, id)->isEnabled(), control(*group, "time")->isEnabled());
    return control(*group, "time")->isEnabled();
  };
  EXPECT_FALSE(by_hand());
  control<QCheckBox>(*group, "auto_exposure")->click();
  EXPECT_TRUE(by_hand());
  port.values[P::AutoExpo] = {1};
  group->changed(P::AutoExpo);
  EXPECT_FALSE(by_hand());

  // The button resets the values to their defaults, but doesn't switch automatic exposure on or off.
  port.writes.clear();
  control<QPushButton>(*group, "defaults")->click();
  ASSERT_EQ(port.writes.size(), 3u);
  EXPECT_EQ(port.writes[0].prop, P::ExpoTarget);
  EXPECT_EQ(port.writes[1], (FakePort::Write{P::ExpoTime, {20000, 20000}, -1, false}));
  EXPECT_EQ(port.writes[2].prop, P::Gain);
}

// The slider moves step by step. Each position stands for several exposure times, so the camera's answer must not push
// the slider back by one.
TEST_F(Groups, EveryStepOfTheExposureSliderCounts) {
  port.infos[P::ExpoTime] = {true, {100, 100}, {10000000, 10000000}, {20000, 20000}, Scale::Cubic};
  port.values[P::ExpoTime] = {100, 100};
  const auto group = group_named("CCameraExposureNtvDlg");
  group->attach(&port);
  auto* const slider = control<QSlider>(*group, "time");
  for (int i = 1; i <= 500; ++i) {
    slider->triggerAction(QSlider::SliderSingleStepAdd);
    group->changed(P::ExpoTime);
    ASSERT_EQ(slider->value(), 216 + i);
  }
  port.values[P::ExpoTime] = {1000000, 990000};  // the camera changes the time by itself
  group->changed(P::ExpoTime);
  EXPECT_EQ(slider->value(), 4641);
  EXPECT_EQ(control<QPushButton>(*group, "time_value")->text(), "990ms");
}

TEST_F(Groups, TheTimeButtonKeepsItsPlaceWhileTheTimeChanges) {
  for (const int64_t longest : {int64_t{5000000}, int64_t{300000000}, int64_t{3600000000}}) {
    port.infos[P::ExpoTime] = {true, {100, 100}, {longest, longest}, {20000, 20000}, Scale::Cubic};
    port.values[P::ExpoTime] = {1000, 1000};
    const auto group = group_named("CCameraExposureNtvDlg");
    group->attach(&port);
    group->resize(400, 400);
    group->show();
    auto* const button = control<QPushButton>(*group, "time_value");
    const QRect place = button->geometry();
    for (const int64_t time : {int64_t{16667}, longest - 1, longest}) {
      port.values[P::ExpoTime] = {time, time};
      group->changed(P::ExpoTime);
      QCoreApplication::sendPostedEvents();
      EXPECT_EQ(button->geometry(), place) << time;
      EXPECT_GT(button->width(), button->fontMetrics().horizontalAdvance(button->text())) << time;
    }
  }
}

}  // namespace
}  // namespace panel
