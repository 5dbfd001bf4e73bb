// Place and names of a camera's own settings. Those of the picture belong to the pipeline.
#pragma once

constexpr const char* kSettingsRoot = "Software/Halvoria/capi";  // below it a key for each model name

// The camera object: sizes chosen last
constexpr const char* kPreviewSize = "PreviewSize";
constexpr const char* kStillSize = "StillSize";
// The helper
constexpr const char* kFrameRate = "FrameRate";  // speed level
constexpr const char* kSkip = "Skip";
constexpr const char* kFan = "Fan";
constexpr const char* kTec = "TEC";
constexpr const char* kTecTarget = "TECTarget";  // tenths of a degree Celsius, signed
constexpr const char* kBlackLevel = "BlackLevel";
constexpr const char* kTriggerModeTime = "TriggerModeTime";  // microseconds
constexpr const char* kVideoModeTime = "VideoModeTime";
// Parameter groups, for white balance by temperature and tint, and by gains
constexpr const char* kPgt = "pgt";
constexpr const char* kPgtGains = "pgt@WBRGB";
