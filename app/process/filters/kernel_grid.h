// The cells of the kernel editor, with a whole number in each cell and a frame around the anchor.
#pragma once
#include <QWidget>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

class QLineEdit;

class KernelGrid : public QWidget {
 public:
  static constexpr int kLargest = 9;  // greatest number of columns and rows

  // `edited` is called when the user has typed into a cell.
  KernelGrid(const std::function<void()>& edited, QWidget* parent);
  void BuildGrid(QSize cells, int value);
  void set_anchor(QPoint cell);

  QLineEdit* edit(QPoint cell) const;  // the cell's column counts from the left, its row from the top
  std::optional<int32_t> number(QPoint cell) const;
  void set_number(QPoint cell, int32_t);

 private:
  void place_cells();
  void resizeEvent(QResizeEvent*) override;
  void paintEvent(QPaintEvent*) override;

  std::vector<QLineEdit*> edits_;  // the fields of the largest grid, row by row, with names "cell_<column>_<row>"
  QSize cells_;
  QPoint anchor_;
};
