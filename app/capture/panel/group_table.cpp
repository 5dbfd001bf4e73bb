#include "app/capture/panel/group_table.h"

#include <algorithm>

#include "app/base/app_state.h"
#include "app/capture/panel/resolution_group.h"
#include "lintavo/lintavo.h"

namespace panel {
namespace {

QString gain_text(int64_t gain, const Info& info) {
  if (info.min[0] == 0) return QString::number(gain);
  return QString::number(static_cast<double>(gain) / static_cast<double>(info.min[0]), 'f', 2);
}
QString gamma_text(int64_t gamma, const Info&) {
  return QString::number(static_cast<double>(gamma) / 100, 'f', 2);
}

constexpr uint32_t kVideoRuns = kFlagRecording | kFlagBroadcasting;

// clang-format off
constexpr Row kExposure[] = {
    {.kind = Kind::Check, .id = 1129, .prop = P::AutoExpo},
    {.kind = Kind::Slider, .id = 1132, .prop = P::ExpoTarget, .shown_id = 1139, .when = kAutomatic, .in_defaults = true},
    {.kind = Kind::Time, .id = 1137, .prop = P::ExpoTime, .shown_id = 1144, .when = kByHand, .in_defaults = true},
    {.kind = Kind::Slider, .id = 1142, .prop = P::Gain, .shown_id = 1157, .text = gain_text, .when = kByHand, .in_defaults = true},
    {.kind = Kind::Defaults, .id = 1316},
};
constexpr Row kTempTint[] = {
    {.kind = Kind::Slider, .id = 1170, .prop = P::WbTempTint, .part = 0, .shown_id = 1180, .in_defaults = true},
    {.kind = Kind::Slider, .id = 1183, .prop = P::WbTempTint, .part = 1, .shown_id = 1188, .in_defaults = true},
    {.kind = Kind::Push, .id = 1158, .prop = P::WbOnePush, .value = 1},
    {.kind = Kind::Defaults, .id = 1164},
    {.kind = Kind::Note, .id = 1138},
};
constexpr Row kGains[] = {
    {.kind = Kind::Slider, .id = 1451, .prop = P::WbGains, .part = 0, .shown_id = 1454, .in_defaults = true},
    {.kind = Kind::Slider, .id = 1452, .prop = P::WbGains, .part = 1, .shown_id = 1455, .in_defaults = true},
    {.kind = Kind::Slider, .id = 1453, .prop = P::WbGains, .part = 2, .shown_id = 1456, .in_defaults = true},
    {.kind = Kind::Push, .id = 1158, .prop = P::WbOnePush, .value = 1},
    {.kind = Kind::Defaults, .id = 1460},
};
constexpr Row kColour[] = {
    {.kind = Kind::Slider, .id = 1388, .prop = P::Hue, .shown_id = 1391, .in_defaults = true},
    {.kind = Kind::Slider, .id = 1227, .prop = P::Saturation, .shown_id = 1211, .in_defaults = true},
    {.kind = Kind::Slider, .id = 1389, .prop = P::Brightness, .shown_id = 1393, .in_defaults = true},
    {.kind = Kind::Slider, .id = 1223, .prop = P::Contrast, .shown_id = 1208, .in_defaults = true},
    {.kind = Kind::Slider, .id = 1217, .prop = P::Gamma, .shown_id = 1203, .text = gamma_text, .in_defaults = true},
    {.kind = Kind::Defaults, .id = 1024},
};
constexpr Row kRoi[] = {
    {.kind = Kind::Push, .id = 1464, .prop = P::Roi, .value = 1, .not_while = kVideoRuns | kFlagTimeLapse},
    {.kind = Kind::Push, .id = 1462, .prop = P::Roi, .value = 0, .not_while = kVideoRuns | kFlagTimeLapse},
};
constexpr Row kBinning[] = {
    {.kind = Kind::Title, .id = 1141},
    {.kind = Kind::Radio, .id = 1557, .prop = P::Binning, .part = 1, .value = 0},
    {.kind = Kind::Radio, .id = 1558, .prop = P::Binning, .part = 1, .value = 1},
    {.kind = Kind::Title, .id = 1177},
    {.kind = Kind::Radio, .id = 1197, .prop = P::Binning, .part = 0, .value = 1, .not_while = kVideoRuns},
    {.kind = Kind::Radio, .id = 1207, .prop = P::Binning, .part = 0, .value = 2, .not_while = kVideoRuns},
    {.kind = Kind::Radio, .id = 1206, .prop = P::Binning, .part = 0, .value = 3, .not_while = kVideoRuns},
    {.kind = Kind::Radio, .id = 1029, .prop = P::Binning, .part = 0, .value = 4, .not_while = kVideoRuns},
};

template <class... T>
constexpr uint16_t types(T... type) { return static_cast<uint16_t>((0 | ... | (1 << type))); }
constexpr uint16_t kColourCameras = types(kNative, kTrigger), kNativeCameras = kColourCameras | types(kNativeMono, kTriggerMono),
                   kNetworkCameras = types(kQuorlan, kQuorlanCheck, kQuorlanGain, kQuorlanCheckGain), kAll = (1 << kDeviceTypes) - 1;

constexpr GroupSpec kGroups[] = {
    {.name = "CCameraPreviewDlg", .group = 0, .types = kAll, .make = [] () -> CCameraBaseDlg* { return new CCameraPreviewDlg; }},
    {.name = "CCameraExposureNtvDlg", .group = 1, .types = kNativeCameras | kNetworkCameras, .key = "IDD_CAMERAEXPOSURE",
     .rows = kExposure, .rect = 0, .rect_when = kAutomatic},
    {.name = "CCameraWBNtvDlg", .group = 3, .types = kColourCameras, .modes = kMicroscope, .key = "IDD_CAMERAWB", .rows = kTempTint,
     .rect = 1},
    {.name = "CCameraWBNtvAscomDlg", .group = 3, .types = kColourCameras, .modes = kAstronomy, .key = "IDD_CAMERAWB", .rows = kGains,
     .rect = 1},
    {.name = "CCameraHSBNtvDlg", .group = 4, .types = kNativeCameras | kNetworkCameras, .key = "IDD_CAMERAHSB", .rows = kColour},
    {.name = "CCameraRoiDlg", .group = 11, .types = kNativeCameras, .key = "IDD_CAMERAROI", .rows = kRoi, .rect = 2},
    {.name = "CCameraBinningDlg", .group = 12, .types = kNativeCameras, .key = "IDD_CAMERABINNING", .rows = kBinning},
};

constexpr GroupTitle kTitles[] = {
    {0, "ids_camerapane_resolution", "image"},
    {1, "ids_camerapane_exposureandgain", "exposure"},
    {3, "ids_whitebalance", "white-balance", "ids_camerapane_colorbalance"},
    {4, "ids_camerapane_coloradjust", "sliders"},
    {11, "ids_roi", "crop"},
    {12, "ids_bin", "binning"},
};
// clang-format on

constexpr const char* kTypeNames[kDeviceTypes] = {
    "",        "uvc",          "quorlan", "quorlancheck", "netuvc",     "fbs", "quorlangain", "quorlancheckgain",
    "trigger", "uvcwithoutwb", "nxp",     "ntvmono",      "triggermono"};

}  // namespace

int device_type_named(const QString& name) {
  for (int type = 1; type < kDeviceTypes; ++type) {
    if (name == QLatin1String(kTypeNames[type])) return type;
  }
  return kNative;
}

int device_type_of(const CameraContext& c, int otherwise) {
  switch (c.kind) {
    case kSourceNative:
      if (c.model.flags & ZENTRIX_FLAG_TRIGGER) return c.colour ? kTrigger : kTriggerMono;
      return c.colour ? kNative : kNativeMono;
    case kSourceNetwork: {
      const uint32_t flags = c.network.flags;
      if (flags & QUORLAN_FLAG_UVC) return kNetUvc;
      const bool gains = flags & QUORLAN_FLAG_WBGAIN;
      if (flags & QUORLAN_FLAG_CHECK) return gains ? kQuorlanCheckGain : kQuorlanCheck;
      return gains ? kQuorlanGain : kQuorlan;
    }
    case kSourceVideo: {
      if (c.feature & kFamilyFbs) return kFbs;
      if (c.feature & kFamilyNxp) return kNxp;
      const auto range = c.camera.controls ? c.camera.controls->range(kControlWhiteBalance) : std::nullopt;
      return range && range->caps & (kControlAuto | kControlManual) ? kUvc : kUvcWithoutWb;
    }
    default:
      return otherwise;
  }
}

const GroupTitle& group_title(int group) {
  return *std::ranges::find(kTitles, group, &GroupTitle::group);
}
QString group_name(int group) {
  const GroupTitle& title = group_title(group);
  return lintavo_string(g_astro_mode && title.text_in_astronomy ? title.text_in_astronomy : title.text);
}

uint8_t running_mode() {
  return g_astro_mode ? kAstronomy : kMicroscope;
}

std::span<const GroupSpec> group_table() {
  return kGroups;
}

std::vector<const GroupSpec*> groups_of(int device_type) {
  std::vector<const GroupSpec*> found;
  for (const GroupSpec& spec : kGroups) {
    if (spec.modes & running_mode() && spec.types >> device_type & 1) found.push_back(&spec);
  }
  return found;
}

bool group_is_optional(int group) {
  return group > 1;
}
bool IsGroupEnabled(int group) {
  return !group_is_optional(group) || read_flag("CameraSidebar", std::to_string(group), true);
}
void enable_group(int group, bool on) {
  write_setting("CameraSidebar", std::to_string(group), on);
}

}  // namespace panel
