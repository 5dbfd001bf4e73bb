#include "ui/dock_pane.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QMainWindow>
#include <QMenu>
#include <QStyleOptionToolButton>
#include <QStylePainter>
#include <QToolBar>
#include <QToolButton>
#include <algorithm>
#include <functional>

#include "lintavo/lintavo.h"
#include "ui/icons.h"

namespace ui {
namespace {

// A button at an edge of the main window, which opens and closes a pane. At the left or right edge its text runs
// upwards.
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

bool is_side(Qt::DockWidgetArea area) {
  return area == Qt::LeftDockWidgetArea || area == Qt::RightDockWidgetArea;
}

// The inner edge of a pane that hides automatically. While such a pane is open, it covers a part of the window's
// content, and the user drags this edge to resize the pane.
class InnerEdge : public QWidget {
 public:
  InnerEdge(QWidget* pane, bool side, std::function<void(QPoint)> drag) : QWidget(pane), drag_(std::move(drag)) {
    setCursor(side ? Qt::SplitHCursor : Qt::SplitVCursor);
  }

 protected:
  void mouseMoveEvent(QMouseEvent* event) override { drag_(event->globalPosition().toPoint()); }

 private:
  const std::function<void(QPoint)> drag_;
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
  setAutoFillBackground(true);
  connect(this, &QDockWidget::visibilityChanged, this, [this](bool seen) {
    if (seen_ == seen) return;
    seen_ = seen;
    if (edge_button_) edge_button_->setChecked(seen);
    emit seen_changed(seen);
  });
  // If the user puts a floating pane back among other tabs, its tab must be the one in front. This call is queued,
  // because the pane must have its place first.
  connect(
      this, &QDockWidget::topLevelChanged, this,
      [this](bool floating) {
        if (!floating) raise();
      },
      Qt::QueuedConnection);
  connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) { left_for(now); });
  if (auto* const main = qobject_cast<QMainWindow*>(parent)) {
    connect(main, &QMainWindow::tabifiedDockWidgetActivated, this, [this] {
      if (!seen_) give_up_focus();  // otherwise a pane behind another tab would keep the focus
    });
  }
}

// Stops listening to changes of the focus, since the focus changes once more while the content is deleted.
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
  // A user who opens a menu, a dialog or a floating pane has not left this pane.
  if (now->window() == window() && !QApplication::activePopupWidget()) hide();
}

// Moves the focus from this pane to the main window's middle. If it stayed in a hidden pane, the Delete key would
// remove a layer there, and not the selected measurement.
void DockPane::give_up_focus() {
  auto* const main = qobject_cast<QMainWindow*>(parentWidget());
  if (main && isAncestorOf(QApplication::focusWidget())) main->centralWidget()->setFocus();
}

void DockPane::setVisible(bool visible) {
  auto* const main = qobject_cast<QMainWindow*>(parentWidget());
  if (!visible) give_up_focus();  // otherwise Qt would give the focus to the next pane
  if (!edge_button_ || !main || visible != isHidden()) return QDockWidget::setVisible(visible);
  if (visible) {
    main->removeDockWidget(this);  // the main window must not lay the pane out while it is open
    main->centralWidget()->installEventFilter(this);
    lie_over_middle();
    return QDockWidget::setVisible(true);
  }
  QDockWidget::setVisible(false);
  main->centralWidget()->removeEventFilter(this);
  if (main->dockWidgetArea(this) == Qt::NoDockWidgetArea) main->addDockWidget(edge_, this);
}

void DockPane::lie_over_middle() {
  constexpr int kLeast = 80, kEdge = 4;
  const QRect middle = static_cast<QMainWindow*>(parentWidget())->centralWidget()->geometry();
  const bool side = is_side(edge_);
  const int room = side ? middle.width() : middle.height();
  const int depth = std::min(std::max(depth_ ? depth_ : room / 3, kLeast), room);
  QRect place = middle, inner = QRect(QPoint(), side ? QSize(kEdge, middle.height()) : QSize(middle.width(), kEdge));
  if (edge_ == Qt::LeftDockWidgetArea) place.setWidth(depth);
  if (edge_ == Qt::RightDockWidgetArea) place.setLeft(middle.right() + 1 - depth);
  if (edge_ == Qt::TopDockWidgetArea) place.setHeight(depth);
  if (edge_ == Qt::BottomDockWidgetArea) place.setTop(middle.bottom() + 1 - depth);
  setGeometry(place);
  if (edge_ == Qt::LeftDockWidgetArea) inner.moveRight(place.width() - 1);
  if (edge_ == Qt::TopDockWidgetArea) inner.moveBottom(place.height() - 1);
  inner_edge_->setGeometry(inner);
  inner_edge_->show();
  inner_edge_->raise();
  const int line = fontMetrics().height();  // about the width of the title's own button, for which the pin leaves room
  pin_->setGeometry(place.width() - 2 * line - 6, 1, line + 2, line + 2);
  pin_->show();
}

