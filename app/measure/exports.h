// Exports of measurements: a report for the web browser, a workbook, and the table on printed pages.
#pragma once
#include <QStringList>
#include <vector>

#include "app/base/sheet_writer.h"
#include "app/imagewin/export_image.h"
#include "app/measure/layers.h"

class CScopeView;

namespace measure {

// Returns the rows of the table for printed pages: the titles of the visible columns, then a row for each measurement.
// Returns no rows if there are no measurements. Scale bars and text shapes are left out, as in the report and the
// workbook.
std::vector<QStringList> row_texts(const CLayerSet&);

QString report_html(const CLayerSet&);
void export_layers_html(QWidget* parent);  // opens a report of the active window's measurements in the web browser

void export_view_to_excel(CScopeView&);     // makes a workbook of the current layer's shapes and the picture
void export_all_to_excel(QWidget* parent);  // makes a workbook of the shapes and pictures of exported_views()
std::vector<CScopeView*> exported_views();  // returns all image windows and recorded series, but no live windows
// Returns the workbook of these views; there must be at least one view.
Sheet sheet_of(const std::vector<CScopeView*>&, const ExportOptions&);

}  // namespace measure
