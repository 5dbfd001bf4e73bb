#include "app/process/filters/kernel_grid.h"

#include <QLineEdit>
#include <QPainter>

#include "ui/form.h"

namespace {

constexpr int kGap = 6;

}  // namespace

KernelGrid::KernelGrid(const std::function<void()>& edited, QWidget* parent) : QWidget(parent) {
  for (int i = 0; i < kLargest * kLargest; ++i) {
    auto* const cell = new QLineEdit(this);
    cell->setObjectName(QStringLiteral("cell_%1_%2").arg(i % kLargest).arg(i / kLargest));
    cell->setAlignment(Qt::AlignCenter);
    connect(cell, &QLineEdit::textEdited, this, edited);
    edits_.push_back(cell);
  }
  const QSize cell(fontMetrics().horizontalAdvance("-00000"), edits_[0]->sizeHint().height());
  setMinimumSize(kLargest * (cell + QSize(kGap, kGap)));
}

QLineEdit* KernelGrid::edit(QPoint cell) const {
  return edits_.at(static_cast<size_t>(cell.y() * kLargest + cell.x()));
}

void KernelGrid::BuildGrid(QSize cells, int value) {
  cells_ = cells;
  for (QLineEdit* const cell : edits_) cell->setText(QString::number(value));
  place_cells();
}

void KernelGrid::set_anchor(QPoint cell) {
  anchor_ = cell;
  update();
}

std::optional<int32_t> KernelGrid::number(QPoint cell) const {
  const QLineEdit* const typed = edit(cell);
  return typed->text().isEmpty() ? 0 : ui::read_int(typed);
}

void KernelGrid::set_number(QPoint cell, int32_t number) {
  edit(cell)->setText(QString::number(number));
}

// Centres the cells in the widget, which has room for the largest grid.
void KernelGrid::place_cells() {
  const QSize step(width() / kLargest, height() / kLargest);
  const int left = (width() - cells_.width() * step.width() + kGap) / 2;
  const int top = (height() - cells_.height() * step.height() + kGap) / 2;
  for (int row = 0; row < kLargest; ++row) {
    for (int column = 0; column < kLargest; ++column) {
      QLineEdit* const cell = edit({column, row});
      cell->setGeometry({QPoint(left + column * step.width(), top + row * step.height()), step - QSize(kGap, kGap)});
      cell->setVisible(column < cells_.width() && row < cells_.height());
    }
  }
  update();
}

void KernelGrid::resizeEvent(QResizeEvent*) {
  place_cells();
}

void KernelGrid::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(palette().windowText(), 2));
  painter.drawRoundedRect(QRectF(edit(anchor_)->geometry()).adjusted(-2, -2, 2, 2), 3, 3);
}
