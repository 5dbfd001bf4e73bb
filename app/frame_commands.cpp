// The main frame's own commands: child windows, panes and bars, preferences, about, exit.
#include <QApplication>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QPointer>
#include <QStyle>
#include <QToolBar>
#include <algorithm>
#include <cmath>
#include <vector>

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

State any_window(const Context&) {
  return when(!frame().windows().empty());
}

Dock dock_of(const Context& c) {
  return static_cast<Dock>(c.index);
}
ui::DockPane* pane_of(const Context& c) {
  return frame().dock(dock_of(c));
}
State pane_state(const Context& c) {
  ui::DockPane* const pane = pane_of(c);
  return pane ? checked(pane->seen()) : State::Disabled;
}
QString pane_text(const Context& c) {
  ui::DockPane* const pane = pane_of(c);
  return pane ? pane->windowTitle() : QString();
}
void switch_pane(const Context& c) {
  ui::DockPane* const pane = pane_of(c);
  if (!pane) return;
  if (pane->seen()) return pane->hide();
  shell().show_pane(dock_of(c));
  pane->widget()->setFocus();  // without a mouse, the user has no other way to get into the pane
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
  const auto place = static_cast<size_t>(c.index);
  return place < windows.size() ? windows[place] : nullptr;
}
State window_state(const Context& c) {
  QMdiSubWindow* const window = window_of(c);
  return window ? checked(window == frame().area()->currentSubWindow()) : State::Disabled;
}
QString window_text(const Context& c) {
  QMdiSubWindow* const window = window_of(c);
  if (!window) return {};
  const int place = c.index + 1;
  QString title = window->windowTitle();
  title.replace("[*]", "").replace('&', "&&");
  return place < 10 ? QString("&%1 %2").arg(place).arg(title) : title;
}

// Places the windows in a diagonal row: each is lower than the window behind it, and further right, by the height of a
// title bar. Qt's own cascade would shrink the windows to the size of a stamp.
void cascade() {
  const QSize area = frame().area()->viewport()->size(), size = area * 0.75;
  const int step = frame().style()->pixelMetric(QStyle::PM_TitleBarHeight);
  const int places = std::min(area.width() - size.width(), area.height() - size.height()) / step + 1;
  int i = 0;
  for (QMdiSubWindow* window : frame().area()->subWindowList(QMdiArea::StackingOrder)) {
    if (window->isMinimized()) continue;
    window->showNormal();
    const int offset = i++ % places * step;
    window->setGeometry({QPoint(offset, offset), size});
  }
}

// Fills the area with the windows, one below the other or side by side. From four windows on there are several columns
// or rows, since each window would be a narrow strip otherwise.
void tile(bool horizontally) {
  std::vector<QMdiSubWindow*> windows;
  for (QMdiSubWindow* window : frame().windows()) {
    if (!window->isMinimized()) windows.push_back(window);
  }
  const QSize area = frame().area()->viewport()->size();
  const int n = static_cast<int>(windows.size()), lines = n > 3 ? static_cast<int>(std::sqrt(n)) : 1;
  for (int line = 0; line < lines; ++line) {
    const int first = n * line / lines, end = n * (line + 1) / lines;
    for (int i = first; i < end; ++i) {
      const int along = i - first, count = end - first;
      const int column = horizontally ? line : along, columns = horizontally ? lines : count;
      const int row = horizontally ? along : line, rows = horizontally ? count : lines;
      QMdiSubWindow* const window = windows[static_cast<size_t>(i)];
      window->showNormal();
      window->setGeometry({QPoint(area.width() * column / columns, area.height() * row / rows),
                           QPoint(area.width() * (column + 1) / columns - 1, area.height() * (row + 1) / rows - 1)});
    }
  }
}

// clang-format off
constexpr Command kCommands[] = {
    {.id = Cmd::Close, .where = kAnyWindow, .text = "ids_menu_close", .keys = "Ctrl+W",
     .run = [](const Context&) { frame().area()->closeActiveSubWindow(); }},
    {.id = Cmd::CloseAll, .where = kAnyWindow, .text = "ids_menu_close_all",
     .run = [](const Context&) {
       for (const QPointer<QMdiSubWindow> window : frame().windows()) {
         if (window && !window->close()) return;  // the user wants to keep the window
       }
     }},
    {.id = Cmd::Exit, .text = "ids_menu_exit", .keys = "Ctrl+Q", .run = [](const Context&) { frame().close(); }},
    {.id = Cmd::FirstDock, .count = kDockCommands, .text = pane_text, .state = pane_state, .run = switch_pane},
    {.id = Cmd::ToolBars, .text = "ids_menu_tool_bars", .state = bars_state, .run = switch_bars},
    {.id = Cmd::StatusBar, .text = "ids_menu_status_bar",
     .state = [](const Context&) { return checked(frame().statusBar()->isVisible()); },
     .run = [](const Context&) { frame().statusBar()->setVisible(!frame().statusBar()->isVisible()); }},
    {.id = Cmd::Preferences, .text = "ids_menu_preferences", .icon = "settings",
     .run = [](const Context&) { run_preferences(&frame(), frame().modules()); }},
    {.id = Cmd::CameraPaneSettings, .text = "ids_settings",
     .run = [](const Context&) { run_preferences(&frame(), frame().modules(), "ids_preferences_sidebar"); }},
    {.id = Cmd::Cascade, .text = "ids_menu_cascade", .state = any_window,
     .run = [](const Context&) { cascade(); }},
    {.id = Cmd::TileHorizontally, .text = "ids_menu_tile_horizontally", .state = any_window,
     .run = [](const Context&) { tile(true); }},
    {.id = Cmd::TileVertically, .text = "ids_menu_tile_vertically", .state = any_window,
     .run = [](const Context&) { tile(false); }},
    {.id = Cmd::FirstWindow, .count = kWindowCommands, .text = window_text, .state = window_state,
     .run = [](const Context& c) {
       if (QMdiSubWindow* window = window_of(c)) shell().activate(window->widget());
     }},
    {.id = Cmd::About, .text = "ids_menu_about",
     .run = [](const Context&) { ui::ask(&frame(), about_text(), ui::Ask::Plain); }},
};
// clang-format on

}  // namespace

std::span<const Command> frame_commands() {
  return kCommands;
}
