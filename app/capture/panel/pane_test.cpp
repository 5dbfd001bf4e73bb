// The pane as a whole: which groups show, rectangles, devices, sizes and formats, preferences.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>
#include <QSlider>
#include <QTest>
#include <QToolButton>
#include <QWheelEvent>

#include "app/base/app_state.h"
#include "app/capture/panel/camera_pane.h"
#include "app/capture/panel/resolution_group.h"
#include "app/capture/panel/sidebar_page.h"
#include "app/capture/panel/testing.h"
#include "app/imagewin/fake_shell.h"
#include "dovrin/testing.h"

namespace panel {
namespace {

struct Pane : testing::Test {
  Pane() {
    g_astro_mode = false;
    write_setting("CameraPane", "DeviceType", 0);
    for (int group = 0; group < 24; ++group) {
      enable_group(group, true);
      write_setting("CameraPane", "Collapse" + std::to_string(group), 1);
    }
    pane = std::make_unique<CCameraPane>();
    pane->resize(300, 700);
    pane->show();
  }
  ~Pane() override {
    AttachCamera({});
    pane.reset();
    g_live_geometry = {};
  }
  void attach(SetCameraFake& camera, uint32_t flags = 0, bool colour = true) {
    CameraContext context{.kind = kSourceNative, .camera = {.zentrix = &camera}, .colour = colour};
    context.model.flags = flags;
    AttachCamera(context);
  }
  template <class W>
  W* at(const char* group, int id) {
    auto* const found = pane->findChild<QWidget*>(group);
    return found ? found->findChild<W*>(QString("id%1").arg(id)) : nullptr;
  }
  Section* section(const char* group) {
    for (Section* s : pane->sections()) {
      if (s->body()->objectName() == group) return s;
    }
    return nullptr;
  }
  void click(const char* group) { QTest::mouseClick(section(group)->findChild<QAbstractButton*>(), Qt::LeftButton); }
  void focus(QWidget* control) {
    pane->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(pane.get(), 60000));
    control->setFocus();
    ASSERT_TRUE(control->hasFocus());
  }
  FakeShell shell;
  FakeWindow window;
  std::unique_ptr<CCameraPane> pane;
};

TEST_F(Pane, DeviceTypes) {
  const auto type = [](const CameraContext& c) { return device_type_of(c, 99); };
  struct Controls : DeviceControls {
    std::optional<Range> range(DeviceControl) override { return Range{.caps = caps}; }
    std::optional<Value> get(DeviceControl) override { return {}; }
    bool set(DeviceControl, int32_t, uint32_t) override { return false; }
    uint32_t caps = kControlManual;
  } controls;
  const auto native = [](uint32_t flags, bool colour) {
    CameraContext c{.kind = kSourceNative, .colour = colour};
    c.model.flags = flags;
    return c;
  };
  const auto network = [](uint32_t flags) {
    CameraContext c{.kind = kSourceNetwork};
    c.network.flags = flags;
    return c;
  };
  EXPECT_EQ(type(native(0, true)), 0);
  EXPECT_EQ(type(native(0, false)), 11);
  EXPECT_EQ(type(native(0x80000, true)), 8);
  EXPECT_EQ(type(native(0x100000, false)), 12);
  const std::pair<uint32_t, int> networks[] = {{0, 2}, {0x10, 3}, {0x50, 7}, {0x20, 4}, {0x40, 6}, {0x70, 4}};
  for (const auto& [flags, expected] : networks) EXPECT_EQ(type(network(flags)), expected) << flags;
  EXPECT_EQ(type({.kind = kSourceVideo, .feature = kFamilyFbs}), 5);
  EXPECT_EQ(type({.kind = kSourceVideo, .feature = kFamilyNxp}), 10);
  EXPECT_EQ(type({.kind = kSourceVideo, .camera = {.controls = &controls}}), 1);
  controls.caps = 0;
  EXPECT_EQ(type({.kind = kSourceVideo, .camera = {.controls = &controls}}), 9);
  EXPECT_EQ(type({.kind = kSourceUrl}), 99);
  EXPECT_EQ(device_type_named("triggermono"), 12);
  EXPECT_EQ(device_type_named("Uvc"), 0);
}

TEST_F(Pane, GroupsByTypeAndMode) {
  const auto groups = [](int type) {
    std::vector<int> ids;
    for (const GroupSpec* s : groups_of(type)) ids.push_back(s->group);
    return ids;
  };
  for (const bool astronomy : {false, true}) {
    g_astro_mode = astronomy;
    for (int type : {0, 8}) EXPECT_EQ(groups(type), (std::vector{0, 1, 3, 4, 11, 12}));
    for (int type : {11, 12}) EXPECT_EQ(groups(type), (std::vector{0, 1, 4, 11, 12}));
    for (int type : {2, 3, 6, 7}) EXPECT_EQ(groups(type), (std::vector{0, 1, 4}));
    for (int type : {1, 4, 5, 9, 10}) EXPECT_EQ(groups(type), std::vector{0});
  }
}

TEST_F(Pane, RectanglesFollowTheGroups) {
  SetCameraFake camera, other;
  attach(camera);
  EXPECT_EQ(window.rects, (std::vector<std::pair<int, bool>>{{0, false}, {1, false}, {2, false}, {3, false}}));
  window.rects.clear();
  const auto told = [&] { return std::exchange(window.rects, {}); };
  using Rects = std::vector<std::pair<int, bool>>;
  click("CCameraWBNtvDlg");
  EXPECT_EQ(told(), (Rects{{1, true}}));
  click("CCameraExposureNtvDlg");
  EXPECT_EQ(told(), (Rects{{0, true}}));
  at<QCheckBox>("CCameraExposureNtvDlg", 1129)->click();  // that of the exposure only while it is automatic
  EXPECT_EQ(told(), (Rects{{0, false}}));

  // Another choice of groups closes them; the picture must not keep their rectangles.
  CCameraSidebarPage page;
  page.at<QCheckBox>(3)->setChecked(false);
  page.apply();
  EXPECT_EQ(told(), (Rects{{1, false}}));
  EXPECT_EQ(section("CCameraWBNtvDlg"), nullptr);
  EXPECT_FALSE(page.has(0) || page.has(1));
  page.at<QCheckBox>(3)->setChecked(true);
  page.apply();
  click("CCameraWBNtvDlg");
  told();
  AttachCamera({});
  EXPECT_EQ(told(), Rects{});
  attach(other);
  EXPECT_EQ(told(), (Rects{{0, false}, {1, true}, {2, false}, {3, false}}));
}

TEST_F(Pane, ANewCameraShowsItsOwnValues) {
  SetCameraFake first, second({.flags = ZENTRIX_FLAG_MONO});
  first.ExpoAGain = 300;
  first.AutoExpoEnable = 0;
  second.AutoExpoEnable = 0;
  attach(first);
  auto* const gain = at<QSlider>("CCameraExposureNtvDlg", 1142);
  EXPECT_EQ(gain->value(), 300);
  EXPECT_EQ(at<QLabel>("CCameraExposureNtvDlg", 1157)->text(), "3.00");
  click("CCameraExposureNtvDlg");
  attach(second, ZENTRIX_FLAG_MONO, false);
  EXPECT_EQ(gain->value(), 100);
  gain->setValue(200);
  EXPECT_EQ(first.ExpoAGain, 300);
  EXPECT_EQ(second.ExpoAGain, 200);
  EXPECT_EQ(section("CCameraWBNtvDlg"), nullptr);
  EXPECT_TRUE(section("CCameraExposureNtvDlg")->collapsed());  // of another type
  EXPECT_EQ(read_setting("CameraPane", "DeviceType", 0, 0, 99), 11);
  AttachCamera({});
  EXPECT_FALSE(gain->isEnabled());
  EXPECT_EQ(pane->device_type(), 11);  // groups stay
}

TEST_F(Pane, WhileRecordingTheFormOfThePictureStays) {
  g_live_geometry.roi_supported = true;
  SetCameraFake camera;
  attach(camera);
  const auto usable = [&] {
    return std::array{at<QWidget>("CCameraRoiDlg", 1464)->isEnabled(),
                      at<QWidget>("CCameraBinningDlg", 1207)->isEnabled(),
                      at<QWidget>("CCameraBinningDlg", 1558)->isEnabled()};
  };
  EXPECT_EQ(usable(), (std::array{true, true, true}));
  SetCameraFlag(true, kFlagRecording);
  EXPECT_EQ(usable(), (std::array{false, false, true}));
  SetCameraFlag(false, kFlagRecording);
  SetCameraFlag(true, kFlagTimeLapse);
  EXPECT_EQ(usable(), (std::array{false, true, true}));
}

TEST_F(Pane, DeviceListFollowsTheCameras) {
  SetCameraFake camera;
  dovrin_install(FakeCamera::api());
  refresh_device_list();
  settle();
  auto* const task = pane->findChild<QToolButton*>("device0");
  ASSERT_TRUE(task);
  EXPECT_EQ(task->text(), "Fake camera");
  dovrin_install({});
  refresh_device_list();
  EXPECT_FALSE(pane->findChild<QToolButton*>("device0"));
  EXPECT_EQ(pane->sections()[0]->body()->findChildren<QLabel*>().size(), 1);
}

// Scrolling through the pane must not change what lies under the mouse.
TEST_F(Pane, TheWheelChangesOnlyWhatWasChosenBefore) {
  SetCameraFake camera;
  camera.AutoExpoEnable = 0;
  attach(camera);
  click("CCameraExposureNtvDlg");
  auto* const gain = at<QSlider>("CCameraExposureNtvDlg", 1142);
  const auto turn = [&] {
    QWheelEvent wheel(QPointF(5, 5), gain->mapToGlobal(QPointF(5, 5)), {}, {0, 120}, Qt::NoButton, Qt::NoModifier,
                      Qt::NoScrollPhase, false);
    QApplication::sendEvent(gain, &wheel);
    return gain->value();
  };
  EXPECT_EQ(turn(), 100);
  focus(gain);
  EXPECT_GT(turn(), 100);
}

TEST_F(Pane, GroupsStayAsTheUserLeftThem) {
  click("CCameraHSBNtvDlg");
  pane.reset();
  pane = std::make_unique<CCameraPane>();
  EXPECT_FALSE(section("CCameraHSBNtvDlg")->collapsed());
  EXPECT_TRUE(section("CCameraExposureNtvDlg")->collapsed());
}

TEST_F(Pane, AClosedGroupHearsNoKeys) {
  SetCameraFake camera;
  camera.AutoExpoEnable = 0;
  attach(camera);
  click("CCameraExposureNtvDlg");
  focus(at<QSlider>("CCameraExposureNtvDlg", 1142));
  click("CCameraExposureNtvDlg");
  QWidget* const focus = QApplication::focusWidget();
  EXPECT_FALSE(focus && section("CCameraExposureNtvDlg")->body()->isAncestorOf(focus));
}

// ---- Sizes and formats, with the capture library over a fake camera

struct Sizes : Pane {
  DovrinHandle open(SetCameraFake& camera) {
    dovrin_install(FakeCamera::api());
    const DovrinHandle handle = dovrin_device(target.window_id(), {"fake", "Fake", kSourceNative});
    EXPECT_EQ(dovrin_start(handle), S_OK);
    g_live_geometry.video = dovrin_video_size(handle);
    g_live_geometry.still = dovrin_stillimage_size(handle);
    AttachCamera({.kind = kSourceNative, .handle = handle, .camera = dovrin_get_interface(handle)});
    EXPECT_EQ(dovrin_get_interface(handle).zentrix, &camera);
    return handle;
  }
  void close(DovrinHandle handle) {
    AttachCamera({});
    dovrin_stop(handle);
    dovrin_install({});
  }
  QComboBox* list(int id) { return at<QComboBox>("CCameraPreviewDlg", id); }
  void choose(int id, int index) {
    list(id)->setCurrentIndex(index);
    emit list(id)->activated(index);
    settle();
  }
  TestWindow target;
};

TEST_F(Sizes, WithoutStillsSnapsHaveTheLiveSize) {
  SetCameraFake camera({.sizes = {{2000, 1000}, {1000, 500}}});
  const DovrinHandle handle = open(camera);
  EXPECT_EQ(list(1143)->count(), 2);
  EXPECT_EQ(list(1143)->currentText(), QString::fromUtf8("2000 × 1000"));
  EXPECT_FALSE(list(1147)->isEnabled());
  EXPECT_FALSE(pane->NeedsStillCapture());
  choose(1143, 1);
  EXPECT_EQ(window.sizes, (std::vector<std::pair<uint32_t, bool>>{{1, false}}));
  EXPECT_EQ(list(1143)->currentIndex(), 0);  // as the camera has it: nobody has changed it here
  choose(1143, 0);
  EXPECT_EQ(window.sizes.size(), 1u);

  EXPECT_EQ(list(1152)->count(), 2);
  choose(1152, 1);
  EXPECT_EQ(pane->GetCaptureFormat(), kFormatRaw);
  SetCameraFlag(true, kFlagRecording);
  EXPECT_FALSE(list(1143)->isEnabled());
  EXPECT_TRUE(at<QPushButton>("CCameraPreviewDlg", 1101)->isEnabled());
  SetCameraFlag(true, kFlagTimeLapse);
  for (int id : {1092, 1101, 1152}) EXPECT_FALSE(at<QWidget>("CCameraPreviewDlg", id)->isEnabled());
  close(handle);
  EXPECT_EQ(list(1143)->count(), 0);
  EXPECT_EQ(pane->GetCaptureFormat(), kFormatRgb);
}

TEST_F(Sizes, OneStillSizeAndSeveralLiveOnes) {
  SetCameraFake camera({.sizes = {{2000, 1000}, {1000, 500}}, .stills = {{3000, 2000}}});
  const DovrinHandle handle = open(camera);
  EXPECT_EQ(list(1147)->count(), 2);  // the live ones: the first entry stands for the still
  EXPECT_TRUE(pane->NeedsStillCapture());
  choose(1147, 1);
  EXPECT_FALSE(pane->NeedsStillCapture());
  EXPECT_TRUE(window.sizes.empty());
  SetCameraFlag(false, kNoticeVideoSize);
  EXPECT_EQ(list(1147)->currentIndex(), 1);  // the choice survives another live size
  close(handle);
}

TEST_F(Sizes, StillSizesOfTheirOwn) {
  SetCameraFake camera({.sizes = {{1000, 500}, {1000, 500}}, .stills = {{1000, 500}, {500, 250}}});
  const DovrinHandle handle = open(camera);
  EXPECT_FALSE(pane->NeedsStillCapture());
  choose(1147, 1);
  EXPECT_EQ(window.sizes, (std::vector<std::pair<uint32_t, bool>>{{1, true}}));
  EXPECT_TRUE(pane->NeedsStillCapture());  // a size that is there twice: the entries count
  close(handle);
}

}  // namespace
}  // namespace panel
