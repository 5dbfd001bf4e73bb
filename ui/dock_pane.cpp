#include "ui/dock_pane.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QMainWindow>
#include <QMenu>
#include <QStyleOptionToolButton>
#include <QStylePainter>
#include <QToolBar>
#include <QToolButton>

#include "lintavo/lintavo.h"

namespace ui {
namespace {

// A tool button that reads along the left or right edge.
class EdgeButton : public QToolButton {
 public:
  EdgeButton(QAction* action, bool upright) : upright_(upright) {
    setDefaultAction(action);
    setAutoRaise(true);
    setToolButtonStyle(Qt::ToolButtonTextOnly);
  }
  QSize sizeHint() const override {
    const QSize flat = QToolButton::sizeHint();
    return upright_ ? flat.transposed() : flat;
  }
  QSize minimumSizeHint() const override { return sizeHint(); }

 protected:
  void paintEvent(QPaintEvent* event) override {
    if (!upright_) return QToolButton::paintEvent(event);
    QStylePainter painter(this);
    QStyleOptionToolButton option;
    initStyleOption(&option);
    painter.translate(0, height());
    painter.rotate(-90);
    option.rect = QRect(0, 0, height(), width());
    painter.drawComplexControl(QStyle::CC_ToolButton, option);
  }

 private:
  const bool upright_;
};

QToolBar* edge_bar(QMainWindow& window, Qt::DockWidgetArea area) {
  const Qt::ToolBarArea place = area == Qt::RightDockWidgetArea    ? Qt::RightToolBarArea
                                : area == Qt::TopDockWidgetArea    ? Qt::TopToolBarArea
                                : area == Qt::BottomDockWidgetArea ? Qt::BottomToolBarArea
                                                                   : Qt::LeftToolBarArea;
  const QString name = QStringLiteral("edge%1").arg(static_cast<int>(place));
  if (auto* bar = window.findChild<QToolBar*>(name, Qt::FindDirectChildrenOnly)) return bar;
  auto* const bar = new QToolBar(&window);
  bar->setObjectName(name);
  bar->setMovable(false);
  bar->toggleViewAction()->setVisible(false);
  window.addToolBar(place, bar);
  return bar;
}

}  // namespace

DockPane::DockPane(int id, const QString& title, QWidget* parent) : QDockWidget(title, parent), id_(id) {
  setObjectName(QStringLiteral("dock%1").arg(id));
  connect(this, &QDockWidget::visibilityChanged, this, [this](bool seen) {
    if (seen_ == seen) return;
    seen_ = seen;
    if (edge_button_) edge_button_->setChecked(seen);
    emit seen_changed(seen);
  });
  connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) { left_for(now); });
}

// While the content goes, the focus changes once more.
DockPane::~DockPane() {
  disconnect(qApp, nullptr, this, nullptr);
}

void DockPane::reveal() {
  show();
  raise();
  if (edge_button_ && widget()) widget()->setFocus();
}

void DockPane::left_for(QWidget* now) {
  if (!edge_button_ || !seen_ || !now || now == this || isAncestorOf(now)) return;
  // A menu, a dialog or a floating pane is no farewell.
  if (now->window() == window() && !QApplication::activePopupWidget()) hide();
}

void DockPane::set_auto_hide(bool on) {
  auto* const main = qobject_cast<QMainWindow*>(parentWidget());
  if (on == auto_hide() || !main) return;
  if (on) {
    setFloating(false);
    Qt::DockWidgetArea area = main->dockWidgetArea(this);
    if (area == Qt::NoDockWidgetArea) area = Qt::LeftDockWidgetArea;
    const bool upright = area == Qt::LeftDockWidgetArea || area == Qt::RightDockWidgetArea;
    QToolBar* const bar = edge_bar(*main, area);
    edge_button_ = new QAction(windowTitle(), this);
    edge_button_->setCheckable(true);
    connect(edge_button_, &QAction::triggered, this, [this](bool open) { open ? reveal() : hide(); });
    edge_place_ = bar->addWidget(new EdgeButton(edge_button_, upright));
    bar->show();
    hide();
  } else {
    auto* const bar = qobject_cast<QToolBar*>(edge_place_->parent());
    delete std::exchange(edge_place_, nullptr);  // with its button
    delete std::exchange(edge_button_, nullptr);
    if (bar) bar->setVisible(!bar->actions().isEmpty());
    reveal();
  }
}

void DockPane::add_pane_entries(QMenu& menu) {
  const auto entry = [&](const char* text, bool checked, auto run) {
    QAction* const action = menu.addAction(lintavo_string(text));
    action->setCheckable(true);
    action->setChecked(checked);
    connect(action, &QAction::triggered, this, run);
  };
  entry("ids_pane_floating", isFloating(), [this] {
    set_auto_hide(false);
    setFloating(true);
  });
  entry("ids_pane_docking", !isFloating() && !auto_hide(), [this] {
    set_auto_hide(false);
    setFloating(false);
  });
  entry("ids_pane_autohide", auto_hide(), [this] { set_auto_hide(!auto_hide()); });
  connect(menu.addAction(lintavo_string("ids_pane_hide")), &QAction::triggered, this, &QWidget::hide);
}

void DockPane::contextMenuEvent(QContextMenuEvent* event) {
  QMenu menu(this);
  add_pane_entries(menu);
  menu.exec(event->globalPos());
}

}  // namespace ui
