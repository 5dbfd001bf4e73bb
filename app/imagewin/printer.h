// The printer of image windows and of the mosaic page.
#pragma once
#include <functional>

class QPagedPaintDevice;
class QPrinter;
class QWidget;

// Printer and paper as they were used last.
void load_printer(QPrinter&);
void store_printer(const QPrinter&);

bool choose_printer(QWidget* parent, QPrinter&);  // false: cancelled
// Sends what `paint` makes to the printer, or to its file: that is written whole or not at all. False: it failed, and
// the user was told.
bool print_with(QWidget* parent, QPrinter&, const std::function<bool(QPagedPaintDevice&)>& paint);

// Turns the pages of a device, of which the user may have chosen some.
class ChosenPages {
 public:
  explicit ChosenPages(QPagedPaintDevice& device) : device_(device) {}
  bool next();  // before every page, the first one too; false: it is not to be painted
  bool failed() const { return failed_; }

 private:
  QPagedPaintDevice& device_;
  int page_ = 0;
  bool begun_ = false, failed_ = false;
};
