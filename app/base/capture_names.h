// Folders and names of captured images and recordings. User-interface thread only.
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
int next_image_number();            // of windows and captured images; each start of the program begins with 1

struct NamingChoices {
  QString folder;  // base folder
  SubFolder subdir = SubFolder::None;
  NameFormat name_format = NameFormat::Number;
  QString prefix, extension;
};
NamingChoices image_naming(const QString& folder);  // the user's
// Path of a file that is named by these choices, for dialogs.
QString sample_path(const NamingChoices&);

// When the picture was taken; now, if that isn't known.
QDateTime time_taken(const CaptureInfo&);
QString target_of(const CaptureInfo&);

// The facts of an image that its name depends on.
struct ImageToName {
  QDateTime time = QDateTime::currentDateTime();  // when it was taken
  QSize size{};
  bool raw = false;
  size_t layers = 0;  // bytes of its measurements
  int number = 0;     // of its window; 0: the next one
  QString target = present_aim().target;
};

// The path of a new image by the user's choices: a name that is taken gets "(2)". Its folder is made; nothing: it can't
// be.
std::optional<QString> MakeCaptureFileName(const QString& base, const ImageToName&);

struct RecordPath {
  QString path;
  int time_limit = 0, frame_limit = 0;  // seconds, frames; 0: none
};
// Of the next recording; nothing: the user gave up. ask: lets the user name it, where the settings say so.
std::optional<RecordPath> make_record_path(bool ask, QWidget* parent);
