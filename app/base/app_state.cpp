#include "app/base/app_state.h"

#include <QLocale>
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
DemosaicMethod g_demosaic = DemosaicMethod::Bilinear;
uint32_t g_pipeline_flags = 0xFF;
bool g_full_screen = false;

namespace {

using enum SubFolder;
constexpr SubFolder kMicroscopeSchemes[] = {None, Date, Days};
constexpr SubFolder kAstronomySchemes[] = {None, Target, Date, Days, TargetDate, TargetDays, DateTarget, DaysTarget};

int place_of(SubFolder scheme, std::span<const SubFolder> all) {
  return static_cast<int>(std::ranges::find(all, scheme) - all.begin());
}

SubFolder read_subfolder(std::string_view section, SubFolder otherwise, std::span<const SubFolder> all) {
  const int last = static_cast<int>(all.size()) - 1;
  return all[static_cast<size_t>(read_setting_u(section, "Subdir", place_of(otherwise, all), 0, last))];
}

NameFormat read_name_format(std::string_view section, std::string_view name, NameFormat otherwise) {
  return NameFormat{read_setting(section, name, static_cast<int>(otherwise), 0, static_cast<int>(NameFormat::Number))};
}

}  // namespace

std::span<const SubFolder> subfolder_schemes() {
  if (g_astro_mode) return kAstronomySchemes;
  return kMicroscopeSchemes;
}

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

void write_subfolder(std::string_view section, SubFolder scheme) {
  write_setting(section, "Subdir", place_of(scheme, subfolder_schemes()));
}

void load_app_state() {
  g_temperature_celsius = read_flag("Settings", "Centigrade", true);
  const bool h_ends = QLocale::system().territory() == QLocale::China;  // as they are drawn there
  g_end_point_style = EndPointStyle{read_setting_u("Settings", "EndPoint", h_ends, 0, 1)};
  g_grid_mode = GridMode{read_setting("Ruler", "Grid", 0, 0, 2)};
  g_grid_colour = settings_section("Ruler").dword("clrGrid").value_or(0x808080) & 0xFFFFFF;
  const GridStyle style{read_setting("Ruler", "GridStyle", 0, 0, INT32_MAX)};
  g_grid_style = style > GridStyle::DashDot ? GridStyle::Solid : style;
  g_reticule_colour = settings_section("Ruler").dword("clrReticule").value_or(255) & 0xFFFFFF;

  CaptureSettings& c = app().capture;
  c.prefix = read_text("titleext", "title").trimmed();
  c.extension = read_text("titleext", "ext").trimmed().section(' ', 0, 0).toLower();
  if (c.extension.isEmpty()) c.extension = g_astro_mode ? "png" : "jpg";
  c.nameFormat = read_name_format("Auto", "filenameFormat", g_astro_mode ? NameFormat::ShortTime : NameFormat::Number);
  c.autoSubdir = read_subfolder("Auto", None, kMicroscopeSchemes);
  c.quickRename = read_flag("QuickSave", "ShowRenameDlg", false);
  c.seqMode = SequenceMode{read_setting_u("SequenceOptions", "seqmode", 0, 0, 1)};
  if (g_astro_mode) {
    c.recordTitle = read_text("Record", "Title").trimmed();
    c.recordExt = RecordContainer{read_setting("Record", "Ext", 0, 0, 1)};
    c.recordFormat = read_name_format("Record", "Format", NameFormat::Number);
    c.limitTimeOn = read_flag("Record", "bLimitTime", false);
    c.limitFrameOn = read_flag("Record", "bLimitFrame", false);
    c.limitTime = read_setting("Record", "LimitTime", 60, 1, 36000);
    c.limitFrame = read_setting("Record", "LimitFrame", 1000, 1, 1000000);
    c.recordSubdir = read_subfolder("Record", DateTarget, kAstronomySchemes);
    c.recordRename = read_flag("Record", "ShowRenameDlg", false);
    c.astroCaptureAll = read_flag("Autoastro", "AutoastroAll", false);
    c.astroLimitOn = read_flag("Autoastro", "bAutoastroTimes", true);
    c.astroTimes = read_setting_u("Autoastro", "AutoastroTimes", 100, 1, 99999);
    c.astroInterval = read_setting_u("Autoastro", "AutoastroInteval", 6, 1, 3600);
    c.astroSubdir = read_subfolder("Autoastro", DateTarget, kAstronomySchemes);
  }
  app().target = read_text("Settings", "Target", "NA");
  if (app().target.isEmpty()) app().target = "NA";
}

void save_app_state() {
  const platform::SettingsBatch batch;
  const CaptureSettings& c = app().capture;
  write_text("titleext", "title", c.prefix);
  if (!c.extension.isEmpty()) write_text("titleext", "ext", c.extension);
  write_setting("Auto", "filenameFormat", static_cast<int>(c.nameFormat));
}
