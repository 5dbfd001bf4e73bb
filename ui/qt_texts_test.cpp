#include "ui/qt_texts.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QCoreApplication>
#include <QMessageBox>
#include <QTemporaryFile>
#include <QTranslator>

#include "lintavo/lintavo.h"
#include "platform/file.h"

namespace {

QString load(const QByteArray& lines) {
  QTemporaryFile file;
  file.open();
  file.write(lines);
  file.flush();
  return lintavo_load(file.fileName());
}

TEST(QtTexts, ComeFromTheLanguageFileAsTheSystemsErrorsDo) {
  ASSERT_EQ(load("ids_qt_yes = &Ja\nids_qt_already_exists_want_replace = \\%1 ersetzen?\nids_errno_folder = Ordner\n"),
            "");
  ui::translate_qt_texts();
  const QMessageBox box(QMessageBox::Question, {}, {}, QMessageBox::Yes);
  EXPECT_EQ(box.button(QMessageBox::Yes)->text(), "&Ja");
  EXPECT_EQ(QCoreApplication::translate("QFileDialog", "%1 already exists.\nDo you want to replace it?"),
            "%1 ersetzen?");
  std::string error;
  platform::read_file("/", 1, &error);
  EXPECT_EQ(error, "Ordner");
  delete QCoreApplication::instance()->findChild<QTranslator*>();
}

}  // namespace
