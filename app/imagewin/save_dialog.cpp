#include "app/imagewin/save_dialog.h"

#include <QFileInfo>

#include "app/base/app_state.h"
#include "app/imagewin/format_options.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

namespace {

bool is_fits(const QString& extension) {
  return extension == "fit" || extension == "fits" || extension == "fts";
}

// "jpg" and its other names are one type.
bool same_type(const QString& a, const QString& b) {
  const FormatId id = Morvessa_ExtFmt(a.toStdString());
  return a.compare(b, Qt::CaseInsensitive) == 0 || (id != kFormatNone && id == Morvessa_ExtFmt(b.toStdString())) ||
         (is_fits(a) && is_fits(b));
}

int type_index(const QStringList& extensions, const QString& path) {
  const QString extension = QFileInfo(path).suffix().toLower();
  for (int i = 0; i < extensions.size(); ++i) {
    if (same_type(extensions[i], extension)) return i;
  }
  return -1;
}

QString type_filter(const QString& extension) {
  const FormatInfo* const format = Morvessa_GetFmtInfo(Morvessa_ExtFmt(extension.toStdString()));
  const QString name = format               ? lintavo_string(format->description)
                       : extension == "zqf" ? lintavo_string("ids_format_zqf")
                                            : lintavo_string("ids_format_fit");
  const QString patterns = extension == "jpg"   ? "*.jpg;*.jpeg"
                           : extension == "tif" ? "*.tif;*.tiff"
                           : extension == "fit" ? "*.fit;*.fits"
                                                : "*." + extension;
  return name + '|' + patterns + '|';
}

}  // namespace

QStringList save_extensions() {
  QStringList list;
  if (!g_astro_mode) list << "zqf";
  for (const FormatInfo& format : Morvessa_FmtInfo()) {
    if (format.writable) list << format.extension;
  }
  if (g_astro_mode) list << "fit";
  return list;
}

bool can_write_as(const QString& path) {
  return type_index(save_extensions(), path) >= 0;
}

QString free_path(const QString& path) {
  const QFileInfo info(path);
  QString free = path;
  for (int n = 2; QFileInfo::exists(free); ++n) {
    free = QString("%1/%2(%3).%4").arg(info.path(), info.completeBaseName()).arg(n).arg(info.suffix());
  }
  return free;
}

CSaveDlg::CSaveDlg(QWidget* parent, QString proposed, const SaveOptions& options, QStringList extensions)
    : parent_(parent),
      path_(std::move(proposed)),
      options_(options),
      extensions_(extensions.isEmpty() ? save_extensions() : std::move(extensions)) {}

bool CSaveDlg::exec() {
  QString filter;
  for (const QString& extension : extensions_) filter += type_filter(extension);
  const int first = std::max(0, type_index(extensions_, path_));
  FormatOptions choices(extensions_, options_);
  // Room for all of them, or the buttons would move under the mouse when another type is chosen.
  choices.setFixedHeight(choices.sizeHint().height());
  choices.show_type(first);
  const ui::FileAnswer answer = ui::choose_file(parent_, {.kind = ui::FileQuestion::Save,
                                                          .filter = filter + '|',
                                                          .filter_index = first,
                                                          .start = path_,
                                                          .options = &choices});
  if (!answer) return false;
  path_ = answer.path();
  // The name decides: one that is typed with another known extension gets that type.
  if (type_index(extensions_, path_) < 0) {
    path_ += '.' + extensions_.value(answer.filter_index, extensions_[0]);
    if (QFileInfo::exists(path_) &&
        ui::ask(parent_, format_text(lintavo_string("ids_savedlg_replace"), path_), ui::Ask::NoYes) != ui::Answer::Yes)
      return false;
  }
  options_ = choices.options();
  return true;
}
