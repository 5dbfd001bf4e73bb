// Where and under which names a camera's own settings are kept. Those of the picture belong to the pipeline.
#pragma once

constexpr const char* kSettingsRoot = "Software/Halvoria/capi";  // below it a key for each model name

// The camera object: what was chosen last
constexpr const char* kPreviewSize = "PreviewSize";
constexpr const char* kStillSize = "StillSize";
constexpr const char* kBinning = "Binning";  // as ZENTRIX_OPTION_BINNING
// The helper
constexpr const char* kFrameRate = "FrameRate";  // speed level
constexpr const char* kSkip = "Skip";
constexpr const char* kFan = "Fan";
constexpr const char* kTec = "TEC";
constexpr const char* kTecTarget = "TECTarget";  // tenths of a degree Celsius, signed
// The look of its pictures has a key below that one while white is balanced by gains: whoever opens a camera so has
// other pictures in mind, and perhaps no control for what was set the other way.
constexpr const char* kGainsLook = "/WBRGB";
constexpr const char* kBlackLevel = "BlackLevel";
constexpr const char* kTriggerModeTime = "TriggerModeTime";  // microseconds
constexpr const char* kVideoModeTime = "VideoModeTime";
constexpr const char* kBlackBalance = "BlackBalance";                     // and the channel, in 16-bit units
constexpr const char *kLevelLow = "LevelLow", *kLevelHigh = "LevelHigh";  // likewise
// Parameter groups, for white balance by temperature and tint, and by gains
constexpr const char* kPgt = "pgt";
constexpr const char* kPgtGains = "pgt@WBRGB";
