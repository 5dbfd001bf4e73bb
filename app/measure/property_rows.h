// What a shape tells about itself to the properties pane, and what comes back when the user edits it.
#pragma once
#include <QString>
#include <variant>
#include <vector>

#include "app/measure/kinds.h"
#include "app/measure/records.h"

namespace measure {

// Numbers that shapes, properties pane and options page share.
enum PropertyItem {
  kItemSize = 0,  // of a point
  kItemLineWidth = 1,
  kItemLineColour = 2,
  kItemLineStyle = 3,
  kItemFill = 4,
  kItemFillColour = 5,
  kItemArrow1 = 6,  // line ends 0..5
  kItemArrow2 = 7,
  kItemFont = 8,
  kItemTextColour = 9,
  kItemTextAlign = 10,  // 0 left, 1 centre, 2 right
  kItemFrame = 11,
  kItemSecondPen = 12,
  kItemSecondWidth = 13,
  kItemSecondColour = 14,
  kItemSecondStyle = 15,
  kItemText = 16,  // edited by Shape::EditProperties
  kItemLabelKind = 17,
  kItemFontSize = 18,
  kItemLength = 19,  // edited by Shape::EditProperties
  kItemBackground = 20,
  kItemTransparent = 21,
  kItemFontWeight = 22,  // 0 normal, 1 bold, 2 heavy
  kItemName = 23,
  kItemArrow = 24,   // of an arrow: 0 open, 1 solid
  kItemArrows = 25,  // of a dimension line: 0 none, 1 open, 2 solid
};

struct AppearanceRow {
  int id = 0;                                 // of PropertyItem
  std::variant<int, QString, LogFont> value;  // numbers, flags, choices and colours (ColorRef) are int
  int lo = 0, hi = 0;                         // of numbers and choices
  ColorRef automatic = 0;                     // of colours
  ShapeKind shapeKind = kKindNone;            // of the label kind: see allowed_label_kinds

  int number() const { return std::get<int>(value); }
  ColorRef colour() const { return static_cast<ColorRef>(std::get<int>(value)); }
};

// Editable points, in image pixels.
struct CoordinateRow {
  QString label;                // may be empty
  std::vector<Point32> points;  // one, unless `list`
  bool list = false;            // all vertices of a polygon
};

struct CalcRow {
  QString name, value;
};

struct PropertyRows {
  std::vector<AppearanceRow> appearance;
  std::vector<CoordinateRow> coordinates;
  std::vector<CalcRow> calculation;  // not editable
};

}  // namespace measure
