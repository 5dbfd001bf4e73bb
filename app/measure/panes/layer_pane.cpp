#include "app/measure/panes/layer_pane.h"

#include <QHeaderView>
#include <QMenu>
#include <QToolBar>
#include <QVBoxLayout>

#include "app/measure/panes/layer_dialogs.h"
#include "app/measure/settings.h"
#include "lintavo/lintavo.h"
#include "ui/dock_pane.h"
#include "ui/icons.h"

namespace measure {
namespace {

enum Column { kShown, kCurrent, kName, kColumns };
constexpr struct {
  const char* title;
  int width;
} kColumnRows[kColumns] = {{"ids_layer_layer0", 58}, {"ids_current", 62}, {"ids_name", 132}};

std::string width_name(int column) {
  return "layerdlg_width" + std::to_string(column);
}

class Model final : public RowModel {
 public:
  using RowModel::RowModel;

  int columnCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : kColumns; }
  QVariant headerData(int section, Qt::Orientation orientation, int role) const override {
    if (orientation != Qt::Horizontal) return {};
    if (role == Qt::TextAlignmentRole)
      return static_cast<int>(section == kName ? Qt::AlignLeft | Qt::AlignVCenter : Qt::AlignCenter);
    return role == Qt::DisplayRole ? lintavo_string(kColumnRows[section].title) : QVariant();
  }
  QVariant data(const QModelIndex& index, int role) const override {
    const CLayerSet* const set = active_layer_set();
    const int layer = index.row() - 1;
    if (!set || layer >= static_cast<int>(set->layers().size())) return {};
    const CLayer* const shown = layer < 0 ? nullptr : set->layers()[static_cast<size_t>(layer)].get();
    const auto check = [](bool on) { return static_cast<int>(on ? Qt::Checked : Qt::Unchecked); };
    if (role == Qt::DisplayRole && index.column() == kName)
      return shown ? shown->title() : lintavo_string("ids_layer_background");
    if (role == Qt::CheckStateRole && index.column() == kShown) return check(!shown || shown->visible);
    if (role == Qt::CheckStateRole && index.column() == kCurrent) return check(layer == set->currentIndex());
    return {};
  }
  Qt::ItemFlags flags(const QModelIndex& index) const override {
    const CLayerSet* const set = active_layer_set();
    const bool box = set && (index.column() == kCurrent ||
                             (index.column() == kShown && index.row() > 0 && index.row() - 1 != set->currentIndex()));
    return QAbstractTableModel::flags(index) | (box ? Qt::ItemIsUserCheckable : Qt::NoItemFlags);
  }
  bool setData(const QModelIndex& index, const QVariant& value, int role) override {
    CLayerSet* const set = active_layer_set();
    if (!set || role != Qt::CheckStateRole) return false;
    if (index.column() == kCurrent) {
      set->SetCurrentLayer(index.row() - 1);
    } else {
      set->SetLayerVisible(index.row() - 1, value.toInt() == Qt::Checked);
    }
    return true;
  }

 protected:
  int model_rows() const override {
    const CLayerSet* const set = active_layer_set();
    return set ? static_cast<int>(set->layers().size()) + 1 : 0;
  }
};

}  // namespace

CLayerList::CLayerList(QWidget* parent) : RowList(parent), model_(new Model(this)) {
  setSelectionMode(SingleSelection);
  setModel(model_);
  for (const int column : {kShown, kCurrent})
    setItemDelegateForColumn(column, new CheckDelegate(CheckDelegate::Box, this));
  header()->setStretchLastSection(false);
  for (int i = 0; i < kColumns; ++i) {
    const int usual = kColumnRows[i].width;
    setColumnWidth(i, Setting<int>{kSettingsSection, width_name(i), usual, 16, 320, kAsUnsigned}.read());
  }
}

CLayerList::~CLayerList() {
  const platform::SettingsBatch batch;
  for (int i = 0; i < kColumns; ++i) Setting<int>{kSettingsSection, width_name(i)}.write(columnWidth(i));
}

