#include "app/capture/capture_details.h"

#include <cmath>

#include "app/base/app_state.h"
#include "app/base/setting_keys.h"
#include "app/base/targets.h"
#include "app/capture/live_host.h"
#include "app/capture/setting_keys.h"

namespace {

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
  info.latitude = static_cast<int32_t>(std::lround(latitude * 1e6));
  info.longitude = static_cast<int32_t>(std::lround(longitude * 1e6));
}

void put_exposure(std::chrono::microseconds time, CaptureInfo& info) {
  const bool long_one = time.count() > INT32_MAX;  // from 36 minutes on, the microseconds don't fit into 32 bits
  info.exposure_value = static_cast<int32_t>(long_one ? time.count() / 1000 : time.count());
  info.exposure_scale = long_one ? 1000 : 1'000'000;
}

}  // namespace

CaptureInfo read_capture_info(const DovrinFacts& facts) {
  const Metadata keys;
  CaptureInfo info;
  if (keys.on("datetimeorg")) info.date_original = capture_date(facts.began);
  if (keys.on("datetimedig")) info.date_digitised = capture_date(facts.came);
  if (keys.on("model")) info.model = camera_context().name;
  if (keys.on("sn")) info.serial = camera_context().serial;
  if (keys.on("exptime") && facts.exposure.count() > 0) put_exposure(facts.exposure, info);
  if (keys.on("exptime")) info.gain = facts.gain;
  if (keys.on("xbinning")) {
    info.binning = facts.binning;
    info.pixel_x = facts.pixel_x;
    info.pixel_y = facts.pixel_y;
  }
  info.coarse = static_cast<float>(facts.coarse);
  info.gain_red = facts.gain_red;
  info.gain_blue = facts.gain_blue;
  info.orientation = facts.orientation;
  info.copyright = keys.text("copyright");
  info.observer = keys.text("observer");
  info.comment = keys.text("comment");
  info.description = keys.text("description");
  if (g_astro_mode) {
    // A film gets no target: the chosen target is what the telescope looks at now, and the film may show anything else.
    const bool film = camera_context().kind == kSourceFile;
    const auto began = std::chrono::duration_cast<std::chrono::milliseconds>(facts.began.time_since_epoch());
    const Aim aim = film ? Aim() : aim_at(QDateTime::fromMSecsSinceEpoch(began.count()));
    if (!film) info.target = aim.target.toStdString();
    if (keys.on("object")) info.object = aim.target.toStdString();
    if (keys.on("imagetype")) info.image_type = aim.image_type.toStdString();
    if (keys.on("ccdtemp") && facts.temperature)
      info.temperature = QString::number(*facts.temperature, 'f', 1).toStdString();
  }
  read_position(keys, info);
  return info;
}
