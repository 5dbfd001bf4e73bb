// Tests the dialogs about the source, with a simulated video device.
#include <gmock/gmock.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QSlider>
#include <QSpinBox>
#include <QTimer>

#include "app/capture/source_dialogs.h"
#include "dovrin/testing_dovrin.h"
#include "ui/ask.h"
#include "ui/testing_ui.h"

namespace {

using ui::control;

// Calls `work` with the next dialog that opens.
template <class F>
void when_open(F work) {
  QTimer::singleShot(0, qApp, [work] {
    auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    ASSERT_TRUE(dialog);
    work(*dialog);
  });
}

TEST(Dialogs, SetWhatTheySay) {
  setenv("DOVRIN_SIM_VIDEO", "1", 1);
  TestWindow window;
  const DovrinHandle h = dovrin_device(window.window_id(), dovrin_enum().back());
  unsetenv("DOVRIN_SIM_VIDEO");
  ASSERT_EQ(dovrin_start(h), S_OK);

  move_watermark(h, nullptr);  // without a watermark no dialog opens
  dovrin_set_water(h, 50, PackedDib::create(8, 8, 24));
  when_open([](QDialog& d) {
    control<QSpinBox>(d, "x")->setValue(7);
    control<QSpinBox>(d, "y")->setValue(-8);
    d.accept();
  });
  move_watermark(h, nullptr);
  EXPECT_EQ(dovrin_water_move(h, 0, 0), (Point32{7, -8}));
  when_open([](QDialog& d) {
    control(d, "angle")->findChild<QLineEdit*>()->setText("-12,5");
    d.accept();
  });
  rotate_watermark(h, nullptr);
  EXPECT_EQ(dovrin_water_rotate(h, 0), -12500);

  DeviceControls& device = *dovrin_get_interface(h).controls;
  when_open([](QDialog& d) {
    control<QCheckBox>(d, "exposure_auto")->setChecked(false);
    control<QSlider>(d, "exposure")->setValue(-9);
    d.reject();
  });
  show_device_controls(h, nullptr);
  EXPECT_EQ(device.get(kControlExposure)->value, -9);
  EXPECT_EQ(device.get(kControlExposure)->flags, kControlManual);
  when_open([](QDialog& d) {
    control<QComboBox>(d, "size")->setCurrentIndex(1);
    d.accept();
  });
  choose_device_size(h, nullptr);
  EXPECT_EQ(dovrin_video_size(h), QSize(320, 240));
  when_open([](QDialog& d) { d.reject(); });
  show_source_properties(h, nullptr);

  // The camera is closed while the dialog with its controls is open. This must do no harm.
  when_open([h](QDialog& d) {
    dovrin_stop(h);
    control<QSlider>(d, "gain")->setValue(5);
    d.reject();
  });
  show_device_controls(h, nullptr);
}

TEST(Dialogs, TakeOnlyAddressesOfStreams) {
  ui::Answers answers;
  when_open([](QDialog& d) {
    control<QLineEdit>(d, "address")->setText("file:///etc/passwd");
    d.accept();
    EXPECT_TRUE(d.isVisible());
    control<QLineEdit>(d, "address")->setText(" rtsp://10.0.0.1/live ");
    d.accept();
  });
  EXPECT_EQ(ask_address(nullptr, {"rtsp"}), "rtsp://10.0.0.1/live");
  EXPECT_EQ(answers.asked.size(), 1);
  when_open([](QDialog& d) { d.reject(); });
  EXPECT_TRUE(ask_address(nullptr, {"rtsp"}).isEmpty());
}

}  // namespace
