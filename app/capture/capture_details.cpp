#include "app/capture/capture_details.h"

#include <algorithm>
#include <optional>

#include "app/base/magn.h"
#include "app/base/setting_keys.h"
#include "app/base/targets.h"
#include "app/capture/live_host.h"
#include "app/capture/setting_keys.h"
#include "dovrin/device_items.h"
#include "platform/text.h"

namespace {

std::string narrow(const char16_t* text) {
  return text ? platform::to_utf8(platform::until_zero(std::u16string_view(text))) : std::string();
}

struct Metadata {
  platform::SettingsKey section = settings_section(kMetadataSection);
  bool on(const char* key) const { return metadata_key_enabled(section, key); }
  std::string text(const char* key) const { return on(key) ? metadata_key_text(section, key) : std::string(); }
};

void read_position(const Metadata& keys, CaptureInfo& info) {
  double latitude, longitude;
  if (!parse_coordinate(keys.text("latitude"), latitude, true) ||
      !parse_coordinate(keys.text("longitude"), longitude, false))
    return;
  info.latitude = static_cast<int32_t>(latitude * 1e6);
  info.longitude = static_cast<int32_t>(longitude * 1e6);
}

// Which of the camera's sizes a capture has.
std::optional<uint32_t> size_index(HZentrix camera, bool still) {
  uint32_t index = 0;
  if (!still) return camera && succeeded(camera->get_eSize(&index)) ? std::optional(index) : std::nullopt;
  auto* const stills = camera_face<IZentrixStillImage>(camera, kIidZentrixStillImage);
  for (int count = stills ? stills->get_StillResolutionNumber() : 0; count > 0; --count, ++index) {
    int width = 0, height = 0;
    if (succeeded(stills->get_StillResolution(index, &width, &height)) && live_geometry().still == QSize(width, height))
      return index;
  }
  return {};
}

int software_binning(bool still) {
  return still ? 1 : live_geometry().binning;
}

void read_native(const Metadata& keys, const CameraContext& c, bool still, CaptureInfo& info) {
  HZentrix camera = c.camera.zentrix;
  if (keys.on("model")) info.model = narrow(c.model.name);
  char serial[33] = {};
  auto* const numbered = camera_face<IZentrixSerialNumber>(camera, kIidZentrixSerialNumber);
  if (keys.on("sn") && numbered && succeeded(numbered->get_SerialNumber(serial))) info.serial = serial;
  uint32_t time = 0;
  if (keys.on("exptime") && succeeded(camera->get_ExpoTime(&time))) {
    info.exposure_value = static_cast<int32_t>(std::min<uint32_t>(time, INT32_MAX));
    info.exposure_scale = 1'000'000;
  }
  if (const auto size = size_index(camera, still); size && keys.on("xbinning")) {
    camera->get_PixelSize(*size, &info.pixel_x, &info.pixel_y);
    int n = 1, d = 1;
    const bool whole =
        *size == 0 || (succeeded(camera->get_ResolutionRatio(*size, &n, &d)) && n > 0 && d > 0 && n % d == 0);
    info.binning = whole ? n / d * software_binning(still) : 0;
  }
  int16_t tenths = 0;
  if (g_astro_mode && keys.on("ccdtemp") && c.model.flags & ZENTRIX_FLAG_GETTEMPERATURE &&
      succeeded(camera->get_Temperature(&tenths))) {
    info.temperature = QString::number(tenths / 10.0, 'f', 1).toStdString();
  }
}

void read_network(const Metadata& keys, const CameraContext& c, CaptureInfo& info) {
  if (keys.on("model")) info.model = narrow(c.network.text3);
  if (keys.on("sn")) info.serial = narrow(c.network.serial);
  int time = 0;
  if (keys.on("exptime") && succeeded(quorlan().Quorlan_get_Para(c.camera.quorlan, QUORLAN_PARA_EXPOTIME, &time)) &&
      time > 0) {
    info.exposure_value = time;
    info.exposure_scale = 1'000'000;
  }
}

void read_video_device(const Metadata& keys, const CameraContext& c, const QString& name, CaptureInfo& info) {
  if (keys.on("model")) info.model = name.toStdString();
  if (!keys.on("exptime")) return;
  int milliseconds = 0;
  const HRESULT found = c.feature == kFamilyFbs   ? dovrin_get_fbs(c.handle, fbs::kTime, milliseconds)
                        : c.feature == kFamilyNxp ? dovrin_get_nxp(c.handle, nxp::kTime, milliseconds)
                                                  : E_NOTIMPL;
  if (c.feature) {
    if (failed(found)) return;
    info.exposure_value = milliseconds;
    info.exposure_scale = 1000;
  } else if (const auto value = c.camera.controls ? c.camera.controls->get(kControlExposure) : std::nullopt) {
    set_log2_exposure(info, value->value);
  }
}

}  // namespace

void set_log2_exposure(CaptureInfo& info, int n) {
  n = std::clamp(n, -30, 30);  // a device may answer anything
  info.exposure_value = n >= 0 ? 1 << n : 1;
  info.exposure_scale = n >= 0 ? 1 : 1 << -n;
}

CaptureInfo read_capture_info(const QString& device_name, bool still, const QDateTime& came) {
  const Metadata keys;
  const CameraContext& c = camera_context();
  CaptureInfo info;
  const auto text = [](const QDateTime& time) { return time.toString("yyyy-MM-ddTHH:mm:ss").toStdString(); };
  // A picture's date is when its exposure began; that may be an hour ago.
  uint32_t exposure = 0;
  if (c.camera.zentrix) c.camera.zentrix->get_ExpoTime(&exposure);
  if (keys.on("datetimeorg")) info.date_original = text(came.addMSecs(-static_cast<qint64>(exposure / 1000)));
  if (keys.on("datetimedig")) info.date_digitised = text(came);
  info.copyright = keys.text("copyright");
  info.observer = keys.text("observer");
  info.comment = keys.text("comment");
  info.description = keys.text("description");
  if (g_astro_mode) {
    if (keys.on("object")) info.object = current_target().toStdString();
    if (keys.on("imagetype")) info.image_type = kImageType.read().toStdString();
  }
  read_position(keys, info);
  if (c.camera.zentrix) read_native(keys, c, still, info);
  if (c.camera.quorlan && c.kind == kSourceNetwork) read_network(keys, c, info);
  if (c.kind == kSourceVideo) read_video_device(keys, c, device_name, info);
  return info;
}

// The camera knows which sizes are cut out and which are binned.
double capture_calibration(bool still) {
  const LiveGeometry& g = live_geometry();
  HZentrix camera = camera_context().camera.zentrix;
  int n = 0, d = 0;
  const auto size = size_index(camera, still);
  if (!size || failed(camera->get_ResolutionRatio(*size, &n, &d)) || n <= 0 || d == 0) {
    n = (still ? g.largest_still : g.capture).width();
    d = (still ? g.still : g.video).width();
  }
  return magn_calibration_for_size(n * software_binning(still), d);
}
