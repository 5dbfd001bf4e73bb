// The line profile: a modeless window that follows the active image window, its selected shape and its pixels.
#pragma once
#include <QPointer>
#include <QTimer>

#include "ui/form.h"

class CGraphImpl;
class CScopeView;
class QToolBar;

// The dialog with the line profile of a view. It notices all changes of this view by itself.
class CProfileDlg : public ui::Dialog {
 public:
  explicit CProfileDlg(QWidget* parent);
  void show_for(CScopeView&);

 protected:
  bool eventFilter(QObject*, QEvent*) override;
  void hideEvent(QHideEvent*) override;

 private:
  void add_tools(QToolBar&);
  void follow(CScopeView&);
  void refresh_soon();  // refreshes the profile a little later, so that many changes cause a single refresh
  void RefreshFromView();
  void choose_background();
  void save_image();
  void export_text();
  void tell_failure(const QString& path, const std::string& error);

  CGraphImpl* graph_;
  QPointer<CScopeView> view_;  // null once the view's window is closed; then the graph keeps its curves
  QTimer refresh_timer_;
};
