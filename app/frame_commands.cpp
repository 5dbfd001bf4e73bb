// The main frame's own commands: child windows, panes and bars, preferences, about, exit.
#include <QApplication>
#include <QInputDialog>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QPointer>
#include <QToolBar>

#include "app/base/app_state.h"
#include "app/imagewin/scope_frame.h"
#include "app/main_frame.h"
#include "app/menu_layout.h"
#include "app/preferences.h"
#include "app/status_bar.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/dock_pane.h"

namespace {

CMainFrame& frame() {
  return static_cast<CMainFrame&>(shell());
}

State when(bool enabled) {
  return enabled ? State::Enabled : State::Disabled;
}
State checked(bool on) {
  return on ? State::Checked : State::Enabled;
}

State any_window(const Context&) {
  return when(!frame().windows().empty());
}

ui::DockPane* pane_of(const Context& c) {
  return frame().dock(c.number - kPaneCommands);
}
State pane_state(const Context& c) {
  ui::DockPane* const pane = pane_of(c);
  return pane ? checked(pane->isVisible()) : State::Disabled;
}
QString pane_text(const Context& c) {
  ui::DockPane* const pane = pane_of(c);
  return pane ? pane->windowTitle() : QString();
}
void switch_pane(const Context& c) {
  ui::DockPane* const pane = pane_of(c);
  if (!pane) return;
  if (pane->isVisible()) {
    pane->hide();
  } else {
    shell().show_pane(c.number - kPaneCommands);
  }
}

State bars_state(const Context&) {
  for (const QToolBar* bar : frame().tool_bars()) {
    if (bar->isVisible()) return State::Checked;
  }
  return State::Enabled;
}
void switch_bars(const Context& c) {
  const bool show = bars_state(c) != State::Checked;
  for (QToolBar* bar : frame().tool_bars()) bar->setVisible(show);
}

QMdiSubWindow* window_of(const Context& c) {
  const auto windows = frame().windows();
  const auto place = static_cast<size_t>(c.number - kWindowCommands);
  return place < windows.size() ? windows[place] : nullptr;
}
State window_state(const Context& c) {
  QMdiSubWindow* const window = window_of(c);
  return window ? checked(window == frame().area()->currentSubWindow()) : State::Disabled;
}
QString window_text(const Context& c) {
  QMdiSubWindow* const window = window_of(c);
  if (!window) return {};
  const int place = c.number - kWindowCommands + 1;
  QString title = window->windowTitle();
  title.replace("[*]", "").replace('&', "&&");
  return place < 10 ? QString("&%1 %2").arg(place).arg(title) : title;
}

// Rows or columns of equal height or width, over the whole area.
void tile(bool horizontally) {
  std::vector<QMdiSubWindow*> windows;
  for (QMdiSubWindow* window : frame().windows()) {
    if (!window->isMinimized()) windows.push_back(window);
  }
  const QSize area = frame().area()->viewport()->size();
  const int n = static_cast<int>(windows.size());
  for (int i = 0; i < n; ++i) {
    windows[static_cast<size_t>(i)]->showNormal();
    const QRect place =
        horizontally
            ? QRect(0, area.height() * i / n, area.width(), area.height() * (i + 1) / n - area.height() * i / n)
            : QRect(area.width() * i / n, 0, area.width() * (i + 1) / n - area.width() * i / n, area.height());
    windows[static_cast<size_t>(i)]->setGeometry(place);
  }
}

constexpr Command kCommands[] = {
    {32004, 32004, uint8_t(~NoWindow& kEverywhere), "&Close\tCtrl+W", nullptr, nullptr,
     [](const Context&) { frame().area()->closeActiveSubWindow(); }},
    {32005, 32005, uint8_t(~NoWindow& kEverywhere), "Close A&ll", nullptr, nullptr,
     [](const Context&) {
       for (const QPointer<QMdiSubWindow> window : frame().windows()) {
         if (window && !window->close()) return;  // the user wants to stay
       }
     }},
    {32013, 32013, kEverywhere, "E&xit\tCtrl+Q", nullptr, nullptr, [](const Context&) { frame().close(); }},
    {kPaneCommands, kPaneCommands + 31, kEverywhere, nullptr, nullptr, pane_state, switch_pane, pane_text},
    {32036, 32036, kEverywhere, "&Tool Bars", nullptr, bars_state, switch_bars},
    {32037, 32037, kEverywhere, "&Status Bar", nullptr,
     [](const Context&) { return checked(frame().statusBar()->isVisible()); },
     [](const Context&) { frame().statusBar()->setVisible(!frame().statusBar()->isVisible()); }},
    {32090, 32090, kEverywhere, "&Preferences...", "settings", nullptr,
     [](const Context&) { run_preferences(&frame(), frame().modules()); }},
    {30242, 30242, kEverywhere, nullptr, nullptr, nullptr,  // of the camera pane's menu
     [](const Context&) { run_preferences(&frame(), frame().modules(), "ids_preferences_sidebar"); }},
    {32100, 32100, kEverywhere, "&Cascade", nullptr, any_window,
     [](const Context&) { frame().area()->cascadeSubWindows(); }},
    {32101, 32101, kEverywhere, "Tile &Horizontally", nullptr, any_window, [](const Context&) { tile(true); }},
    {32102, 32102, kEverywhere, "Tile &Vertically", nullptr, any_window, [](const Context&) { tile(false); }},
    {kWindowCommands, kWindowCommandsLast, kEverywhere, nullptr, nullptr, window_state,
     [](const Context& c) {
       if (QMdiSubWindow* window = window_of(c)) shell().activate(window->widget());
     },
     window_text},
    {32110, 32110, kEverywhere, "&About...", nullptr, nullptr,
     [](const Context&) { ui::ask(&frame(), about_text(), ui::Ask::Plain); }},
};

}  // namespace

std::span<const Command> frame_commands() {
  return kCommands;
}
