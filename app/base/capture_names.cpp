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
  QString path = base;
  for (const QString& part :
       parts_of(scheme, safe(current_target()), now.toString("yyyyMMdd"), now.toString("yyyy/MM/dd")))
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
  if (!last) last = ImageNames(get_capture_folder(kQuickSaveFolder)).last;  // of a version that stored no number
  kImageNumber.write(last + 1);
  return last + 1;
}

ImageNames::ImageNames(const QString& base, const QDateTime& begun)
    : folder(base.isEmpty() ? base : AppendCaptureSubfolder(base, capture_subfolder(), begun)),
      format(capture_name_format()),
      prefix(before(kPrefix.read())),
      extension(capture_extension()),
      beside_windows(base == get_capture_folder(kQuickSaveFolder)) {
  if (format != NameFormat::Number) return;
  // Behind all of yesterday: between them, a film of the images would mix both.
  last = last_number(folder, prefix);
}

std::optional<QString> ImageNames::next(const QDateTime& time, QSize image, bool raw, int number) const {
  if (!make_folder(folder)) return {};
  const QString type = raw ? format_extension(raw_format()) : GetSaveExtension(0, image, extension);
  const auto path = [&](const QString& stem) { return join(folder, prefix + stem + '.' + type); };
  if (format != NameFormat::Number) return free_path(path(capture_time_text(format, time)));
  const auto numbered = [&] { return path(numbered_name(number)); };
  if (number == 0) {
    if (beside_windows) last = std::max(last, kImageNumber.read());
    do number = ++last;
    while (free_path(numbered()) != numbered());
  }
  if (last > kImageNumber.read()) kImageNumber.write(last);  // later windows come behind these
  return free_path(numbered());
}

std::optional<QString> MakeCaptureFileName(const QString& folder, const QDateTime& time, QSize image, bool raw,
                                           int number) {
  return ImageNames(folder, time).next(time, image, raw, number ? number : next_image_number());
}

QString sample_capture_path(const QString& folder, SubFolder scheme, NameFormat name_format, const QString& prefix,
                            const QString& extension, const QDateTime& now) {
  const QString place = AppendCaptureSubfolder(folder.trimmed(), scheme, now);
  const QString stem = name_format == NameFormat::Number ? QString("0001") : capture_time_text(name_format, now);
  return join(place, before(prefix) + stem + '.' + extension);
}

std::optional<RecordPath> make_record_path(bool ask, QWidget* parent) {
  const QString folder = get_record_folder();
  const QString extension = kRecordExt.read() == RecordContainer::Ser ? "ser" : "avi";
  const QString title = before(kRecordTitle.read());
  const NameFormat format = kRecordFormat.read();
  QString stem;
  if (format == NameFormat::Number) {
    int& last = app().record_counter;
    last = std::max(last, last_number(folder, title, {"*.avi", "*.ser"})) + 1;
    stem = title + numbered_name(last);
  } else {
    stem = title + capture_time_text(format, QDateTime::currentDateTime());
  }
  if (ask && kRecordRename.read()) {
    const auto typed = CRecordRenameDlg::ask_name(parent, stem);
    if (!typed) return {};
    stem = safe(*typed);
  }
  return RecordPath{free_path(join(folder, stem + '.' + extension), 1), kLimitTimeOn.read() ? kLimitTime.read() : 0,
                    kLimitFrameOn.read() ? kLimitFrame.read() : 0};
}