bool DockPane::eventFilter(QObject* object, QEvent* event) {
  if (event->type() == QEvent::Resize || event->type() == QEvent::Move) lie_over_middle();
  return QDockWidget::eventFilter(object, event);
}

void DockPane::set_auto_hide(bool on) {
  auto* const main = qobject_cast<QMainWindow*>(parentWidget());
  if (on == auto_hide() || !main) return;
  if (on) {
    setFloating(false);
    Qt::DockWidgetArea area = main->dockWidgetArea(this);
    if (area == Qt::NoDockWidgetArea) area = Qt::LeftDockWidgetArea;
    edge_ = area;
    QToolBar* const bar = edge_bar(*main, area);
    edge_button_ = new QAction(windowTitle(), this);
    edge_button_->setCheckable(true);
    connect(edge_button_, &QAction::triggered, this, [this](bool open) { open ? reveal() : hide(); });
    edge_place_ = bar->addWidget(new EdgeButton(edge_button_, is_side(area)));
    inner_edge_ = new InnerEdge(this, is_side(area), [this](QPoint to) {
      const QRect seen(mapToGlobal(QPoint()), size());
      depth_ = edge_ == Qt::LeftDockWidgetArea    ? to.x() - seen.left()
               : edge_ == Qt::RightDockWidgetArea ? seen.right() - to.x()
               : edge_ == Qt::TopDockWidgetArea   ? to.y() - seen.top()
                                                  : seen.bottom() - to.y();
      lie_over_middle();
    });
    auto* const pin = new QToolButton(this);
    pin->setObjectName("pin");
    pin->setIcon(icon("pin"));
    pin->setToolTip(lintavo_string("ids_pane_keep"));
    pin->setAutoRaise(true);
    pin->setFocusPolicy(Qt::NoFocus);
    connect(
        // The call is queued, since it deletes the pin, which is still handling the click.
        pin, &QToolButton::clicked, this, [this] { set_auto_hide(false); }, Qt::QueuedConnection);
    pin_ = pin;
    setFeatures(DockWidgetClosable);
    bar->show();
    hide();
  } else {
    hide();  // calls setVisible(false), which puts an open pane back into the main window's layout
    setFeatures(DockWidgetClosable | DockWidgetMovable | DockWidgetFloatable);
    delete std::exchange(inner_edge_, nullptr);
    delete std::exchange(pin_, nullptr);
    auto* const bar = qobject_cast<QToolBar*>(edge_place_->parent());
    delete std::exchange(edge_place_, nullptr);  // also deletes the button that shows the action edge_button_
    delete std::exchange(edge_button_, nullptr);
    if (bar) bar->setVisible(!bar->actions().isEmpty());
    for (auto* const pane : main->findChildren<DockPane*>()) {  // the pane joins another pane at this edge as a tab
      if (pane == this || pane->isHidden() || pane->isFloating() || main->dockWidgetArea(pane) != edge_) continue;
      main->tabifyDockWidget(pane, this);
      break;
    }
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

void add_pane_entries(QMenu& menu, const QWidget* inside) {
  for (QWidget* w = inside->parentWidget(); w; w = w->parentWidget()) {
    if (auto* const pane = qobject_cast<DockPane*>(w)) {
      menu.addSeparator();
      pane->add_pane_entries(menu);
      menu.addSeparator();
    }
  }
}

void DockPane::contextMenuEvent(QContextMenuEvent* event) {
  QMenu menu(this);
  add_pane_entries(menu);
  menu.exec(event->globalPos());
}

}  // namespace ui
