#include "app/base/capture_names.h"

#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>
#include <algorithm>

#include "app/base/record_rename_dlg.h"
#include "lintavo/lintavo.h"
#include "platform/paths.h"

namespace {

QString safe(const QString& part) {
  return QString::fromStdString(platform::safe_file_name(part.toStdString()));
}

QString join(const QString& base, const QString& part) {
  if (part.isEmpty()) return base;
  return base.endsWith('/') ? base + part : base + '/' + part;
}

bool make_folder(const QString& folder) {
  return !folder.isEmpty() && QDir().mkpath(folder);
}

QString number_text(unsigned n) {
  return QString("%1").arg(n, 4, 10, QChar('0'));
}

QStringList parts_of(SubFolder scheme, const QString& target, const QString& date, const QString& days) {
  switch (scheme) {
    case SubFolder::None:
      break;
    case SubFolder::Target:
      return {target};
    case SubFolder::Date:
      return {date};
    case SubFolder::Days:
      return {days};
    case SubFolder::TargetDate:
      return {target, date};
    case SubFolder::TargetDays:
      return {target, days};
    case SubFolder::DateTarget:
      return {date, target};
    case SubFolder::DaysTarget:
      return {days, target};
  }
  return {};
}

}  // namespace

QString get_capture_folder(const Setting<QString>& stored) {
  QString folder = stored.read().trimmed();
  if (folder.isEmpty()) {
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    if (documents.isEmpty()) return QDir::currentPath();
    folder = join(documents, g_app_name);
  }
  make_folder(folder);
  return folder;
}

QString AppendCaptureSubfolder(const QString& base, SubFolder scheme, const QDateTime& now) {
  const QString target = app().target == "NA" ? QString() : safe(app().target);
  QString path = base;
  for (const QString& part : parts_of(scheme, target, now.toString("yyyyMMdd"), now.toString("yyyy/MM/dd")))
    path = join(path, part);
  return path;
}

QString subfolder_scheme_text(SubFolder scheme) {
  if (scheme == SubFolder::None) return lintavo_string("ids_none");
  const QString days = QString("%1(YYYY)/%2(MM)/%3(DD)")
                           .arg(lintavo_string("ids_year"), lintavo_string("ids_month"), lintavo_string("ids_day"));
  return parts_of(scheme, lintavo_string("ids_target"), lintavo_string("ids_date") + "(YYYYMMDD)", days).join('/');
}

QStringList name_format_texts() {
  return {"yymmddHHMMSS", "yyyymmddHHMMSS", "yy-mm-dd-HH-MM-SS", "yyyy-mm-dd-HH-MM-SS",
          lintavo_string("ids_nameformat_nnnn")};
}

QString capture_time_text(NameFormat format, const QDateTime& time) {
  static constexpr const char* kPatterns[] = {"yyMMddHHmmss", "yyyyMMddHHmmss", "yy-MM-dd-HH-mm-ss",
                                              "yyyy-MM-dd-HH-mm-ss"};
  return format == NameFormat::Number ? QString() : time.toString(kPatterns[static_cast<size_t>(format)]);
}

QString get_record_folder() {
  CaptureSettings& c = app().capture;
  if (c.recordFolder.isEmpty()) c.recordFolder = get_capture_folder(kRecordFolder);
  const QString folder = AppendCaptureSubfolder(c.recordFolder, c.recordSubdir);
  make_folder(folder);
  return folder;
}

void set_autoastro_folder(const QString& folder, SubFolder scheme) {
  if (!folder.isEmpty()) app().capture.astroFolder = folder;
  app().capture.astroSubdir = scheme;
}

QString cut_at_first_blank(const QString& text) {
  const qsizetype blank = text.indexOf(' ');
  return blank > 0 ? text.left(blank) : text;
}

void set_capture_naming(NameFormat name_format, const QString& extension, const QString& prefix) {
  CaptureSettings& c = app().capture;
  c.prefix = prefix;
  c.nameFormat = name_format;
  if (picture_formats().contains(format_of("x." + extension))) c.extension = extension;
}

std::optional<QString> MakeCaptureFileName(const QString& folder, const QDateTime& time, QSize image, bool raw,
                                           unsigned number) {
  CaptureSettings& c = app().capture;
  if (folder.isEmpty()) return {};
  const QString place = AppendCaptureSubfolder(folder, c.image_subdir(), time);
  if (!make_folder(place)) return {};
  const QString stem = c.nameFormat == NameFormat::Number ? number_text(number ? number : ++c.imageCounter)
                                                          : capture_time_text(c.nameFormat, time);
  const QString extension = raw ? format_extension(raw_format()) : GetSaveExtension(0, image);
  return free_path(join(place, (c.prefix.isEmpty() ? stem : safe(c.prefix) + '-' + stem) + '.' + extension));
}

QString sample_capture_path(const QString& folder, SubFolder scheme, NameFormat name_format, const QString& prefix,
                            const QString& extension, const QDateTime& now) {
  const QString place = AppendCaptureSubfolder(folder.trimmed(), scheme, now);
  const QString stem = name_format == NameFormat::Number ? QString("0001") : capture_time_text(name_format, now);
  const QString before = prefix.trimmed().isEmpty() ? QString() : safe(prefix.trimmed()) + '-';
  return join(place, before + stem + '.' + extension);
}

std::optional<RecordPath> make_record_path(bool ask, QWidget* parent) {
  CaptureSettings& c = app().capture;
  const QString folder = get_record_folder();
  const QString extension = c.recordExt == RecordContainer::Ser ? "ser" : "avi";
  const QString title = c.recordTitle.isEmpty() ? QString() : safe(c.recordTitle) + '-';
  QString stem;
  if (c.recordFormat == NameFormat::Number) {
    do stem = title + number_text(++c.recordCounter);
    while (QFileInfo::exists(join(folder, stem + '.' + extension)));
  } else {
    stem = title + capture_time_text(c.recordFormat, QDateTime::currentDateTime());
  }
  if (ask && c.recordRename) {
    const auto typed = CRecordRenameDlg::ask_name(parent, stem);
    if (!typed) return {};
    stem = safe(*typed);
  }
  return RecordPath{free_path(join(folder, stem + '.' + extension), 1), c.limitTimeOn ? c.limitTime : 0,
                    c.limitFrameOn ? c.limitFrame : 0};
}
