#include <gtest/gtest.h>

#include <QApplication>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QTimer>

#include "app/base/capture_names.h"
#include "app/capture/pages/batch_save.h"
#include "app/capture/pages/quick_save_page.h"
#include "app/imagewin/fake_shell.h"
#include "ui/ask.h"
#include "ui/testing.h"

namespace {

NewImage picture(const QString& path = {}) {
  NewImage image;
  image.image = PackedDib::create(8, 6, 24);
  image.path = path;
  return image;
}

// Answers the dialog that opens next.
void in_dialog(std::function<void(CBatchSaveDlg&)> act) {
  QTimer::singleShot(0, qApp, [act] {
    if (auto* const dialog = dynamic_cast<CBatchSaveDlg*>(QApplication::activeModalWidget())) act(*dialog);
  });
}

TEST(BatchSave, AsksOnceForImagesWithoutAFile) {
  ui::Answers answers;
  FakeShell shell;
  const QTemporaryDir folder;
  const QString own = folder.filePath("own.png"), unchanged = folder.filePath("unchanged.png");
  CScopeView* const changed = shell.open_image(picture(own));
  changed->set_modified(nullptr);
  CScopeView* const raw = shell.open_image(picture(folder.filePath("frame.dng")));  // can't be written again
  raw->set_modified(nullptr);
  shell.open_image(picture(unchanged));
  CScopeView* const pasted = shell.open_image(picture());

  in_dialog([](CBatchSaveDlg& dialog) { dialog.reject(); });
  BatchSave(shell.views());
  EXPECT_FALSE(QFileInfo::exists(own));

  in_dialog([&](CBatchSaveDlg& dialog) {
    ui::control<QLineEdit>(dialog, "folder")->setText(folder.filePath("batch"));
    dialog.accept();
  });
  BatchSave(shell.views());
  EXPECT_TRUE(QFileInfo::exists(own));
  EXPECT_FALSE(QFileInfo::exists(unchanged));
  for (const CScopeView* view : {raw, pasted}) {
    EXPECT_TRUE(view->path().startsWith(folder.filePath("batch/"))) << view->path().toStdString();
    EXPECT_TRUE(QFileInfo::exists(view->path()));
    EXPECT_FALSE(view->image_modified());
  }
  EXPECT_EQ(get_capture_folder("Auto"), folder.filePath("batch"));
  BatchSave(shell.views());  // nothing is left to save: no dialog
  EXPECT_TRUE(answers.asked.isEmpty());
}

TEST(QuickSavePage, AnEmptyFolderStoresNothing) {
  ui::Answers answers;
  const QTemporaryDir folder;
  write_text("QuickSave", "Path", folder.path());
  CQuickSavePage page;
  auto* const base = ui::control<QLineEdit>(page, "folder");
  EXPECT_EQ(base->text(), folder.path());
  base->setText(" ");
  EXPECT_FALSE(page.leave());
  EXPECT_EQ(answers.asked.size(), 1);
  EXPECT_EQ(read_text("QuickSave", "Path"), folder.path());
  base->setText(folder.filePath("new"));
  EXPECT_TRUE(page.leave() && page.apply());
  EXPECT_EQ(read_text("QuickSave", "Path"), folder.filePath("new"));
}

}  // namespace
