#include "app/measure/panes/options_sheet.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGridLayout>
#include <QListWidget>
#include <QSpinBox>
#include <algorithm>

#include "app/base/units.h"
#include "app/imagewin/export_image.h"
#include "app/measure/panes/list_pane.h"
#include "lintavo/lintavo.h"
#include "ui/color_button.h"

namespace measure {
namespace {

constexpr ColorRef kLabelColour = 0x0000FF;

class CGeneralPage final : public ui::SheetPage {
 public:
  CGeneralPage() {
    auto* const rows = new QFormLayout(this);
    rows->addRow(label(kDecimals), add<QComboBox>(kDecimals));
    rows->addRow(label(kFontSize), add<QSpinBox>(kFontSize));
    rows->addRow(label(kColour), add<ui::CColorButton>(kColour, kLabelColour, 10));
    for (const int box : {kWithUnit, kWithName, kAutoName}) rows->addRow(add<QCheckBox>(box));
    localise("IDD_GENERAL");
    for (const char* decimals : {"ids_layer_decimal0", "ids_layer_decimal1", "ids_layer_decimal2", "ids_layer_decimal3",
                                 "ids_layer_decimal4", "ids_layer_decimal5", "ids_layer_decimal6"})
      at<QComboBox>(kDecimals)->addItem(lintavo_string(decimals));
    at<QSpinBox>(kFontSize)->setRange(5, 72);
  }
  void init() override {
    const LayerSettings& now = g_layer_settings;
    at<QComboBox>(kDecimals)->setCurrentIndex(now.Decimal);
    at<QSpinBox>(kFontSize)->setValue(now.Label_FontSize);
    at<ui::CColorButton>(kColour)->set_color(now.Label_Color);
    at<QCheckBox>(kWithUnit)->setChecked(now.DrawSize_Unit);
    at<QCheckBox>(kWithName)->setChecked(now.Label_Name);
    at<QCheckBox>(kAutoName)->setChecked(now.Auto_Name);
  }
  bool apply() override {
    LayerSettings& now = g_layer_settings;
    const int decimals = std::exchange(now.Decimal, at<QComboBox>(kDecimals)->currentIndex());
    now.Label_FontSize = at<QSpinBox>(kFontSize)->value();
    now.Label_Color = at<ui::CColorButton>(kColour)->chosen();
    now.DrawSize_Unit = at<QCheckBox>(kWithUnit)->isChecked();
    now.Label_Name = at<QCheckBox>(kWithName)->isChecked();
    now.Auto_Name = at<QCheckBox>(kAutoName)->isChecked();
    if (now.Decimal != decimals) layer_notify(nullptr, LN_DECIMALS);
    return true;
  }

 private:
  enum { kDecimals = 1143, kFontSize = 1039, kColour = 1071, kWithUnit = 1066, kWithName = 1172, kAutoName = 1559 };
};

class CAunitPage final : public ui::SheetPage {
 public:
  CAunitPage() {
    auto* const rows = new QFormLayout(this);
    rows->addRow(label(kUnit), add<QComboBox>(kUnit));
    rows->addRow(add<QCheckBox>(kAll));
    localise("IDD_AUNIT");
    for (const char* name : {"ids_angle_0", "ids_angle_1", "ids_angle_2"})
      at<QComboBox>(kUnit)->addItem(lintavo_string(name));
  }
  void init() override {
    at<QComboBox>(kUnit)->setCurrentIndex(g_angle_unit);
    at<QCheckBox>(kAll)->setChecked(g_layer_settings.ShowAllAngle);
  }
  bool apply() override {
    const int unit = at<QComboBox>(kUnit)->currentIndex();
    if (std::exchange(g_angle_unit, unit) != unit) layer_notify(nullptr, LN_ANGLE_UNIT);
    const bool all = at<QCheckBox>(kAll)->isChecked();
    if (std::exchange(g_layer_settings.ShowAllAngle, all) != all) layer_notify(nullptr, LN_ANGLE_UNITS_SHOWN);
    return true;
  }

 private:
  enum { kUnit = 1143, kAll = 1059 };
};

class CExportPage final : public ui::SheetPage {
 public:
  CExportPage() {
    auto* const rows = new QFormLayout(this);
    rows->addRow(label(kFontSize), add<QSpinBox>(kFontSize));
    rows->addRow(label(kWeight), add<QComboBox>(kWeight));
    rows->addRow(add<QCheckBox>(kCalibration));
    rows->addRow(add<QCheckBox>(kAsk));
    localise("IDD_EXPORTOPTIONS");
    at<QSpinBox>(kFontSize)->setRange(8, 72);
    for (const char* weight : {"ids_fontweight_normal", "ids_fontweight_bold", "ids_fontweight_heavy"})
      at<QComboBox>(kWeight)->addItem(lintavo_string(weight));
  }
  void init() override {
    const ExportOptions now = export_options();
    at<QSpinBox>(kFontSize)->setValue(now.fontsize);
    at<QComboBox>(kWeight)->setCurrentIndex(now.fontweight);
    at<QCheckBox>(kCalibration)->setChecked(now.SaveCalibration);
    at<QCheckBox>(kAsk)->setChecked(now.ShowDlg);
  }
  bool apply() override {
    save_export_options({.fontsize = at<QSpinBox>(kFontSize)->value(),
                         .fontweight = at<QComboBox>(kWeight)->currentIndex(),
                         .SaveCalibration = at<QCheckBox>(kCalibration)->isChecked(),
                         .ShowDlg = at<QCheckBox>(kAsk)->isChecked()});
    return true;
  }

