// The pane that lists the layers of the active window: the user chooses which layers are shown, and on which one to
// draw.
#pragma once
#include "app/measure/panes/pane.h"
#include "ui/row_list.h"

class QAction;
class QMenu;

namespace measure {

// Row 0 is the background; any other row r is layer r - 1.
class CLayerList final : public ui::RowList {
 public:
  explicit CLayerList(QWidget* parent);
  ~CLayerList() override;
  RowModel& rows() const { return *model_; }

 private:
  RowModel* const model_;
};

class CLayerPane final : public MeasurePane {
 public:
  CLayerPane();

 protected:
  void refresh(uint32_t codes) override;

 private:
  enum Entry { New, Remove, Rename, Show, Current };
  bool possible(Entry, int row) const;
  void run(Entry, int row);
  void open_menu(const QPoint& at);
  void update_buttons();
  CLayerList* const list_;
  QAction* buttons_[5];
};

}  // namespace measure