CLayerPane::CLayerPane() : list_(new CLayerList(this)) {
  auto* const rows = new QVBoxLayout(this);
  rows->setContentsMargins(0, 0, 0, 0);
  rows->setSpacing(1);
  QToolBar* const bar = make_pane_bar(this, Qt::Horizontal);
  rows->addWidget(bar);
  rows->addWidget(list_);
  setFocusProxy(list_);

  constexpr struct {
    const char *icon, *text;
  } kButtons[] = {{"add", "ids_layer_toolbar_new"},
                  {"remove", "ids_remove"},
                  {"rename", "ids_rename"},
                  {"eye", "ids_layer_toolbar_show"},
                  {"current", "ids_current"}};
  for (const Entry entry : {New, Remove, Rename, Show, Current}) {
    buttons_[entry] = bar->addAction(ui::icon(kButtons[entry].icon), lintavo_string(kButtons[entry].text));
    connect(buttons_[entry], &QAction::triggered, this,
            [this, entry] { run(entry, list_->selected_rows().value(0, -1)); });
  }
  connect(list_, &ui::RowList::selection_changed, this, &CLayerPane::update_buttons);
  connect(list_, &ui::RowList::delete_pressed, this, [this] {
    const int row = list_->selected_rows().value(0, -1);
    // Row 0 is the background, which can't be removed. The current layer can't be removed either, but then the command
    // tells the user why.
    if (row > 0) run(Remove, row);
  });
  connect(list_, &QAbstractItemView::doubleClicked, this,
          [this](const QModelIndex& index) { run(Current, index.row()); });
  list_->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(list_, &QWidget::customContextMenuRequested, this, &CLayerPane::open_menu);
  update_buttons();
}

// Returns whether an entry of the menu can be used for this row, or for no row if `row` is -1.
bool CLayerPane::possible(Entry entry, int row) const {
  const CLayerSet* const set = active_layer_set();
  if (!set) return false;
  const bool layer = row > 0 && row <= static_cast<int>(set->layers().size());
  switch (entry) {
    case New:
      return true;
    case Current:
      return layer || row == 0;
    case Rename:
      return layer;
    case Remove:
    case Show:
      return layer && row - 1 != set->currentIndex();
  }
  return false;
}

void CLayerPane::run(Entry entry, int row) {
  CLayerSet* const set = active_layer_set();
  if (!set) return;
  const int layer = row - 1;
  switch (entry) {
    case New:
      return new_layer_dialog(*set, window());
    case Remove:
      set->RemoveLayer(layer, window());
      return;
    case Rename:
      RenameLayer(*set, layer, window());
      return;
    case Show:
      if (possible(Show, row)) set->SetLayerVisible(layer, !set->layers()[static_cast<size_t>(layer)]->visible);
      return;
    case Current:
      return set->SetCurrentLayer(layer);
  }
}

void CLayerPane::open_menu(const QPoint& at) {
  const int row = list_->indexAt(at).row();  // -1 if the click was beside the rows
  QMenu menu(this);
  const auto add = [&](Entry entry, const char* text) {
    QAction* const action = menu.addAction(lintavo_string(text));
    action->setEnabled(possible(entry, row));
    connect(action, &QAction::triggered, this, [this, entry, row] { run(entry, row); });
    return action;
  };
  add(New, "IDD_LAYER.new")->setShortcut(Qt::CTRL | Qt::Key_N);
  add(Remove, "IDD_LAYER.remove");
  add(Current, "IDD_LAYER.current");
  add(Show, "IDD_LAYER.show");
  add(Rename, "IDD_LAYER.rename");
  ui::add_pane_entries(menu, this);
  menu.exec(list_->viewport()->mapToGlobal(at));
}

void CLayerPane::update_buttons() {
  const int row = list_->selected_rows().value(0, -1);
  for (const Entry entry : {New, Remove, Rename, Show, Current}) buttons_[entry]->setEnabled(possible(entry, row));
}

void CLayerPane::refresh(uint32_t codes) {
  constexpr uint32_t kLayers = kAnew | bit(LN_LAYER_ADDED) | bit(LN_LAYER_RENAMED) | bit(LN_LAYER_REMOVED) |
                               bit(LN_LAYER_VISIBILITY) | bit(LN_CURRENT_LAYER);
  if (!(codes & kLayers)) return;
  if (codes & (kAnew | bit(LN_LAYER_REMOVED))) {
    list_->rows().rebuild();
  } else {
    list_->rows().sync();
  }
  update_buttons();
}

}  // namespace measure
