#include "app/process/count/result_table.h"

#include <algorithm>
#include <tuple>

#include "app/measure/shape.h"
#include "lintavo/lintavo.h"

std::span<const CountResultTable::Column> CountResultTable::columns() const {
  static constexpr Column kContour[] = {Number, Centre, Area, Perimeter},
                          kCircle[] = {Number, Centre, Radius, Area, Perimeter},
                          kEllipse[] = {Number, Centre, Axes, Area, Perimeter};
  if (fit_ == CountFit::Contour) return kContour;
  return fit_ == CountFit::Circle ? kCircle : kEllipse;
}

void CountResultTable::set_results(std::vector<CountResult> results, CountFit fit) {
  beginResetModel();
  shown_ = std::move(results);
  fit_ = fit;
  mean_ = {};
  double radius = 0;
  for (const CountResult& r : shown_) {
    radius += static_cast<double>(r.axis_a) / objects();
    mean_.area += r.area / objects();
    mean_.perimeter += r.perimeter / objects();
  }
  mean_.axis_a = static_cast<float>(radius);
  endResetModel();
}

void CountResultTable::set_scale(double unit_per_pixel) {
  scale_ = unit_per_pixel;
  if (!shown_.empty()) emit dataChanged(index(0, 0), index(rowCount() - 1, columnCount() - 1));
}

void CountResultTable::sort(int column, Qt::SortOrder order) {
  const auto key = [by = columns()[static_cast<size_t>(column)]](const CountResult& r) {
    const double first[] = {0, r.center_x, r.axis_a, r.axis_a, r.area, r.perimeter};
    return std::tuple(first[by], by == Centre ? r.center_y : by == Axes ? r.axis_b : 0, r.index);
  };
  beginResetModel();
  std::ranges::sort(shown_, {}, key);
  ascending_ = order == Qt::AscendingOrder;
  endResetModel();
}

const CountResult& CountResultTable::record(int row) const {
  return row == objects() ? mean_ : shown_[static_cast<size_t>(ascending_ ? row : objects() - 1 - row)];
}

int CountResultTable::object_at(int row) const {
  return record(row).index;
}

SheetCell CountResultTable::cell(const CountResult& r, Column column) const {
  const bool average = &r == &mean_;
  const auto number = [](double value) { return SheetCell{measure::number_text(value), value}; };
  switch (column) {
    case Number:
      return average ? SheetCell{lintavo_string("ids_avg")} : SheetCell{QString::number(r.index), r.index};
    case Centre:
      return {average ? QString() : measure::point_text({r.center_x * scale_, r.center_y * scale_})};
    case Axes:
      return {average ? QString() : measure::point_text({r.axis_a * scale_, r.axis_b * scale_})};
    case Radius:
      return number(r.axis_a * scale_);
    case Area:
      return number(r.area * scale_ * scale_);
    case Perimeter:
      return number(r.perimeter * scale_);
  }
  return {};
}

int CountResultTable::rowCount(const QModelIndex& parent) const {
  return parent.isValid() ? 0 : objects() + (objects() > 1);
}

int CountResultTable::columnCount(const QModelIndex& parent) const {
  return parent.isValid() ? 0 : static_cast<int>(columns().size());
}

QVariant CountResultTable::data(const QModelIndex& index, int role) const {
  if (role != Qt::DisplayRole || !index.isValid()) return {};
  return cell(record(index.row()), columns()[static_cast<size_t>(index.column())]).text;
}

QVariant CountResultTable::headerData(int section, Qt::Orientation orientation, int role) const {
  static constexpr const char* kTitles[] = {"ids_index",           "ids_layer_sheet2", "ids_radius",
                                            "ids_count_half_axes", "ids_layer_sheet4", "ids_layer_perimeter"};
  if (role != Qt::DisplayRole || orientation != Qt::Horizontal || section < 0 || section >= columnCount()) return {};
  return lintavo_string(kTitles[columns()[static_cast<size_t>(section)]]);
}

Sheet CountResultTable::sheet() const {
  Sheet sheet;
  for (int i = 0; i < columnCount(); ++i) sheet.titles << headerData(i, Qt::Horizontal, Qt::DisplayRole).toString();
  for (int row = 0; row < objects(); ++row) {
    auto& cells = sheet.rows.emplace_back();
    for (const Column column : columns()) cells.push_back(cell(record(row), column));
  }
  return sheet;
}
