// The dock pane with the undo history of the active image window.
#pragma once
#include <QPointer>
#include <QTreeWidget>

#include "app/imagewin/scope_view.h"

class UndoPane : public QTreeWidget {
  Q_OBJECT
 public:
  explicit UndoPane(QWidget* parent = nullptr);
  void set_view(CScopeView*);

 protected:
  void keyPressEvent(QKeyEvent*) override;
  void contextMenuEvent(QContextMenuEvent*) override;

 private:
  void refill();
  void remove_selected();
  QPointer<CScopeView> view_;
  QMetaObject::Connection changes_;
};
