// State of the whole program, settled at start-up and read everywhere. User-interface thread only.
#pragma once
#include <QString>
#include <QStringList>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "app/base/units.h"
#include "platform/types.h"

// The values of these are stored.
enum class EndPointStyle { Normal, H };
enum class GridMode { None, Automatic, Manual };
enum class GridStyle { Solid, Dashed, Dotted, DashDot };
enum class NameFormat { ShortTime, Time, ShortDashedTime, DashedTime, Number };  // short: two digits of the year
enum class RecordContainer { Ser, Avi };
enum class SequenceMode { Show, Save };  // what becomes of the frames of a trigger sequence

// Below the base folder of captures. Date: one folder for each day; Days: year/month/day. Stored is its place among
// those that the mode offers, subfolder_schemes().
enum class SubFolder { None, Target, Date, Days, TargetDate, TargetDays, DateTarget, DaysTarget };
std::span<const SubFolder> subfolder_schemes();

enum class DemosaicMethod { Bilinear, Vng, Ppg, Ahd };  // as the camera library counts them

extern QString g_company_name, g_app_name;  // settings root, data folder, folder under Documents
extern bool g_astro_mode;                   // fixed after the configuration was read; else microscope mode
extern QString g_camerasidebar_value;       // the camera pane's first device type, or empty
extern bool g_temperature_celsius;
extern EndPointStyle g_end_point_style;  // of the calibration line
extern GridMode g_grid_mode;
extern ColorRef g_grid_colour, g_reticule_colour;
extern GridStyle g_grid_style;
extern bool g_opencl_enabled;
extern DemosaicMethod g_demosaic;  // given to a native camera after each start; not kept between runs
extern bool g_full_screen;         // commands that open a window refuse meanwhile

// A video device whose controls differ from the standard's, from the configuration.
struct VideoDeviceRow {
  std::string pidvid;  // "vid_5349&pid_4d32"
  QString name;
  bool stillmatch = false, fbs = false, nxp = false, retry = false;
};

// Where captured images and recordings go and what they are called.
struct CaptureSettings {
  QString prefix, extension;  // of image names; extension without the dot
  NameFormat nameFormat = NameFormat::Number;
  unsigned imageCounter = 0;
  SubFolder autoSubdir = SubFolder::None;
  QString recordFolder, recordTitle;
  RecordContainer recordExt = RecordContainer::Ser;
  NameFormat recordFormat = NameFormat::Number;
  bool limitTimeOn = false, limitFrameOn = false;
  int limitTime = 60, limitFrame = 1000;  // seconds, frames
  SubFolder recordSubdir = SubFolder::DateTarget;
  unsigned recordCounter = 0;
  QString astroFolder;
  bool astroCaptureAll = false, astroLimitOn = true;
  int astroTimes = 100, astroInterval = 6;  // images, seconds
  SubFolder astroSubdir = SubFolder::DateTarget;
  bool quickRename = false, recordRename = false;
  SequenceMode seqMode = SequenceMode::Show;

  SubFolder image_subdir() const { return g_astro_mode ? astroSubdir : autoSubdir; }
};

struct CScopeApp {
  CaptureSettings capture;
  std::vector<UnitRecord> config_units;          // of the configuration; empty: the usual six
  std::string zentrix_library, quorlan_library;  // file names beside the executable
  bool open_camera = false;                      // the first camera opens at start
  std::vector<VideoDeviceRow> video_device_rows;
  QString target = "NA";  // the current one; "NA": none
  QStringList targets;
  unsigned window_counter = 0;  // of image windows without a file
};
CScopeApp& app();

void load_app_state();  // from the settings, after the configuration has given names and mode
void save_app_state();  // what is kept at exit: prefix, extension, name format, the folder used last
