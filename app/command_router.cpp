#include "app/command_router.h"

#include <QRegularExpression>
#include <QTimer>

#include "lintavo/lintavo.h"
#include "ui/icons.h"

namespace {

QString key_or_text(const char* text) {
  return QString(text).startsWith("ids_") ? lintavo_string(text) : QString(text);
}

// "&Open...\tCtrl+O"
QString label_of(const QString& text) {
  return text.section('\t', 0, 0);
}
QKeySequence shortcut_of(const QString& text) {
  return QKeySequence(text.section('\t', 1, 1), QKeySequence::PortableText);
}

}  // namespace

CommandRouter::CommandRouter(QWidget* window, std::span<const Module* const> modules, std::function<Active()> active)
    : QObject(window), window_(window), active_(std::move(active)) {
  for (const Module* module : modules) rows_.push_back(module->commands);
}

void CommandRouter::add(std::span<const Command> rows) {
  rows_.push_back(rows);
}

const Command* CommandRouter::first(int number) const {
  for (const auto& rows : rows_) {
    for (const Command& row : rows) {
      if (number >= row.first && number <= row.last) return &row;
    }
  }
  return nullptr;
}

bool CommandRouter::known(int number) const {
  return first(number) != nullptr;
}

CommandRouter::Match CommandRouter::match(int number) const {
  const Active active = active_();
  Match found;
  found.context = {number, active.frame, active.view};
  for (const auto& rows : rows_) {
    for (const Command& row : rows) {
      if (number < row.first || number > row.last) continue;
      if (!found.command) found.command = &row;  // for its text
      if (!(row.where & active.where)) continue;
      const State state = row.state ? row.state(found.context) : State::Enabled;
      if (state == State::Pass) continue;
      found.command = &row;
      found.state = state;
      return found;
    }
  }
  return found;
}

State CommandRouter::state(int number) const {
  return match(number).state;
}

QString CommandRouter::text(int number) const {
  const Match found = match(number);
  if (!found.command) return {};
  return label_of(found.command->live_text ? found.command->live_text(found.context)
                                           : key_or_text(found.command->text));
}

void CommandRouter::run(int number) {
  const Match found = match(number);
  if (!found.command || found.state == State::Disabled) return;
  found.command->run(found.context);
  refresh();
}

QAction* CommandRouter::menu_action(int number) {
  QAction*& action = menu_actions_[number];
  if (action) return action;
  const Command* row = first(number);
  const QString text = row->text ? key_or_text(row->text) : QString();
  action = new QAction(label_of(text), this);
  action->setObjectName(QString("id%1").arg(number));
  action->setMenuRole(QAction::NoRole);
  if (row->icon) action->setIcon(ui::icon(row->icon));
  if (const QKeySequence keys = shortcut_of(text); !keys.isEmpty()) {
    action->setShortcut(keys);
    // Captures in every window of the program, with floating panes and dialogs in front too.
    action->setShortcutContext(number == 30835 ? Qt::ApplicationShortcut : Qt::WindowShortcut);
    window_->addAction(action);  // works while the menu bar is hidden
  }
  connect(action, &QAction::triggered, this, [this, number] { run(number); });
  return action;
}

void CommandRouter::fill(QMenuBar* bar, Mode mode) {
  std::vector<QMenu*> path;  // the open popup of each depth
  std::vector<QMenu*> all;
  bool line = false;  // a separator of an entry that does not show goes to the next one
  for (const MenuRow& row : menu_layout()) {
    if (!(row.mode & mode)) continue;
    path.resize(std::min<size_t>(path.size(), row.depth));
    QMenu* const parent = path.empty() ? nullptr : path.back();
    if (row.depth <= 1 && !row.number && !parent) line = false;
    line = line || row.separator;
    if (!row.number) {
      auto* menu = new QMenu(key_or_text(row.popup), bar);
      if (parent) {
        if (line && !parent->isEmpty()) parent->addSeparator();
        line = false;
        parent->addMenu(menu);
      } else {
        bar->addMenu(menu);
      }
      connect(menu, &QMenu::aboutToShow, this, [this, menu] { open_menu(menu); });
      connect(menu, &QMenu::aboutToHide, this, [this, menu] { close_menu(menu); });
      path.push_back(menu);
      all.push_back(menu);
      continue;
    }
    for (int number = row.number; number <= std::max(row.number, row.last); ++number) {
      if (!known(number)) continue;
      if (line && !parent->isEmpty()) parent->addSeparator();
      line = false;
      parent->addAction(menu_action(number));
    }
  }
  // Popups without entries go, the inner ones first.
  for (auto menu = all.rbegin(); menu != all.rend(); ++menu) {
    if ((*menu)->isEmpty()) delete *menu;
  }
}

void CommandRouter::open_menu(QMenu* menu) {
  bool seen = false;  // an entry since the last separator
  QAction* line = nullptr;
  for (QAction* action : menu->actions()) {
    if (action->isSeparator()) {
      action->setVisible(false);
      if (seen) line = action;
      seen = false;
      continue;
    }
    if (!action->menu()) {
      const int number = action->objectName().mid(2).toInt();
      const Match found = match(number);
      const QString text = this->text(number);
      action->setVisible(!text.isEmpty());
      action->setText(text);
      action->setEnabled(found.state != State::Disabled);
      action->setCheckable(found.state == State::Checked);
      action->setChecked(found.state == State::Checked);
    }
    if (action->isVisible()) {
      if (line) line->setVisible(true);
      line = nullptr;
      seen = true;
    }
  }
}

void CommandRouter::close_menu(QMenu* menu) {
  // Later: the choice itself arrives after the menu has gone.
  QTimer::singleShot(0, menu, [menu] {
    for (QAction* action : menu->actions()) {
      if (!action->menu()) action->setEnabled(true);  // a grey entry's shortcut would be dead; run() asks the state
    }
  });
}

QAction* CommandRouter::tool_action(int number) {
  if (!known(number)) return nullptr;
  QAction*& action = tool_actions_[number];
  if (action) return action;
  const Command* row = first(number);
  const QString text = key_or_text(row->text);
  QString label = label_of(text).remove("...");
  label.remove(QRegularExpression("&(?!&)"));
  action = new QAction(row->icon ? ui::icon(row->icon) : QIcon(), label, this);
  const QKeySequence keys = shortcut_of(text);
  action->setToolTip(keys.isEmpty() ? label : QString("%1 (%2)").arg(label, keys.toString(QKeySequence::NativeText)));
  action->setObjectName(QString("tool%1").arg(number));
  connect(action, &QAction::triggered, this, [this, number] { run(number); });
  return action;
}

void CommandRouter::refresh() {
  if (waiting_) return;
  waiting_ = true;
  QTimer::singleShot(0, this, &CommandRouter::refresh_now);
}

void CommandRouter::refresh_now() {
  waiting_ = false;
  for (const auto& [number, action] : tool_actions_) {
    const State state = match(number).state;
    action->setEnabled(state != State::Disabled);
    action->setCheckable(state == State::Checked);
    action->setChecked(state == State::Checked);
  }
}
