#include "app/preferences.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QVBoxLayout>
#include <algorithm>
#include <opencv2/core/ocl.hpp>

#include "app/base/app_state.h"
#include "app/base/messages.h"
#include "app/bitmap/bridge.h"
#include "dovrin/dovrin.h"
#include "lintavo/lintavo.h"
#include "ui/page_sheet.h"

namespace {

// Temperature unit, screen saver, camera at start, measurement pane, OpenCL.
class CMiscPage : public ui::SheetPage {
 public:
  CMiscPage() {
    auto* rows = new QVBoxLayout(this);
    auto* temperature = new QHBoxLayout;
    temperature->addWidget(label(1001));
    temperature->addWidget(add<QComboBox>(1001));
    temperature->addStretch();
    rows->addLayout(temperature);
    rows->addWidget(add<QCheckBox>(1002));
    rows->addWidget(add<QCheckBox>(1003));
    if (!g_astro_mode) rows->addWidget(add<QCheckBox>(1004));
    if (cv::ocl::haveOpenCL()) {
      rows->addWidget(add<QCheckBox>(1005));
      auto* device = new QHBoxLayout;
      device->addWidget(label(1006));
      device->addWidget(add<QComboBox>(1006), 1);
      rows->addLayout(device);
    }
    rows->addStretch();
    localise("IDD_MISC");
  }

  void init() override {
    auto* unit = at<QComboBox>(1001);
    unit->addItem(lintavo_string("ids_celsius"));
    unit->addItem(lintavo_string("ids_fahrenheit"));
    unit->setCurrentIndex(g_temperature_celsius ? 0 : 1);
    at<QCheckBox>(1002)->setChecked(read_flag("Settings", "ScreenSaver", true));
    at<QCheckBox>(1003)->setChecked(read_flag("Settings", "OpenCamera", app().open_camera));
    if (has(1004)) at<QCheckBox>(1004)->setChecked(read_flag("Settings", "AutoMeasurePane", false));
    if (has(1005)) {
      at<QCheckBox>(1005)->setChecked(g_opencl_enabled);
      auto* devices = at<QComboBox>(1006);
      devices->addItem(lintavo_string("ids_opencl_any"), QString());
      for (const OpenclGpu& device : ipex_list_opencl_gpus()) {
        devices->addItem(QString::fromStdString(device.name), QString::fromStdString(device.selector));
      }
      devices->setCurrentIndex(std::max(0, devices->findData(read_text("Settings", "OpenclDev"))));
    }
  }

  bool apply() override {
    const platform::SettingsBatch batch;
    g_temperature_celsius = at<QComboBox>(1001)->currentIndex() == 0;
    write_setting("Settings", "Centigrade", g_temperature_celsius);
    shell().broadcast(UM_TEMPERATURE_UNIT);
    write_setting("Settings", "ScreenSaver", at<QCheckBox>(1002)->isChecked());
    write_setting("Settings", "OpenCamera", at<QCheckBox>(1003)->isChecked());
    if (has(1004)) write_setting("Settings", "AutoMeasurePane", at<QCheckBox>(1004)->isChecked());
    if (has(1005)) {
      g_opencl_enabled = at<QCheckBox>(1005)->isChecked();
      cv::ocl::setUseOpenCL(g_opencl_enabled);
      write_setting("Settings", "Opencl", g_opencl_enabled);
      write_text("Settings", "OpenclDev", at<QComboBox>(1006)->currentData().toString());  // from the next start on
    }
    return true;
  }
};

constexpr PageRow kPages[] = {{8, 9, "ids_preferences_misc", []() -> ui::SheetPage* { return new CMiscPage; }}};

}  // namespace

std::span<const PageRow> misc_pages() {
  return kPages;
}

void run_preferences(QWidget* parent, std::span<const Module* const> modules, const char* first) {
  std::vector<const PageRow*> rows;
  const auto place = [](const PageRow* row) { return g_astro_mode ? row->astronomy : row->microscope; };
  for (const Module* module : modules) {
    for (const PageRow& row : module->pages) {
      if (place(&row) >= 0) rows.push_back(&row);
    }
  }
  std::ranges::stable_sort(rows, {}, place);
  ui::PageSheet sheet(lintavo_string("ids_preferences"), ui::PageSheet::List, parent);
  int start = 0;
  for (const PageRow* row : rows) {
    const int index = sheet.add(row->title, row->make());
    if (first && std::string_view(first) == row->title) start = index;
  }
  sheet.run(start);
}

QString about_text() {
  const char16_t* const library = zentrix().Zentrix_Version();
  return format_text(lintavo_string("ids_about"), g_app_name, g_company_name, QStringLiteral("1.0"),
                     library ? QString::fromUtf16(library) : lintavo_string("ids_none"));
}
