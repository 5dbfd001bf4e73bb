// Measurement settings of the whole program, read at start-up and written when the program ends. Changed defaults apply
// to new shapes. After a change that concerns labels, emit units().changed(), so that the labels are drawn again.
#pragma once
#include <QFont>
#include <array>

#include "app/base/setting.h"
#include "app/imagewin/export_options.h"
#include "app/measure/kind_style.h"

namespace measure {

// The section of the settings that holds LayerSettings, the columns of the measurement list, and the styles of shapes.
constexpr char kSettingsSection[] = "Tarnwick";
// Whether the properties pane opens when shapes are added or selected.
constexpr Setting<bool> kAutoPane{"Settings", "AutoMeasurePane"};

enum class DrawingCursor { Cross, Point, None };  // the values are stored in the settings

struct LayerSettings {
  // Whether the list marks the shape that is selected in the image, and the image selects the one chosen in the list.
  bool AutoHilight = true;
  int Decimal = 2;            // number of decimals, 0 to 6
  bool ShowAllAngle = false;  // whether the properties pane shows each angle in all units
  bool DrawSize_Unit = true;  // whether labels show the unit
  int Label_FontSize = 15;    // size of labels in points, 5 to 72
  ColorRef Label_Color = 0x0000FF;
  bool Label_Name = true;  // whether labels show the name
  bool Auto_Name = false;  // whether shapes without a name of their own are called "L1", "L2" ...
  DrawingCursor Cursor = DrawingCursor::Cross;
  bool operator==(const LayerSettings&) const = default;
};
extern LayerSettings g_layer_settings;

// A column of the measurement list, of reports and of printed tables.
struct MeasureColumn {
  ColumnType type = kColumnIndex;  // which value the column shows; see cell_text() in shape.h
  bool visible = true;
  bool operator==(const MeasureColumn&) const = default;
};
extern std::array<MeasureColumn, kMeasureColumns> g_measure_columns;  // in display order; index and name come first
// The width of each column in pixels, from 16 to 320. The index is the column's ColumnType.
extern std::array<int, kMeasureColumns> g_measure_column_widths;
std::array<MeasureColumn, kMeasureColumns> default_columns();
QString measure_column_title(ColumnType);

void layer_module_init();  // sets the defaults, then the values of the last session
void load_layer_settings();
void save_layer_settings();

QFont label_font(int points, LabelWeight = LabelWeight::Normal);

}  // namespace measure
