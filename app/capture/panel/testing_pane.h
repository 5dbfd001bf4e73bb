// For tests of the whole pane with a fake camera.
#pragma once
#include <gtest/gtest.h>

#include <list>

#include "app/base/app_state.h"
#include "app/base/setting_keys.h"
#include "app/capture/panel/camera_pane.h"
#include "app/capture/panel/testing_ports.h"
#include "app/imagewin/testing_shell.h"
#include "ui/ask.h"

namespace panel {

// The camera pane as a new user finds it: with default settings, and with all groups collapsed except Resolution.
struct WithPane : testing::Test {
  WithPane() {
    g_astro_mode = false;
    forget_settings();
    for (const GroupSpec& spec : group_table()) {
      Setting<int>{"CameraPane", "Collapse" + std::to_string(static_cast<int>(spec.group))}.write(1);
    }
    pane = std::make_unique<CCameraPane>();
    pane->resize(300, 700);
    pane->show();
  }
  template <class W = QWidget>
  W* at(const char* group, const char* name) {
    return control<W>(*control(*pane, group), name);
  }
  void push(const char* group, const char* name) { at<QAbstractButton>(group, name)->click(); }
  Section* section(const char* group) {
    for (Section* s : pane->sections()) {
      if (s->body()->objectName() == group) return s;
    }
    return nullptr;
  }
  void click(const char* group) { QTest::mouseClick(section(group)->findChild<QAbstractButton*>(), Qt::LeftButton); }

  ui::Answers answers;
  std::unique_ptr<CCameraPane> pane;
};

// A test with a pane and fake cameras. Attach only cameras from new_camera(): they still exist when the pane lets go of
// them at the end of the test.
struct Pane : WithPane {
  ~Pane() override { AttachCamera({}); }
  SetCameraFake& new_camera(FakeCameraOptions options = {}) { return cameras.emplace_back(std::move(options)); }
  void attach(SetCameraFake& camera, uint32_t flags = 0, bool colour = true) {
    // The handle ~0 belongs to no real source.
    CameraContext context{.kind = kSourceNative, .handle = ~0ull, .camera = {.zentrix = &camera}, .colour = colour};
    context.model.flags = flags;
    AttachCamera(context);
  }
  void focus(QWidget* control) {
    pane->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(pane.get(), 60000));
    control->setFocus();
    ASSERT_TRUE(control->hasFocus());
  }
  std::list<SetCameraFake> cameras;
  FakeShell shell;
  FakeWindow window;
};

}  // namespace panel
