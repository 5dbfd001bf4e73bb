// The status bar's panes, by number. A text for a pane that the present layout lacks goes nowhere.
#pragma once
#include <QLabel>
#include <QStatusBar>
#include <functional>
#include <map>

#include "app/base/shell.h"

class QProgressBar;

constexpr int kPaneSource = 140, kPaneSize = 147, kPaneSer = 159, kPaneRate = 173, kPaneTemperature = 31260,
              kPanePosition = 31261, kPaneMagnification = 31262, kPaneExposure = 31263;
constexpr int kPaneCursor = 1, kPaneColour = 2;  // pixel and colour under the cursor

class StatusBar : public QStatusBar {
 public:
  explicit StatusBar(QWidget* parent);
  void set_layout(Where kind);  // empties what does not belong to this kind of window
  void set_pane(int pane, const QString& text, int percent);  // percent -1: no bar
  QString pane_text(int pane) const;
  std::function<void(int pane)> clicked;

 protected:
  bool eventFilter(QObject*, QEvent*) override;

 private:
  struct Pane {
    QLabel* label = nullptr;
    QProgressBar* bar = nullptr;
    uint8_t where = 0;
  };
  std::map<int, Pane> panes_;
  Where kind_ = NoWindow;
};
