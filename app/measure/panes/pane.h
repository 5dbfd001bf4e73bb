// Base classes of the measurement panes: a pane that is refreshed once per turn of the event loop, and lists that ask
// for texts when they are painted.
#pragma once
#include <QAbstractTableModel>
#include <QStyledItemDelegate>
#include <QTimer>
#include <QWidget>

#include "app/measure/layers.h"

class QToolBar;

namespace measure {

// The content of a dock. Notifications only mark it stale, however many come with one move of the mouse; a pane that
// nobody sees waits until somebody does.
class MeasurePane : public QWidget {
 public:
  MeasurePane();
  void catch_up();  // at once, after an edit of its own

 protected:
  static constexpr uint32_t bit(LayerNotifyCode code) { return 1u << code; }
  // Everything may be another, the set too.
  static constexpr uint32_t kAnew = 1u << LN_SET_RESET | 1u << LN_SET_LOADED;
  virtual void refresh(uint32_t codes) = 0;  // bits of the LayerNotifyCode that came since
  bool event(QEvent*) override;

 private:
  void stale(LayerNotifyCode code);
  bool seen() const;
  QTimer timer_;
  uint32_t codes_ = kAnew;
};

// Rows without data of their own. A row that is no more shows nothing until the next sync().
class RowModel : public QAbstractTableModel {
 public:
  using QAbstractTableModel::QAbstractTableModel;
  int rowCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : rows_; }
  void sync();     // rows come or go at the end until they fit; all are painted again
  void rebuild();  // the list's selection ends

 protected:
  virtual int model_rows() const = 0;

 private:
  int rows_ = 0;
};

// A check box or radio button in the middle of its cell. A click on the check box turns it over, one anywhere in the
// cell chooses the radio button; both select the row, too.
class CheckDelegate : public QStyledItemDelegate {
 public:
  enum Kind { Box, Radio };
  CheckDelegate(Kind kind, QObject* parent) : QStyledItemDelegate(parent), kind_(kind) {}
  void paint(QPainter*, const QStyleOptionViewItem&, const QModelIndex&) const override;
  bool editorEvent(QEvent*, QAbstractItemModel*, const QStyleOptionViewItem&, const QModelIndex&) override;

 private:
  QRect place(const QStyleOptionViewItem&) const;
  const Kind kind_;
};

QToolBar* make_pane_bar(QWidget* pane, Qt::Orientation);

}  // namespace measure
