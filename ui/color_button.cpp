#include "ui/color_button.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QScreen>
#include <QStyleOptionButton>
#include <QStylePainter>
#include <QToolButton>
#include <QVBoxLayout>
#include <algorithm>
#include <functional>
#include <iterator>

#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/theme.h"

namespace ui {
namespace {

constexpr ColorRef rgb(uint32_t hex) {
  return make_color(hex >> 16 & 0xFF, hex >> 8 & 0xFF, hex & 0xFF);
}

constexpr ColorRef kPalette[] = {
    rgb(0x000000), rgb(0x202020), rgb(0x404040), rgb(0x606060), rgb(0x808080),  // greys
    rgb(0x9F9F9F), rgb(0xC0C0C0), rgb(0xD8D8D8), rgb(0xECECEC), rgb(0xFFFFFF),  // light greys and white
    rgb(0xFF0000), rgb(0xFF8000), rgb(0xFFFF00), rgb(0x80FF00), rgb(0x00FF00),  // full colours
    rgb(0x00FFFF), rgb(0x0080FF), rgb(0x0000FF), rgb(0x8000FF), rgb(0xFF00FF),  // more full colours
    rgb(0x800000), rgb(0x804000), rgb(0x808000), rgb(0x408000), rgb(0x008000),  // dark colours
    rgb(0x008080), rgb(0x004080), rgb(0x000080), rgb(0x400080), rgb(0x800080),  // more dark colours
    rgb(0xFF9999), rgb(0xFFCC99), rgb(0xFFFF99), rgb(0xCCFF99), rgb(0x99FF99),  // light colours
    rgb(0x99FFFF), rgb(0x99CCFF), rgb(0x9999FF), rgb(0xCC99FF), rgb(0xFF99FF),  // more light colours
};
constexpr int kColors = static_cast<int>(std::size(kPalette));
constexpr int kCell = 22;

// The palette as a single control: a click or Return picks a colour, and the arrow keys move the selection.
class ColorGrid : public QWidget {
 public:
  ColorGrid(int columns, ColorRef now, std::function<void(ColorRef)> pick, QWidget* parent)
      : QWidget(parent), columns_(std::clamp(columns, 1, kColors)), pick_(std::move(pick)) {
    const auto* const found = std::find(std::begin(kPalette), std::end(kPalette), now);
    chosen_ = found == std::end(kPalette) ? -1 : static_cast<int>(found - kPalette);
    at_ = std::max(chosen_, 0);
    setFixedSize(columns_ * kCell, (kColors + columns_ - 1) / columns_ * kCell);
    setMouseTracking(true);
    setFocusPolicy(Qt::StrongFocus);
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    for (int i = 0; i < kColors; ++i) {
      const QRect cell(i % columns_ * kCell, i / columns_ * kCell, kCell, kCell);
      if (i == at_ || i == chosen_) {
        painter.setPen(palette().color(QPalette::Highlight));
        painter.setBrush(i == at_ ? palette().highlight() : QBrush(Qt::NoBrush));
        painter.drawRect(cell.adjusted(0, 0, -1, -1));
      }
      painter.setPen(palette().color(QPalette::Mid));
      painter.setBrush(to_qcolor(kPalette[i]));
      painter.drawRect(cell.adjusted(3, 3, -4, -4));
    }
  }
  void mouseMoveEvent(QMouseEvent* event) override { move_to(cell_at(event->position().toPoint())); }
  void mouseReleaseEvent(QMouseEvent* event) override {
    if (const int i = cell_at(event->position().toPoint()); i >= 0 && event->button() == Qt::LeftButton)
      pick_(kPalette[i]);
  }
  void keyPressEvent(QKeyEvent* event) override {
    switch (event->key()) {
      case Qt::Key_Left:
        return move_to(at_ - 1);
      case Qt::Key_Right:
        return move_to(at_ + 1);
      case Qt::Key_Up:
        return move_to(at_ - columns_);
      case Qt::Key_Down:
        return move_to(at_ + columns_);
      case Qt::Key_Return:
      case Qt::Key_Enter:
      case Qt::Key_Space:
        return pick_(kPalette[at_]);
      default:
        QWidget::keyPressEvent(event);
    }
  }

