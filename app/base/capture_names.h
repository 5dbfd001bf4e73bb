// Where captured images and recordings go, and what they are called. User-interface thread only.
#pragma once
#include <QDateTime>
#include <QSize>
#include <QString>
#include <QStringList>
#include <optional>

#include "app/base/image_files.h"
#include "app/base/setting_keys.h"

class QWidget;

// The stored base folder (kAutoFolder, kAstroFolder, kQuickSaveFolder, kRecordFolder), else the application's folder
// under Documents. Made when missing.
QString get_capture_folder(const Setting<QString>&);
QString get_record_folder();    // in which the next recording goes, sub-folders included
SubFolder capture_subfolder();  // of images, by mode

QString AppendCaptureSubfolder(const QString& base, SubFolder, const QDateTime& now = QDateTime::currentDateTime());
// For the lists of dialogs.
QString subfolder_scheme_text(SubFolder);
NameFormat capture_name_format();                         // of images
QStringList name_format_texts();                          // by NameFormat
QString capture_time_text(NameFormat, const QDateTime&);  // empty for Number

QString cut_at_first_blank(const QString&);

QString numbered_name(int number);  // "0007": of a window and of its file
// Of a picture without a file. No other one gets it, on no day: a workbook may name the window.
int next_image_number();

// How images are named that belong together: by the settings of when they began, in the folder of that day.
struct ImageNames {
  explicit ImageNames(const QString& base, const QDateTime& begun = QDateTime::currentDateTime());

  QString folder;  // sub-folders included
  NameFormat format;
  QString prefix, extension;
  bool beside_windows;   // they will be saved here, each under its number
  mutable int last = 0;  // number there

  // A path that is free, in the folder, which is made. Nothing when that can't be had. Where names are numbers it is
  // the next one there. Windows have their `number` and keep it, if need be as "0007(2)".
  std::optional<QString> next(const QDateTime& time, QSize image, bool raw, int number = 0) const;
};
// Of a single image. number: of its window; 0: the next one.
std::optional<QString> MakeCaptureFileName(const QString& folder, const QDateTime& time, QSize image, bool raw,
                                           int number);
// The same in a dialog, before anything exists.
QString sample_capture_path(const QString& folder, SubFolder, NameFormat, const QString& prefix,
                            const QString& extension, const QDateTime& now = QDateTime::currentDateTime());

struct RecordPath {
  QString path;
  int time_limit = 0, frame_limit = 0;  // seconds, frames; 0: none
};
// Of the next recording; nothing: the user gave up. ask: lets the user name it, where the settings say so.
std::optional<RecordPath> make_record_path(bool ask, QWidget* parent);
