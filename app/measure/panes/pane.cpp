#include "app/measure/panes/pane.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QToolBar>

#include "app/base/units.h"
#include "ui/dock_pane.h"

namespace measure {

MeasurePane::MeasurePane() {
  timer_.setSingleShot(true);
  timer_.setInterval(0);
  connect(&timer_, &QTimer::timeout, this, &MeasurePane::catch_up);
  connect(&LayerNotifier::instance(), &LayerNotifier::notified, this, [this](CLayerSet* set, LayerNotifyCode code) {
    if (set == active_layer_set()) stale(code);
  });
  connect(&units(), &Units::changed, this, [this] { stale(LN_UNITS); });
  connect(&LayerNotifier::instance(), &LayerNotifier::active_set_changed, this, [this] { stale(LN_SET_RESET); });
}

void MeasurePane::stale(LayerNotifyCode code) {
  codes_ |= bit(code);
  if (!timer_.isActive() && seen()) timer_.start();
}

void MeasurePane::catch_up() {
  if (codes_ && seen()) refresh(std::exchange(codes_, 0));
}

// Returns whether the user can see the pane. A dock behind another tab still counts as visible for Qt.
bool MeasurePane::seen() const {
  const auto* const dock = qobject_cast<const ui::DockPane*>(parentWidget());
  return dock ? dock->seen() : isVisible();
}

bool MeasurePane::event(QEvent* event) {
  if (event->type() == QEvent::ParentChange) {
    if (auto* const dock = qobject_cast<ui::DockPane*>(parentWidget())) {
      connect(dock, &ui::DockPane::seen_changed, this, &MeasurePane::catch_up);
    }
  }
  if (event->type() == QEvent::Show) timer_.start();
  return QWidget::event(event);
}

void RowModel::sync() {
  const int rows = model_rows();
  if (rows > rows_) {
    beginInsertRows({}, rows_, rows - 1);
    rows_ = rows;
    endInsertRows();
  } else if (rows < rows_) {
    beginRemoveRows({}, rows, rows_ - 1);
    rows_ = rows;
    endRemoveRows();
  }
  if (rows > 0) emit dataChanged(index(0, 0), index(rows - 1, columnCount() - 1));
}

void RowModel::rebuild() {
  beginResetModel();
  rows_ = model_rows();
  endResetModel();
}

QRect CheckDelegate::place(const QStyleOptionViewItem& option) const {
  const QStyle* const style = option.widget ? option.widget->style() : QApplication::style();
  const bool radio = kind_ == Radio;
  const QSize size(
      style->pixelMetric(radio ? QStyle::PM_ExclusiveIndicatorWidth : QStyle::PM_IndicatorWidth, &option),
      style->pixelMetric(radio ? QStyle::PM_ExclusiveIndicatorHeight : QStyle::PM_IndicatorHeight, &option));
  return QStyle::alignedRect(option.direction, Qt::AlignCenter, size, option.rect);
}

void CheckDelegate::paint(QPainter* painter, const QStyleOptionViewItem& item, const QModelIndex& index) const {
  QStyleOptionViewItem row = item;
  initStyleOption(&row, index);
  row.features &= ~QStyleOptionViewItem::HasCheckIndicator;
  row.text.clear();
  const QStyle* const style = row.widget ? row.widget->style() : QApplication::style();
  style->drawControl(QStyle::CE_ItemViewItem, &row, painter, row.widget);
  const QVariant state = index.data(Qt::CheckStateRole);
  if (!state.isValid()) return;
  QStyleOptionButton box;
  box.QStyleOption::operator=(row);
  box.rect = place(row);
  box.state &= ~(QStyle::State_HasFocus | QStyle::State_MouseOver | QStyle::State_Selected);
  box.state |= state.toInt() == Qt::Checked ? QStyle::State_On : QStyle::State_Off;
  if (!(index.flags() & Qt::ItemIsUserCheckable)) box.state &= ~QStyle::State_Enabled;
  style->drawPrimitive(kind_ == Radio ? QStyle::PE_IndicatorRadioButton : QStyle::PE_IndicatorCheckBox, &box, painter,
                       row.widget);
}

bool CheckDelegate::editorEvent(QEvent* event, QAbstractItemModel* model, const QStyleOptionViewItem& option,
                                const QModelIndex& index) {
  if (event->type() != QEvent::MouseButtonRelease || !(index.flags() & Qt::ItemIsUserCheckable)) return false;
  const auto* const mouse = static_cast<QMouseEvent*>(event);
  const QRect target = kind_ == Radio ? option.rect : place(option);
  if (mouse->button() != Qt::LeftButton || !target.contains(mouse->position().toPoint())) return false;
  const bool on = index.data(Qt::CheckStateRole).toInt() == Qt::Checked;
  return model->setData(index, on ? Qt::Unchecked : Qt::Checked, Qt::CheckStateRole);
}

QToolBar* make_pane_bar(QWidget* pane, Qt::Orientation orientation) {
  auto* const bar = new QToolBar(pane);
  bar->setOrientation(orientation);
  bar->setMovable(false);
  bar->setIconSize({18, 18});
  return bar;
}

}  // namespace measure