 private:
  int cell_at(QPoint p) const {
    const int i = p.y() / kCell * columns_ + p.x() / kCell;
    return rect().contains(p) && i < kColors ? i : -1;
  }
  void move_to(int i) {
    if (i < 0 || i >= kColors) return;
    at_ = i;
    update();
  }
  const int columns_;
  const std::function<void(ColorRef)> pick_;
  int chosen_, at_;
};

QIcon swatch(ColorRef color) {
  QPixmap pixmap(16, 16);
  pixmap.fill(Qt::transparent);
  QPainter painter(&pixmap);
  painter.setPen(Qt::gray);
  painter.setBrush(to_qcolor(color));
  painter.drawRect(0, 0, 15, 15);
  return QIcon(pixmap);
}

}  // namespace

CColorButton::CColorButton(ColorRef automatic, int columns, QWidget* parent)
    : QPushButton(parent), automatic_(automatic), columns_(columns) {
  setAutoDefault(false);
  connect(this, &QPushButton::clicked, this, &CColorButton::open_menu);
}

void CColorButton::set_color(ColorRef color) {
  color_ = color == automatic_ ? kAutomaticColor : color;
  update();
}

QSize CColorButton::sizeHint() const {
  QStyleOptionButton option;
  initStyleOption(&option);
  const int text = fontMetrics().horizontalAdvance(lintavo_string("ids_default"));
  return style()->sizeFromContents(QStyle::CT_PushButton, &option, QSize(text + 28, fontMetrics().height()), this);
}

void CColorButton::paintEvent(QPaintEvent*) {
  QStylePainter painter(this);
  QStyleOptionButton option;
  initStyleOption(&option);
  option.text.clear();
  painter.drawControl(QStyle::CE_PushButton, option);

  const QRect inside = style()->subElementRect(QStyle::SE_PushButtonContents, &option, this).adjusted(1, 2, -1, -2);
  QRect field = inside, arrow = inside;
  arrow.setLeft(inside.right() - 10);
  field.setRight(arrow.left() - 4);
  const QColor color = to_qcolor(chosen());
  painter.setPen(palette().color(QPalette::Mid));
  painter.setBrush(isEnabled() ? QBrush(color) : QBrush(Qt::NoBrush));
  painter.drawRect(field.adjusted(0, 0, -1, -1));
  if (color_ == kAutomaticColor && isEnabled()) {
    // These weights are used in place of qGray, which would count pure green as dark.
    const double brightness = 0.3 * color.red() + 0.59 * color.green() + 0.11 * color.blue();
    painter.setPen(brightness > 140 ? Qt::black : Qt::white);
    painter.drawText(field, Qt::AlignCenter, lintavo_string("ids_default"));
  }
  option.rect = QRect(arrow.center() - QPoint(4, 4), QSize(9, 9));
  painter.drawPrimitive(QStyle::PE_IndicatorArrowDown, option);
}

void CColorButton::pick(ColorRef color) {
  set_color(color);
  emit color_picked(color_);
}

void CColorButton::open_menu() {
  auto* const menu = new QFrame(this, Qt::Popup);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  menu->setFrameStyle(QFrame::StyledPanel | QFrame::Raised);
  auto* const column = new QVBoxLayout(menu);
  column->setContentsMargins(6, 6, 6, 6);
  column->setSpacing(4);
  const auto choose = [this, menu](ColorRef color) {
    menu->close();
    pick(color);
  };
  const auto entry = [&](const char* text) {
    auto* const button = new QToolButton(menu);
    button->setObjectName(text);
    button->setText(lintavo_string(text));
    button->setAutoRaise(true);
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    button->setFocusPolicy(Qt::StrongFocus);
    column->addWidget(button);
    return button;
  };
  QToolButton* const automatic = entry("ids_default");
  automatic->setIcon(swatch(automatic_));
  connect(automatic, &QToolButton::clicked, this, [choose] { choose(kAutomaticColor); });
  auto* const grid = new ColorGrid(columns_, chosen(), choose, menu);
  grid->setObjectName("palette");
  column->addWidget(grid, 0, Qt::AlignHCenter);
  connect(entry("ids_colorbutton_other"), &QToolButton::clicked, this, [this, menu] {
    menu->close();
    if (on_other) return on_other();
    const QPointer<CColorButton> alive(this);
    const auto color = choose_color(this, chosen());
    if (alive && color) pick(*color);
  });

  menu->adjustSize();
  QPoint place = mapToGlobal(QPoint(0, height()));
  if (const QScreen* const on = screen()) {
    const QRect free = on->availableGeometry();
    if (place.y() + menu->height() > free.bottom()) place.setY(mapToGlobal(QPoint(0, 0)).y() - menu->height());
    place.setX(std::clamp(place.x(), free.left(), std::max(free.left(), free.right() - menu->width())));
  }
  menu->move(place);
  menu->show();
  grid->setFocus();
}

}  // namespace ui
