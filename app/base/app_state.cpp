#include "app/base/app_state.h"

#include <algorithm>

QString g_company_name = "Halvoria", g_app_name = "Ortelan";
bool g_astro_mode = false;
QString g_camerasidebar_value;
bool g_temperature_celsius = true;
EndPointStyle g_end_point_style = EndPointStyle::Normal;
GridMode g_grid_mode = GridMode::None;
ColorRef g_grid_colour = 0x808080, g_reticule_colour = 255;
GridStyle g_grid_style = GridStyle::Solid;
bool g_opencl_enabled = false;
int g_demosaic = 0;
uint32_t g_pipeline_flags = 0xFF;
bool g_full_screen = false;

CScopeApp& app() {
  static CScopeApp state;
  return state;
}

platform::SettingsKey settings_root() {
  return platform::SettingsKey("Software").sub(g_company_name.toStdString()).sub(g_app_name.toStdString());
}
platform::SettingsKey settings_section(std::string_view section) {
  return settings_root().sub(section);
}
platform::SettingsKey g_processing_settings_key() {
  return settings_root().sub("Brenlow");
}
platform::SettingsKey g_layer_settings_key() {
  return settings_root().sub("Tarnwick");
}

int read_setting(std::string_view section, std::string_view name, int otherwise, int low, int high) {
  const auto value = settings_section(section).dword(name);
  return value ? std::clamp(static_cast<int>(*value), low, high) : otherwise;
}

int read_setting_u(std::string_view section, std::string_view name, int otherwise, int low, int high) {
  const auto value = settings_section(section).dword(name);
  if (!value) return otherwise;
  return static_cast<int>(std::clamp(*value, static_cast<uint32_t>(low), static_cast<uint32_t>(high)));
}

bool read_flag(std::string_view section, std::string_view name, bool otherwise) {
  return settings_section(section).dword(name).value_or(otherwise) != 0;
}

QString read_text(std::string_view section, std::string_view name, const QString& otherwise) {
  const auto value = settings_section(section).text(name);
  return value ? QString::fromStdString(*value) : otherwise;
}

void write_setting(std::string_view section, std::string_view name, int value) {
  settings_section(section).put_dword(name, static_cast<uint32_t>(value));
}

void write_text(std::string_view section, std::string_view name, const QString& value) {
  settings_section(section).put_text(name, value.toStdString());
}

void load_app_state() {
  g_temperature_celsius = read_flag("Settings", "Centigrade", true);
  g_end_point_style = EndPointStyle{read_setting("Settings", "EndPoint", 0, 0, 1)};
  g_grid_mode = GridMode{read_setting("Ruler", "Grid", 0, 0, 2)};
  g_grid_colour = settings_section("Ruler").dword("clrGrid").value_or(0x808080) & 0xFFFFFF;
  const GridStyle style{read_setting("Ruler", "GridStyle", 0, 0, INT32_MAX)};
  g_grid_style = style > GridStyle::DashDot ? GridStyle::Solid : style;
  g_reticule_colour = settings_section("Ruler").dword("clrReticule").value_or(255) & 0xFFFFFF;

  CaptureSettings& c = app().capture;
  c.prefix = read_text("titleext", "title").trimmed();
  c.extension = read_text("titleext", "ext").trimmed().section(' ', 0, 0).toLower();
  if (c.extension.isEmpty()) c.extension = g_astro_mode ? "png" : "jpg";
  c.nameFormat = read_setting("Auto", "filenameFormat", g_astro_mode ? 0 : 4, 0, 4);
  c.autoSubdir = read_setting_u("Auto", "Subdir", 0, 0, 2);
  c.quickRename = read_flag("QuickSave", "ShowRenameDlg", false);
  c.seqMode = read_setting_u("SequenceOptions", "seqmode", 0, 0, 1);
  if (g_astro_mode) {
    c.recordTitle = read_text("Record", "Title").trimmed();
    c.recordExt = read_setting("Record", "Ext", 0, 0, 1);
    c.recordFormat = read_setting("Record", "Format", 4, 0, 4);
    c.limitTimeOn = read_flag("Record", "bLimitTime", false);
    c.limitFrameOn = read_flag("Record", "bLimitFrame", false);
    c.limitTime = read_setting("Record", "LimitTime", 60, 1, 36000);
    c.limitFrame = read_setting("Record", "LimitFrame", 1000, 1, 1000000);
    c.recordSubdir = read_setting_u("Record", "Subdir", 6, 0, 7);
    c.recordRename = read_flag("Record", "ShowRenameDlg", false);
    c.astroCaptureAll = read_flag("Autoastro", "AutoastroAll", false);
    c.astroLimitOn = read_flag("Autoastro", "bAutoastroTimes", true);
    c.astroTimes = read_setting_u("Autoastro", "AutoastroTimes", 100, 1, 99999);
    c.astroInterval = read_setting_u("Autoastro", "AutoastroInteval", 6, 1, 3600);
    c.astroSubdir = read_setting_u("Autoastro", "Subdir", 6, 0, 7);
  }
  app().target = read_text("Settings", "Target", "NA");
  if (app().target.isEmpty()) app().target = "NA";
}

void save_app_state() {
  const platform::SettingsBatch batch;
  const CaptureSettings& c = app().capture;
  write_text("titleext", "title", c.prefix);
  if (!c.extension.isEmpty()) write_text("titleext", "ext", c.extension);
  write_setting("Auto", "filenameFormat", c.nameFormat);
}
