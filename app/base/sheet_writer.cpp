#include "app/base/sheet_writer.h"

#include <xlsxwriter.h>

#include <QDesktopServices>
#include <QDir>
#include <QPointer>
#include <QTemporaryFile>
#include <QUrl>
#include <QWidget>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <future>
#include <map>
#include <memory>

#include "lintavo/lintavo.h"
#include "morvessa/codecs.h"
#include "platform/text.h"
#include "ui/ask.h"
#include "ui/job.h"

namespace {

constexpr double kRowHeight = 15, kPointsPerPixel = 2.0 / 3;
constexpr double kSheetDpi = 96;  // what a picture without a resolution is taken for
constexpr int kWidest = 60;       // characters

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

void write_cells(lxw_workbook* book, lxw_worksheet* page, const Sheet& sheet) {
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
}

class SheetJob final : public ui::Job {
 public:
  // The first picture is made here: a job with only one never waits for the main thread.
  SheetJob(const QString& path, const Sheet& sheet)
      : path_(path), sheet_(sheet), first_(sheet.pictures.empty() ? PackedDib() : sheet.pictures[0]()) {}

  void run() override {
    const size_t count = sheet_.pictures.size();
    if (count < 2) percent = -1;
    std::unique_ptr<lxw_workbook, void (*)(lxw_workbook*)> book(workbook_new(QFile::encodeName(path_).constData()),
                                                                lxw_workbook_free);
    lxw_worksheet* const page = book ? workbook_add_worksheet(book.get(), nullptr) : nullptr;
    if (!page) throw std::bad_alloc();
    write_cells(book.get(), page, sheet_);
    auto top = static_cast<lxw_row_t>(sheet_.rows.size()) + 2;
    for (size_t i = 0; i < count && !cancel && result == LXW_NO_ERROR; ++i) {
      if (PackedDib picture = i == 0 ? std::move(first_) : fetch(i)) top += insert(page, top, std::move(picture));
      if (count > 1) percent = static_cast<int>(100 * (i + 1) / count);
    }
    percent = -1;
    if (!cancel && result == LXW_NO_ERROR) result = workbook_close(book.release());
  }

  lxw_error result = LXW_NO_ERROR;

 private:
  // Null also when the job is cancelled meanwhile.
  PackedDib fetch(size_t index) {
    const auto make = std::make_shared<std::packaged_task<PackedDib()>>(sheet_.pictures[index]);
    std::future<PackedDib> picture = make->get_future();
    QMetaObject::invokeMethod(
        &main_thread_, [make] { (*make)(); }, Qt::QueuedConnection);
    while (picture.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready) {
      if (cancel) return {};
    }
    return picture.get();
  }

  // The rows that it takes, an empty one included.
  lxw_row_t insert(lxw_worksheet* page, lxw_row_t top, PackedDib picture) {
    const double height = picture.height() * kPointsPerPixel;
    if (picture.resolution() != Point32{}) picture.set_resolution({});
    std::string error;
    const morvessa::Bytes png = morvessa::encode_png({.image = std::move(picture)}, {}, error);
    if (png.empty()) throw std::bad_alloc();
    lxw_image_options options{};
    options.x_scale = options.y_scale = kPointsPerPixel * kSheetDpi / 72;
    result = worksheet_insert_image_buffer_opt(page, top, 0, png.data(), png.size(), &options);  // takes a copy
    return static_cast<lxw_row_t>(std::ceil(height / kRowHeight)) + 1;
  }

  const QString path_;
  const Sheet& sheet_;
  PackedDib first_;
  QObject main_thread_;
};

void tell_failure(QWidget* parent, const QString& reason) {
  ui::ask(parent, format_text(lintavo_string("ids_sheet_failed"), reason), ui::Ask::Error);
}

}  // namespace

bool write_sheet(QWidget* parent, const QString& path, const Sheet& sheet) {
  const QPointer<QWidget> owner(parent);
  SheetJob job(path, sheet);
  const bool ended = ui::run_job(parent, lintavo_string("ids_sheet_writing"), job);
  if (ended && job.result == LXW_NO_ERROR) return true;
  QFile::remove(path);
  if (ended) tell_failure(owner, QString::fromUtf8(lxw_strerror(job.result)));
  return false;
}

void open_sheet(QWidget* parent, const Sheet& sheet) {
  const QPointer<QWidget> owner(parent);
  QTemporaryFile file(QDir::tempPath() + "/XXXXXX.xlsx");  // only the user may read it
  file.setAutoRemove(false);
  if (!file.open()) return tell_failure(parent, file.errorString());
  const QString path = file.fileName();
  file.close();
  if (write_sheet(parent, path, sheet) && !QDesktopServices::openUrl(QUrl::fromLocalFile(path)))
    ui::ask(owner, format_text(lintavo_string("ids_noexcel"), path), ui::Ask::Warning);
}
