// The measurement list: a row for each shape of the current layer.
#pragma once
#include "app/measure/panes/pane.h"
#include "app/measure/settings.h"
#include "ui/row_list.h"

class QAction;

namespace measure {

class CMeasureList final : public ui::RowList {
 public:
  explicit CMeasureList(QWidget* parent);
  ~CMeasureList() override;

  void CreateColumns();        // the visible ones, as the settings have them
  void SaveColumnWidths();     // into the settings
  void Sync(bool rebuild);     // follows the current layer
  void ShowMoved();            // the selected shapes have other values; only they can be dragged
  void SyncSelection();        // the shape that was chosen last comes into view and is marked
  void DeleteFirstSelected();  // asks

 private:
  class Model;
  void select_in_image();
  Model* const model_;
  bool syncing_ = false;
};

class CMeasurementPane final : public MeasurePane {
 public:
  CMeasurementPane();

 protected:
  void refresh(uint32_t codes) override;

 private:
  CMeasureList* const list_;
};

// Other columns in the list, in reports and in printed tables.
void set_measure_columns(const std::array<MeasureColumn, kMeasureColumns>&);

}  // namespace measure
