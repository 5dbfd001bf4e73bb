// The settings of live windows that the preferences change.
#pragma once
#include "app/base/setting.h"

// Whether the screen stays awake while a source is running.
inline constexpr Setting<bool> kScreenAwake{"Settings", "ScreenSaver", true};
inline constexpr Setting<bool> kSnapWithGrid{"Settings", "CaptureWithGrid"};
inline constexpr Setting<bool> kSnapWithMeasurements{"Settings", "CaptureWithMeasurement"};
