// Describes the columns of measured values. The measurement list, reports, workbooks and printed tables use the same
// columns.
#pragma once
#include <variant>

#include "app/measure/shape.h"

namespace measure {

struct ColumnRow {
  enum Unit { None, Length, Area, Angle };
  using Text = QString (*)(const Shape&);
  using Place = std::optional<PointD> Measures::*;
  using Numbers = Measures::Pair Measures::*;

  ColumnType type;
  const char* title;
  int width;  // width in the list, until the user chooses another
  Unit unit;
  std::variant<Text, Place, Numbers> value;
};
const ColumnRow& column_row(ColumnType);

}  // namespace measure
