#include "app/measure/panes/options_sheet.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGridLayout>
#include <QListWidget>
#include <QSignalBlocker>

#include "app/base/units.h"
#include "app/imagewin/export_image.h"
#include "app/measure/panes/list_pane.h"
#include "lintavo/lintavo.h"
#include "ui/color_button.h"
#include "ui/count_edit.h"

namespace measure {
namespace {

constexpr ColorRef kLabelColour = 0x0000FF;

class CGeneralPage final : public ui::SheetPage {
 public:
  CGeneralPage() {
    auto* const rows = new QFormLayout(this);
    rows->addRow(label(decimals_), decimals_);
    rows->addRow(label(font_size_), font_size_);
    rows->addRow(label(colour_), colour_);
    for (QCheckBox* box : {with_unit_, with_name_, auto_name_}) rows->addRow(box);
    localise("IDD_GENERAL");
    for (const char* decimals : {"ids_layer_decimal0", "ids_layer_decimal1", "ids_layer_decimal2", "ids_layer_decimal3",
                                 "ids_layer_decimal4", "ids_layer_decimal5", "ids_layer_decimal6"})
      decimals_->addItem(lintavo_string(decimals));
  }
  void init() override {
    const LayerSettings& now = g_layer_settings;
    decimals_->setCurrentIndex(now.Decimal);
    colour_->set_color(now.Label_Color);
    with_unit_->setChecked(now.DrawSize_Unit);
    with_name_->setChecked(now.Label_Name);
    auto_name_->setChecked(now.Auto_Name);
  }
  bool leave() override { return font_size_->check(); }
  bool apply() override {
    LayerSettings& now = g_layer_settings;
    now.Decimal = decimals_->currentIndex();
    now.Label_FontSize = font_size_->value();
    now.Label_Color = colour_->chosen();
    now.DrawSize_Unit = with_unit_->isChecked();
    now.Label_Name = with_name_->isChecked();
    now.Auto_Name = auto_name_->isChecked();
    emit units().changed();
    return true;
  }

 private:
  QComboBox* const decimals_ = add<QComboBox>("decimals");
  ui::CountEdit* const font_size_ = add<ui::CountEdit>("font_size", g_layer_settings.Label_FontSize, 5, 72);
  ui::CColorButton* const colour_ = add<ui::CColorButton>("colour", kLabelColour, 10);
  QCheckBox* const with_unit_ = add<QCheckBox>("with_unit");
  QCheckBox* const with_name_ = add<QCheckBox>("with_name");
  QCheckBox* const auto_name_ = add<QCheckBox>("auto_name");
};

class CAunitPage final : public ui::SheetPage {
 public:
  CAunitPage() {
    auto* const rows = new QFormLayout(this);
    rows->addRow(label(unit_), unit_);
    rows->addRow(show_all_);
    localise("IDD_AUNIT");
    for (const char* name : {"ids_angle_0", "ids_angle_1", "ids_angle_2"}) unit_->addItem(lintavo_string(name));
  }
  void init() override {
    unit_->setCurrentIndex(units().angle());
    show_all_->setChecked(g_layer_settings.ShowAllAngle);
  }
  bool apply() override {
    g_layer_settings.ShowAllAngle = show_all_->isChecked();
    units().choose_angle(AngleUnit{unit_->currentIndex()});
    emit units().changed();
    return true;
  }

 private:
  QComboBox* const unit_ = add<QComboBox>("unit");
  QCheckBox* const show_all_ = add<QCheckBox>("show_all");
};

class CExportPage final : public ui::SheetPage {
 public:
  CExportPage() {
    auto* const rows = new QFormLayout(this);
    rows->addRow(label(font_size_), font_size_);
    rows->addRow(label(weight_), weight_);
    rows->addRow(calibration_);
    rows->addRow(ask_);
    localise("IDD_EXPORTOPTIONS");
    for (const char* weight : {"ids_fontweight_normal", "ids_fontweight_bold", "ids_fontweight_heavy"})
      weight_->addItem(lintavo_string(weight));
  }
  void init() override {
    const ExportOptions now = export_options();
    weight_->setCurrentIndex(static_cast<int>(now.fontweight));
    calibration_->setChecked(now.SaveCalibration);
    ask_->setChecked(now.ShowDlg);
  }
  bool leave() override { return font_size_->check(); }
  bool apply() override {
    save_export_options({.fontsize = font_size_->value(),
                         .fontweight = LabelWeight{weight_->currentIndex()},
                         .SaveCalibration = calibration_->isChecked(),
                         .ShowDlg = ask_->isChecked()});
    return true;
  }

