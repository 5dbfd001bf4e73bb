// The "Measurement" options: settings that all measurements share, and the defaults of new shapes.
#pragma once
#include "ui/page_sheet.h"

namespace measure {

enum OptionsPage { kGeneralPage, kLengthUnitPage, kAngleUnitPage, kExportPage, kMeasureListPage, kObjectPage };
void open_measurement_options(OptionsPage first, QWidget* parent);

// These functions make the pages. Changes take effect with OK, and are stored when the program ends.
ui::SheetPage* make_general_page();
ui::SheetPage* make_unit_page();
ui::SheetPage* make_angle_page();
ui::SheetPage* make_export_page();
ui::SheetPage* make_list_page();
ui::SheetPage* make_object_page();

ui::SheetPage* make_cursor_page();  // makes the preferences' page for the drawing cursor

}  // namespace measure
