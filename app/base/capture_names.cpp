#include "app/base/capture_names.h"

#include <QDir>
#include <QStandardPaths>
#include <algorithm>

#include "app/base/app_state.h"
#include "app/base/record_rename_dlg.h"
#include "app/base/targets.h"
#include "lintavo/lintavo.h"
#include "platform/paths.h"

namespace {

constexpr Setting<int> kImageNumber{"titleext", "number"};  // the last one

QString safe(const QString& part) {
  return QString::fromStdString(platform::portable_file_name(part.toStdString()));
}

// A prefix as it stands before the rest of a name.
QString before(const QString& prefix) {
  return prefix.trimmed().isEmpty() ? QString() : safe(prefix.trimmed()) + '-';
}

QString join(const QString& base, const QString& part) {
  if (part.isEmpty()) return base;
  return base.endsWith('/') ? base + part : base + '/' + part;
}

bool make_folder(const QString& folder) {
  return !folder.isEmpty() && QDir().mkpath(folder);
}

QString chosen_folder(const Setting<QString>& stored) {
  const QString folder = stored.read().trimmed();
  if (!folder.isEmpty()) return folder;
  const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
  return documents.isEmpty() ? QDir::currentPath() : join(documents, g_app_name);
}

int last_number(const QString& folder, const QString& prefix, const QStringList& types = {}) {
  constexpr int kLargest = 99'999;  // longer ones are dates
  int last = 0;
  for (const QString& name : QDir(folder).entryList(types, QDir::Files)) {
    if (!name.startsWith(prefix)) continue;
    const QString stem = name.mid(prefix.size()).section('.', 0, 0);
    const int n = stem.toInt();
    if (n <= kLargest && stem == numbered_name(n)) last = std::max(last, n);
  }
  return last;
}

// Without its extension. last: number of the one before.
QString recording_name(const QString& folder, const QString& title, const QString& time, int& last) {
  if (!time.isEmpty()) return title + time;
  last = std::max(last, last_number(folder, title, {"*.avi", "*.ser"})) + 1;
  return title + numbered_name(last);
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
  const QString folder = chosen_folder(stored);
  make_folder(folder);
  return folder;
}

QString AppendCaptureSubfolder(const QString& base, SubFolder scheme, const QDateTime& now, const QString& target) {
  QString path = base;
  for (const QString& part : parts_of(scheme, safe(target), now.toString("yyyyMMdd"), now.toString("yyyy/MM/dd")))
    path = join(path, part);
  return path;
}

QString subfolder_scheme_text(SubFolder scheme) {
  if (scheme == SubFolder::None) return lintavo_string("ids_none");
  const QString days = QString("%1(YYYY)/%2(MM)/%3(DD)")
                           .arg(lintavo_string("ids_year"), lintavo_string("ids_month"), lintavo_string("ids_day"));
  return parts_of(scheme, lintavo_string("ids_target"), lintavo_string("ids_date") + "(YYYYMMDD)", days).join('/');
}

NameFormat capture_name_format() {
  return kNameFormat.read(g_astro_mode ? NameFormat::ShortTime : NameFormat::Number);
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
  const QString folder = AppendCaptureSubfolder(get_capture_folder(kRecordFolder), kRecordSubdir.read());
  make_folder(folder);
  return folder;
}

SubFolder capture_subfolder() {
  return (g_astro_mode ? kAstroSubdir : kAutoSubdir).read();
}

QString cut_at_first_blank(const QString& text) {
  const qsizetype blank = text.indexOf(' ');
  return blank > 0 ? text.left(blank) : text;
}

QString numbered_name(int number) {
  return format_text("%04d", number);
}

int next_image_number() {
  int last = kImageNumber.read();
  if (!last) {  // of a version that stored no number
    const ImageNames names(chosen_folder(kQuickSaveFolder));
    last = last_number(names.folder, names.prefix);
  }
  kImageNumber.write(last + 1);
  return last + 1;
}

NamingChoices image_naming(const QString& folder) {
  return {.folder = folder,
          .subdir = capture_subfolder(),
          .name_format = capture_name_format(),
          .prefix = kPrefix.read(),
          .extension = capture_extension()};
}

ImageNames::ImageNames(const NamingChoices& by, const QDateTime& begun, const QString& of)
    : target(of),
      folder(by.folder.isEmpty() ? by.folder : AppendCaptureSubfolder(by.folder, by.subdir, begun, target)),
      format(by.name_format),
      prefix(before(by.prefix)),
      extension(by.extension),
      beside_windows(by.folder == chosen_folder(kQuickSaveFolder)) {}

QDateTime time_taken(const CaptureInfo& info) {
  const QDateTime taken = QDateTime::fromString(QString::fromStdString(info.date_original), Qt::ISODateWithMs);
  return taken.isValid() ? taken : QDateTime::currentDateTime();
}
QString target_of(const CaptureInfo& info) {
  return info.target ? QString::fromStdString(*info.target) : present_aim().target;
}

std::optional<QString> ImageNames::next(const ImageToName& image) const {
  if (!make_folder(folder)) return {};
  const QString path = find(image);
  if (last > kImageNumber.read()) kImageNumber.write(last);  // later windows come behind these
  return path;
}

QString ImageNames::find(ImageToName image) const {
  const QString type = image.raw ? format_extension(raw_format()) : GetSaveExtension(0, image.size, extension);
  const auto path = [&] {
    const bool numbers = format == NameFormat::Number;
    const QString stem = numbers ? numbered_name(image.number) : capture_time_text(format, image.time);
    return join(folder, prefix + stem + '.' + type);
  };
  if (format == NameFormat::Number) {
    // Behind all of yesterday: between them, a film of the images would mix both.
    if (last < 0) last = last_number(folder, prefix);
    if (image.number == 0) {
      if (beside_windows) last = std::max(last, kImageNumber.read());
      do image.number = ++last;
      while (free_path(path()) != path());
    }
  }
  const QString found = free_path(path());
  return image.layers && !file_can_keep_layers(found, image.layers)
             ? free_path(with_extension(found, format_extension(kFormatContainer)))
             : found;
}

std::optional<QString> MakeCaptureFileName(const QString& folder, ImageToName image) {
  if (image.number == 0) image.number = next_image_number();
  return ImageNames(folder, image.time, image.target).next(image);
}

QString next_of_series(const NamingChoices& by) {
  return ImageNames(by).find({});
}

QString next_image(const NamingChoices& by, ImageToName image) {
  const int last = kImageNumber.read();  // 0: next_image_number() will look into the folder, too
  if (image.number == 0 && last) image.number = last + 1;
  return ImageNames(by, image.time, image.target).find(image);
}

QString next_recording(const NamingChoices& by) {
  const QDateTime now = QDateTime::currentDateTime();
  const QString folder = AppendCaptureSubfolder(by.folder, by.subdir, now);
  int last = app().record_counter;
  const QString name = recording_name(folder, before(by.prefix), capture_time_text(by.name_format, now), last);
  return free_path(join(folder, name + '.' + by.extension), 1);
}

std::optional<RecordPath> make_record_path(bool ask, QWidget* parent) {
  const QString folder = get_record_folder();
  const QString extension = kRecordExt.read() == RecordContainer::Ser ? "ser" : "avi";
  QString stem =
      recording_name(folder, before(kRecordTitle.read()),
                     capture_time_text(kRecordFormat.read(), QDateTime::currentDateTime()), app().record_counter);
  if (ask && kRecordRename.read()) {
    const auto typed = CRecordRenameDlg::ask_name(parent, stem, extension);
    if (!typed) return {};
    stem = safe(*typed);
  }
  return RecordPath{free_path(join(folder, stem + '.' + extension), 1), kLimitTimeOn.read() ? kLimitTime.read() : 0,
                    kLimitFrameOn.read() ? kLimitFrame.read() : 0};
}
