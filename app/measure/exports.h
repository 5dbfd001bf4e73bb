// Measurements leave the program: a report for the browser and a workbook.
#pragma once
#include <QStringList>
#include <span>
#include <vector>

#include "app/base/sheet_writer.h"
#include "app/imagewin/export_image.h"
#include "app/measure/layers.h"

class CScopeView;

namespace measure {

// Tables have what is measured on all layers: no scale bars, no texts.
// The visible columns, titles first; empty without measurements.
std::vector<QStringList> row_texts(const CLayerSet&);

// "Length(um)": with the unit that a column's values are in.
QString title_with_unit(const QString& title, bool area);

QString report_html(const CLayerSet&);
void export_layers_html(QWidget* parent);  // report of the active set, opened in the browser

void export_view_to_excel(CScopeView&);     // the current layer's shapes and the picture
void export_all_to_excel(QWidget* parent);  // those of exported_views()
std::vector<CScopeView*> exported_views();  // all image windows
// Of at least one of them.
Sheet sheet_of(const std::vector<CScopeView*>&, const ExportOptions&);

}  // namespace measure
