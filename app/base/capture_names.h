// Where captured images and recordings go, and what they are called. User-interface thread only.
#pragma once
#include <QDateTime>
#include <QSize>
#include <QString>
#include <QStringList>
#include <optional>

#include "app/base/image_files.h"
#include "app/base/setting_keys.h"
#include "app/base/targets.h"

class QWidget;

// The stored base folder (kAutoFolder, kAstroFolder, kQuickSaveFolder, kRecordFolder), else the application's folder
// under Documents. Made when missing.
QString get_capture_folder(const Setting<QString>&);
QString get_record_folder();    // in which the next recording goes, sub-folders included
SubFolder capture_subfolder();  // of images, by mode

QString AppendCaptureSubfolder(const QString& base, SubFolder, const QDateTime& now = QDateTime::currentDateTime(),
                               const QString& target = present_aim().target);
// For the lists of dialogs.
QString subfolder_scheme_text(SubFolder);
NameFormat capture_name_format();                         // of images
QStringList name_format_texts();                          // by NameFormat
QString capture_time_text(NameFormat, const QDateTime&);  // empty for Number

QString cut_at_first_blank(const QString&);

QString numbered_name(int number);  // "0007": of a window and of its file
// Of a picture without a file. No other one gets it, on no day: a workbook may name the window.
int next_image_number();

struct NamingChoices {
  QString folder;  // base folder
  SubFolder subdir = SubFolder::None;
  NameFormat name_format = NameFormat::Number;
  QString prefix, extension;
};
NamingChoices image_naming(const QString& folder);  // the user's

// The present one when it isn't known.
QDateTime time_taken(const CaptureInfo&);
QString target_of(const CaptureInfo&);

// What the name of an image depends on, besides the choices.
struct ImageToName {
  QDateTime time = QDateTime::currentDateTime();  // when it was taken
  QSize size{};
  bool raw = false;
  size_t layers = 0;  // bytes of its measurements
  int number = 0;     // of its window, kept if need be as "0007(2)"; 0: the next one
  QString target = present_aim().target;
};

// How images are named that belong together: by the choices of when they began, in the folder of that day and target.
struct ImageNames {
  explicit ImageNames(const NamingChoices&, const QDateTime& begun = QDateTime::currentDateTime(),
                      const QString& target = present_aim().target);
  explicit ImageNames(const QString& base, const QDateTime& begun = QDateTime::currentDateTime(),
                      const QString& target = present_aim().target)
      : ImageNames(image_naming(base), begun, target) {}

  QString target;
  QString folder;  // sub-folders included
  NameFormat format;
  QString prefix, extension;
  bool beside_windows;    // they will be saved here, each under its number
  mutable int last = -1;  // number there; -1: nobody has looked yet

  // A path that is free, in the folder, which is made. Nothing when that can't be had.
  std::optional<QString> next(const ImageToName&) const;
  QString find(ImageToName) const;  // the same without making anything
};
std::optional<QString> MakeCaptureFileName(const QString& folder, ImageToName);  // of a single image

// For dialogs: the path of the next file, if it were named by these choices. Nothing is made, no number is used up.
QString next_of_series(const NamingChoices&);
QString next_image(const NamingChoices&, ImageToName);
QString next_recording(const NamingChoices&);

struct RecordPath {
  QString path;
  int time_limit = 0, frame_limit = 0;  // seconds, frames; 0: none
};
// Of the next recording; nothing: the user gave up. ask: lets the user name it, where the settings say so.
std::optional<RecordPath> make_record_path(bool ask, QWidget* parent);
