#include "app/imagewin/browser/tile_view.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <algorithm>
#include <unordered_map>

#include "ui/icons.h"

namespace {

constexpr int kEdge = 14, kGap = 5, kIcon = 48;
constexpr int kManyChanges = 500;  // with more changes than this, the whole list is replaced, and the selection is lost

}  // namespace

class TileView::Model : public QAbstractListModel {
 public:
  using QAbstractListModel::QAbstractListModel;
  int rowCount(const QModelIndex& parent = {}) const override {
    return parent.isValid() ? 0 : static_cast<int>(tiles.size());
  }
  QVariant data(const QModelIndex& index, int role) const override {
    if (!index.isValid()) return {};  // Ctrl+C calls this even if no tile is current
    const Tile& tile = tiles[static_cast<size_t>(index.row())];
    return role == Qt::DisplayRole || role == Qt::ToolTipRole ? tile.name : QVariant();
  }

  // Removes, moves and inserts only the rows that have changed, unless these are very many. So the scroll position and
  // the selection, even one that the user is just drawing, survive a new file or another order.
  void fill(std::vector<Tile> now) {
    std::unordered_map<uint64_t, size_t> places;
    for (size_t i = 0; i < now.size(); ++i) places[now[i].id] = i;
    const auto stays = [&](const Tile& tile) { return places.contains(tile.id); };
    int changes = 0;
    for (size_t i = 1; i < tiles.size(); ++i) changes += stays(tiles[i]) != stays(tiles[i - 1]);
    if (changes > kManyChanges || std::none_of(tiles.begin(), tiles.end(), stays)) {
      beginResetModel();
      tiles = std::move(now);
      endResetModel();
      return;
    }
    for (size_t end = tiles.size(); end > 0;) {
      size_t first = end - 1;
      if (!stays(tiles[first])) {
        while (first > 0 && !stays(tiles[first - 1])) --first;
        beginRemoveRows({}, static_cast<int>(first), static_cast<int>(end) - 1);
        tiles.erase(tiles.begin() + static_cast<std::ptrdiff_t>(first),
                    tiles.begin() + static_cast<std::ptrdiff_t>(end));
        endRemoveRows();
      }
      end = first;
    }
    const auto earlier = [&](const Tile& a, const Tile& b) { return places[a.id] < places[b.id]; };
    if (!std::is_sorted(tiles.begin(), tiles.end(), earlier)) reorder(earlier);
    for (size_t i = 0; i < now.size(); ++i) {
      size_t end = i;  // the index after the last tile that is inserted here
      while (end < now.size() && (i >= tiles.size() || now[end].id != tiles[i].id)) ++end;
      if (end > i) {
        beginInsertRows({}, static_cast<int>(i), static_cast<int>(end) - 1);
        tiles.insert(tiles.begin() + static_cast<std::ptrdiff_t>(i), now.begin() + static_cast<std::ptrdiff_t>(i),
                     now.begin() + static_cast<std::ptrdiff_t>(end));
        endInsertRows();
        i = end - 1;
      } else if (tiles[i] != now[i]) {
        tiles[i] = now[i];
        emit dataChanged(index(static_cast<int>(i)), index(static_cast<int>(i)));
      }
    }
  }

  template <class Earlier>
  void reorder(Earlier earlier) {
    emit layoutAboutToBeChanged();
    const QModelIndexList from = persistentIndexList();
    std::vector<uint64_t> ids;
    for (const QModelIndex& old : from) ids.push_back(tiles[static_cast<size_t>(old.row())].id);
    std::sort(tiles.begin(), tiles.end(), earlier);
    std::unordered_map<uint64_t, int> rows;
    for (size_t i = 0; i < tiles.size(); ++i) rows[tiles[i].id] = static_cast<int>(i);
    QModelIndexList to;
    for (const uint64_t id : ids) to << index(rows[id]);
    changePersistentIndexList(from, to);
    emit layoutChanged();
  }

  std::vector<Tile> tiles;
};

