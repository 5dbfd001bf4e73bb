// The settings of live windows that the preferences write.
#pragma once
#include "app/base/setting.h"

inline constexpr Setting<bool> kScreenAwake{"Settings", "ScreenSaver", true};  // while a source runs
inline constexpr Setting<bool> kSnapWithGrid{"Settings", "CaptureWithGrid"};
inline constexpr Setting<bool> kSnapWithMeasurements{"Settings", "CaptureWithMeasurement"};
