// The rows of the properties pane: a shape fills them, and gets them back when the user edits them.
#pragma once
#include <QString>
#include <variant>
#include <vector>

#include "app/measure/kinds.h"
#include "app/measure/records.h"

namespace measure {

// The properties of shapes. Shapes, properties pane and options page share these numbers.
enum PropertyItem {
  kItemNone = -1,
  kItemSize = 0,  // the size of a point's cross
  kItemLineWidth = 1,
  kItemLineColour = 2,
  kItemLineStyle = 3,
  kItemFill = 4,
  kItemFillColour = 5,
  kItemArrow1 = 6,  // the value is a LineEnd
  kItemArrow2 = 7,
  kItemFont = 8,
  kItemTextColour = 9,
  kItemTextAlign = 10,  // the value is a TextAlign
  kItemFrame = 11,
  kItemSecondPen = 12,
  kItemSecondWidth = 13,
  kItemSecondColour = 14,
  kItemSecondStyle = 15,
  kItemText = 16,  // the value is edited in the dialog that Shape::EditProperties opens
  kItemLabelKind = 17,
  kItemFontSize = 18,
  kItemLength = 19,  // the value is edited in the dialog that Shape::EditProperties opens
  kItemBackground = 20,
  kItemTransparent = 21,
  kItemFontWeight = 22,  // the value is a LabelWeight
  kItemName = 23,
  kItemArrow = 24,   // for arrows: the value is the kind of head, where 0 stands for kEndOpen
  kItemArrows = 25,  // for dimension lines: the value is a LineEnd up to kEndSolid
};

struct AppearanceRow {
  PropertyItem id = kItemNone;
  std::variant<int, QString, LogFont> value;  // numbers, flags, choices and colours (ColorRef) are int
  int lo = 0, hi = 0;                         // limits of numbers and choices
  ColorRef automatic = 0;                     // for a row with a colour: the colour that the choice "Automatic" gives
  ShapeKind shapeKind = kKindNone;  // only for kItemLabelKind: the shape's kind, which decides what labels are allowed

  int number() const { return std::get<int>(value); }
  ColorRef colour() const { return static_cast<ColorRef>(std::get<int>(value)); }
};

enum class Axis { X, Y };

// A point that the user can edit, or all vertices of a polygon. Coordinates are in image pixels.
struct CoordinateRow {
  QString label;               // may be empty
  std::vector<PointD> points;  // a single point, unless `list` is set
  bool list = false;           // whether `points` has all vertices of a polygon
};

struct CalcRow {
  QString name, value;
};

struct PropertyRows {
  std::vector<AppearanceRow> appearance;
  std::vector<CoordinateRow> coordinates;
  std::vector<CalcRow> calculation;  // rows that can't be edited

  AppearanceRow& add(PropertyItem);
  void add_label_kind(LabelKind, ShapeKind);
  void add_number(PropertyItem, int value, int lo, int hi);  // adds a row with a number, a flag or a choice
  void add_colour(PropertyItem, ColorRef value, ColorRef automatic);
};

}  // namespace measure
