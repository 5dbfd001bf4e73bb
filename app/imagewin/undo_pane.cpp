#include "app/imagewin/undo_pane.h"

#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QMenu>
#include <QStyle>

#include "lintavo/lintavo.h"
#include "ui/dock_pane.h"
#include "ui/row_list.h"

UndoPane::UndoPane(QWidget* parent) : QTreeWidget(parent) {
  setColumnCount(3);  // the columns show a mark, the number and the name
  setHeaderHidden(true);
  setRootIsDecorated(false);
  setUniformRowHeights(true);
  setFrameShape(NoFrame);
  ui::keep_keys(this);
  ui::spread_rows(this);
  setSelectionMode(ExtendedSelection);
  header()->setMinimumSectionSize(8);
  header()->setSectionResizeMode(0, QHeaderView::Fixed);
  header()->resizeSection(0, 24);
  header()->setSectionResizeMode(1, QHeaderView::ResizeToContents);
  connect(this, &QTreeWidget::itemClicked, this, [this](QTreeWidgetItem* item) {
    // With Shift or Ctrl the click only selects rows.
    if (view_ && QGuiApplication::keyboardModifiers() == Qt::NoModifier) view_->undo_to(indexOfTopLevelItem(item));
  });
  connect(&ActiveView::instance(), &ActiveView::changed, this, &UndoPane::set_view);
}

void UndoPane::set_view(CScopeView* view) {
  disconnect(changes_);
  view_ = view;
  clear();
  // The connection is queued, since the pane itself may change the history while it handles an event of its rows.
  if (view) changes_ = connect(view, &CScopeView::history_changed, this, &UndoPane::refill, Qt::QueuedConnection);
  refill();
}

void UndoPane::refill() {
  if (!view_) return clear();
  const UrHistory& history = view_->history();
  const int count = static_cast<int>(history.entries().size());
  if (count != topLevelItemCount()) clear();  // if the number of rows is the same, the rows and their selection stay
  for (int i = 0; i < count; ++i) {
    QTreeWidgetItem* const item = i < topLevelItemCount() ? topLevelItem(i) : new QTreeWidgetItem(this);
    const UrEntry& entry = history.entries()[static_cast<size_t>(i)];
    if (item->data(0, Qt::UserRole) != QVariant::fromValue(entry.number)) {  // the row shows another step than before
      item->setSelected(false);
      item->setData(0, Qt::UserRole, QVariant::fromValue(entry.number));
    }
    item->setText(1, QString::number(i + 1));
    item->setText(2, entry.name);
    item->setTextAlignment(1, Qt::AlignRight | Qt::AlignVCenter);
    item->setIcon(0, i == history.current() ? style()->standardIcon(QStyle::SP_DialogApplyButton) : QIcon());
    const QVariant undone = palette().brush(QPalette::Disabled, QPalette::Text);
    for (const int column : {1, 2})
      item->setData(column, Qt::ForegroundRole, i > history.current() ? undone : QVariant());
    if (i == history.current()) scrollToItem(item);
  }
}

void UndoPane::remove_selected() {
  if (!view_) return;
  std::vector<int> rows;
  for (QTreeWidgetItem* item : selectedItems()) rows.push_back(indexOfTopLevelItem(item));
  view_->undo_remove(std::move(rows));
}

void UndoPane::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Delete) return remove_selected();
  if (event->key() == Qt::Key_Return && view_ && currentItem())
    return view_->undo_to(indexOfTopLevelItem(currentItem()));
  QTreeWidget::keyPressEvent(event);
}

void UndoPane::contextMenuEvent(QContextMenuEvent* event) {
  QMenu menu(this);
  QAction* const remove = menu.addAction(lintavo_string("ids_undo_delete"));
  remove->setEnabled(view_ && !selectedItems().isEmpty());
  ui::add_pane_entries(menu, this);
  if (menu.exec(event->globalPos()) == remove) remove_selected();
}
