#include "app/base/capture_names.h"

#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>
#include <algorithm>

#include "app/base/record_rename_dlg.h"
#include "lintavo/lintavo.h"
#include "platform/paths.h"

namespace {

constexpr Setting<int> kJpegQuality{"filefmt", "JpegQuality", 100, 1, 100};
constexpr Setting<FitsCompression> kFitsCompression{"filefmt", "FitsCompress", FitsCompression::None,
                                                    FitsCompression::Gzip};
constexpr Setting<bool> kFitsStretch{"Settings", "FitsStretch", true};
constexpr Setting<ContainerVariant> kContainer{"Settings", "ZqfCompress", ContainerVariant::Compressed,
                                               ContainerVariant::Jpeg};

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

// The path with "(2)", "(3)" ... or from `first` on before the extension, until no such file exists.
QString unique_path(const QString& folder, const QString& stem, const QString& extension, unsigned first) {
  QString path = join(folder, stem + '.' + extension);
  for (unsigned n = first; QFileInfo::exists(path); ++n) {
    path = join(folder, QString("%1(%2).%3").arg(stem).arg(n).arg(extension));
  }
  return path;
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
  const QString days = QString("%1(YYYY)\\%2(MM)\\%3(DD)")
                           .arg(lintavo_string("ids_year"), lintavo_string("ids_month"), lintavo_string("ids_day"));
  return parts_of(scheme, lintavo_string("ids_target"), lintavo_string("ids_date") + "(YYYYMMDD)", days).join('\\');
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

QStringList list_writable_formats() {
  QStringList list;
  for (const FormatInfo& format : Morvessa_FmtInfo()) {
    if (format.writable) list += QString("%1 (%2)").arg(format.extension, lintavo_string(format.description));
  }
  if (g_astro_mode) list += "fit (FITS)";
  return list;
}

QStringList list_raw_formats() {
  return {g_astro_mode ? "fit (FITS)" : "dng (DNG)"};
}

QString cut_at_first_blank(const QString& text) {
  const qsizetype blank = text.indexOf(' ');
  return blank > 0 ? text.left(blank) : text;
}

FormatId image_format_from_ext(const QString& extension) {
  return Morvessa_ExtFmt(extension.toStdString());
}

void set_capture_naming(FormatId format_id, NameFormat name_format, const QString& extension, const QString& prefix) {
  CaptureSettings& c = app().capture;
  c.prefix = prefix;
  c.nameFormat = name_format;
  if (extension.isEmpty()) return;
  if (format_id != kFormatDng && (format_id != kFormatNone || g_astro_mode)) c.extension = extension;
}

SaveOptions save_options() {
  SaveOptions options;
  options.container = kContainer.read();
  options.quality = kJpegQuality.read();
  options.fits_compression = kFitsCompression.read();
  options.fits_stretch = kFitsStretch.read();
  return options;
}

void store_save_options(const SaveOptions& options) {
  kJpegQuality.write(options.quality);
  if (g_astro_mode) {
    kFitsCompression.write(options.fits_compression);
    kFitsStretch.write(options.fits_stretch);
  } else {
    kContainer.write(options.container);
  }
}

bool file_can_keep_layers(const QString& path, size_t layer_bytes) {
  const QString extension = QFileInfo(path).suffix().toLower();
  if (extension == "zqf") return true;
  const FormatInfo* format = Morvessa_GetFmtInfo(image_format_from_ext(extension));
  return format && layer_bytes <= format->layer_limit;
}

QString GetSaveExtension(size_t layer_bytes, QSize image) {
  const QString extension = app().capture.extension;
  if (layer_bytes && !file_can_keep_layers("x." + extension, layer_bytes)) return "zqf";
  const FormatInfo* format = Morvessa_GetFmtInfo(image_format_from_ext(extension));
  if (format && std::max(image.width(), image.height()) > format->side_limit) return "png";
  return extension;
}

std::optional<QString> MakeCaptureFileName(const QString& folder, const QDateTime& time, QSize image, bool raw,
                                           unsigned number) {
  CaptureSettings& c = app().capture;
  if (folder.isEmpty()) return {};
  const QString place = AppendCaptureSubfolder(folder, c.image_subdir(), time);
  if (!make_folder(place)) return {};
  const QString stem = c.nameFormat == NameFormat::Number ? number_text(number ? number : ++c.imageCounter)
                                                          : capture_time_text(c.nameFormat, time);
  const QString extension = raw ? (g_astro_mode ? "fit" : "dng") : GetSaveExtension(0, image);
  return unique_path(place, c.prefix.isEmpty() ? stem : safe(c.prefix) + '-' + stem, extension, 2);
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
  return RecordPath{unique_path(folder, stem, extension, 1), c.limitTimeOn ? c.limitTime : 0,
                    c.limitFrameOn ? c.limitFrame : 0};
}
