// Pane, live window, capture library and a simulated camera together: what is set shows in the picture.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>
#include <QRadioButton>
#include <QSlider>

#include "app/base/app_state.h"
#include "app/capture/devices.h"
#include "app/capture/live_run.h"
#include "app/capture/module.h"
#include "app/capture/panel/camera_pane.h"
#include "app/imagewin/fake_shell.h"
#include "dovrin/testing.h"

namespace panel {
namespace {

struct Simulated : testing::Test {
  Simulated() : shell([](ViewHost& h, Where kind) { return capture_module().parts(h, kind); }) {
    g_astro_mode = false;
    EXPECT_TRUE(dovrin_init({.main_window = main.window_id(), .zentrix = "libzentrix_sim.so"}));
    refresh_device_list();
  }
  ~Simulated() override {
    for (QMdiSubWindow* window : shell.area.subWindowList()) delete window;
    settle();
    dovrin_fini();
    dovrin_install({});
  }
  template <class W>
  W* at(const char* group, int id) {
    return pane.findChild<QWidget*>(group)->findChild<W*>(QString("id%1").arg(id));
  }
  LiveRun* run() { return current_live_run(); }

  struct Colour {
    double red = 0, green = 0, blue = 0;
    double all() const { return red + green + blue; }
  };
  Colour mean() {
    const PackedDib image = dovrin_grabber(run()->handle(), kFormatRgb);
    if (!image) return {};
    const DibView rows = image.view();
    Colour sum;
    for (int y = 0; y < rows.height; y += 8) {
      const uint8_t* p = rows.rows + rows.stride * static_cast<size_t>(y);
      for (int x = 0; x < rows.width; ++x, p += 3) sum.blue += p[0], sum.green += p[1], sum.red += p[2];
    }
    const double pixels = rows.width * ((rows.height + 7) / 8);
    return {sum.red / pixels, sum.green / pixels, sum.blue / pixels};
  }

  TestWindow main;
  FakeShell shell;
  CCameraPane pane;
};

TEST_F(Simulated, EverySettingChangesThePicture) {
  auto* const task = pane.findChild<QAbstractButton*>("device0");
  ASSERT_TRUE(task);
  task->click();
  ASSERT_TRUE(eventually([&] { return run() && run()->handle() && mean().all() > 0; }));
  auto* const time = at<QSlider>("CCameraExposureNtvDlg", 1137);
  auto* const shown = at<QPushButton>("CCameraExposureNtvDlg", 1144);
  auto* const automatic = at<QCheckBox>("CCameraExposureNtvDlg", 1129);
  ASSERT_TRUE(automatic->isChecked());

  automatic->click();
  time->setValue(time->minimum() + (time->maximum() - time->minimum()) / 8);
  const QString dark_time = shown->text();
  ASSERT_TRUE(eventually([&] { return mean().all() < 200; })) << dark_time.toStdString();
  settle();
  const double dark = mean().all();
  auto* const gain = at<QSlider>("CCameraExposureNtvDlg", 1142);
  gain->setValue(gain->maximum());
  EXPECT_TRUE(eventually([&] { return mean().all() > dark * 1.3; }));
  gain->setValue(gain->minimum());
  automatic->click();  // the camera's own changes show
  EXPECT_TRUE(eventually([&] { return shown->text() != dark_time && mean().all() > dark * 1.3; }));

  const Colour before = mean();
  auto* const temperature = at<QSlider>("CCameraWBNtvDlg", 1170);
  temperature->setValue(temperature->value() < 8000 ? 15000 : 2000);
  EXPECT_TRUE(eventually([&] { return std::abs(mean().red / mean().blue - before.red / before.blue) > 0.2; }));
  at<QSlider>("CCameraHSBNtvDlg", 1227)->setValue(0);
  EXPECT_TRUE(eventually([&] {
    const Colour now = mean();
    return std::abs(now.red - now.green) < 1 && std::abs(now.blue - now.green) < 1;
  }));

  auto* const sizes = at<QComboBox>("CCameraPreviewDlg", 1143);
  const int other = sizes->currentIndex() ? 0 : 1;
  const QSize full = g_live_geometry.video;
  sizes->setCurrentIndex(other);
  emit sizes->activated(other);
  EXPECT_TRUE(eventually([&] { return g_live_geometry.video != full; }));
  EXPECT_EQ(sizes->currentIndex(), other);
  at<QRadioButton>("CCameraBinningDlg", 1207)->click();
  EXPECT_TRUE(at<QRadioButton>("CCameraBinningDlg", 1207)->isChecked());
  const QSize half = g_live_geometry.video / 2;
  EXPECT_TRUE(eventually([&] { return dovrin_grabber(run()->handle(), kFormatRgb).view().width == half.width(); }));
}

}  // namespace
}  // namespace panel
