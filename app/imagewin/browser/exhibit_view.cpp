#include "app/imagewin/browser/exhibit_view.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QPointer>
#include <algorithm>

#include "app/base/app_state.h"
#include "app/imagewin/browser/small_picture.h"
#include "app/imagewin/scope_frame.h"
#include "app/imagewin/scope_view.h"
#include "lintavo/lintavo.h"

namespace {

QPointer<CExhibitView> open_gallery;

}  // namespace

std::vector<CScopeView*> image_views() {
  std::vector<CScopeView*> views = shell().views();
  std::erase_if(views, [](const CScopeView* view) { return view->kind() != Image || !view->image(); });
  return views;
}

CExhibitView::CExhibitView(QWidget* parent) : TileView([this](uint64_t id) { return picture(id); }, parent) {
  open_gallery = this;
  set_note(lintavo_string("ids_gallery_empty"));
  connect(&ActiveView::instance(), &ActiveView::changed, this, &CExhibitView::follow_windows);
  connect(this, &TileView::opened, this, [this](const std::vector<int>& rows) {
    const std::vector<CScopeView*> views = image_views();
    for (const int row : rows) {
      const uint64_t id = tiles()[static_cast<size_t>(row)].id;
      for (CScopeView* view : views) {
        if (entries_.contains(view) && entries_[view].id == id) shell().activate(view->frame());
      }
    }
  });
  connect(this, &TileView::selection_changed, this, [] { shell().refresh_commands(); });
  follow_windows();
}

CExhibitView* CExhibitView::current() {
  return open_gallery;
}

void CExhibitView::RefreshTile(CScopeView* view) {
  if (!open_gallery) return;
  const auto entry = open_gallery->entries_.find(view);
  if (entry == open_gallery->entries_.end() || entry->second.stale) return;
  entry->second.stale = true;
  open_gallery->update_tile(entry->second.id);
}

void CExhibitView::follow_windows() {
  static uint64_t ids = 0;
  std::vector<Tile> tiles;
  for (CScopeView* view : shell().views()) {
    if (view->kind() != Image) continue;
    const auto [entry, added] = entries_.try_emplace(view, Entry{ids + 1, {}});
    if (added) {
      ++ids;
      connect(view, &CScopeView::picture_changed, this, [view] { RefreshTile(view); });
      connect(view, &CScopeView::title_changed, this, &CExhibitView::follow_windows);
      connect(view->frame(), &CScopeFrame::closed, this, &CExhibitView::follow_windows, Qt::QueuedConnection);
      connect(view, &QObject::destroyed, this, [this, view] { entries_.erase(view); });
    }
    if (view->image()) tiles.push_back({entry->second.id, view->frame()->windowTitle()});
  }
  set_tiles(std::move(tiles));
}

std::optional<QImage> CExhibitView::picture(uint64_t id) {
  const auto found = std::find_if(entries_.begin(), entries_.end(), [&](const auto& e) { return e.second.id == id; });
  if (found == entries_.end()) return {};
  auto& [view, entry] = *found;
  if (entry.stale) {
    entry.picture = small_picture(view->image(), {kSide, kSide});
    entry.stale = false;
  }
  return entry.picture;
}

std::vector<CScopeView*> CExhibitView::chosen() const {
  const std::vector<int> rows = selected_rows();
  std::vector<CScopeView*> views = image_views();
  if (rows.empty()) return views;
  std::erase_if(views, [&](CScopeView* view) {
    const auto entry = entries_.find(view);
    return std::none_of(rows.begin(), rows.end(), [&](int row) {
      return entry != entries_.end() && tiles()[static_cast<size_t>(row)].id == entry->second.id;
    });
  });
  return views;
}

void CExhibitView::contextMenuEvent(QContextMenuEvent* event) {
  if (g_astro_mode || tiles().empty()) return;
  QMenu menu(this);
  const QAction* const page = menu.addAction(lintavo_string("ids_menu_mosaic_page"));
  if (menu.exec(event->globalPos()) == page) shell().run_command(Cmd::MosaicPage);
}
