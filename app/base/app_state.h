// State of the whole program, settled at start-up and read everywhere; what the user has set is setting_keys.h.
// User-interface thread only.
#pragma once
#include <QString>
#include <QStringList>
#include <string>
#include <vector>

#include "app/base/units.h"

extern QString g_company_name, g_app_name;  // settings root, data folder, folder under Documents
extern bool g_astro_mode;                   // fixed after the configuration was read; else microscope mode
extern QString g_camerasidebar_value;       // the camera pane's first device type, or empty
extern bool g_opencl_enabled;
extern bool g_full_screen;  // commands that open a window refuse meanwhile

// A video device whose controls differ from the standard's, from the configuration.
struct VideoDeviceRow {
  std::string pidvid;  // "vid_5349&pid_4d32"
  QString name;
  bool stillmatch = false, fbs = false, nxp = false, retry = false;
};

struct CScopeApp {
  std::vector<UnitRecord> config_units;          // of the configuration; empty: the usual six
  std::string zentrix_library, quorlan_library;  // file names beside the executable
  bool open_camera = false;                      // of the configuration; the user's choice comes first
  std::vector<VideoDeviceRow> video_device_rows;
  QStringList targets;
  int image_counter = 0, record_counter = 0;  // last numbers of images and of recordings
};
CScopeApp& app();
