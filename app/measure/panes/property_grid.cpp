#include "app/measure/panes/property_grid.h"

#include <QApplication>
#include <QComboBox>
#include <QHeaderView>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QSignalBlocker>
#include <QSpinBox>
#include <QStyledItemDelegate>
#include <QTimer>
#include <algorithm>
#include <limits>

#include "app/measure/panes/font_choice.h"
#include "lintavo/lintavo.h"
#include "platform/math.h"
#include "ui/ask.h"
#include "ui/color_button.h"
#include "ui/form.h"
#include "ui/row_list.h"
#include "ui/theme.h"

namespace measure {
namespace {

constexpr int kButtonWidth = 24, kRowPadding = 8;
constexpr QSize kSample(110, 16);
// The role under which a row stores its item's value, if that is a number. Pen styles and arrow heads are shown as
// samples without text, so only a change of this number makes the grid paint them again.
constexpr int kNumberRole = Qt::UserRole;

QString text_of(const GridItem& item) {
  switch (item.kind) {
    case GridItem::Text:
    case GridItem::Button:
      return std::get<QString>(item.value);
    case GridItem::Number:
      return QString::number(item.number());
    case GridItem::Flag:
      return lintavo_string(item.number() ? "ids_true" : "ids_false");
    case GridItem::List:
      return item.options.value(item.number());
    case GridItem::Colour:
      return static_cast<ColorRef>(item.number()) == item.automatic
                 ? lintavo_string("ids_default")
                 : ui::to_qcolor(static_cast<ColorRef>(item.number())).name().toUpper();
    case GridItem::Font: {
      const LogFont& font = std::get<LogFont>(item.value);
      return QString("%1, %2").arg(font.face).arg(round_int(std::abs(font.height)));
    }
    case GridItem::PenStyle:
    case GridItem::ArrowHead:
      break;
  }
  return {};
}

void draw_pen_style_sample(QPainter& painter, const QRect& place, const QColor& line, LineStyle style) {
  painter.setPen(QPen(line, 1, to_qt(style), Qt::FlatCap));
  const int y = place.center().y();
  painter.drawLine(place.left(), y, place.right() - 4, y);
}

void draw_arrow_sample(QPainter& painter, const QRect& place, const QColor& line, LineEnd head) {
  const QPoint tip(place.right() - 4, place.center().y());
  const QPoint barbs[] = {tip + QPoint(-16, -4), tip, tip + QPoint(-16, 4)};
  painter.setPen(QPen(line, 1));
  painter.drawLine(QPoint(place.left(), tip.y()), tip);
  painter.setRenderHint(QPainter::Antialiasing);
  if (head == kEndOpen || head == kEndBarOpen) painter.drawPolyline(barbs, 3);
  if (head == kEndSolid || head == kEndBarSolid) {
    painter.setBrush(line);
    painter.drawPolygon(barbs, 3);
  }
  painter.setRenderHint(QPainter::Antialiasing, false);
  if (head >= kEndBar) painter.drawLine(tip - QPoint(0, 4), tip + QPoint(0, 4));
}

void draw_sample(QPainter& painter, const QRect& place, const QColor& line, const GridItem& item, int value) {
  if (item.kind == GridItem::PenStyle) {
    draw_pen_style_sample(painter, place, line, LineStyle{value});
  } else {
    draw_arrow_sample(painter, place, line, LineEnd{value + item.first_head});
  }
}

QIcon sample_icon(const QWidget& widget, const GridItem& item, int value) {
  QIcon icon;
  for (const auto& [mode, role] :
       {std::pair(QIcon::Normal, QPalette::Text), std::pair(QIcon::Selected, QPalette::HighlightedText)}) {
    QPixmap sample(kSample * widget.devicePixelRatioF());
    sample.setDevicePixelRatio(widget.devicePixelRatioF());
    sample.fill(Qt::transparent);
    QPainter painter(&sample);
    draw_sample(painter, QRect(QPoint(), kSample), widget.palette().color(role), item, value);
    icon.addPixmap(sample, mode);
  }
  return icon;
}

}  // namespace

class GridDelegate final : public QStyledItemDelegate {
 public:
  explicit GridDelegate(PropertyGrid* grid) : QStyledItemDelegate(grid), grid_(*grid) {}

  QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    return {QStyledItemDelegate::sizeHint(option, index).width(), option.fontMetrics.height() + kRowPadding};
  }

  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    const GridItem* const item = index.column() == 1 ? grid_.item_at(index) : nullptr;
    QStyleOptionViewItem cell = option;
    if (item && item->kind == GridItem::Colour) cell.rect.setLeft(cell.rect.left() + 30);
    if (item && (item->kind == GridItem::Button || item->kind == GridItem::Font))
      cell.rect.setRight(cell.rect.right() - kButtonWidth);
    if (cell.rect != option.rect && option.state & QStyle::State_Selected)
      painter->fillRect(option.rect, option.palette.highlight());
    QStyledItemDelegate::paint(painter, cell, index);
    if (!item) return;
    const QColor text =
        option.palette.color(option.state & QStyle::State_Selected ? QPalette::HighlightedText : QPalette::Text);
    painter->save();
    if (item->kind == GridItem::PenStyle || item->kind == GridItem::ArrowHead) {
      QRect place = option.rect.adjusted(4, 2, -4, -2);
      place.setWidth(std::min(place.width(), kSample.width()));
      draw_sample(*painter, place, text, *item, item->number());
    } else if (item->kind == GridItem::Colour) {
      painter->setPen(text);
      painter->setBrush(ui::to_qcolor(static_cast<ColorRef>(item->number())));
      painter->drawRect(QRect(option.rect.left() + 4, option.rect.top() + 4, 24, option.rect.height() - 9));
    } else if (cell.rect != option.rect) {
      QStyleOptionButton button;
      button.rect = QRect(cell.rect.right() + 1, option.rect.top() + 1, kButtonWidth - 1, option.rect.height() - 2);
      button.state = QStyle::State_Enabled | QStyle::State_Raised;
      button.palette = QApplication::palette();
      button.text = QStringLiteral("…");
      grid_.style()->drawControl(QStyle::CE_PushButton, &button, painter, &grid_);
    }
    painter->restore();
  }

  QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex& index) const override {
    const GridItem* const item = grid_.item_at(index);
    if (!item) return nullptr;
    auto* const self = const_cast<GridDelegate*>(this);
    QWidget* editor = nullptr;
    const auto chosen = [self](QWidget* from) {
      emit self->commitData(from);
      emit self->closeEditor(from);
    };
    switch (item->kind) {
      case GridItem::Number: {
        // The spin box accepts every number. With the item's range it would refuse some keys, and showing a value
        // outside the range would already change the value.
        auto* const spin = new ui::SpinBox(parent);
        spin->setFrame(false);
        spin->setKeyboardTracking(false);
        spin->setRange(std::numeric_limits<int>::min(), std::numeric_limits<int>::max());
        spin->setValue(item->number());
        connect(spin, &QSpinBox::valueChanged, self, [self, spin] { emit self->commitData(spin); });
        editor = spin;
        break;
      }
      case GridItem::List:
      case GridItem::PenStyle:
      case GridItem::ArrowHead: {
        auto* const box = new QComboBox(parent);
        if (item->kind == GridItem::List) {
          box->addItems(item->options);
        } else {
          box->setIconSize(kSample);
          for (int i = item->lo; i <= item->hi; ++i) box->addItem(sample_icon(*box, *item, i), QString());
        }
        box->setCurrentIndex(item->number() - (item->kind == GridItem::List ? 0 : item->lo));
        connect(box, &QComboBox::activated, self, [box, chosen] { chosen(box); });
        QTimer::singleShot(0, box, &QComboBox::showPopup);
        editor = box;
        break;
      }
      case GridItem::Colour: {
        auto* const button = new ui::CColorButton(item->automatic, 10, parent);
        button->set_color(static_cast<ColorRef>(item->number()));
        connect(button, &ui::CColorButton::color_picked, self, [button, chosen] { chosen(button); });
        // The colour dialog takes the focus, and this closes the editor. So the grid opens that dialog.
        button->on_other = [self, button, group = index.parent().row(), row = index.row()] {
          self->grid_.later(&PropertyGrid::choose_other_colour, group, row);
          emit self->closeEditor(button);
        };
        QTimer::singleShot(0, button, &QAbstractButton::click);
        editor = button;
        break;
      }
      default:
        return nullptr;
    }
    editor->setProperty("before", value_of(editor, *item));
    return editor;
  }

  // createEditor has already filled the editor. If the value changes meanwhile, the new value must not replace the text
  // that the user is typing.
  void setEditorData(QWidget*, const QModelIndex&) const override {}

  void setModelData(QWidget* editor, QAbstractItemModel*, const QModelIndex& index) const override {
    const GridItem* const item = grid_.item_at(index);
    if (!item) return;
    auto* const spin = qobject_cast<QSpinBox*>(editor);
    if (spin) {
      const QSignalBlocker quiet(spin);
      spin->interpretText();
      if (spin->value() != editor->property("before").toInt())
        spin->setValue(std::clamp(spin->value(), item->lo, item->hi));
    }
    const int value = value_of(editor, *item);
    if (value == editor->property("before").toInt()) return;
    editor->setProperty("before", value);
    emit grid_.edited(index.parent().row(), index.row(), value);
  }

 private:
  static int value_of(const QWidget* editor, const GridItem& item) {
    if (const auto* const spin = qobject_cast<const QSpinBox*>(editor)) return spin->value();
    if (const auto* const box = qobject_cast<const QComboBox*>(editor))
      return box->currentIndex() + (item.kind == GridItem::List ? 0 : item.lo);
    return static_cast<int>(static_cast<const ui::CColorButton*>(editor)->chosen());
  }
  PropertyGrid& grid_;
};

