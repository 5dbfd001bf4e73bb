#include "ui/page_sheet.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QScrollBar>
#include <QSignalBlocker>
#include <QSpinBox>
#include <QStackedWidget>
#include <QStyleOptionTabWidgetFrame>
#include <QStylePainter>
#include <QTabBar>
#include <QVBoxLayout>
#include <algorithm>

#include "lintavo/lintavo.h"
#include "ui/color_button.h"
#include "ui/row_list.h"

namespace ui {
namespace {

// The frame under a tab bar. QTabWidget would draw this frame itself, but it shows another page without asking the page
// in front, which may refuse to be left.
class TabPane : public QWidget {
 public:
  explicit TabPane(QTabBar* tabs) : tabs_(tabs) {}

 private:
  void paintEvent(QPaintEvent*) override {
    QStyleOptionTabWidgetFrame frame;
    frame.initFrom(this);
    frame.lineWidth = style()->pixelMetric(QStyle::PM_DefaultFrameWidth, nullptr, this);
    frame.shape = tabs_->shape();
    frame.tabBarSize = tabs_->size();
    frame.tabBarRect = QRect(QPoint(0, -tabs_->height()), tabs_->size());
    frame.selectedTabRect = tabs_->tabRect(tabs_->currentIndex()).translated(0, -tabs_->height());
    QStylePainter(this).drawPrimitive(QStyle::PE_FrameTabWidget, frame);
  }
  QTabBar* tabs_;
};

QPushButton* named(QPushButton* button, const char* name) {
  button->setObjectName(name);
  return button;
}

}  // namespace

PageSheet* SheetPage::sheet() const {
  for (QWidget* up = parentWidget(); up; up = up->parentWidget())
    if (auto* found = qobject_cast<PageSheet*>(up)) return found;
  return nullptr;
}

PageSheet::PageSheet(const QString& title, Kind kind, QWidget* parent) : QDialog(parent), kind_(kind) {
  setWindowTitle(title);
  stack_ = new QStackedWidget;
  auto* const column = new QVBoxLayout(this);
  if (kind == Tabs) {
    tabs_ = new QTabBar;
    tabs_->setDrawBase(false);
    auto* const pane = new TabPane(tabs_);
    auto* const inside = new QVBoxLayout(pane);
    inside->setContentsMargins(4, 4, 4, 4);
    inside->addWidget(stack_);
    auto* const together = new QVBoxLayout;
    together->setSpacing(0);
    together->addWidget(tabs_);
    together->addWidget(pane, 1);
    column->addLayout(together, 1);
    connect(tabs_, &QTabBar::currentChanged, this, &PageSheet::select);
    connect(tabs_, &QTabBar::currentChanged, pane, qOverload<>(&QWidget::update));
  } else {
    auto* const row = new QHBoxLayout;
    if (kind == List) {
      list_ = new QListWidget;
      list_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
      spread_rows(list_);
      row->addWidget(list_);
      // The connection is queued, since the list sends this signal before it has selected the clicked row. If the page
      // in front refuses to be left, select() selects that page's row again. Without the queue, the click would undo
      // that.
      connect(list_, &QListWidget::currentRowChanged, this, &PageSheet::select, Qt::QueuedConnection);
    }
    auto* const side = new QVBoxLayout;
    heading_ = new QLabel;
    heading_->setContentsMargins(style()->pixelMetric(QStyle::PM_LayoutLeftMargin), 2, 0, 2);
    QFont bold = heading_->font();
    bold.setBold(true);
    heading_->setFont(bold);
    auto* const line = new QFrame;
    line->setFrameStyle(QFrame::HLine | QFrame::Sunken);
    side->addWidget(heading_);
    side->addWidget(line);
    side->addWidget(stack_, 1);
    row->addLayout(side, 1);
    column->addLayout(row, 1);
  }

  buttons_ = new QDialogButtonBox;
  if (kind == Wizard) {
    // A wizard's buttons always have the order Back, Next, Finish, Cancel. A QDialogButtonBox would order them as the
    // desktop does.
    auto* const row = new QHBoxLayout;
    row->addWidget(buttons_);
    row->addStretch(1);
    const auto button = [&](const char* name, const char* text) {
      auto* const made = named(new QPushButton(lintavo_string(text)), name);
      row->addWidget(made);
      return made;
    };
    back_ = button("back", "ids_wizard_back");
    next_ = button("next", "ids_wizard_next");
    finish_ = button("finish", "ids_wizard_finish");
    row->addSpacing(8);
    connect(button("cancel", "ids_cancel"), &QPushButton::clicked, this, &PageSheet::reject);
    connect(back_, &QPushButton::clicked, this, &PageSheet::go_back);
    connect(next_, &QPushButton::clicked, this, &PageSheet::go_next);
    connect(finish_, &QPushButton::clicked, this, &PageSheet::accept);
    column->addLayout(row);
  } else {
    auto* const ok = named(buttons_->addButton(QDialogButtonBox::Ok), "ok");
    auto* const cancel = named(buttons_->addButton(QDialogButtonBox::Cancel), "cancel");
    ok->setText(lintavo_string("ids_ok"));
    cancel->setText(lintavo_string("ids_cancel"));
    connect(buttons_, &QDialogButtonBox::accepted, this, &PageSheet::accept);
    connect(buttons_, &QDialogButtonBox::rejected, this, &PageSheet::reject);
    column->addWidget(buttons_);
  }
}

int PageSheet::add(const QString& title, SheetPage* page) {
  const QString shown = lintavo_string(title);
  auto* const place = new QWidget;
  auto* const column = new QVBoxLayout(place);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(page);
  // A page without a list or picture that could grow keeps its height and stands at the top.
  if (!(column->itemAt(0)->expandingDirections() & Qt::Vertical)) column->setAlignment(page, Qt::AlignTop);
  pages_.push_back({page, shown});
  stack_->addWidget(place);
  connect(page, &SheetPage::modified, this, [this] {
    if (apply_) apply_->setEnabled(true);
  });
  if (tabs_) {
    const QSignalBlocker quiet(tabs_);
    tabs_->addTab(shown);
  }
  if (list_) {
    const QSignalBlocker quiet(list_);
    list_->addItem(shown);
    list_->setFixedWidth(std::clamp(list_->sizeHintForColumn(0) + 2 * list_->frameWidth() + 16, 110, 276));
  }
  return count() - 1;
}

int PageSheet::run(int first) {
  if (pages_.empty()) return Rejected;
  // The Tab key follows the order in which controls were added to the window. So the buttons are added again, after the
  // pages.
  if (kind_ != Wizard) {
    buttons_->setParent(nullptr);
    layout()->addWidget(buttons_);
  }
  bring(std::clamp(first, 0, count() - 1));
  return exec();
}

int PageSheet::current() const {
  return pages_.empty() || !pages_[static_cast<size_t>(stack_->currentIndex())].shown ? -1 : stack_->currentIndex();
}

void PageSheet::select(int index) {
  if (index >= 0 && index != current()) show_page(index);
}

bool PageSheet::show_page(int index) {
  const int before = current();
  if (before != index && (before < 0 || page(before)->leave())) {
    bring(index);
    return true;
  }
  // The page in front stays. So the tabs and the list select it again, in place of the page that was clicked.
  const QSignalBlocker quiet_tabs(tabs_), quiet_list(list_);
  if (tabs_) tabs_->setCurrentIndex(before);
  if (list_) list_->setCurrentRow(before);
  return before == index;
}

void PageSheet::bring(int index) {
  Entry& entry = pages_[static_cast<size_t>(index)];
  if (!entry.shown) {
    entry.shown = true;
    entry.page->init();
    watch(entry.page);
  }
  {
    const QSignalBlocker quiet_tabs(tabs_), quiet_list(list_);
    if (tabs_) tabs_->setCurrentIndex(index);
    if (list_) list_->setCurrentRow(index);
  }
  if (heading_) heading_->setText(entry.title);
  stack_->setCurrentIndex(index);
  if (kind_ == Wizard) {
    const bool more = entry.page->next_page() >= 0 || index + 1 < count();
    set_buttons(Back | (more ? Next : Finish));
  }
  entry.page->activated();
}

void PageSheet::watch(SheetPage* page) {
  const auto wake = [page] { page->set_modified(); };
  for (QWidget* const control : page->findChildren<QWidget*>()) {
    if (auto* const button = qobject_cast<QAbstractButton*>(control))
      connect(button, &QAbstractButton::toggled, page, wake);
    if (auto* const colour = qobject_cast<CColorButton*>(control))
      connect(colour, &CColorButton::color_picked, page, wake);
    if (auto* const box = qobject_cast<QComboBox*>(control)) connect(box, &QComboBox::currentIndexChanged, page, wake);
    if (auto* const text = qobject_cast<QLineEdit*>(control)) connect(text, &QLineEdit::textChanged, page, wake);
    // A step in a spin box changes the text field inside it without a signal from that field.
    if (auto* const number = qobject_cast<QSpinBox*>(control)) connect(number, &QSpinBox::valueChanged, page, wake);
    if (auto* const slider = qobject_cast<QAbstractSlider*>(control); slider && !qobject_cast<QScrollBar*>(slider))
      connect(slider, &QAbstractSlider::valueChanged, page, wake);
  }
}

void PageSheet::set_buttons(int buttons) {
  if (kind_ != Wizard) return;
  const QWidget* const focus = focusWidget();
  back_->setEnabled((buttons & Back) && !path_.empty());
  next_->setEnabled(buttons & Next);
  finish_->setEnabled(buttons & Finish);
  QPushButton* const onward = next_->isEnabled() ? next_ : finish_;
  // When the button with the focus is disabled, the focus would go to Cancel, and so would the Enter key.
  if (focus && !focus->isEnabled() && onward->isEnabled()) onward->setFocus();
  onward->setDefault(true);
}

QPushButton* PageSheet::add_apply() {
  if (!apply_) {
    apply_ = named(buttons_->addButton(QDialogButtonBox::Apply), "apply");
    apply_->setText(lintavo_string("ids_apply"));
    apply_->setEnabled(false);
    connect(apply_, &QPushButton::clicked, this, [this] {
      if (apply_pages()) apply_->setEnabled(false);
    });
  }
  return apply_;
}

QPushButton* PageSheet::add_button(const char* name, const QString& text) {
  auto* const button = named(buttons_->addButton(text, QDialogButtonBox::ResetRole), name);
  button->setAutoDefault(false);
  return button;
}

bool PageSheet::apply_pages() {
  if (const int front = current(); front >= 0 && !page(front)->leave()) return false;
  for (int i = 0; i < count(); ++i) {
    if (!pages_[static_cast<size_t>(i)].shown || page(i)->apply()) continue;
    if (i != current()) bring(i);  // the user must see what is wrong
    return false;
  }
  return true;
}

void PageSheet::reject() {
  if (std::ranges::all_of(pages_, [](const Entry& entry) { return entry.page->cancel(); })) QDialog::reject();
}

void PageSheet::accept() {
  if (apply_pages()) done(kind_ == Wizard ? kFinished : static_cast<int>(Accepted));
}

void PageSheet::go_next() {
  const int from = current();
  if (from < 0 || !page(from)->leave()) return;
  const int wanted = page(from)->next_page(), to = wanted < 0 ? from + 1 : wanted;
  if (to >= count()) return;
  path_.push_back(from);
  bring(to);
}

void PageSheet::go_back() {
  if (path_.empty() || !page(current())->leave()) return;
  const int to = path_.back();
  path_.pop_back();
  bring(to);
}

}  // namespace ui
