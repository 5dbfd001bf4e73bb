// "Measurement" options: what all measurements have in common, and what new shapes start with.
#pragma once
#include "ui/page_sheet.h"

namespace measure {

enum OptionsPage { kGeneralPage, kLengthUnitPage, kAngleUnitPage, kExportPage, kMeasureListPage, kObjectPage };
void open_measurement_options(OptionsPage first, QWidget* parent);

// The pages. What they change takes effect with OK, and is stored at the program's end.
ui::SheetPage* make_general_page();
ui::SheetPage* make_unit_page();
ui::SheetPage* make_angle_page();
ui::SheetPage* make_export_page();
ui::SheetPage* make_list_page();
ui::SheetPage* make_object_page();

ui::SheetPage* make_cursor_page();  // of the preferences

}  // namespace measure
