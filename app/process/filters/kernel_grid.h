// The cells of the kernel editor: a whole number in each, and a frame around the anchor.
#pragma once
#include <QWidget>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

class QLineEdit;

class KernelGrid : public QWidget {
 public:
  static constexpr int kLargest = 9;  // columns and rows

  KernelGrid(const std::function<void()>& edited, QWidget* parent);  // edited: the user has typed into a cell
  void BuildGrid(QSize cells, int value);
  void set_anchor(QPoint cell);

  QLineEdit* edit(QPoint cell) const;  // column from the left, row from the top
  std::optional<int32_t> number(QPoint cell) const;
  void set_number(QPoint cell, int32_t);

 private:
  void place_cells();
  void resizeEvent(QResizeEvent*) override;
  void paintEvent(QPaintEvent*) override;

  std::vector<QLineEdit*> edits_;  // of the largest grid, row by row: "cell_<column>_<row>"
  QSize cells_;
  QPoint anchor_;
};
