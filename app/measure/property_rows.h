// The rows of the properties pane: a shape fills them, and gets them back when the user edits them.
#pragma once
#include <QString>
#include <variant>
#include <vector>

#include "app/measure/kinds.h"
#include "app/measure/records.h"

namespace measure {

// Numbers that shapes, properties pane and options page share.
enum PropertyItem {
  kItemNone = -1,
  kItemSize = 0,  // of a point
  kItemLineWidth = 1,
  kItemLineColour = 2,
  kItemLineStyle = 3,
  kItemFill = 4,
  kItemFillColour = 5,
  kItemArrow1 = 6,  // LineEnd
  kItemArrow2 = 7,
  kItemFont = 8,
  kItemTextColour = 9,
  kItemTextAlign = 10,  // TextAlign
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
  kItemFontWeight = 22,  // LabelWeight
  kItemName = 23,
  kItemArrow = 24,   // of an arrow: LineEnd, counted from kEndOpen
  kItemArrows = 25,  // of a dimension line: LineEnd up to kEndSolid
};

struct AppearanceRow {
  PropertyItem id = kItemNone;
  std::variant<int, QString, LogFont> value;  // numbers, flags, choices and colours (ColorRef) are int
  int lo = 0, hi = 0;                         // of numbers and choices
  ColorRef automatic = 0;                     // of colours
  ShapeKind shapeKind = kKindNone;            // of the label kind: see allowed_label_kinds

  int number() const { return std::get<int>(value); }
  ColorRef colour() const { return static_cast<ColorRef>(std::get<int>(value)); }
};

enum class Axis { X, Y };

// Editable points, in image pixels.
struct CoordinateRow {
  QString label;               // may be empty
  std::vector<PointD> points;  // one, unless `list`
  bool list = false;           // all vertices of a polygon
};

struct CalcRow {
  QString name, value;
};

struct PropertyRows {
  std::vector<AppearanceRow> appearance;
  std::vector<CoordinateRow> coordinates;
  std::vector<CalcRow> calculation;  // not editable

  AppearanceRow& add(PropertyItem);
  void add_label_kind(LabelKind, ShapeKind);
  void add_number(PropertyItem, int value, int lo, int hi);  // flags and choices too
  void add_colour(PropertyItem, ColorRef value, ColorRef automatic);
};

}  // namespace measure