PropertyGrid::PropertyGrid(QWidget* parent) : QTreeWidget(parent) {
  setColumnCount(2);
  setHeaderHidden(true);
  setUniformRowHeights(true);
  setIndentation(14);
  setAllColumnsShowFocus(true);
  setAlternatingRowColors(true);
  setEditTriggers(NoEditTriggers);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setItemDelegate(new GridDelegate(this));
  header()->setMinimumSectionSize(20);
  header()->setSectionResizeMode(0, QHeaderView::Fixed);
  header()->setStretchLastSection(true);
  setMouseTracking(true);
  ui::keep_keys(this);
  connect(this, &QTreeWidget::itemClicked, this, [this](QTreeWidgetItem* item, int column) {
    if (column == 1 && item->parent()) open(indexOfTopLevelItem(item->parent()), item->parent()->indexOfChild(item));
  });
}

int PropertyGrid::add_group(const QString& title, bool expanded) {
  auto* const item = new QTreeWidgetItem(this, {title});
  item->setFlags(Qt::ItemIsEnabled);
  item->setFirstColumnSpanned(true);
  QFont bold = font();
  bold.setBold(true);
  item->setFont(0, bold);
  item->setBackground(0, palette().color(QPalette::Button));
  item->setExpanded(expanded);
  groups_.emplace_back();
  return static_cast<int>(groups_.size()) - 1;
}

void PropertyGrid::set_items(int group, std::vector<GridItem> items) {
  std::vector<GridItem>& before = groups_[static_cast<size_t>(group)];
  const bool same = std::ranges::equal(items, before, [](const GridItem& a, const GridItem& b) {
    return a.kind == b.kind && a.caption == b.caption && a.options == b.options && a.lo == b.lo && a.hi == b.hi &&
           a.automatic == b.automatic;
  });
  QTreeWidgetItem* const parent = topLevelItem(group);
  before = std::move(items);
  if (!same) {
    ++built_;
    qDeleteAll(parent->takeChildren());
    QList<QTreeWidgetItem*> rows;
    for (const GridItem& item : before) {
      auto* const row = new QTreeWidgetItem;
      row->setText(0, item.caption);
      row->setToolTip(0, item.caption);
      row->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsEditable);
      rows << row;
    }
    parent->addChildren(rows);
  }
  for (size_t i = 0; i < before.size(); ++i) {
    QTreeWidgetItem* const row = parent->child(static_cast<int>(i));
    const GridItem& item = before[i];
    row->setText(1, text_of(item));
    if (const int* const number = std::get_if<int>(&item.value)) row->setData(1, kNumberRole, *number);
    if (item.kind == GridItem::Flag) row->setCheckState(1, item.number() ? Qt::Checked : Qt::Unchecked);
  }
}

