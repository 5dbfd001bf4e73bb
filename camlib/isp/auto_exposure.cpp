// Automatic exposure: multiplies the light that the sensor gets by target / measured brightness. A dark picture first
// gets a longer time, then more gain; a bright one first less gain, then a shorter time.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "camlib/isp/brightness.h"
#include "camlib/isp/context.h"

namespace {

constexpr int kMaxTarget = 220;
constexpr int kOverexposed = 250;  // above this mean level it is unknown by how much the picture is too bright
constexpr int kNear = 5;           // the exposure changes if the brightness is at least this many levels off the target
// Levels by which the mean may differ from frame to frame though neither scene nor exposure has changed.
constexpr int kNoise = 2;
// If a sensor goes from one of its gains or exposure times to the next one, the mean level changes by at most this
// factor.
constexpr int kJump = 4;
// The exposure changes at every third frame at most, since the two frames after a change may still show the old values.
constexpr uint32_t kStep = 3;

void restart(AeState& ae, uint32_t frames) {
  ae.frames = frames;
  ae.dark = ae.bright = {};
}

int measure(const IspPipeline& p, const IspRaw& raw, PictureRect rect, const PictureRect* region, int added) {
  int width = p.params.raw_width, height = p.params.raw_height;
  if (region) {
    if (rect.left < region->left || rect.right > region->right || rect.top < region->top ||
        rect.bottom > region->bottom) {
      return -1;
    }
    rect = {rect.left - region->left, rect.top - region->top, rect.right - region->left, rect.bottom - region->top};
    width = region->width();
    height = region->height();
  }
  const IspData kind = p.params.data_kind;
  if (kind != IspData::Samples && !region) {
    width = p.params.width;
    height = p.params.height;
  }
  const size_t pixel = p.params.wide || kind == IspData::Packed422 ? 2 : 1;
  if (width <= 0 || height <= 0 ||
      raw.samples.size() < pixel * static_cast<size_t>(width) * static_cast<size_t>(height)) {
    return -1;
  }
  if (kind == IspData::Packed422) return average_luma_packed422(width, height, rect, raw.samples.data());
  if (kind == IspData::LumaPlane) return average_plane8_boosted(width, height, rect, raw.samples.data());
  return average_intensity(width, height, rect, p.params.wide, p.params.raw_depth, raw.samples.data(),
                           p.params.camera_color ? raw.sums : std::span<const uint8_t>{}, added);
}

// Returns the brightness that the raw frame should have. Where binning adds samples up, the black balance subtracts a
// multiple of the black level. The raw frame must be brighter by that much, or the picture would be too dark.
int64_t target_of(const IspPipeline& p, const IspState& s, int added) {
  const bool black = added > 1 && (s.settings.process_flags & kIspBlackBalance);
  const int lost = black ? black_levels(p, s, added)[1] >> (p.depth - 8) : 0;
  return std::min(s.settings.ae_target + lost, kMaxTarget);
}

void step(const IspParams& params, IspSettings& s, AeState& ae, int64_t m, int64_t target) {
  const bool gain_free = !(s.options & kIspGainLocked);
  if (s.exposure_time > params.exposure.maximum) {
    s.exposure_time = params.exposure.maximum;
    return restart(ae, 0);
  }
  if (gain_free && s.gain > ae.gain_max) {
    s.gain = ae.gain_max;
    return restart(ae, 0);
  }
  if (++ae.frames % kStep != 0) return;
  if (std::abs(m - target) < kNear) return restart(ae, 0);

  const double least_gain = gain_free ? ae.gain_min : s.gain;
  const double light = 1.0 * s.exposure_time * s.gain;
  AePoint& last = m < target ? ae.dark : ae.bright;
  const bool unmoved = last.light > 0 && std::abs(m - last.mean) <= kNoise;
  if (!unmoved) last.mean = m;  // otherwise the old mean stays, so that a slow drift is noticed after a while
  // Waits for one more frame, since some cameras show a new exposure late.
  if (std::exchange(last.light, light) != light && unmoved) {
    ae.frames = kStep - 1;
    return;
  }
  // An overexposed frame doesn't tell how much less light is right. A quarter is safe: even a picture that is hardly
  // overexposed doesn't become black.
  double next = light * (m > kOverexposed ? 0.25 : std::clamp(1.0 * target / std::max<int64_t>(m, 1), 0.1, 10.0));
  // If a sensor has few gains, its frames may jump between too dark and too bright. Then the light halfway between the
  // last dark frame and the last bright one is tried. But if the bright frame's mean is kJump times the dark one's or
  // more, the scene has changed, and there is no point in trying that.
  if (unmoved && ae.dark.light < ae.bright.light && ae.bright.mean < kJump * ae.dark.mean)
    next = (ae.dark.light + ae.bright.light) / 2;

  s.exposure_time = static_cast<uint32_t>(std::clamp(next / least_gain, 1.0 * ae.time_min, 1.0 * ae.time_max));
  if (!gain_free) return;
  const double gain = s.exposure_time < ae.time_max ? 0 : next / s.exposure_time;
  s.gain = static_cast<uint16_t>(std::clamp(gain, 1.0 * ae.gain_min, 1.0 * ae.gain_max));
}

}  // namespace

