// The status bar's panes. A text for a pane that the present layout lacks goes nowhere.
#pragma once
#include <QLabel>
#include <QStatusBar>
#include <functional>
#include <map>

#include "app/base/shell.h"

class QProgressBar;

class StatusBar : public QStatusBar {
 public:
  explicit StatusBar(QWidget* parent);
  void set_layout(Where kind);  // empties what does not belong to this kind of window
  void set_pane(StatusPane pane, const QString& text, int percent);  // percent -1: no bar
  std::function<void(StatusPane pane)> clicked;

 protected:
  bool eventFilter(QObject*, QEvent*) override;

 private:
  struct Pane {
    QLabel* label = nullptr;
    QProgressBar* bar = nullptr;
    uint8_t where = 0;
  };
  std::map<StatusPane, Pane> panes_;
  Where kind_ = NoWindow;
};
