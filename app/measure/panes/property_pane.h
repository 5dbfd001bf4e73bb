// Shows all about the selected shape, or the distances, angles and other relations between two selected shapes.
#pragma once
#include "app/measure/panes/pane.h"
#include "app/measure/panes/property_grid.h"

namespace measure {

class CPropertyPane final : public MeasurePane {
 public:
  CPropertyPane();
  ~CPropertyPane() override;

 protected:
  void refresh(uint32_t codes) override;

 private:
  enum Group { Appearance, Calculation, Coordinates };
  void edited(int group, int item, const GridValue&);
  void edit_coordinate(Shape&, int item, int value);
  void pressed(int item);
  void show_coordinates();

  PropertyGrid* const grid_;
  PropertyRows cachedRows_;  // the rows that the pane shows now
  uint64_t shownShape_ = 0;  // serial number of the selected shape, or 0 if none or several are selected
  int vertex_ = 0;           // index of the polygon's vertex that is shown
};

}  // namespace measure
