#include "app/base/image_files.h"

#include <QFileInfo>
#include <algorithm>

#include "app/base/modes.h"
#include "app/base/setting_keys.h"
#include "lintavo/lintavo.h"
#include "ui/job.h"

namespace {

constexpr Setting<int> kJpegQuality{"filefmt", "JpegQuality", 100, 1, 100};
constexpr Setting<FitsCompression> kFitsCompression{"filefmt", "FitsCompress", FitsCompression::None,
                                                    FitsCompression::Gzip};
constexpr Setting<bool> kFitsStretch{"Settings", "FitsStretch", true};
constexpr Setting<ContainerVariant> kContainer{"Settings", "ZqfCompress", ContainerVariant::Compressed,
                                               ContainerVariant::Jpeg};

QString list_entry(FormatId id) {
  return QString("%1 (%2)").arg(format_extension(id), lintavo_string(Morvessa_GetFmtInfo(id)->description));
}

}  // namespace

bool opens_here(FormatId id) {
  const FormatInfo* const format = Morvessa_GetFmtInfo(id);
  return format && format->opens & running_mode();
}

QList<FormatId> picture_formats() {
  QList<FormatId> list;
  for (const FormatInfo& format : Morvessa_FmtInfo()) {
    if (format.saves & running_mode()) list << format.id;
  }
  return list;
}

FormatId raw_format() {
  for (const FormatInfo& format : Morvessa_FmtInfo()) {
    if (format.saves_raw & running_mode()) return format.id;
  }
  return kFormatNone;
}

QString format_extension(FormatId id) {
  const FormatInfo* const format = Morvessa_GetFmtInfo(id);
  return format ? QString::fromStdString(format->extension()) : QString();
}

QString format_filter(FormatId id) {
  const FormatInfo* const format = Morvessa_GetFmtInfo(id);
  return format ? lintavo_string(format->description) + '|' + file_patterns(format->extensions) + '|' : QString();
}

FormatId format_of(const QString& path) {
  return Morvessa_ExtFmt(QFileInfo(path).suffix().toStdString());
}

QString file_patterns(const QString& extensions) {
  return "*." + QString(extensions).replace(";", ";*.");
}

QStringList list_writable_formats() {
  QStringList list;
  for (const FormatId id : picture_formats()) {
    // The list is for captured images, which have no layers and so need no container.
    if (id != kFormatContainer) list << list_entry(id);
  }
  return list;
}

QStringList list_raw_formats() {
  return {list_entry(raw_format())};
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
  const FormatInfo* format = Morvessa_GetFmtInfo(format_of(path));
  return format && layer_bytes <= format->layer_limit;
}

QString capture_extension() {
  const QString stored = kExtension.read().trimmed().section(' ', 0, 0).toLower();
  if (picture_formats().contains(format_of("x." + stored))) return stored;
  return g_astro_mode ? "png" : "jpg";
}

QString GetSaveExtension(size_t layer_bytes, QSize image, QString extension) {
  if (layer_bytes && !file_can_keep_layers("x." + extension, layer_bytes)) return format_extension(kFormatContainer);
  const FormatInfo* format = Morvessa_GetFmtInfo(Morvessa_ExtFmt(extension.toStdString()));
  if (format && std::max(image.width(), image.height()) > format->side_limit) return format_extension(kFormatPng);
  return extension;
}

QString with_extension(const QString& path, const QString& extension) {
  const QFileInfo info(path);
  return info.path() + '/' + info.completeBaseName() + '.' + extension;
}

QStringList& files_to_come() {
  static QStringList paths;
  return paths;
}

QString free_path(const QString& path, unsigned first, const QStringList& to_come) {
  const QFileInfo info(path);
  QString free = path;
  for (unsigned n = first; QFileInfo::exists(free) || to_come.contains(free); ++n) {
    // A single call of arg() fills in all parts, since a name may itself contain "%2".
    free = QString("%1/%2(%3).%4").arg(info.path(), info.completeBaseName(), QString::number(n), info.suffix());
  }
  return free;
}

bool write_image_file(QWidget* parent, const QString& path, const ImageFile& file, const SaveOptions& options,
                      std::string& error) {
  bool written = false;
  ui::run_to_end(parent, format_text(lintavo_string("ids_saving_file"), QFileInfo(path).fileName()),
                 [&] { written = Morvessa_Save(path.toStdString(), file, options, error); });
  return written;
}
