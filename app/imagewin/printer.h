// The printer of image windows and of the mosaic page.
#pragma once
#include <functional>

class QPagedPaintDevice;
class QPrinter;
class QWidget;

// These functions load and store the printer and paper that were used last.
void load_printer(QPrinter&);
void store_printer(const QPrinter&);

bool choose_printer(QWidget* parent, QPrinter&);  // returns false if the user has cancelled
// Prints the pages that `paint` makes, on paper or into the printer's output file. The file is written completely or
// not at all. Returns false if printing has failed; then the user has been told.
bool print_with(QWidget* parent, QPrinter&, const std::function<bool(QPagedPaintDevice&)>& paint);

// Steps through the pages of a device, and leaves out those that the user doesn't want to print.
class ChosenPages {
 public:
  explicit ChosenPages(QPagedPaintDevice& device) : device_(device) {}
  bool next();  // call this before every page, also before the first; if it returns false, don't paint the page
  bool failed() const { return failed_; }

 private:
  QPagedPaintDevice& device_;
  int page_ = 0;
  bool begun_ = false, failed_ = false;
};