 private:
  ui::CountEdit* const font_size_ = add<ui::CountEdit>("font_size", export_options().fontsize, 8, 72);
  QComboBox* const weight_ = add<QComboBox>("font_weight");
  QCheckBox* const calibration_ = add<QCheckBox>("calibration");
  QCheckBox* const ask_ = add<QCheckBox>("ask");
};

// Chooses which columns the measurement list has, and in which order. The first two columns can be neither hidden nor
// moved.
class CMeasureListPage final : public ui::SheetPage {
 public:
  CMeasureListPage() {
    auto* const grid = new QGridLayout(this);
    grid->addWidget(list_, 0, 0, 4, 1);
    int row = 0;
    for (QPushButton* button : {up_, down_, defaults_}) grid->addWidget(button, row++, 1);
    grid->setRowStretch(3, 1);
    localise("IDD_MEASURELIST");
    connect(list_, &QListWidget::currentRowChanged, this, &CMeasureListPage::update_buttons);
    connect(list_, &QListWidget::itemChanged, this, &SheetPage::set_modified);
    connect(up_, &QPushButton::clicked, this, [this] { move(-1); });
    connect(down_, &QPushButton::clicked, this, [this] { move(1); });
    connect(defaults_, &QPushButton::clicked, this, [this] {
      fill(default_columns());
      set_modified();
    });
  }
  void init() override { fill(g_measure_columns); }
  bool apply() override {
    std::array<MeasureColumn, kMeasureColumns> columns;
    for (int i = 0; i < kMeasureColumns; ++i) {
      const QListWidgetItem& item = *list_->item(i);
      columns[static_cast<size_t>(i)] = {ColumnType{item.data(Qt::UserRole).toInt()}, item.checkState() == Qt::Checked};
    }
    set_measure_columns(columns);
    return true;
  }

 private:
  static constexpr int kFixed = 2;
  void fill(const std::array<MeasureColumn, kMeasureColumns>& columns) {
    const QSignalBlocker quiet(list_);
    const int chosen = list_->currentItem() ? list_->currentItem()->data(Qt::UserRole).toInt() : -1;
    list_->clear();
    for (const MeasureColumn& column : columns) {
      auto* const item = new QListWidgetItem(measure_column_title(column.type), list_);
      item->setData(Qt::UserRole, int{column.type});
      item->setCheckState(column.visible ? Qt::Checked : Qt::Unchecked);
      if (list_->count() <= kFixed) item->setFlags(Qt::NoItemFlags);
      if (column.type == chosen) list_->setCurrentItem(item);
    }
    update_buttons();
  }
  void update_buttons() {
    const int row = list_->currentRow();
    up_->setEnabled(row > kFixed);
    down_->setEnabled(row >= kFixed && row < kMeasureColumns - 1);
  }
  void move(int by) {
    const int row = list_->currentRow();
    list_->insertItem(row + by, list_->takeItem(row));
    list_->setCurrentRow(row + by);
    set_modified();
  }

  QListWidget* const list_ = add<QListWidget>("list");
  QPushButton* const up_ = add<QPushButton>("up");
  QPushButton* const down_ = add<QPushButton>("down");
  QPushButton* const defaults_ = add<QPushButton>("defaults");
};

class CCursorPage final : public ui::SheetPage {
 public:
  CCursorPage() {
    auto* const rows = new QFormLayout(this);
    rows->addRow(label(cursor_), cursor_);
    localise("IDD_CURSOR");
    for (const char* name : {"ids_cursor_cross", "ids_cursor_point", "ids_cursor_null"})
      cursor_->addItem(lintavo_string(name));
    cursor_->setCurrentIndex(static_cast<int>(g_layer_settings.Cursor));
  }
  bool apply() override {
    g_layer_settings.Cursor = DrawingCursor{cursor_->currentIndex()};
    return true;
  }

 private:
  QComboBox* const cursor_ = add<QComboBox>("cursor");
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
  sheet.add_apply();
  sheet.run(first);
}

}  // namespace measure
