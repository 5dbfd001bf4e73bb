// The table model of the counted objects, with a row for each. If there are two or more objects, a row of averages
// follows. A cell's text is made only when the view asks for it.
#pragma once
#include <QAbstractTableModel>
#include <span>
#include <vector>

#include "app/base/sheet_writer.h"
#include "imaging/tools/count_engine.h"

class CountResultTable final : public QAbstractTableModel {
 public:
  using QAbstractTableModel::QAbstractTableModel;

  // The results must be in ascending order of their numbers. The rows are then sorted by number, even if the user had
  // sorted the former rows by another column. Whether they are shown in ascending or descending order stays as it was.
  void set_results(std::vector<CountResult>, CountFit);
  void set_scale(double unit_per_pixel);  // call this also when the number of decimals has changed
  int object_at(int row) const;           // returns the object's number, or 0 for the row of averages
  int objects() const { return static_cast<int>(shown_.size()); }
  Sheet sheet() const;  // returns the rows in their present order, without the averages

  int rowCount(const QModelIndex& parent = {}) const override;
  int columnCount(const QModelIndex& parent = {}) const override;
  QVariant data(const QModelIndex&, int role) const override;
  QVariant headerData(int section, Qt::Orientation, int role) const override;
  void sort(int column, Qt::SortOrder) override;

 private:
  enum Column { Number, Centre, Radius, Axes, Area, Perimeter };
  std::span<const Column> columns() const;
  const CountResult& record(int row) const;
  SheetCell cell(const CountResult&, Column) const;

  std::vector<CountResult> shown_;  // sorted in ascending order; `ascending_` tells in which order the rows are shown
  CountResult mean_;
  CountFit fit_ = CountFit::Contour;
  bool ascending_ = true;
  double scale_ = 1;
};
