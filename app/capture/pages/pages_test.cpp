#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QFile>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QTemporaryFile>
#include <QTimer>

#include "app/base/capture_names.h"
#include "app/capture/batch_plan.h"
#include "app/capture/pages/autoastro_page.h"
#include "app/capture/pages/batch_record_page.h"
#include "app/capture/pages/batch_save.h"
#include "app/capture/pages/quick_save_page.h"
#include "app/capture/pages/record_page.h"
#include "app/capture/pages/target_page.h"
#include "app/capture/pages/video_misc_page.h"
#include "app/capture/time_lapse_block.h"
#include "app/imagewin/save_image.h"
#include "app/imagewin/testing_shell.h"
#include "dovrin/dovrin.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/row_list.h"
#include "ui/testing_ui.h"

namespace {

CScopeView* open_picture(FakeShell& shell, const QString& path = {}) {
  return shell.open_image({.image = PackedDib::create(8, 6, 24)}, {.path = path});
}

// Calls `act` with the next dialog that opens.
void in_dialog(std::function<void(CBatchSaveDlg&)> act) {
  QTimer::singleShot(0, qApp, [act] {
    if (auto* const dialog = dynamic_cast<CBatchSaveDlg*>(QApplication::activeModalWidget())) act(*dialog);
  });
}

TEST(BatchSave, AsksOnceForImagesWithoutAFile) {
  ui::Answers answers;
  FakeShell shell;
  const QTemporaryDir folder;
  Setting<QString>{"Auto", "Path"}.write(folder.path());
  const QString own = folder.filePath("own.png"), unchanged = folder.filePath("unchanged.png");
  CScopeView* const changed = open_picture(shell, own);
  changed->set_modified();
  // This picture has the name of a DNG file, but is no raw frame. So it can't be saved as DNG, and is saved as JPEG.
  CScopeView* const named_dng = open_picture(shell, folder.filePath("frame.dng"));
  named_dng->set_modified();
  open_picture(shell, unchanged);
  CScopeView* const pasted = open_picture(shell);

  in_dialog([](CBatchSaveDlg& dialog) { dialog.reject(); });
  BatchSave();
  EXPECT_FALSE(QFileInfo::exists(own));

  in_dialog([&](CBatchSaveDlg& dialog) {
    ui::control<QLineEdit>(dialog, "folder")->setText(folder.filePath("batch"));
    dialog.accept();
  });
  BatchSave();
  EXPECT_TRUE(QFileInfo::exists(own));
  EXPECT_FALSE(QFileInfo::exists(unchanged));
  EXPECT_EQ(named_dng->path(), folder.filePath("frame.jpg"));
  EXPECT_TRUE(pasted->path().startsWith(folder.filePath("batch/"))) << pasted->path().toStdString();
  for (const CScopeView* view : {named_dng, pasted}) {
    EXPECT_TRUE(QFileInfo::exists(view->path()));
    EXPECT_FALSE(view->image_modified());
  }
  EXPECT_EQ(get_capture_folder(kAutoFolder), folder.filePath("batch"));
  EXPECT_TRUE(unsaved_images().empty());
  EXPECT_TRUE(answers.asked.isEmpty());
}

TEST(BatchSave, AsksBeforeItFailsWithEveryImage) {
  ui::Answers answers;
  FakeShell shell;
  QTemporaryFile no_folder;
  ASSERT_TRUE(no_folder.open());
  for (int i = 0; i < 5; ++i) open_picture(shell);
  // Ok closes the message that the first image wasn't saved, and Yes lets the batch go on with the second image. That
  // one can't be saved either. No answers are left for its message and for the question after it, so the batch ends.
  answers.boxes = {ui::Answer::Ok, ui::Answer::Yes};
  in_dialog([&](CBatchSaveDlg& dialog) {
    ui::control<QLineEdit>(dialog, "folder")->setText(no_folder.fileName() + "/batch");
    dialog.accept();
  });
  BatchSave();
  EXPECT_EQ(answers.asked.size(), 4);
  EXPECT_EQ(unsaved_images().size(), 5);
}

TEST(QuickSavePage, AnEmptyFolderStoresNothing) {
  ui::Answers answers;
  FakeShell shell;
  const QTemporaryDir folder;
  Setting<QString>{"QuickSave", "Path"}.write(folder.path());
  CQuickSavePage page;
  auto* const base = ui::control<QLineEdit>(page, "folder");
  EXPECT_EQ(base->text(), folder.path());
  base->setText(" ");
  EXPECT_FALSE(page.leave());
  EXPECT_EQ(answers.asked.size(), 1);
  EXPECT_EQ(Setting<QString>("QuickSave", "Path").read(), folder.path());
  base->setText(folder.filePath("new"));
  EXPECT_TRUE(page.leave() && page.apply());
  EXPECT_EQ(Setting<QString>("QuickSave", "Path").read(), folder.filePath("new"));
}

using ui::control;

struct AstronomyPages : testing::Test {
  AstronomyPages() {
    setenv("XDG_DATA_HOME", place.path().toUtf8(), 1);  // the program keeps its list of targets in this folder
    g_astro_mode = true;
    forget_settings();
    for (const char* section : {"Record", "Autoastro"}) Setting<QString>{section, "Path"}.write(place.path());
  }
  ~AstronomyPages() override { g_astro_mode = false; }
  static void type(QWidget& page, const char* name, const QString& text) {
    QWidget* const field = control(page, name);
    auto* const edit = qobject_cast<QLineEdit*>(field);
    (edit ? edit : field->findChild<QLineEdit*>())->setText(text);
  }
  QTemporaryDir place;
  ui::Answers answers;
};

TEST_F(AstronomyPages, KeepTheirChoices) {
  CRecordPage record;
  type(record, "folder", place.filePath("videos"));
  type(record, "prefix", " m31 ");
  control<QComboBox>(record, "type")->setCurrentText("AVI");
  control<QComboBox>(record, "subdir")->setCurrentIndex(0);
  control<QCheckBox>(record, "limit_time")->setChecked(false);
  type(record, "seconds", "");  // the number is wrong, but it isn't checked while its limit is off
  control<QCheckBox>(record, "limit_frames")->setChecked(true);
  type(record, "frames", "15");
  EXPECT_EQ(control<QLineEdit>(record, "sample")->text(), place.filePath("videos/m31-0001.avi"));
  CBatchRecordDlg batch;
  type(batch, "number", "3");
  type(batch, "interval", "0");
  CAutoastroPage capture;
  type(capture, "folder", place.filePath("images"));
  type(capture, "interval", "x");
  control<QAbstractButton>(capture, "every_frame")->click();
  type(capture, "images", "7");
  for (ui::SheetPage* page : std::initializer_list<ui::SheetPage*>{&record, &batch, &capture})
    EXPECT_TRUE(page->leave() && page->apply());
  EXPECT_EQ(kPrefix.read(), "");  // recordings have a prefix of their own, so the prefix of images is unchanged
  const auto next = make_record_path(false, nullptr);
  ASSERT_TRUE(next);
  EXPECT_EQ(next->path, place.filePath("videos/m31-0001.avi"));
  EXPECT_EQ(std::pair(next->time_limit, next->frame_limit), std::pair(0, 15));
  EXPECT_EQ(std::pair(BatchPlan::stored().videos, BatchPlan::stored().interval), std::pair(3, 0));
  const TimeLapse lapse = load_autoastro_settings();
  EXPECT_EQ(std::tuple(kLimitTime.read(), lapse.every_frame, lapse.interval, lapse.images), std::tuple(60, true, 6, 7));
  EXPECT_EQ(get_capture_folder(kAstroFolder), place.filePath("images"));
}

template <class Page>
ui::SheetPage* make() {
  return new Page;
}

TEST_F(AstronomyPages, WrongInputIsToldAndStoresNothing) {
  const struct {
    ui::SheetPage* (*make)();
    const char *field, *text, *message;
  } cases[] = {{make<CRecordPage>, "folder", " ", "ids_emptydir"},
               {make<CRecordPage>, "frames", "0", "ids_outofrange"},
               {make<CRecordPage>, "seconds", "36001", "ids_outofrange"},
               {make<CRecordPage>, "seconds", "x", "ids_util_integer"},
               {make<CBatchRecordDlg>, "number", "1", "ids_outofrange"},
               {make<CBatchRecordDlg>, "interval", "", "ids_util_integer"},
               {make<CAutoastroPage>, "folder", "here", "ids_invaliddir"},
               {make<CAutoastroPage>, "interval", "0", "ids_outofrange"},
               {make<CAutoastroPage>, "images", "100000", "ids_outofrange"}};
  kLimitTimeOn.write(true);
  kLimitFrameOn.write(true);
  for (const auto& c : cases) {
    ui::PageSheet sheet({}, ui::PageSheet::List);
    sheet.show_page(sheet.add("page", c.make()));
    type(sheet, c.field, c.text);
    answers.asked.clear();
    sheet.accept();
    EXPECT_NE(sheet.result(), QDialog::Accepted) << c.field;
    EXPECT_TRUE(answers.asked.value(0).startsWith(lintavo_string(c.message))) << c.field;
  }
  EXPECT_EQ(kRecordFolder.read(), place.path());
}

TEST_F(AstronomyPages, TargetsAreEditedInACopy) {
  app().targets = {"M1"};
  CTargetPage page;
  auto* const list = control<ui::RowList>(page, "list");
  const auto click = [&](const char* name) { control<QPushButton>(page, name)->click(); };
  for (const char* name : {" M31 ", "M31", "C/2022 E3", "  "}) {
    QTimer::singleShot(0, qApp, [name] {
      auto& dialog = static_cast<QDialog&>(*QApplication::activeModalWidget());
      type(dialog, "name", name);
      control(dialog, "ok")->isEnabled() ? dialog.accept() : dialog.reject();
    });
    click("add");
  }
  EXPECT_EQ(answers.asked.size(), 1);  // one message: M31 is in the list already
  list->set_current_row(0);
  for (const char* button : {"up", "down", "down", "down"}) click(button);
  EXPECT_EQ(list->cell(2, 1), "M1");
  click("remove");
  EXPECT_FALSE(control(page, "remove")->isEnabled());
  EXPECT_EQ(app().targets, QStringList{"M1"});

  const QString path = place.filePath("list.tgt"), cut = place.filePath("cut.tgt");
  for (const QString& file : {path, QString("/dev/null/list.tgt"), cut, path})
    answers.files.push_back({.paths = {file}});
  click("export");
  click("export");
  ASSERT_TRUE(QFile::copy(path, cut) && QFile::resize(cut, 30));
  list->set_current_row(0);
  click("remove");
  click("import");
  EXPECT_EQ(answers.asked.size(), 3);
  EXPECT_EQ(list->row_count(), 1);
  click("import");
  EXPECT_TRUE(page.apply());
  EXPECT_EQ(app().targets, QStringList({"M31", "C/2022 E3"}));
}

TEST(CapturePage, ShowsWhatItStored) {
  FakeShell shell;
  for (const bool on : {true, false}) {
    CVideoMsicPage page;
    for (const char* name : {"markers", "grid"}) {
      EXPECT_NE(control<QCheckBox>(page, name)->isChecked(), on);
      control<QCheckBox>(page, name)->click();
    }
    page.apply();
    EXPECT_EQ(marker_get_captureafter(), on);
    EXPECT_EQ(Setting<bool>("Settings", "CaptureWithGrid", !on).read(), on);
    EXPECT_FALSE(Setting<bool>("Settings", "CaptureWithMeasurement", true).read());
  }
}

}  // namespace
