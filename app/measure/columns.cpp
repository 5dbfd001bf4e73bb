#include "app/measure/columns.h"

#include <algorithm>

#include "app/measure/layers.h"

namespace measure {
namespace {

QString index_text(const Shape& shape) {
  return shape.layer ? QString::number(shape.layer->index_of(&shape) + 1) : QString();
}
QString name_text(const Shape& shape) {
  return shape.GetName();
}

constexpr ColumnRow kColumns[] = {
    {kColumnIndex, "ids_index", 64, ColumnRow::None, index_text},
    {kColumnName, "ids_name", 128, ColumnRow::None, name_text},
    {kColumnPosition, "ids_layer_sheet2", 128, ColumnRow::None, &Measures::position},
    {kColumnDiameter, "ids_layer_sheet3", 96, ColumnRow::Length, &Measures::diameters},
    {kColumnArea, "ids_layer_sheet4", 96, ColumnRow::Area, &Measures::areas},
    {kColumnLength, "ids_layer_sheet5", 96, ColumnRow::Length, &Measures::lengths},
    {kColumnAngle, "ids_layer_angle", 64, ColumnRow::Angle, &Measures::angle},
    {kColumnStart, "ids_layer_sheet7", 128, ColumnRow::None, &Measures::start},
    {kColumnEnd, "ids_layer_sheet8", 128, ColumnRow::None, &Measures::end},
    {kColumnDistance, "ids_layer_sheet9", 96, ColumnRow::Length, &Measures::distance},
    {kColumnWidth, "ids_width", 96, ColumnRow::Length, &Measures::width},
    {kColumnHeight, "ids_height", 96, ColumnRow::Length, &Measures::height},
};
static_assert(std::size(kColumns) == kMeasureColumns);

}  // namespace

const ColumnRow& column_row(ColumnType type) {
  return *std::ranges::find(kColumns, type, &ColumnRow::type);
}

Measures::Pair cell_numbers(const Shape& shape, ColumnType type) {
  const ColumnRow& column = column_row(type);
  const auto* const numbers = std::get_if<ColumnRow::Numbers>(&column.value);
  if (!numbers) return {};
  Measures::Pair pair = shape.GetMeasures().*(*numbers);
  for (auto& number : pair) {
    if (number && column.unit == ColumnRow::Angle) *number *= angle_factor(units().angle());
  }
  return pair;
}

QString cell_text(const Shape& shape, ColumnType type) {
  const auto& value = column_row(type).value;
  if (const auto* const text = std::get_if<ColumnRow::Text>(&value)) return (*text)(shape);
  const auto* const place = std::get_if<ColumnRow::Place>(&value);
  if (!place) return pair_text(cell_numbers(shape, type));
  const std::optional<PointD> point = shape.GetMeasures().*(*place);
  return point ? point_text(*point) : QString();
}

}  // namespace measure