class TileView::Painter : public QStyledItemDelegate {
 public:
  Painter(TileView* view, std::function<std::optional<QImage>(uint64_t)> picture)
      : QStyledItemDelegate(view), picture_(std::move(picture)) {}

  QSize size{kSide + 2 * kEdge, kSide + 2 * kEdge};

  QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override { return size; }

  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    const Tile& tile = static_cast<const Model*>(index.model())->tiles[static_cast<size_t>(index.row())];
    // `room` is the place of the picture, `card` the background around it, and `cell` the whole tile with its name.
    // `line` is the place of the name, below the card.
    const QRect room(option.rect.x() + (option.rect.width() - kSide) / 2, option.rect.y() + kEdge, kSide, kSide);
    const QRect card = room.adjusted(-kGap, -kGap, kGap, kGap);
    const QRect cell(card.x() - kGap, card.y() - kGap, card.width() + 2 * kGap,
                     option.rect.height() - (kEdge - 2 * kGap));
    const QRect line(card.left(), card.bottom() + 1, card.width(), cell.bottom() - card.bottom());
    const bool selected = option.state & QStyle::State_Selected;
    const QPalette::ColorGroup group = option.state & QStyle::State_Active ? QPalette::Active : QPalette::Inactive;
    const QPalette& palette = option.palette;
    painter->save();
    if (selected) painter->fillRect(cell, palette.color(group, QPalette::Highlight));
    painter->fillRect(card, palette.color(QPalette::Base));

    const std::optional<QImage> picture = picture_(tile.id);
    if (picture && !picture->isNull()) {
      painter->drawImage(room.center() - QPoint(picture->width() / 2 - 1, picture->height() / 2 - 1), *picture);
    } else if (picture) {
      const QRect middle(room.center() - QPoint(kIcon / 2, kIcon / 2), QSize(kIcon, kIcon));
      ui::icon("image").paint(painter, middle, Qt::AlignCenter, QIcon::Disabled);
    }

    painter->setPen(palette.color(group, selected ? QPalette::HighlightedText : QPalette::WindowText));
    painter->drawText(line, Qt::AlignCenter | Qt::TextSingleLine,
                      option.fontMetrics.elidedText(tile.name, Qt::ElideMiddle, line.width()));
    if (option.state & QStyle::State_HasFocus) {
      painter->setPen(QPen(palette.color(QPalette::WindowText), 1, Qt::DotLine));
      painter->drawRect(cell.adjusted(0, 0, -1, -1));
    }
    painter->restore();
  }

 private:
  std::function<std::optional<QImage>(uint64_t)> picture_;
};

TileView::TileView(std::function<std::optional<QImage>(uint64_t)> picture, QWidget* parent)
    : QListView(parent), model_(new Model(this)), painter_(new Painter(this, std::move(picture))) {
  setFlow(LeftToRight);
  setWrapping(true);
  setResizeMode(Adjust);
  setUniformItemSizes(true);
  setSelectionMode(ExtendedSelection);
  setSelectionRectVisible(true);
  setEditTriggers(NoEditTriggers);
  setVerticalScrollMode(ScrollPerPixel);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setFrameShape(NoFrame);
  setItemDelegate(painter_);
  setModel(model_);
  viewport()->setBackgroundRole(QPalette::Window);
  connect(this, &QListView::doubleClicked, this, [this](const QModelIndex& index) { emit opened({index.row()}); });
  connect(verticalScrollBar(), &QScrollBar::valueChanged, this, &TileView::seen_changed);
}

void TileView::set_tiles(std::vector<Tile> tiles) {
  if (tiles == model_->tiles) return;
  model_->fill(std::move(tiles));
  fit_tiles();
  viewport()->update();
  emit seen_changed();
  // While no tile is selected, commands work on all tiles, so new tiles count as a new selection.
  emit selection_changed();
}

const std::vector<TileView::Tile>& TileView::tiles() const {
  return model_->tiles;
}