const GridItem* PropertyGrid::item_at(const QModelIndex& index) const {
  const int group = index.parent().row();
  if (!index.isValid() || group < 0 || static_cast<size_t>(group) >= groups_.size()) return nullptr;
  const auto& items = groups_[static_cast<size_t>(group)];
  return static_cast<size_t>(index.row()) < items.size() ? &items[static_cast<size_t>(index.row())] : nullptr;
}

void PropertyGrid::open(int group, int item) {
  const QModelIndex index = model()->index(item, 1, model()->index(group, 0));
  const GridItem* const found = item_at(index);
  if (!found) return;
  switch (found->kind) {
    case GridItem::Text:
      return;
    case GridItem::Flag:
      emit edited(group, item, found->number() ? 0 : 1);
      return;
    case GridItem::Font:
      return later(&PropertyGrid::choose_font, group, item);
    case GridItem::Button:
      return later(&PropertyGrid::pressed, group, item);
    default:
      edit(index);
  }
}

void PropertyGrid::later(void (PropertyGrid::*run)(int, int), int group, int item) {
  QTimer::singleShot(0, this, [this, run, group, item, built = built_] {
    if (built == built_) (this->*run)(group, item);
  });
}

void PropertyGrid::choose_other_colour(int group, int item) {
  const auto before = static_cast<ColorRef>(items(group)[static_cast<size_t>(item)].number());
  const unsigned built = built_;
  const QPointer<PropertyGrid> self(this);
  const auto chosen = ui::choose_color(this, before);
  if (chosen && *chosen != before && self && built == built_) emit edited(group, item, static_cast<int>(*chosen));
}

void PropertyGrid::choose_font(int group, int item) {
  const LogFont before = std::get<LogFont>(items(group)[static_cast<size_t>(item)].value);
  const unsigned built = built_;
  const QPointer<PropertyGrid> self(this);
  const auto chosen = ask_font(this, before);
  if (chosen && *chosen != before && self && built == built_) emit edited(group, item, *chosen);
}

void PropertyGrid::keyPressEvent(QKeyEvent* event) {
  const QModelIndex at = currentIndex();
  switch (event->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_F2:
    case Qt::Key_Space:
      if (item_at(at)) return open(at.parent().row(), at.row());
      break;
    default:
      break;
  }
  QTreeWidget::keyPressEvent(event);
}

// The header is hidden, so the grid itself lets the user drag the line between names and values.

void PropertyGrid::set_split(int percent) {
  split_ = std::clamp(percent, 10, 90);
  setColumnWidth(0, viewport()->width() * split_ / 100);
}

bool PropertyGrid::at_split(const QPoint& at) const {
  return std::abs(at.x() - columnWidth(0)) <= 3 && item_at(indexAt(at));
}

void PropertyGrid::mousePressEvent(QMouseEvent* event) {
  splitting_ = event->button() == Qt::LeftButton && at_split(event->position().toPoint());
  if (!splitting_) QTreeWidget::mousePressEvent(event);
}

void PropertyGrid::mouseMoveEvent(QMouseEvent* event) {
  const QPoint at = event->position().toPoint();
  if (splitting_) return set_split(at.x() * 100 / std::max(1, viewport()->width()));
  if (event->buttons() == Qt::NoButton) viewport()->setCursor(at_split(at) ? Qt::SplitHCursor : Qt::ArrowCursor);
  QTreeWidget::mouseMoveEvent(event);
}

void PropertyGrid::mouseReleaseEvent(QMouseEvent* event) {
  if (!std::exchange(splitting_, false)) QTreeWidget::mouseReleaseEvent(event);
}

void PropertyGrid::resizeEvent(QResizeEvent* event) {
  QTreeWidget::resizeEvent(event);
  set_split(split_);
}

}  // namespace measure
