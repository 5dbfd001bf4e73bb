// Measurements leave the program: a report for the browser and a workbook.
#pragma once
#include <QStringList>
#include <span>
#include <vector>

#include "app/measure/layers.h"

class CScopeView;

namespace measure {

// The visible columns of all shapes, titles first; empty without shapes. Texts are cut to 31 characters.
std::vector<QStringList> row_texts(const CLayerSet&);

// "Length(um)": with the unit that a column's values are in.
QString title_with_unit(const QString& title, bool area);

QString report_html(const CLayerSet&);
void export_layers_html(QWidget* parent);  // report of the active set, opened in the browser

void export_view_to_excel(CScopeView&);     // the current layer's shapes and the picture
void export_all_to_excel(QWidget* parent);  // those of all open image windows

}  // namespace measure
