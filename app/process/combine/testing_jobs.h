// For tests of the commands that make one image of many: real windows, and a user who answers the dialogs.
#pragma once
#include <gmock/gmock.h>

#include <QApplication>
#include <QListWidget>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>
#include <cstring>
#include <deque>
#include <random>

#include "app/base/app_state.h"
#include "app/capture/devices.h"
#include "app/capture/live_run.h"
#include "app/capture/module.h"
#include "app/imagewin/browser/browse_view.h"
#include "app/imagewin/browser/exhibit_view.h"
#include "app/imagewin/testing_shell.h"
#include "dovrin/testing_camera.h"
#include "dovrin/testing_dovrin.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/testing_ui.h"

// Returns a part of one large specimen, whose pixels are never darker than 40.
inline PackedDib specimen(int left, int bottom, int width = 320, int height = 240) {
  PackedDib image = PackedDib::create(width, height, 24);
  const DibEdit edit = image.edit();
  memset(edit.rows, 120, edit.stride * static_cast<size_t>(height));
  std::mt19937 random(1);
  const auto next = [&](unsigned below) { return static_cast<int>(random() % below); };
  for (int i = 0; i < 2500; ++i) {
    const int x0 = next(800) - left, y0 = next(400) - bottom, x1 = x0 + 4 + next(16), y1 = y0 + 4 + next(16);
    const int colour[] = {40 + next(215), 40 + next(215), 40 + next(215)};
    for (int y = std::max(y0, 0); y < std::min(y1, height); ++y)
      for (int x = 3 * std::max(x0, 0); x < 3 * std::min(x1, width); ++x)
        edit.row(y)[x] = static_cast<uint8_t>(colour[x % 3]);
  }
  return image;
}

inline PackedDib blank(int width, int height, int bits) {
  PackedDib image = PackedDib::create(width, height, bits);
  const DibEdit edit = image.edit();
  memset(edit.rows, 90, edit.stride * static_cast<size_t>(height));
  return image;
}

inline void press(const QWidget& dialog, std::initializer_list<const char*> buttons) {
  for (const char* name : buttons) {
    // Presses the visible button, since several pages of a wizard may have buttons of the same name.
    const auto all = dialog.findChildren<QAbstractButton*>(name);
    const auto shown = std::ranges::find_if(all, &QWidget::isVisible);
    ASSERT_TRUE(shown != all.end() && (*shown)->isEnabled()) << name;
    (*shown)->click();
  }
}

// Switches OpenCL off. A driver that is loaded on the thread of a job would replace that thread's signal stack, and the
// address sanitizer would then fail to free the stack. The variable is set before other threads start, since they may
// read the environment.
inline const bool no_driver = qputenv("OPENCV_OPENCL_RUNTIME", "disabled");

class JobTest : public testing::Test {
 protected:
  using Step = std::function<void(QDialog&)>;

  explicit JobTest(const Module& module) : module_(module), windows(capture_module().parts) { forget_settings(); }
  ~JobTest() override { settle(); }

  const Command& row(Cmd id, Where where) const {
    return *std::ranges::find_if(module_.commands, [&](const Command& c) { return c.id == id && c.where & where; });
  }
  bool enabled(Cmd id, Where where) const { return row(id, where).state(context(id)) == State::Enabled; }

  // Runs a command, and returns the new window if the command opens one. Each dialog that opens is given to the next of
  // `steps`, which must close it. Only the dialog with the progress is given to `in_progress` instead.
  CScopeView* run(Cmd id, Where where, std::deque<Step> steps = {}, const Step& in_progress = nullptr) {
    EXPECT_TRUE(enabled(id, where));
    answers.asked.clear();
    // These pointers become null when their window is closed. A plain pointer would stay, and might equal that of the
    // new window.
    const std::vector<CScopeView*> open = image_views();
    const std::vector<QPointer<CScopeView>> before(open.begin(), open.end());
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
      auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
      if (!dialog) return;
      if (dialog->findChild<QProgressBar*>()) return in_progress ? in_progress(*dialog) : void();
      if (!steps.empty()) {
        steps.front()(*dialog);
        steps.pop_front();
      }
      EXPECT_FALSE(dialog->isVisible()) << "a dialog was left open";
      if (dialog->isVisible()) dialog->reject();
    });
    user.start(1);
    row(id, where).run(context(id));
    EXPECT_TRUE(steps.empty());
    const std::vector<CScopeView*> after = image_views();
    return !after.empty() && std::count(before.begin(), before.end(), after.back()) == 0 ? after.back() : nullptr;
  }

  CScopeView* open(const QString& name, PackedDib image, double calibration = 0) {
    return windows.open_image({.image = std::move(image), .calibration = calibration}, {.path = "/images/" + name});
  }

  // Opens the browser on a folder with these images as 0.tif, 1.tif ..., with 2500 pixels per metre. A null image
  // becomes a damaged file.
  void browse(const std::vector<PackedDib>& images) {
    browser.reset();
    folder.emplace();
    for (size_t i = 0; i < images.size(); ++i) {
      const QString path = folder->filePath(QString::number(i) + ".tif");
      std::string error;
      ASSERT_TRUE(Morvessa_Save(path.toStdString(),
                                {.image = images[i] ? images[i] : blank(40, 40, 24), .calibration = 2500}, {}, error));
      if (!images[i]) QFile::resize(path, 30);
    }
    browser = std::make_unique<CBrowseView>(thumbs);
    browser->show_folder(folder->path());
    ASSERT_TRUE(eventually([&] { return browser->items().size() == images.size(); }));
  }

  CScopeView& open_camera() {
    dovrin_install(FakeCamera::api());
    open_source(dovrin_enum().at(0));
    EXPECT_TRUE(eventually([] { return current_live_run() && current_live_run()->handle(); }));
    camera.send();
    EXPECT_TRUE(eventually([] { return current_live_run()->can_grab(); }));
    settle();
    return windows.live_window()->view();
  }

 private:
  Context context(Cmd id) const { return {.id = id, .view = windows.active_view()}; }
  const Module& module_;

 protected:
  FakeCamera camera;
  ui::Answers answers;
  FakeShell windows;
  ThumbCache thumbs{""};
  std::optional<QTemporaryDir> folder;
  std::unique_ptr<CBrowseView> browser;
};
