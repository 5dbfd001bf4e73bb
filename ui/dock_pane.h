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

  // Out of the way: only a button at the window's edge shows; a click opens the pane until the user goes elsewhere.
  // The main window stores this together with its layout.
  bool auto_hide() const { return edge_button_ != nullptr; }
  void set_auto_hide(bool on);

  // Floating, docked, automatic hiding, hide: also the menu of its title.
  void add_pane_entries(QMenu& menu);

 signals:
  void seen_changed(bool seen);

 protected:
  void contextMenuEvent(QContextMenuEvent* event) override;

 private:
  void left_for(QWidget* now);

  const int id_;
  bool seen_ = false;
  QAction *edge_button_ = nullptr, *edge_place_ = nullptr;
};

}  // namespace ui