void TileView::update_tile(uint64_t id) {
  const auto& tiles = model_->tiles;
  const auto found = std::find_if(tiles.begin(), tiles.end(), [&](const Tile& tile) { return tile.id == id; });
  if (found != tiles.end()) update(model_->index(static_cast<int>(found - tiles.begin())));
}

void TileView::set_note(const QString& text) {
  note_ = text;
  viewport()->update();
}

bool TileView::is_selected(int row) const {
  return selectionModel()->isSelected(model_->index(row));
}

std::vector<int> TileView::selected_rows() const {
  std::vector<int> rows;
  for (const QItemSelectionRange& range : selectionModel()->selection()) {
    for (int row = range.top(); row <= range.bottom(); ++row) rows.push_back(row);
  }
  std::sort(rows.begin(), rows.end());
  return rows;
}

std::pair<int, int> TileView::seen_rows() const {
  const int count = model_->rowCount();
  const int top = verticalScrollBar()->value(), height = painter_->size.height();
  const int end = (top + viewport()->height() + height - 1) / height * columns_;
  return {std::min(count, top / height * columns_), std::min(count, end)};
}

QSize TileView::sizeHint() const {
  const int scroll_bar = verticalScrollBar()->sizeHint().width();
  return {3 * painter_->size.width() + scroll_bar, 5 * painter_->size.height() / 2};
}

// Lets the tiles of a row share its whole width. The list always leaves room for its scroll bar and one more pixel.
void TileView::fit_tiles() {
  const int smallest = kSide + 2 * kEdge;
  const int width = maximumViewportSize().width() - style()->pixelMetric(QStyle::PM_ScrollBarExtent, nullptr, this) - 1;
  columns_ = std::max(1, width / smallest);
  const QSize size(std::max(smallest, width / columns_), smallest + fontMetrics().height() + kGap);
  if (size == painter_->size) return;
  painter_->size = size;
  doItemsLayout();
}

void TileView::resizeEvent(QResizeEvent* event) {
  fit_tiles();
  QListView::resizeEvent(event);
  emit seen_changed();
}

// Returns the tile to which a key moves. Qt's page keys move by as many rows as are completely visible. If no row is
// completely visible, they move by one row here.
QModelIndex TileView::moveCursor(CursorAction action, Qt::KeyboardModifiers keys) {
  const QModelIndex to = QListView::moveCursor(action, keys);
  if (to != currentIndex()) return to;
  return action == MovePageDown ? QListView::moveCursor(MoveDown, keys)
         : action == MovePageUp ? QListView::moveCursor(MoveUp, keys)
                                : to;
}

void TileView::updateGeometries() {
  QListView::updateGeometries();
  verticalScrollBar()->setSingleStep(painter_->size.height() / 4);
}

void TileView::selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) {
  QListView::selectionChanged(selected, deselected);
  emit selection_changed();
}

bool TileView::event(QEvent* event) {
  if (event->type() == QEvent::ShortcutOverride) {
    // The list takes Select All and Copy. Otherwise the menu's commands for images would get these two keys. The menu
    // keeps all other keys, such as Shift+T.
    auto* const key = static_cast<QKeyEvent*>(event);
    if (key->matches(QKeySequence::SelectAll) || key->matches(QKeySequence::Copy)) event->accept();
  }
  return QListView::event(event);
}

void TileView::keyPressEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter) return QListView::keyPressEvent(event);
  std::vector<int> rows = selected_rows();
  if (rows.empty() && currentIndex().isValid()) rows.push_back(currentIndex().row());
  if (!rows.empty()) emit opened(rows);
}

void TileView::paintEvent(QPaintEvent* event) {
  QListView::paintEvent(event);
  if (!model_->tiles.empty() || note_.isEmpty()) return;
  QPainter painter(viewport());
  painter.setPen(palette().color(QPalette::Disabled, QPalette::WindowText));
  painter.drawText(viewport()->rect(), Qt::AlignCenter | Qt::TextWordWrap, note_);
}
