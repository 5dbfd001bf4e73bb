#include "app/capture/panel/group_table.h"

#include <algorithm>
#include <cmath>

#include "app/base/app_state.h"
#include "app/base/setting.h"
#include "app/capture/panel/cooling_group.h"
#include "app/capture/panel/dark_field_group.h"
#include "app/capture/panel/histogram_group.h"
#include "app/capture/panel/live_stack_group.h"
#include "app/capture/panel/parameters_group.h"
#include "app/capture/panel/resolution_group.h"
#include "app/capture/panel/trigger_group.h"
#include "lintavo/lintavo.h"

namespace panel {

QString gain_text(int64_t gain, const Info& info) {
  if (info.min[0] == 0) return QString::number(gain);
  return QString::number(static_cast<double>(gain) / static_cast<double>(info.min[0]), 'f', 2);
}

namespace {

QString gamma_text(int64_t gamma, const Info&) {
  return QString::number(static_cast<double>(gamma) / 100, 'f', 2);
}
QString time_text(int64_t time, const Info& info) {
  const auto value = static_cast<double>(time);
  return format_text("%.3fms", info.scale == Scale::Log2 ? std::exp2(value) * 1000 : value / 1000);
}
QString whole_time_text(int64_t time, const Info&) {
  return format_text("%dms", static_cast<int>(time));
}
QString depth_text(int64_t high, const Info& info) {
  return format_text(lintavo_string("ids_bits"), !high ? 8 : info.max[1] ? static_cast<int>(info.max[1]) : 16);
}
QString angle_text(int64_t degrees, const Info&) {
  return QString::number(degrees) + lintavo_string("ids_angle_sym1");
}

constexpr When kWhiteByHand{P::WbAuto, 1 << kWbManual}, kWhiteInRect{P::WbAuto, 1 << kWbInRect};

// clang-format off
constexpr Row slider(const char* name, P prop, uint8_t part = 0, When when = {}, decltype(Row::text) text = nullptr) {
  return {.kind = Kind::Slider, .name = name, .prop = prop, .part = part, .text = text, .when = when, .in_defaults = true};
}
constexpr Row check(const char* name, P prop, bool in_defaults = false) {
  return {.kind = Kind::Check, .name = name, .prop = prop, .in_defaults = in_defaults};
}
constexpr Row radio(const char* name, P prop, int16_t value, When when = {}) {
  return {.kind = Kind::Radio, .name = name, .prop = prop, .value = value, .when = when};
}
constexpr Row one_push(P prop, When when = {}) {
  return {.kind = Kind::Push, .name = "one_push", .prop = prop, .value = 1, .when = when};
}
constexpr Row angle(const char* name, int16_t degrees) {
  return {.kind = Kind::Radio, .name = name, .prop = P::Rotation, .value = degrees, .text = angle_text, .not_while = kFlagSnapPending | kTriggerActs};
}
constexpr Row factor(const char* name, int16_t pixels) {
  return {.kind = Kind::Radio, .name = name, .prop = P::Binning, .value = pixels, .not_while = kFormIsFixed};
}
constexpr Row kDefaults{.kind = Kind::Defaults, .name = "defaults"}, kHelp{.kind = Kind::Note, .name = "help"};

// ---- Exposure
constexpr Row kAutoExposure = check("auto_exposure", P::AutoExpo), kTarget = slider("target", P::ExpoTarget, 0, kAutomatic);
constexpr Row kExposure[] = {
    kAutoExposure, kTarget,
    {.kind = Kind::Time, .name = "time", .prop = P::ExpoTime, .when = kByHand, .in_defaults = true},
    slider("gain", P::Gain, 0, kByHand, gain_text), kDefaults};
constexpr Row kExposureUvc[] = {
    kAutoExposure, {.kind = Kind::Check, .name = "low_light", .prop = P::LowLight, .when = kAutomatic},
    slider("time", P::ExpoTime, 0, kByHand, time_text), slider("gain", P::Gain), kDefaults};
constexpr Row kExposureItems[] = {
    kAutoExposure, kTarget,
    {.kind = Kind::WholeTime, .name = "time", .prop = P::ExpoTime, .text = whole_time_text, .when = kByHand, .in_defaults = true},
    slider("gain", P::Gain, 0, kByHand), kDefaults};

// ---- White and black balance
constexpr Row kTemperature = slider("temperature", P::WbTempTint, 0), kTint = slider("tint", P::WbTempTint, 1),
              kRed = slider("red", P::WbGains, 0), kGreen = slider("green", P::WbGains, 1), kBlue = slider("blue", P::WbGains, 2);
constexpr Row kTempTint[] = {kTemperature, kTint, one_push(P::WbOnePush), kDefaults, kHelp};
constexpr Row kTempTintAuto[] = {check("auto_white", P::WbAuto), slider("temperature", P::WbTempTint, 0, kWhiteByHand),
                                 slider("tint", P::WbTempTint, 1, kWhiteByHand), kDefaults};
constexpr Row kGains[] = {kRed, kGreen, kBlue, one_push(P::WbOnePush), kDefaults};
constexpr Row kGainsAuto[] = {check("auto_white", P::WbAuto), kRed, kGreen, kBlue, kDefaults};
constexpr Row kWhiteUvc[] = {check("auto_white", P::WbAuto, true), slider("temperature", P::WbTempTint, 0, kWhiteByHand), kDefaults};
constexpr Row kWhiteItems[] = {
    radio("global", P::WbAuto, kWbAutomatic), radio("manual", P::WbAuto, kWbManual), radio("roi", P::WbAuto, kWbInRect),
    slider("red", P::WbGains, 0, kWhiteByHand), slider("blue", P::WbGains, 2, kWhiteByHand),
    one_push(P::WbOnePush, kWhiteInRect), kDefaults};
constexpr Row kBlackRgb[] = {slider("red", P::BlackBalance, 0), slider("green", P::BlackBalance, 1), slider("blue", P::BlackBalance, 2),
                             one_push(P::BlackOnePush), kDefaults, kHelp};
constexpr Row kBlackMono[] = {slider("level", P::BlackBalance, 1), one_push(P::BlackOnePush), kDefaults, kHelp};

// ---- Colour and tone
constexpr Row kHue = slider("hue", P::Hue), kSaturation = slider("saturation", P::Saturation),
              kBrightness = slider("brightness", P::Brightness), kContrast = slider("contrast", P::Contrast),
              kGamma = slider("gamma", P::Gamma);
constexpr Row kTones[] = {kHue, kSaturation, kBrightness, kContrast, slider("gamma", P::Gamma, 0, {}, gamma_text), kDefaults};
constexpr Row kTonesUvc[] = {kHue, kSaturation, kBrightness, kContrast, kGamma, kDefaults};
constexpr Row kTonesFbs[] = {kSaturation, kContrast, kGamma, kDefaults};
constexpr Row kColours[] = {radio("color", P::Colours, kColour), radio("gray", P::Colours, kGrey),
                            radio("negative", P::Colours, kNegativeColours)};
constexpr Row kSharpness = slider("sharpness", P::Sharpness), kDenoise = slider("denoise", P::Denoise);
constexpr Row kMisc[] = {kSharpness, kDenoise, check("negative", P::Negative, true), kDefaults};
constexpr Row kMiscFbs[] = {kSharpness, kDenoise, kDefaults};

// ---- The sensor
constexpr Row kDepth[] = {
    {.kind = Kind::Radio, .name = "low_depth", .prop = P::HighDepth, .value = 0, .text = depth_text, .not_while = kDepthIsFixed},
    {.kind = Kind::Radio, .name = "high_depth", .prop = P::HighDepth, .value = 1, .text = depth_text, .not_while = kDepthIsFixed}};
constexpr Row kMains[] = {radio("ac50", P::Mains, k50Hz), radio("ac60", P::Mains, k60Hz), radio("dc", P::Mains, kDirectCurrent)};
constexpr Row kMainsByHand[] = {radio("ac50", P::Mains, k50Hz, kByHand), radio("ac60", P::Mains, k60Hz, kByHand),
                                radio("dc", P::Mains, kDirectCurrent, kByHand), kHelp};
constexpr Row kSpeed[] = {{.kind = Kind::Slider, .name = "speed", .prop = P::Speed, .texts = Texts::LowHigh}, kHelp};
constexpr Row kBitRate[] = {{.kind = Kind::Slider, .name = "bit_rate", .prop = P::BitRate, .texts = Texts::ValueAndRange, .in_defaults = true},
                            kDefaults};
constexpr Row kBlackLevel[] = {{.kind = Kind::Slider, .name = "level", .prop = P::BlackLevel, .texts = Texts::ValueAndRange}};
constexpr Row kConversionGain[] = {radio("hcg", P::LowConversionGain, 0), radio("lcg", P::LowConversionGain, 1)};
constexpr Row kSampling[] = {radio("bin", P::Skip, 0), radio("skip", P::Skip, 1)};

// ---- Orientation, region of interest and binning
constexpr Row kFlips[] = {check("horizontal", P::FlipH), check("vertical", P::FlipV)};
constexpr Row kAngles[] = {angle("angle0", 0), angle("angle90", 90), angle("angle180", 180), angle("angle270", 270)};
constexpr Row kRoi[] = {
    {.kind = Kind::Push, .name = "apply", .prop = P::Roi, .value = 1, .not_while = kFormIsFixed | kFlagTimeLapse},
    {.kind = Kind::Push, .name = "defaults", .prop = P::Roi, .value = 0, .not_while = kFormIsFixed | kFlagTimeLapse}, kHelp};
constexpr Row kBinning[] = {
    {.kind = Kind::Title, .name = "method"},
    {.kind = Kind::Radio, .name = "additive", .prop = P::Binning, .part = 1, .value = 0, .not_while = kFlagDarkField},
    {.kind = Kind::Radio, .name = "average", .prop = P::Binning, .part = 1, .value = 1, .not_while = kFlagDarkField},
    {.kind = Kind::Title, .name = "number"}, factor("by1", 1), factor("by2", 2), factor("by3", 3), factor("by4", 4)};
constexpr Row kSourceDialogs[] = {
    {.kind = Kind::Push, .name = "properties", .prop = P::SourceDialogs,
     .not_while = kFlagSnapPending | kFlagTimeLapse, .icon = "settings", .command = Cmd::SourceProperties},
    {.kind = Kind::Push, .name = "format", .prop = P::SourceDialogs,
     .not_while = kFlagSnapPending | kFlagTimeLapse | kFlagRecording, .icon = "image", .command = Cmd::SourceFormat}};

using enum DeviceType;
template <class... T>
constexpr uint16_t types(T... type) { return static_cast<uint16_t>((0 | ... | (1 << static_cast<int>(type)))); }
constexpr uint16_t kNativeColour = types(Native, Trigger), kNativeMono = types(NativeMono, TriggerMono),
                   kNative = kNativeColour | kNativeMono, kTriggers = types(Trigger, TriggerMono),
                   kNetworkCheck = types(QuorlanCheck, QuorlanCheckGain), kNetwork = kNetworkCheck | types(Quorlan, QuorlanGain),
                   kPlainVideo = types(Uvc, UvcWithoutWb), kUvcLike = kPlainVideo | types(NetUvc, Nxp), kAll = (1 << kDeviceTypes) - 1;

template <class G>
CCameraBaseDlg* own() { return new G; }

constexpr GroupSpec kTable[] = {
    {.name = "CCameraPreviewDlg", .group = Group::Resolution, .types = kAll & ~kTriggers, .make = own<CCameraPreviewDlg>},
    {.name = "CCameraTriggerDlg", .group = Group::Resolution, .types = kTriggers, .rect = CameraRect::Exposure, .rect_when = kAutomatic,
     .make = own<CCameraTriggerDlg>},

    {"CCameraExposureNtvDlg", Group::Exposure, types(Native, NativeMono) | kNetwork, kBothModes, "IDD_CAMERAEXPOSURE", kExposure,
     bit(P::Mains), CameraRect::Exposure, kAutomatic},
    {"CCameraExposureUvcDlg", Group::Exposure, kPlainVideo | types(NetUvc), kMicroscope, "IDD_CAMERAEXPOSURE", kExposureUvc},
    {"CCameraExposureFbsNxpDlg", Group::Exposure, types(Fbs, Nxp), kMicroscope, "IDD_CAMERAEXPOSURE", kExposureItems},
    {"CCameraBitDepthDlg", Group::BitDepth, kNative, kAstronomy, "IDD_CAMERABITDEPTH", kDepth},

    {"CCameraWBNtvDlg", Group::WhiteBalance, kNativeColour, kMicroscope, "IDD_CAMERAWB", kTempTint, 0, CameraRect::WhiteBalance},
    {"CCameraWBNtvAscomDlg", Group::WhiteBalance, kNativeColour, kAstronomy, "IDD_CAMERAWB", kGains, 0, CameraRect::WhiteBalance},
    {"CCameraNetOnePushWBDlg", Group::WhiteBalance, types(Quorlan), kMicroscope, "IDD_CAMERAWB", std::span(kTempTint).first(4)},
    {"CCameraNetCheckWBDlg", Group::WhiteBalance, types(QuorlanCheck), kMicroscope, "IDD_CAMERAWB", kTempTintAuto},
    {"CCameraNetOnePushGainWBDlg", Group::WhiteBalance, types(QuorlanGain), kMicroscope, "IDD_CAMERAWB", kGains},
    {"CCameraNetCheckGainWBDlg", Group::WhiteBalance, types(QuorlanCheckGain), kMicroscope, "IDD_CAMERAWB", kGainsAuto},
    {"CCameraWBUvcDlg", Group::WhiteBalance, types(Uvc, NetUvc), kMicroscope, "IDD_CAMERAWB", kWhiteUvc},
    {"CCameraWBFbsNxpDlg", Group::WhiteBalance, types(Fbs, Nxp), kMicroscope, "IDD_CAMERAWB", kWhiteItems, 0,
     CameraRect::WhiteBalance, kWhiteInRect},
    {"CCameraAbbRgbDlg", Group::BlackBalance, kNativeColour, kMicroscope, "IDD_CAMERAABB", kBlackRgb, bit(P::HighDepth) | bit(P::Binning),
     CameraRect::BlackBalance},
    {"CCameraAbbMonoDlg", Group::BlackBalance, kNativeMono, kMicroscope, "IDD_CAMERAABB", kBlackMono, bit(P::HighDepth) | bit(P::Binning),
     CameraRect::BlackBalance},

    {"CCameraHSBNtvDlg", Group::ColourAdjustment, kNative | kNetwork, kBothModes, "IDD_CAMERAHSB", kTones},
    {"CCameraHSBUvcDlg", Group::ColourAdjustment, kUvcLike, kMicroscope, "IDD_CAMERAHSB", kTonesUvc},
    {"CCameraHSBFbsDlg", Group::ColourAdjustment, types(Fbs), kMicroscope, "IDD_CAMERAHSB", kTonesFbs},
    {"CCameraBitDepthDlg", Group::BitDepth, kNative, kMicroscope, "IDD_CAMERABITDEPTH", kDepth},
    {"CCameraLsNtvDlg", Group::PowerFrequency, kNative, kMicroscope, "IDD_CAMERALS", kMainsByHand},
    {"CCameraLsUvcDlg", Group::PowerFrequency, kAll & ~kNative, kMicroscope, "IDD_CAMERALS", kMains},
    {"CCameraSpeedDlg", Group::FrameRate, kNative, kBothModes, "IDD_CAMERASPEED", kSpeed},
    {"CCameraBpsDlg", Group::BitRate, kNetwork, kBothModes, "IDD_CAMERASPEED", kBitRate},
    {"CCameraModeDlg", Group::ColourMode, kNativeColour | kUvcLike | kNetwork, kBothModes, "IDD_CAMERAMODE", std::span(kColours).first(2)},
    {"CCameraModeFbsDlg", Group::ColourMode, types(Fbs), kMicroscope, "IDD_CAMERAMODE", kColours},

    {"CCameraFlipDlg", Group::Flip, kAll, kBothModes, "IDD_CAMERAFLIP", kFlips},
    {"CCameraRotateDlg", Group::Rotate, kNative, kBothModes, "IDD_CAMERAROTATE", kAngles},
    {"CCameraSampleDlg", Group::Sampling, kNative, kBothModes, "IDD_CAMERASAMPLE", kSampling},
    {"CCameraRoiDlg", Group::Roi, kNative, kBothModes, "IDD_CAMERAROI", kRoi, 0, CameraRect::Roi},
    {"CCameraBinningDlg", Group::Binning, kNative, kBothModes, "IDD_CAMERABINNING", kBinning},

    {.name = "CCameraHistogramDlg", .group = Group::Histogram, .types = kNative, .make = own<CCameraHistogramDlg>},
    {.name = "CCameraDfcDlg", .group = Group::DarkField, .types = kAll, .make = own<CCameraDfcDlg>},
    {"CCameraBlackLevelDlg", Group::BlackLevel, kNative, kAstronomy, "IDD_CAMERABLACKLEVEL", kBlackLevel, bit(P::HighDepth)},
    {"CCameraCGDlg", Group::ConversionGain, kNative, kAstronomy, "IDD_CAMERACG", kConversionGain},
    {.name = "CCameraLiveStackDlg", .group = Group::LiveStack, .types = kNative, .modes = kAstronomy, .make = own<CCameraLiveStackDlg>},
    {.name = "CCameraCoolDlg", .group = Group::Cooling, .types = kNative, .make = own<CCameraCoolDlg>},

    {"CCameraMiscNtvDlg", Group::Miscellaneous, kNative | kNetworkCheck, kMicroscope, "IDD_CAMERAMISC", std::span(kMisc).last(2)},
    {"CCameraMiscUvcNetDlg", Group::Miscellaneous, kUvcLike | types(Quorlan, QuorlanGain), kMicroscope, "IDD_CAMERAMISC", kMisc},
    {"CCameraMiscFbsDlg", Group::Miscellaneous, types(Fbs), kMicroscope, "IDD_CAMERAMISC", kMiscFbs},
    {.name = "CCameraPgtDlg", .group = Group::Parameters, .types = kNative, .make = own<CCameraPgtDlg>},
    {"CCameraFormatDlg", Group::Format, kPlainVideo, kMicroscope, "IDD_CAMERAFORMAT", kSourceDialogs},
};
// clang-format on

struct Title {
  const char *text, *icon;
};
constexpr Title kTitles[] = {
    // names and icons in the order of Group
    {"ids_camerapane_resolution", "image"},
    {"ids_camerapane_exposureandgain", "exposure"},
    {"ids_camerapane_bitdepth", "bit-depth"},
    {"ids_whitebalance", "white-balance"},
    {"ids_camerapane_coloradjust", "sliders"},
    {"ids_camerapane_power", "mains"},
    {"ids_framerate", "speed"},
    {"ids_camerapane_color", "colours"},
    {"ids_camerapane_flip", "flip-horizontal"},
    {"ids_rotate", "rotate"},
    {"ids_camerapane_sampling", "sampling"},
    {"ids_roi", "crop"},
    {"ids_bin", "binning"},
    {"ids_camerapane_histogram", "histogram"},
    {"ids_camerapane_dfc", "dark-field"},
    {"ids_bl", "black"},
    {"ids_livestack", "layers"},
    {"ids_camerapane_cool", "cooling"},
    {"ids_preferences_misc", "settings"},
    {"ids_camerapane_pgt", "list"},
    {"ids_camerapane_bps", "speed"},
    {"ids_camerapane_format", "report"},
    {"ids_camerapane_cg", "gain"},
    {"ids_blackbalance", "black"},
};
static_assert(std::ranges::all_of(kTable, [](const GroupSpec& spec) {
  return static_cast<size_t>(spec.group) < std::size(kTitles);
}));

constexpr const char* kTypeNames[kDeviceTypes] = {
    "",        "uvc",          "quorlan", "quorlancheck", "netuvc",     "fbs", "quorlangain", "quorlancheckgain",
    "trigger", "uvcwithoutwb", "nxp",     "ntvmono",      "triggermono"};

constexpr char kSidebar[] = "CameraSidebar";
std::string sidebar_key(Group group) {
  return std::to_string(static_cast<int>(group));
}

}  // namespace

DeviceType device_type_named(const QString& name) {
  for (int type = 1; type < kDeviceTypes; ++type) {
    if (name == QLatin1String(kTypeNames[type])) return static_cast<DeviceType>(type);
  }
  return Native;
}

std::optional<DeviceType> device_type_of(const CameraContext& c) {
  switch (c.kind) {
    case kSourceNative:
      if (c.model.flags & ZENTRIX_FLAG_TRIGGER) return c.colour ? Trigger : TriggerMono;
      return c.colour ? Native : NativeMono;
    case kSourceNetwork: {
      const uint32_t flags = c.network.flags;
      if (flags & QUORLAN_FLAG_UVC) return NetUvc;
      const bool gains = flags & QUORLAN_FLAG_WBGAIN;
      if (flags & QUORLAN_FLAG_CHECK) return gains ? QuorlanCheckGain : QuorlanCheck;
      return gains ? QuorlanGain : Quorlan;
    }
    case kSourceVideo: {
      if (c.feature == kFamilyFbs) return Fbs;
      if (c.feature == kFamilyNxp) return Nxp;
      const auto range = c.camera.controls ? c.camera.controls->range(kControlWhiteBalance) : std::nullopt;
      return range && range->caps & (kControlAuto | kControlManual) ? Uvc : UvcWithoutWb;
    }
    default:
      return {};
  }
}

QString group_name(Group group) {
  if (group == Group::WhiteBalance && g_astro_mode) return lintavo_string("ids_camerapane_colorbalance");
  return lintavo_string(kTitles[static_cast<int>(group)].text);
}
const char* group_icon(Group group) {
  return kTitles[static_cast<int>(group)].icon;
}

CCameraBaseDlg* make_group(const GroupSpec& spec) {
  CCameraBaseDlg* const group = spec.make ? spec.make() : new PropertyGroup(spec.key, spec.rows, spec.reload_on);
  group->setObjectName(spec.name);
  return group;
}

std::span<const GroupSpec> group_table() {
  return kTable;
}

std::vector<const GroupSpec*> groups_of(DeviceType type) {
  std::vector<const GroupSpec*> found;
  for (const GroupSpec& spec : kTable) {
    if (spec.modes & running_mode() && spec.types & types(type)) found.push_back(&spec);
  }
  return found;
}

bool group_is_optional(Group group) {
  return group != Group::Resolution && group != Group::Exposure;
}
bool IsGroupEnabled(Group group) {
  return !group_is_optional(group) || Setting<bool>{kSidebar, sidebar_key(group), true}.read();
}
void enable_group(Group group, bool on) {
  Setting<bool>{kSidebar, sidebar_key(group)}.write(on);
}

}  // namespace panel