IspExposure isp_exposure(const IspPipeline* p) {
  if (!p) return {0, 0};
  const IspState s = p->snapshot();
  return {s.settings.exposure_time, s.settings.gain};
}

std::optional<IspExposure> isp_auto_exposure(IspPipeline* p, const IspRaw& raw, const PictureRect* region, int added) {
  if (!p) return {};
  const IspState now = p->snapshot();
  if (!now.settings.ae_enabled) return {};
  const int m = measure(*p, raw, now.areas[static_cast<size_t>(IspArea::Exposure)], region, added);
  if (m < 0) return {};

  platform::Lock guard(p->lock);
  IspSettings& s = p->state.settings;
  AeState& ae = p->state.ae;
  if (!s.ae_enabled) return {};  // automatic exposure was switched off meanwhile
  step(p->params, s, ae, m, target_of(*p, p->state, added));
  if (s.exposure_time != ae.applied_time || s.gain != ae.applied_gain) {
    ae.applied_time = s.exposure_time;
    ae.applied_gain = s.gain;
    ae.frames = 0;
    return IspExposure{s.exposure_time, s.gain};
  }
  return {};
}

bool isp_put_auto_expo_enable(IspPipeline* p, bool on) {
  if (!p) return false;
  platform::Lock guard(p->lock);
  p->state.settings.ae_enabled = on;
  if (on) restart(p->state.ae, kStep - 1);
  return true;
}

bool isp_put_auto_expo_target(IspPipeline* p, int target) {
  if (!p) return false;
  platform::Lock guard(p->lock);
  const auto value = static_cast<uint8_t>(std::clamp(target, 16, kMaxTarget));
  if (value != std::exchange(p->state.settings.ae_target, value)) restart(p->state.ae, kStep - 1);
  return true;
}

bool isp_put_expo_time(IspPipeline* p, uint32_t microseconds) {
  if (!p) return false;
  platform::Lock guard(p->lock);
  AeState& ae = p->state.ae;
  const auto& range = p->params.exposure;
  p->state.settings.exposure_time = ae.applied_time = std::max(std::min(microseconds, range.maximum), range.minimum);
  restart(ae, 0);
  return true;
}

bool isp_put_expo_gain(IspPipeline* p, uint16_t percent) {
  if (!p) return false;
  platform::Lock guard(p->lock);
  AeState& ae = p->state.ae;
  p->state.settings.gain = ae.applied_gain = std::clamp(percent, p->params.gain.minimum, p->params.gain.maximum);
  restart(ae, 0);
  return true;
}

bool isp_put_auto_expo_limits(IspPipeline* p, uint32_t time, uint16_t gain) {
  if (!p) return false;
  platform::Lock guard(p->lock);
  AeState& ae = p->state.ae;
  if (time) ae.time_max = std::clamp(time, ae.time_min, ae.time_max);
  if (gain) ae.gain_max = std::clamp(gain, ae.gain_min, ae.gain_max);
  return true;
}
