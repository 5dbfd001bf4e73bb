#include "app/base/app_state.h"

#include <QLocale>
#include <algorithm>

#include "app/base/setting_keys.h"
#include "ui/ask.h"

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
bool g_full_screen = false;

namespace {

using enum SubFolder;
constexpr SubFolder kMicroscopeSchemes[] = {None, Date, Days};
constexpr SubFolder kAstronomySchemes[] = {None, Target, Date, Days, TargetDate, TargetDays, DateTarget, DaysTarget};

constexpr Setting<QString> kPrefix{"titleext", "title"}, kExtension{"titleext", "ext"};
constexpr Setting<QString> kFolderUsedLast{"Settings", "LastFolder"};
constexpr Setting<NameFormat> kNameFormat{"Auto", "filenameFormat", NameFormat::Number, NameFormat::Number};

}  // namespace

std::span<const SubFolder> subfolder_schemes() {
  if (g_astro_mode) return kAstronomySchemes;
  return kMicroscopeSchemes;
}

CScopeApp& app() {
  static CScopeApp state;
  return state;
}

SubFolder Setting<SubFolder>::read() const {
  const auto all = subfolder_schemes();
  const auto place = settings_section(section).dword(name);
  return place ? all[std::min<size_t>(*place, all.size() - 1)] : otherwise;
}
void Setting<SubFolder>::write(SubFolder scheme) const {
  const auto all = subfolder_schemes();
  settings_section(section).put_dword(name, static_cast<uint32_t>(std::ranges::find(all, scheme) - all.begin()));
}

void load_app_state() {
  g_temperature_celsius = kCelsius.read();
  const bool usual_there = QLocale::system().territory() == QLocale::China;
  g_end_point_style = kHEndPoints.read(usual_there) ? EndPointStyle::H : EndPointStyle::Normal;
  g_grid_mode = kGridMode.read();
  g_grid_colour = static_cast<ColorRef>(kGridColour.read()) & 0xFFFFFF;
  const GridStyle style = kGridStyle.read();
  g_grid_style = style > GridStyle::DashDot ? GridStyle::Solid : style;
  g_reticule_colour = static_cast<ColorRef>(kReticuleColour.read()) & 0xFFFFFF;

  ui::set_last_folder(kFolderUsedLast.read());

  CaptureSettings& c = app().capture;
  c.prefix = kPrefix.read().trimmed();
  c.extension = kExtension.read().trimmed().section(' ', 0, 0).toLower();
  if (c.extension.isEmpty()) c.extension = g_astro_mode ? "png" : "jpg";
  c.nameFormat = kNameFormat.read(g_astro_mode ? NameFormat::ShortTime : NameFormat::Number);
  c.autoSubdir = kAutoSubdir.read();
  c.quickRename = kQuickRename.read();
  c.seqMode = kSequencesSaved.read() ? SequenceMode::Save : SequenceMode::Show;
  if (g_astro_mode) {
    c.recordTitle = kRecordTitle.read().trimmed();
    c.recordExt = kRecordExt.read();
    c.recordFormat = kRecordFormat.read();
    c.limitTimeOn = kLimitTimeOn.read();
    c.limitFrameOn = kLimitFrameOn.read();
    c.limitTime = kLimitTime.read();
    c.limitFrame = kLimitFrame.read();
    c.recordSubdir = kRecordSubdir.read();
    c.recordRename = kRecordRename.read();
    c.astroCaptureAll = kAstroCaptureAll.read();
    c.astroLimitOn = kAstroLimitOn.read();
    c.astroTimes = kAstroTimes.read();
    c.astroInterval = kAstroInterval.read();
    c.astroSubdir = kAstroSubdir.read();
  }
}

void save_app_state() {
  const platform::SettingsBatch batch;
  const CaptureSettings& c = app().capture;
  kPrefix.write(c.prefix);
  if (!c.extension.isEmpty()) kExtension.write(c.extension);
  kNameFormat.write(c.nameFormat);
  kFolderUsedLast.write(ui::last_folder());
}