 private:
  enum { kFontSize = 1041, kWeight = 1156, kCalibration = 1059, kAsk = 1060 };
};

// Which columns the list has, and in which order; the first two stay.
class CMeasureListPage final : public ui::SheetPage {
 public:
  CMeasureListPage() {
    auto* const grid = new QGridLayout(this);
    auto* const list = add<QListWidget>(kList);
    grid->addWidget(list, 0, 0, 4, 1);
    int row = 0;
    for (const int button : {kUp, kDown, kDefault}) grid->addWidget(add<QPushButton>(button), row++, 1);
    grid->setRowStretch(3, 1);
    localise("IDD_MEASURELIST");
    connect(list, &QListWidget::currentRowChanged, this, &CMeasureListPage::update_buttons);
    connect(list, &QListWidget::itemChanged, this, &SheetPage::set_modified);
    connect(at<QPushButton>(kUp), &QPushButton::clicked, this, [this] { move(-1); });
    connect(at<QPushButton>(kDown), &QPushButton::clicked, this, [this] { move(1); });
    connect(at<QPushButton>(kDefault), &QPushButton::clicked, this, [this] {
      fill(default_columns());
      set_modified();
    });
  }
  void init() override { fill(g_measure_columns); }
  bool apply() override {
    std::array<MeasureColumn, kMeasureColumns> columns;
    for (int i = 0; i < kMeasureColumns; ++i) {
      const QListWidgetItem& item = *at<QListWidget>(kList)->item(i);
      columns[static_cast<size_t>(i)] = {item.data(Qt::UserRole).toInt(), item.checkState() == Qt::Checked};
    }
    set_measure_columns(columns);
    return true;
  }

 private:
  enum { kList = 1136, kUp = 1092, kDown = 1101, kDefault = 1131, kFixed = 2 };
  void fill(const std::array<MeasureColumn, kMeasureColumns>& columns) {
    auto* const list = at<QListWidget>(kList);
    list->clear();
    for (const MeasureColumn& column : columns) {
      auto* const item = new QListWidgetItem(measure_column_title(column.type), list);
      item->setData(Qt::UserRole, column.type);
      item->setCheckState(column.visible ? Qt::Checked : Qt::Unchecked);
      if (list->count() <= kFixed) item->setFlags(Qt::NoItemFlags);
    }
    update_buttons();
  }
  void update_buttons() {
    const int row = at<QListWidget>(kList)->currentRow();
    at(kUp)->setEnabled(row > kFixed);
    at(kDown)->setEnabled(row >= kFixed && row < kMeasureColumns - 1);
  }
  void move(int by) {
    auto* const list = at<QListWidget>(kList);
    const int row = list->currentRow();
    list->insertItem(row + by, list->takeItem(row));
    list->setCurrentRow(row + by);
    set_modified();
  }
};

class CCursorPage final : public ui::SheetPage {
 public:
  CCursorPage() {
    auto* const rows = new QFormLayout(this);
    rows->addRow(label(kCursor), add<QComboBox>(kCursor));
    localise("IDD_CURSOR");
    for (const char* name : {"ids_cursor_cross", "ids_cursor_point", "ids_cursor_null"})
      at<QComboBox>(kCursor)->addItem(lintavo_string(name));
    at<QComboBox>(kCursor)->setCurrentIndex(g_layer_settings.Cursor);
  }
  bool apply() override {
    g_layer_settings.Cursor = at<QComboBox>(kCursor)->currentIndex();
    return true;
  }

 private:
  enum { kCursor = 1152 };
};

}  // namespace

ui::SheetPage* make_general_page() {
  return new CGeneralPage;
}
ui::SheetPage* make_angle_page() {
  return new CAunitPage;
}
ui::SheetPage* make_export_page() {
  return new CExportPage;
}
ui::SheetPage* make_list_page() {
  return new CMeasureListPage;
}
ui::SheetPage* make_cursor_page() {
  return new CCursorPage;
}

void open_measurement_options(OptionsPage first, QWidget* parent) {
  ui::PageSheet sheet(lintavo_string("ids_measurement"), ui::PageSheet::List, parent);
  sheet.add("ids_layer_general", make_general_page());
  sheet.add("ids_layer_lengthunit", make_unit_page());
  sheet.add("ids_layer_angleunit", make_angle_page());
  sheet.add("ids_layer_export", make_export_page());
  sheet.add("ids_layer_measurelist", make_list_page());
  sheet.add("ids_layer_object", make_object_page());
  if (sheet.run(first) == QDialog::Accepted) redraw_all_layer_views();
}

}  // namespace measure
