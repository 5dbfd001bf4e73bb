// Tests the histogram, the cooling, and the management of parameter groups.
#include <QFile>
#include <QRadioButton>
#include <QSlider>
#include <QTemporaryDir>

#include "app/capture/panel/pgt_management_dlg.h"
#include "app/capture/panel/pgt_name_dlg.h"
#include "app/capture/panel/testing_pane.h"
#include "ui/number_box.h"
#include "ui/row_list.h"

namespace panel {
namespace {

constexpr char kHistogram[] = "CCameraHistogramDlg", kCooling[] = "CCameraCoolDlg";

TEST_F(Pane, HistogramsComeOnlyWhileTheirGroupIsOpen) {
  auto &first = new_camera(), &second = new_camera();
  attach(first);
  EXPECT_EQ(first.histogram_mode, 0);
  click(kHistogram);
  EXPECT_EQ(first.histogram_mode, 3);
  attach(second);
  EXPECT_EQ(first.histogram_mode, 0);
  EXPECT_EQ(second.histogram_mode, 3);
  enable_group(Group::Histogram, false);
  pane->RebuildGroups();
  EXPECT_EQ(second.histogram_mode, 0);
}

TEST_F(Pane, LevelsByChannel) {
  using Levels = std::array<uint16_t, 4>;
  auto& camera = new_camera();
  attach(camera);
  const auto enter = [&](const char* box, const char* text) {
    type(at(kHistogram, box), text);
    QTest::keyClick(at(kHistogram, box), Qt::Key_Return);
  };
  auto* const channels = at<QComboBox>(kHistogram, "channel");
  choose(channels, 2);  // chooses the channel red
  enter("right", "100");
  enter("left", "1,5");
  EXPECT_EQ(at<ui::NumberBox>(kHistogram, "left")->text(), "0");
  enter("left", "300");
  EXPECT_EQ(camera.low, (Levels{0, 0, 100, 0}));
  EXPECT_EQ(camera.high, (Levels{255, 255, 255, 255}));
  choose(channels, 3);  // chooses all colours; the boxes now show a range that includes the range of each colour
  at<ui::NumberBox>(kHistogram, "right")->stepBy(-5);
  EXPECT_EQ(camera.low, Levels{});
  EXPECT_EQ(camera.high, (Levels{250, 250, 250, 255}));

  push("CCameraModeDlg", "gray");
  EXPECT_EQ(channels->count(), 1);
  enter("left", "20");
  EXPECT_EQ(camera.low, (Levels{0, 0, 0, 20}));
  push(kHistogram, "defaults");
  EXPECT_EQ(std::pair(camera.low[3], camera.high[0]), (std::pair<uint16_t, uint16_t>(0, 255)));
}

TEST_F(Pane, TargetTemperatureInBothUnits) {
  auto& camera = new_camera();
  camera.TEC = 1;
  attach(camera, ZENTRIX_FLAG_TEC | ZENTRIX_FLAG_TEC_ONOFF);
  constexpr int kUntouched = 7;
  const struct {
    bool celsius;
    const char* typed;
    int tenths;
    const char *shown, *message = nullptr;
  } cases[] = {{true, "-30", -300, "-30.0"},
               {true, "30.05", 300, "30.0"},
               {true, "30.1", kUntouched, "30.1", "-30.0 to 30.0"},
               {true, "1e300", kUntouched, "1e300", "-30.0 to 30.0"},
               {true, "12,5", 125, "12.5"},
               {true, "nan", kUntouched, "nan", "a number"},
               {true, " ", kUntouched, " "},
               {false, "86", 300, "86.0"},
               {false, "-22", -300, "-22.0"},
               {false, "20.5", -64, "20.5"},
               {false, "87", kUntouched, "87", "-22.0 to 86.0"}};
  auto* const target = at<QLineEdit>(kCooling, "target");
  for (const auto& c : cases) {
    camera.TECTarget = kUntouched;
    kCelsius.write(c.celsius);
    emit units().temperature_changed();
    EXPECT_EQ(target->text(), c.celsius ? "0.7" : "33.3");
    EXPECT_FALSE(at(kCooling, "apply")->isEnabled());
    type(target, c.typed);
    push(kCooling, "apply");
    EXPECT_EQ(camera.TECTarget, c.tenths) << c.typed;
    EXPECT_EQ(target->text(), c.shown) << c.typed;
    const QStringList asked = std::exchange(answers.asked, {});
    EXPECT_TRUE(c.message ? asked.value(0).contains(c.message) : asked.isEmpty()) << c.typed;
  }
}

TEST_F(Pane, TheCoolerGoesOffWithTheFan) {
  auto& camera = new_camera();
  camera.Fan = 3;
  attach(camera, ZENTRIX_FLAG_TEC | ZENTRIX_FLAG_TEC_ONOFF | ZENTRIX_FLAG_FAN);
  push(kCooling, "on");
  EXPECT_TRUE(camera.TEC && at(kCooling, "target")->isEnabled());
  at<QSlider>(kCooling, "fan_speed")->setValue(0);
  EXPECT_TRUE(at<QRadioButton>(kCooling, "off")->isChecked());
  EXPECT_FALSE(at(kCooling, "target")->isEnabled());

  attach(camera, ZENTRIX_FLAG_TEC);  // this model has a cooler that can't be switched off
  EXPECT_TRUE(at<QRadioButton>(kCooling, "on")->isChecked());
  for (const char* name : {"on", "target", "fan_speed"}) EXPECT_FALSE(at(kCooling, name)->isEnabled());
}

TEST(ParameterGroups, Names) {
  CPgtnameDlg dialog(nullptr, "  ");
  EXPECT_FALSE(dialog.ok_button()->isEnabled());
  control<QLineEdit>(dialog, "name")->setText(' ' + QString(200, 'x'));
  EXPECT_TRUE(dialog.ok_button()->isEnabled());
  EXPECT_EQ(dialog.name(), QString(127, 'x'));
}

TEST(ParameterGroups, OrderAndFiles) {
  ui::Answers answers;
  const QTemporaryDir folder;
  std::vector<PgtRecord> records(3);
  for (size_t i = 0; i < 3; ++i) pgt_set_name(records[i], std::u16string(1, static_cast<char16_t>(u'a' + i)));
  CPgtManagementDlg dialog(nullptr, u"M1", records), of_another(nullptr, u"M2", {});
  const auto names = [](CPgtManagementDlg& d) {
    QString all;
    for (const PgtRecord& record : d.records()) all += name_of(record);
    return all;
  };
  const auto with_file = [&](CPgtManagementDlg& d, const char* button, const char* name) {
    answers.files.push_back({{folder.filePath(name)}});
    control<QPushButton>(d, button)->click();
    return std::exchange(answers.asked, {}).join(' ');
  };
  EXPECT_FALSE(control(of_another, "remove")->isEnabled());
  control<ui::RowList>(dialog, "list")->set_current_row(0);
  for (const char* button : {"up", "down", "down", "down"}) control<QPushButton>(dialog, button)->click();
  EXPECT_EQ(names(dialog), "bca");
  EXPECT_EQ(with_file(dialog, "export", "good.pgt"), "");
  EXPECT_TRUE(with_file(dialog, "export", "nowhere/good.pgt").contains("can't be opened"));
  control<QPushButton>(dialog, "remove")->click();

  QFile::copy(folder.filePath("good.pgt"), folder.filePath("short.pgt"));
  QFile::resize(folder.filePath("short.pgt"), 500);
  EXPECT_TRUE(with_file(dialog, "import", "short.pgt").contains("damaged"));
  EXPECT_TRUE(with_file(dialog, "import", "none.pgt").contains("can't be opened"));
  EXPECT_TRUE(with_file(of_another, "import", "good.pgt").contains("another camera"));
  EXPECT_EQ(names(dialog) + names(of_another), "bc");
  EXPECT_EQ(with_file(dialog, "import", "good.pgt"), "");
  EXPECT_EQ(names(dialog), "bca");
  EXPECT_EQ(control<ui::RowList>(dialog, "list")->cell(2, 1), "a");
}

}  // namespace
}  // namespace panel
