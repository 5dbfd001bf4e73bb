// The gallery shows a tile for each open image window. There is at most one gallery window.
#pragma once
#include <QImage>
#include <map>
#include <vector>

#include "app/imagewin/browser/tile_view.h"

class CScopeView;

class CExhibitView : public TileView {
  Q_OBJECT
 public:
  explicit CExhibitView(QWidget* parent = nullptr);
  static CExhibitView* current();  // returns null if no gallery is open

  // Call this when the view shows another picture. If there is a gallery, it draws the view's tile anew at its next
  // painting.
  static void RefreshTile(CScopeView*);

  // Returns the images that the gallery's commands work on: the selected ones, or all if none is selected. They are in
  // the order in which they were opened.
  std::vector<CScopeView*> chosen() const;

 protected:
  void contextMenuEvent(QContextMenuEvent*) override;

 private:
  struct Entry {
    uint64_t id;
    QImage picture;
    bool stale = true;
  };
  void follow_windows();
  std::optional<QImage> picture(uint64_t id);
  std::map<CScopeView*, Entry> entries_;  // has entries for open windows only
};

// Returns the open image windows that can be in the gallery and on a mosaic page, in opening order.
std::vector<CScopeView*> image_views();
