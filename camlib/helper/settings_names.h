// Names of a camera's own settings, and their place in the settings store. The settings of the picture aren't here,
// since the pipeline stores them itself.
#pragma once

constexpr const char* kSettingsRoot = "Software/Halvoria/capi";  // has a key below it for each model name

// The camera object stores the sizes that were chosen last.
constexpr const char* kPreviewSize = "PreviewSize";
constexpr const char* kStillSize = "StillSize";
// PLHlperBase stores the settings that follow.
constexpr const char* kFrameRate = "FrameRate";  // the speed level
constexpr const char* kSkip = "Skip";
constexpr const char* kFan = "Fan";
constexpr const char* kTec = "TEC";
constexpr const char* kTecTarget = "TECTarget";  // in tenths of a degree Celsius, signed
constexpr const char* kBlackLevel = "BlackLevel";
constexpr const char* kTriggerModeTime = "TriggerModeTime";  // in microseconds
constexpr const char* kVideoModeTime = "VideoModeTime";
// Parameter groups are stored as kPgt if white balance goes by temperature and tint, and as kPgtGains if it goes by
// gains.
constexpr const char* kPgt = "pgt";
constexpr const char* kPgtGains = "pgt@WBRGB";
