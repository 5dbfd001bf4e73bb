// Exposure, gain and scale of each image. They stay with the image from the grab until the caller gets it.
#include "camlib/core/camera_stream.h"
#include "platform/clock.h"

namespace {
constexpr uint64_t kTemperatureMs = 5000;

struct Last {
  uint64_t stream;  // number of the stream that the image came from, or 0 if there is no image
  Taken taken;
};
// Exposure, gain and scale of the image that this thread got last. Without initial-exec, the thread sanitizer would
// report races here (see t_inside in callbacks.cpp).
[[gnu::tls_model("initial-exec")]] thread_local Last t_last;
}  // namespace

// Returns the sensor's temperature in tenths of a degree Celsius, or INT16_MIN if it isn't known. The camera is asked
// only every few seconds, since the temperature changes slowly and a reading takes several requests.
int16_t CameraStream::recent_temperature() {
  const uint64_t now = platform::tick_ms();
  if (const uint64_t before = measured_ms_; before == 0 || now - before > kTemperatureMs) {
    measured_ms_ = now;
    int16_t tenths = 0;
    const bool known = helper_.has(ZENTRIX_FLAG_GETTEMPERATURE) && succeeded(helper_.usb().GetTemperature(&tenths));
    temperature_ = known ? tenths : INT16_MIN;
  }
  return temperature_;
}

// Returns the exposure, gain and scale of an image. `index` is the index of its size. `binning` is the factor by which
// the library has binned the frame; the camera may have binned it before, to reach that size.
Taken CameraStream::taken(const Exposed& exposed, uint32_t index, int binning) {
  const ResolutionEntry& s = helper_.info().size[index];
  ZentrixFrameInfo info{.exposure = exposed.time,
                        .gain = exposed.gain,
                        .temperature = recent_temperature(),
                        .numerator = s.numerator * binning,
                        .denominator = s.denominator};
  if (info.numerator % info.denominator == 0) info.binning = info.numerator / info.denominator;
  helper_.get_PixelSize(index, &info.pixel_x, &info.pixel_y);
  info.pixel_x *= static_cast<float>(binning);
  info.pixel_y *= static_cast<float>(binning);
  const auto [red, blue] = isp_white(helper_.pipeline().get());
  info.gain_red = red;
  info.gain_blue = blue;
  return {info, exposed.came - exposed.time};
}

void CameraStream::tell(const Taken& taken) const {
  t_last = {number_, taken};
}

HRESULT CameraStream::frame_info(ZentrixFrameInfo* info) const {
  if (!info) return E_POINTER;
  if (t_last.stream != number_) return E_UNEXPECTED;
  *info = t_last.taken.info;
  info->age = platform::tick_us() - t_last.taken.began;
  return S_OK;
}
