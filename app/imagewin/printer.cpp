#include "app/imagewin/printer.h"

#include <sys/mman.h>
#include <unistd.h>

#include <QPrintDialog>
#include <QPrinter>
#include <QPrinterInfo>
#include <algorithm>
#include <utility>

#include "app/base/setting.h"
#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "ui/ask.h"
#include "ui/modal.h"
#include "ui/wait_cursor.h"

namespace {

constexpr Setting<QString> kName{"Printer", "Name"};
constexpr Setting<int> kPaper{"Printer", "Paper", QPageSize::A4, 0, QPageSize::LastPageSize};
constexpr Setting<bool> kLandscape{"Printer", "Landscape"};

using Paint = std::function<bool(QPagedPaintDevice&)>;

// Prints into the printer's output file. Qt doesn't notice if a file can't be written. So the printer, with all its
// options, prints into a file in memory first, and write_file copies that to the disk.
bool print_to_file(QPrinter& printer, const Paint& paint, std::string& error) {
  error = lintavo_string("ids_memory").toStdString();
  const int memory = memfd_create("pdf", MFD_CLOEXEC);
  if (memory < 0) return false;
  const QString path = printer.outputFileName(), in_memory = QString("/proc/self/fd/%1").arg(memory);
  printer.setOutputFileName(in_memory);
  const auto pdf = paint(printer) ? platform::read_file(in_memory.toStdString()) : std::nullopt;
  printer.setOutputFileName(path);
  close(memory);
  constexpr std::string_view kEnd = "%%EOF\n";
  if (!pdf || pdf->size() < kEnd.size() || !std::ranges::equal(std::span(*pdf).last(kEnd.size()), kEnd)) return false;
  return platform::write_file(path.toStdString(), *pdf, &error);
}

}  // namespace

void load_printer(QPrinter& printer) {
  const QString name = kName.read();
  if (!name.isEmpty() && !QPrinterInfo::printerInfo(name).isNull()) printer.setPrinterName(name);
  printer.setPageSize(QPageSize(static_cast<QPageSize::PageSizeId>(kPaper.read())));
  printer.setPageOrientation(kLandscape.read() ? QPageLayout::Landscape : QPageLayout::Portrait);
}

void store_printer(const QPrinter& printer) {
  kName.write(printer.printerName());
  kPaper.write(printer.pageLayout().pageSize().id());
  kLandscape.write(printer.pageLayout().orientation() == QPageLayout::Landscape);
}

bool choose_printer(QWidget* parent, QPrinter& printer) {
  return ui::Modal<QPrintDialog>(&printer, parent).run() == QDialog::Accepted;
}

bool ChosenPages::next() {
  const QPageRanges ranges = device_.pageRanges();
  ++page_;
  if (!ranges.isEmpty() && !ranges.contains(page_)) return false;
  if (std::exchange(begun_, true) && !device_.newPage()) failed_ = true;
  return !failed_;
}

bool print_with(QWidget* parent, QPrinter& printer, const Paint& paint) {
  const QString path = printer.outputFileName();
  std::string error;
  if (const ui::WaitCursor wait; path.isEmpty() ? paint(printer) : print_to_file(printer, paint, error)) return true;
  ui::ask(parent,
          path.isEmpty() ? lintavo_string("ids_print_failed")
                         : format_text(lintavo_string("ids_savefilefail1"), path, error),
          ui::Ask::Error);
  return false;
}
