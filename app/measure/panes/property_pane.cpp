#include "app/measure/panes/property_pane.h"

#include <QVBoxLayout>
#include <algorithm>

#include "app/measure/panes/appearance_items.h"
#include "app/measure/panes/layer_dialogs.h"
#include "app/measure/settings.h"
#include "lintavo/lintavo.h"
#include "ui/modal.h"

namespace measure {

namespace {
constexpr Setting<int> kSplit{kSettingsSection, "PropertyDlg.Percent", 50, 0, 90, kAsUnsigned};
}

CPropertyPane::CPropertyPane() : grid_(new PropertyGrid(this)) {
  auto* const rows = new QVBoxLayout(this);
  rows->setContentsMargins(0, 0, 0, 0);
  rows->addWidget(grid_);
  setFocusProxy(grid_);
  for (const char* title : {"ids_layer_appearance", "ids_layer_calculation", "ids_layer_coordinates"})
    grid_->add_group(lintavo_string(title));
  grid_->set_split(kSplit.read());
  connect(grid_, &PropertyGrid::edited, this, &CPropertyPane::edited);
  connect(grid_, &PropertyGrid::pressed, this, [this](int, int item) { pressed(item); });
}

CPropertyPane::~CPropertyPane() {
  kSplit.write(grid_->split());
}

void CPropertyPane::refresh(uint32_t) {
  const CLayerSet* const set = active_layer_set();
  const std::vector<Shape*> selection = set ? set->selection() : std::vector<Shape*>();
  const uint64_t before = std::exchange(shownShape_, selection.size() == 1 ? selection[0]->serial : 0);
  if (shownShape_ != before) vertex_ = 0;
  cachedRows_ = {};
  if (selection.size() == 1) selection[0]->GetPropertyRows(cachedRows_);
  if (selection.size() == 2) shape_relation_rows(cachedRows_, *selection[0], *selection[1]);

  std::vector<GridItem> appearance, calculation;
  for (const AppearanceRow& row : cachedRows_.appearance) appearance.push_back(appearance_item(row));
  for (const CalcRow& row : cachedRows_.calculation) calculation.push_back({.caption = row.name, .value = row.value});
  grid_->set_items(Appearance, std::move(appearance));
  grid_->set_items(Calculation, std::move(calculation));
  show_coordinates();
}

// Shows the x and the y of each point. Of a polygon only one vertex is shown, below a field for the vertex's number.
void CPropertyPane::show_coordinates() {
  const CLayerSet* const set = active_layer_set();
  const Rect32 image = set ? set->imageBounds() : Rect32{};
  std::vector<GridItem> items;
  for (const CoordinateRow& row : cachedRows_.coordinates) {
    if (row.points.empty()) continue;
    const int last = static_cast<int>(row.points.size()) - 1;
    vertex_ = row.list ? std::clamp(vertex_, 0, last) : 0;
    if (row.list) {
      items.push_back({.kind = GridItem::Number,
                       .caption = lintavo_string("ids_layer_num"),
                       .value = vertex_ + 1,
                       .lo = 1,
                       .hi = last + 1});
    }
    const Point32 p = rounded(row.points[static_cast<size_t>(vertex_)]);
    const QString label = row.label.isEmpty() ? QString() : row.label + '.';
    items.push_back(
        {.kind = GridItem::Number, .caption = label + 'X', .value = p.x, .lo = image.left, .hi = image.right});
    items.push_back(
        {.kind = GridItem::Number, .caption = label + 'Y', .value = p.y, .lo = image.top, .hi = image.bottom});
  }
  grid_->set_items(Coordinates, std::move(items));
}

void CPropertyPane::edited(int group, int item, const GridValue& value) {
  Shape* const shape = find_shape(shownShape_);
  if (!shape) return;
  if (group == Appearance) shape->SetProperty(edited_row(cachedRows_.appearance[static_cast<size_t>(item)], value));
  if (group == Coordinates) edit_coordinate(*shape, item, std::get<int>(value));
  catch_up();
}

void CPropertyPane::edit_coordinate(Shape& shape, int item, int value) {
  const bool list = cachedRows_.coordinates[0].list;
  if (list && item == 0) {
    vertex_ = value - 1;
    return show_coordinates();
  }
  const int row = list ? 0 : item / 2;
  const Axis axis{list ? item - 1 : item % 2};
  CoordinateRow changed = cachedRows_.coordinates[static_cast<size_t>(row)];
  PointD& p = changed.points[static_cast<size_t>(vertex_)];
  (axis == Axis::X ? p.x : p.y) = value;
  shape.SetCoordinate(row, std::move(changed), axis);
}

void CPropertyPane::pressed(int item) {
  Shape* const shape = find_shape(shownShape_);
  if (!shape) return;
  const uint64_t serial = shownShape_;
  if (cachedRows_.appearance[static_cast<size_t>(item)].id != kItemName) {
    if (shape->EditProperties(window())) refresh(0);
    return;
  }
  ui::Modal<CNameDlg> dialog(window(), CNameDlg::Object, shape->name);
  if (dialog.run() != QDialog::Accepted) return;
  if (Shape* const still = find_shape(serial)) still->SetName(dialog->name());
}

}  // namespace measure
