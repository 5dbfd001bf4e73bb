// One action for each command: finds the row that runs, keeps states, texts and shortcuts.
#pragma once
#include <QAction>
#include <QMenu>
#include <QMenuBar>
#include <QObject>
#include <functional>
#include <map>
#include <span>
#include <utility>
#include <vector>

#include "app/base/shell.h"
#include "app/menu_layout.h"

class CommandRouter : public QObject {
  Q_OBJECT
 public:
  struct Active {
    Where where = NoWindow;
    CScopeView* view = nullptr;
  };
  // `active` tells the window that commands go to.
  CommandRouter(QWidget* window, std::span<const Module* const> modules, std::function<Active()> active);

  void add(std::span<const Command>);  // the main frame's own rows
  void fill(QMenuBar*, Modes);
  QAction* tool_action(Cmd);  // for tool bars: greyed and checked as the state changes; null: no such command
  bool known(Cmd) const;

  void run(Cmd);  // asks the state itself; a command that may not run does nothing
  State state(Cmd) const;
  QString text(Cmd) const;  // as it reads now; with "&"
  void refresh();           // tool bars, soon; many calls are one refresh

 private:
  struct Match {
    const Command* command = nullptr;
    State state = State::Disabled;
    Context context;

    QString text() const;
  };
  Match match(Cmd) const;
  const Command* first(Cmd) const;
  QAction* menu_action(Cmd);
  void open_menu(QMenu*);
  void close_menu(QMenu*);
  void refresh_now();
  bool eventFilter(QObject*, QEvent*) override;

  QWidget* window_;
  std::vector<std::span<const Command>> rows_;
  std::function<Active()> active_;
  std::map<Cmd, QAction*> menu_actions_, tool_actions_;
  std::pair<int, quint64> released_;  // the last function key, and when
  bool waiting_ = false;
};
