#include "ui/row_list.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QStyledItemDelegate>
#include <algorithm>

namespace ui {
namespace {

class KeyKeeper : public QObject {
 public:
  using QObject::QObject;
  bool eventFilter(QObject* list, QEvent* event) override {
    if (event->type() != QEvent::ShortcutOverride) return QObject::eventFilter(list, event);
    auto* const key = static_cast<QKeyEvent*>(event);
    if (key->matches(QKeySequence::Copy) || key->matches(QKeySequence::SelectAll) || key->key() == Qt::Key_Delete)
      event->accept();
    return false;
  }
};

class RowDelegate : public QStyledItemDelegate {
 public:
  using QStyledItemDelegate::QStyledItemDelegate;
  QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    return QStyledItemDelegate::sizeHint(option, index).expandedTo({0, 20});
  }
};

}  // namespace

void keep_keys(QAbstractItemView* list) {
  list->installEventFilter(new KeyKeeper(list));
}
void spread_rows(QAbstractItemView* list) {
  list->setItemDelegate(new RowDelegate(list));
}

RowList::RowList(QWidget* parent) : QTreeView(parent) {
  setRootIsDecorated(false);
  setItemsExpandable(false);
  setUniformRowHeights(true);
  setAllColumnsShowFocus(true);
  setAlternatingRowColors(true);
  setSelectionBehavior(SelectRows);
  setSelectionMode(ExtendedSelection);
  setEditTriggers(NoEditTriggers);
  setTextElideMode(Qt::ElideRight);
  spread_rows(this);
  keep_keys(this);
}

void RowList::set_columns(const QStringList& titles, const QList<int>& widths) {
  if (!items_) {
    items_ = new QStandardItemModel(this);
    setModel(items_);
  }
  items_->clear();
  items_->setHorizontalHeaderLabels(titles);
  for (int i = 0; i < widths.size(); ++i) setColumnWidth(i, widths[i]);
}

int RowList::add_row(const QStringList& cells) {
  QList<QStandardItem*> row;
  for (const QString& text : cells) row << new QStandardItem(text);
  items_->appendRow(row);
  return items_->rowCount() - 1;
}

QString RowList::cell(int row, int column) const {
  return model()->index(row, column).data().toString();
}
void RowList::clear_rows() {
  items_->removeRows(0, items_->rowCount());
}
int RowList::row_count() const {
  return model() ? model()->rowCount() : 0;
}
int RowList::current_row() const {
  return currentIndex().isValid() ? currentIndex().row() : -1;
}

void RowList::set_current_row(int row) {
  if (model()) setCurrentIndex(model()->index(row, 0));
}

QList<int> RowList::selected_rows() const {
  QList<int> rows;
  if (selectionModel())
    for (const QModelIndex& index : selectionModel()->selectedRows()) rows << index.row();
  std::sort(rows.begin(), rows.end());
  return rows;
}

QString RowList::selected_text() const {
  QStringList lines;
  for (const int row : selected_rows()) {
    QStringList cells;
    for (int place = 0; place < header()->count(); ++place) {  // takes the columns as they are ordered on the screen
      const int column = header()->logicalIndex(place);
      if (isColumnHidden(column)) continue;
      QString text = cell(row, column);
      for (const char c : {'\t', '\r', '\n'}) text.replace(c, ' ');
      cells << text;
    }
    lines << cells.join('\t');
  }
  return lines.join("\r\n");
}

void RowList::keyPressEvent(QKeyEvent* event) {
  if (event->matches(QKeySequence::Copy)) {
    if (!selected_rows().isEmpty()) QGuiApplication::clipboard()->setText(selected_text());
  } else if (event->key() == Qt::Key_Delete) {
    emit delete_pressed();
  } else {
    QTreeView::keyPressEvent(event);
  }
}

void RowList::selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) {
  QTreeView::selectionChanged(selected, deselected);
  emit selection_changed();
}

}  // namespace ui
