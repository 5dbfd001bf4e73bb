#include "app/base/sheet_writer.h"

#include <xlsxwriter.h>

#include <QBuffer>
#include <QCursor>
#include <QDesktopServices>
#include <QDir>
#include <QImage>
#include <QTemporaryFile>
#include <QUrl>
#include <algorithm>
#include <map>

#include "lintavo/lintavo.h"
#include "platform/text.h"
#include "ui/ask.h"
#include "ui/render.h"
#include "ui/wait_cursor.h"

namespace {

constexpr double kRowHeight = 15, kPointsPerPixel = 2.0 / 3, kSheetDpi = 96;
constexpr int kWidest = 60;   // characters
constexpr int kFastPng = 90;  // pictures are large: little packing, no loss

// As many decimals as the text has, so that 12.50 stays 12.50.
lxw_format* number_format(lxw_workbook* book, std::map<int, lxw_format*>& formats, const QString& text) {
  const int decimals = text.contains('.') ? static_cast<int>(text.size() - text.indexOf('.')) - 1 : 0;
  lxw_format*& format = formats[decimals];
  if (!format) {
    format = workbook_add_format(book);
    const QByteArray code = decimals ? "0." + QByteArray(decimals, '0') : QByteArray("0");
    format_set_num_format(format, code.constData());
  }
  return format;
}

QByteArray to_png(const PackedDib& picture) {
  QImage image = ui::to_qimage(picture);
  image.setDotsPerMeterX(qRound(kSheetDpi / 0.0254));
  image.setDotsPerMeterY(qRound(kSheetDpi / 0.0254));
  QByteArray bytes;
  QBuffer buffer(&bytes);
  if (!buffer.open(QIODevice::WriteOnly) || !image.save(&buffer, "PNG", kFastPng)) bytes.clear();
  return bytes;
}

}  // namespace

bool write_sheet(const QString& path, const Sheet& sheet, QString& error) {
  lxw_workbook* const book = workbook_new(QFile::encodeName(path).constData());
  lxw_worksheet* const page = book ? workbook_add_worksheet(book, nullptr) : nullptr;
  if (!page) {
    if (book) lxw_workbook_free(book);
    error = lintavo_string("ids_memory");
    return false;
  }
  std::vector<qsizetype> widths(static_cast<size_t>(sheet.titles.size()), 0);
  std::map<int, lxw_format*> formats;
  const auto put = [&](uint32_t row, const QStringList& cells, bool titles) {
    for (qsizetype i = 0; i < cells.size(); ++i) {
      const QString& text = cells[i];
      const auto column = static_cast<lxw_col_t>(i);
      if (text.isEmpty()) continue;
      if (static_cast<size_t>(i) < widths.size())
        widths[static_cast<size_t>(i)] = std::max(widths[static_cast<size_t>(i)], text.size());
      const bool plain = titles || std::ranges::count(sheet.text_columns, static_cast<int>(i)) > 0;
      const auto number = plain ? std::nullopt : platform::parse_number(text.toStdString());
      if (number) {
        worksheet_write_number(page, row, column, *number, number_format(book, formats, text));
      } else {
        worksheet_write_string(page, row, column, text.toUtf8().constData(), nullptr);
      }
    }
  };
  put(0, sheet.titles, true);
  for (size_t i = 0; i < sheet.rows.size(); ++i) put(static_cast<uint32_t>(i) + 1, sheet.rows[i], false);
  for (size_t i = 0; i < widths.size(); ++i) {
    const auto column = static_cast<lxw_col_t>(i);
    worksheet_set_column(page, column, column, static_cast<double>(std::min<qsizetype>(widths[i], kWidest)) + 2,
                         nullptr);
  }

  std::vector<QByteArray> pictures;                         // read when the book is closed
  double top = static_cast<double>(sheet.rows.size()) + 2;  // in rows
  for (const PackedDib& picture : sheet.pictures) {
    pictures.push_back(to_png(picture));
    if (pictures.back().isEmpty()) continue;
    lxw_image_options options{};
    options.x_scale = options.y_scale = kPointsPerPixel * kSheetDpi / 72;
    worksheet_insert_image_buffer_opt(page, static_cast<lxw_row_t>(top), 0,
                                      reinterpret_cast<const unsigned char*>(pictures.back().constData()),
                                      static_cast<size_t>(pictures.back().size()), &options);
    top += std::ceil(picture.height() * kPointsPerPixel / kRowHeight) + 1;
  }
  const lxw_error result = workbook_close(book);
  if (result == LXW_NO_ERROR) return true;
  error = QString::fromUtf8(lxw_strerror(result));
  return false;
}

void open_sheet(QWidget* parent, const Sheet& sheet) {
  QTemporaryFile file(QDir::tempPath() + "/XXXXXX.xlsx");  // only the user may read it
  file.setAutoRemove(false);
  QString error;
  bool written = file.open();
  if (!written) error = file.errorString();
  const QString path = file.fileName();
  file.close();
  if (written) {
    const ui::WaitCursor wait;
    written = write_sheet(path, sheet, error);
  }
  if (!written) {
    if (!path.isEmpty()) QFile::remove(path);
    ui::ask(parent, format_text(lintavo_string("ids_sheet_failed"), error), ui::Ask::Error);
  } else if (!QDesktopServices::openUrl(QUrl::fromLocalFile(path))) {
    ui::ask(parent, format_text(lintavo_string("ids_noexcel"), path), ui::Ask::Warning);
  }
}
