// Prints an image window: its file's name, the picture with everything that is drawn over it, and a table of the
// measurements.
#pragma once
#include <QRectF>

#include "app/base/setting.h"

class CScopeView;
class QPagedPaintDevice;

inline constexpr Setting<int> kPrintMargin{"PrintPage", "Margin", 10, 0, 50};
inline constexpr Setting<bool> kPrintTitle{"PrintPage", "Title", true}, kPrintTable{"PrintPage", "Table", true};

struct PrintOptions {
  int margin = 10;  // margin of the page in mm
  bool title = true, table = true;
};
PrintOptions print_options();  // returns the options in the settings

void print_view(CScopeView&);  // asks the user for the printer, then prints the view
// Paints all pages on the device. Returns false if there was nothing to print, a ViewPart was busy, or the device
// failed.
bool print_pages(CScopeView&, QPagedPaintDevice&, const PrintOptions&);
