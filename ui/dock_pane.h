// The panes at the edges of the main window.
#pragma once
#include <QDockWidget>

class QMenu;

namespace ui {

class DockPane : public QDockWidget {
  Q_OBJECT
 public:
  // Object name "dock<id>", by which the main window stores its place.
  DockPane(int id, const QString& title, QWidget* parent = nullptr);
  ~DockPane() override;

  int id() const { return id_; }
  // In front: a pane behind another tab answers isVisible() with true and is not seen.
  bool seen() const { return seen_; }
  void reveal();  // shows it, in front of the other tabs

  // Out of the way: only a button at the window's edge shows; a click opens the pane until the user goes elsewhere. It
  // then lies over the middle of the window, which keeps its size: what is drawn or dragged there must not move under
  // the mouse. The main window stores this together with its layout.
  bool auto_hide() const { return edge_button_ != nullptr; }
  void set_auto_hide(bool on);

  void setVisible(bool) override;

  // Floating, docked, automatic hiding, hide: also the menu of its title.
  void add_pane_entries(QMenu& menu);

 signals:
  void seen_changed(bool seen);

 protected:
  void contextMenuEvent(QContextMenuEvent* event) override;
  bool eventFilter(QObject*, QEvent*) override;

 private:
  void left_for(QWidget* now);
  void give_up_focus();  // to the middle of the window
  void lie_over_middle();

  const int id_;
  bool seen_ = false;
  QAction *edge_button_ = nullptr, *edge_place_ = nullptr;
  Qt::DockWidgetArea edge_ = Qt::NoDockWidgetArea;  // where that button is
  QWidget* inner_edge_ = nullptr;                   // of the pane then, to be dragged
  QWidget* pin_ = nullptr;                          // ends the hiding
  int depth_ = 0;                                   // how far it reaches into the middle; 0: a third
};

// For the menus of what stands in a pane: the desktop may draw a floating pane's title, which then has none.
void add_pane_entries(QMenu& menu, const QWidget* inside);

}  // namespace ui
