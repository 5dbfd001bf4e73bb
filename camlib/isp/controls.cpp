// Setters of the picture's settings, which keep the values within their limits.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "camlib/isp/context.h"
#include "platform/math.h"

namespace {

int clamp_to(int v, int low, int high) {
  return std::min(std::max(v, low), high);
}
double number(double v, double low, double high) {
  return std::isnan(v) ? 0 : std::clamp(v, low, high);
}

void send_matrix(const IspPipeline& p, const IspState& s) {
  const auto fixed = combined_matrix(hs_matrix(s.settings.hue, s.settings.saturation), s.matrix);
  std::array<double, 9> m{};
  std::ranges::transform(fixed, m.begin(), [](int32_t v) { return v / 16384.0; });
  p.client.send_matrix(m);
}

// Bits for tell_camera(), which sends these values after a change. Only a camera that processes colour itself gets
// them.
enum Sent { kMatrix = 1, kGains = 2, kTone = 4 };
void tell_camera(const IspPipeline* p, int what) {
  if (!p || !p->params.camera_color) return;
  const IspState s = p->snapshot();
  if (what & kMatrix) send_matrix(*p, s);
  if (what & kGains) p->client.send_wb_gains(effective_gains(s).for_camera());
  if (what & kTone) p->client.send_tone_table(isp_camera_tone(*p));
}

}  // namespace

void set_levels(IspSettings& s, const std::array<uint8_t, 4>& low, const std::array<uint8_t, 4>& high) {
  for (size_t k = 0; k < 4; ++k) {
    const bool sound = low[k] < high[k];
    s.level_low[k] = sound ? low[k] : 0;
    s.level_high[k] = sound ? high[k] : 255;
  }
}

void apply_settings(const IspParams& p, IspState& s, bool from_group) {
  const std::array units{&s.settings.ae_rect, &s.settings.awb_rect, &s.settings.abb_rect};
  for (size_t i = 0; i < 3; ++i) s.areas[i] = isp_rect_from_units(*units[i], p.raw_width, p.raw_height);
  if (p.temp_tint || !p.color) {
    s.wb_gains = temp_tint_to_gains(s.settings.temperature, s.settings.tint);
  } else {
    if (from_group) {
      s.wb_gains = {s.settings.temperature & 0xFFFF, s.settings.temperature >> 16, s.settings.tint};
      s.settings.temperature = 6503;
      s.settings.tint = 1000;
    }
    for (int32_t& g : s.wb_gains) g = clamp_to(g, 1, 255);
  }
  s.ae.applied_time = s.settings.exposure_time;
  s.ae.applied_gain = s.settings.gain;
}

void take_group(const IspParams& p, IspState& s, const IspSettings& group) {
  const uint8_t workers = s.settings.process_flags & kIspWorkers;
  IspSettings& to = s.settings = group;
  to.process_flags = static_cast<uint8_t>((group.process_flags & ~kIspWorkers) | workers);
  to.ae_target = std::clamp<uint8_t>(group.ae_target, 16, 220);
  to.gain = std::clamp(group.gain, p.gain.minimum, p.gain.maximum);
  to.exposure_time = std::clamp(group.exposure_time, p.exposure.minimum, p.exposure.maximum);
  if (p.color) {
    to.hue = clamp_to(group.hue, -180, 180);
    to.saturation = clamp_to(group.saturation, 0, 255);
    to.brightness = clamp_to(group.brightness, -64, 64);
    if (p.temp_tint) {
      to.temperature = clamp_to(group.temperature, 2000, 15000);
      to.tint = clamp_to(group.tint, 200, 2500);
    }
  } else {
    to.hue = to.brightness = 0;
    to.saturation = 128;
    to.monochrome = 1;
    to.temperature = 6503;
    to.tint = 1000;
  }
  to.contrast = clamp_to(group.contrast, -100, 100);
  to.gamma = clamp_to(group.gamma, 20, 180);
  to.vignetting_amount = number(group.vignetting_amount, -100, 100);
  to.vignetting_mid_point = number(group.vignetting_mid_point, 0, 0.25);
  to.mains = std::min<uint32_t>(group.mains, ZENTRIX_MAINS_DIRECT);
  set_levels(to, group.level_low, group.level_high);
  const UnitRect& r = to.abb_rect;
  if (r.left >= r.right || r.top >= r.bottom) to.abb_rect = {};
  apply_settings(p, s, true);
}

bool default_levels(const IspSettings& s) {
  return s.level_low == std::array<uint8_t, 4>{} && s.level_high == std::array<uint8_t, 4>{255, 255, 255, 255};
}

void isp_read_linear(const IspPipeline& p, IspTable& to) {
  const IspState& s = p.state;
  to.clear();
  if (!(s.settings.process_flags & kIspLinear)) return;
  if (!p.params.wide && s.linear8) read_table(s.linear8, 8, to);
  if (p.params.wide && s.linear16) read_table(s.linear16, p.depth, to);
}

WbGains effective_gains(const IspState& s) {
  WbGains out{};
  for (size_t i = 0; i < 3; ++i) out.gains[i] = static_cast<int64_t>(s.init_gains[i]) * s.wb_gains[i];
  return out;
}

void output_curve(const IspState& s, int depth, IspTable& to) {
  if (depth == 8 && s.curve8) {
    read_table(s.curve8, 8, to);
  } else if (depth > 8 && s.curve16) {
    read_table(s.curve16, depth, to);
  } else {
    to = default_curve(depth);
  }
}

IspTable isp_camera_tone(const IspPipeline& p) {
  const int depth = p.params.raw_depth;
  IspSettings look;
  IspTable curve;
  {
    platform::Lock guard(p.lock);
    look = p.state.settings;
    if (p.params.curve_allowed) output_curve(p.state, depth, curve);
  }
  IspTable tone = join_tables(tone_table(depth, look.contrast, look.brightness, look.gamma), curve);
  if (tone.empty()) {
    tone.resize(size_t{1} << depth);
    std::iota(tone.begin(), tone.end(), uint16_t{0});
  }
  return tone;
}

// ---- Balances

bool isp_start_white_balance(IspPipeline* p) {
  return p && p->params.color && change(p, [](IspState& s) { s.measure_white = true; });
}
bool isp_start_black_balance(IspPipeline* p) {
  return change(p, [](IspState& s) { s.measure_black = true; });
}

bool isp_put_temp_tint(IspPipeline* p, int temperature, int tint) {
  if (!p || !p->params.color || !p->params.temp_tint) return false;
  temperature = clamp_to(temperature, 2000, 15000);
  tint = clamp_to(tint, 200, 2500);
  change(p, [&](IspState& s) {
    s.settings.temperature = temperature;
    s.settings.tint = tint;
    s.wb_gains = temp_tint_to_gains(temperature, tint);
  });
  tell_camera(p, kGains);
  isp_store(*p, {{"WhiteBalanceTemp", temperature}, {"WhiteBalanceTint", tint}});
  return true;
}

bool isp_put_wb_gain(IspPipeline* p, const std::array<int32_t, 3>& gains) {
  if (!p || !p->params.color) return p != nullptr;
  std::array<int32_t, 3> g{};
  std::ranges::transform(gains, g.begin(), [](int32_t v) { return clamp_to(v, -127, 127); });
  change(p, [&](IspState& s) {
    s.wb_gains = {g[0] + 128, g[1] + 128, g[2] + 128};
    // The client gets on_wb_gains, as after a measurement. If it then asks isp_white_refused(), it must not get the
    // answer of an earlier measurement.
    s.white_refused = false;
  });
  tell_camera(p, kGains);
  isp_store(*p, {{"WBGainR", g[0]}, {"WBGainG", g[1]}, {"WBGainB", g[2]}});
  p->client.on_wb_gains(g);
  return true;
}

std::array<int32_t, 3> isp_wb_gain(const IspPipeline* p) {
  if (!p) return {};
  const auto g = p->snapshot().wb_gains;
  return {g[0] - 128, g[1] - 128, g[2] - 128};
}

std::array<float, 2> isp_white(const IspPipeline* p) {
  if (!p || !p->params.color || p->params.camera_color) return {1, 1};
  const IspState s = p->snapshot();
  if (!(s.settings.process_flags & kIspWhiteBalance)) return {1, 1};
  const auto gains = effective_gains(s).gains;
  const auto green = static_cast<float>(gains[1]);
  return {static_cast<float>(gains[0]) / green, static_cast<float>(gains[2]) / green};
}

bool isp_put_init_wb_gain(IspPipeline* p, const std::array<int32_t, 3>& gains) {
  change(p, [&](IspState& s) { s.init_gains = gains; });
  tell_camera(p, kGains);
  return p != nullptr;
}

bool isp_put_black_levels(IspPipeline* p, const std::array<uint16_t, 3>& levels, int added) {
  return change(p, [&](IspState& s) {
    std::ranges::transform(levels, s.black.begin(), [&](uint16_t v) { return black_of_sample(*p, v & p->max, added); });
  });
}
std::array<uint16_t, 3> isp_black_levels(const IspPipeline* p, int added) {
  return p ? black_levels(*p, p->snapshot(), added) : std::array<uint16_t, 3>{};
}

bool isp_put_rect(IspPipeline* p, IspArea area, const PictureRect& r) {
  if (!p) return false;
  const auto place = [](int32_t v, int to, int from) {
    return static_cast<int32_t>(static_cast<int64_t>(v) * to / from);
  };
  const IspParams& q = p->params;
  return change(p, [&](IspState& s) {
    s.areas[static_cast<size_t>(area)] = {place(r.left, q.raw_width, q.width), place(r.top, q.raw_height, q.height),
                                          place(r.right, q.raw_width, q.width),
                                          place(r.bottom, q.raw_height, q.height)};
  });
}

PictureRect isp_get_rect(const IspPipeline* p, IspArea area) {
  if (!p) return {};
  const auto place = [](int32_t v, int to, int from) {
    return static_cast<int32_t>(static_cast<int64_t>(v) * to / from);
  };
  const IspParams& q = p->params;
  const PictureRect r = p->snapshot().areas[static_cast<size_t>(area)];
  return {place(r.left, q.width, q.raw_width), place(r.top, q.height, q.raw_height),
          place(r.right, q.width, q.raw_width), place(r.bottom, q.height, q.raw_height)};
}

bool isp_put_ae_rect_shown(IspPipeline* p, bool on) {
  return change(p, [&](IspState& s) { s.ae_rect_shown = on; });
}
bool isp_ae_rect_shown(const IspPipeline* p) {
  return p && p->snapshot().ae_rect_shown;
}

// ---- Settings of the picture, such as tone, colours and orientation

IspSettings isp_settings(const IspPipeline* p) {
  if (!p) return {};
  const IspState s = p->snapshot();
  IspSettings out = s.settings;
  const int w = p->params.raw_width, h = p->params.raw_height;
  const std::array units{&out.ae_rect, &out.awb_rect, &out.abb_rect};
  for (size_t i = 0; i < 3; ++i) {
    const PictureRect& r = s.areas[i];
    *units[i] = {mul_div(r.left, 10000000, w), mul_div(r.top, 10000000, h), mul_div(r.right, 10000000, w),
                 mul_div(r.bottom, 10000000, h)};
  }
  if (p->params.color && !p->params.temp_tint) {
    out.temperature =
        static_cast<int32_t>(static_cast<uint32_t>(s.wb_gains[0]) | static_cast<uint32_t>(s.wb_gains[1]) << 16);
    out.tint = s.wb_gains[2];
  }
  return out;
}

bool isp_apply_param_group(IspPipeline* p, const IspSettings& group) {
  change(p, [&](IspState& s) { take_group(p->params, s, group); });
  tell_camera(p, kMatrix | kGains | kTone);
  return p != nullptr;
}

bool isp_put_hsb(IspPipeline* p, int hue, int saturation, int brightness) {
  if (!p || !p->params.color) return p != nullptr;
  change(p, [&](IspState& s) {
    s.settings.hue = clamp_to(hue, -180, 180);
    s.settings.saturation = clamp_to(saturation, 0, 255);
    s.settings.brightness = clamp_to(brightness, -64, 64);
  });
  tell_camera(p, kMatrix | kTone);
  return true;
}

bool isp_put_contrast_gamma(IspPipeline* p, int contrast, int gamma) {
  change(p, [&](IspState& s) {
    s.settings.contrast = clamp_to(contrast, -100, 100);
    s.settings.gamma = clamp_to(gamma, 20, 180);
  });
  tell_camera(p, kTone);
  return p != nullptr;
}

bool isp_put_monochrome(IspPipeline* p, bool on) {
  return change(p, [&](IspState& s) { s.settings.monochrome = on || !p->params.color; });
}
bool isp_put_mirror(IspPipeline* p, bool horizontal, bool vertical) {
  return change(
      p, [&](IspState& s) { s.settings.mirror = (horizontal ? kIspMirrorX : 0u) | (vertical ? kIspMirrorY : 0u); });
}

bool isp_put_rotate(IspPipeline* p, int degrees) {
  bool changed = false;
  change(p, [&](IspState& s) {
    const uint32_t bit = degrees == 90    ? kIspRotate90
                         : degrees == 180 ? kIspRotate180
                         : degrees == 270 ? kIspRotate270
                                          : 0u;
    const uint32_t options = (s.settings.options & ~(kIspRotate90 | kIspRotate180 | kIspRotate270)) | bit;
    changed = options != s.settings.options;
    s.settings.options = options;
  });
  return changed;
}
int isp_rotate(const IspPipeline* p) {
  const uint32_t o = p ? p->snapshot().settings.options : 0;
  return o & kIspRotate90 ? 90 : o & kIspRotate180 ? 180 : o & kIspRotate270 ? 270 : 0;
}

bool isp_put_option(IspPipeline* p, IspOption option, bool on) {
  return change(p, [&](IspState& s) { s.settings.options = (s.settings.options & ~option) | (on ? option : 0u); });
}
bool isp_put_mains(IspPipeline* p, uint32_t frequency) {
  return change(p, [&](IspState& s) { s.settings.mains = std::min<uint32_t>(frequency, ZENTRIX_MAINS_DIRECT); });
}
bool isp_put_process_flags(IspPipeline* p, uint8_t flags) {
  return change(p, [&](IspState& s) {
    s.settings.process_flags = static_cast<uint8_t>(s.settings.process_flags & 0x40 ? flags | 0x40 : flags & 0x3F);
  });
}
bool isp_put_level_range(IspPipeline* p, const std::array<uint8_t, 4>& low, const std::array<uint8_t, 4>& high) {
  return change(p, [&](IspState& s) { set_levels(s.settings, low, high); });
}
bool isp_put_vignet_enable(IspPipeline* p, bool on) {
  return change(p, [&](IspState& s) { s.settings.vignetting = on; });
}
bool isp_put_vignet(IspPipeline* p, double amount, double mid_point) {
  return change(p, [&](IspState& s) {
    s.settings.vignetting_amount = number(amount, -100, 100);
    s.settings.vignetting_mid_point = number(mid_point, 0, 0.25);
  });
}
bool isp_put_color_matrix(IspPipeline* p, const std::array<double, 9>& matrix, bool user) {
  change(p, [&](IspState& s) {
    s.matrix = matrix;
    s.user_matrix = user;
  });
  tell_camera(p, kMatrix);
  return p != nullptr;
}
bool isp_put_linear(IspPipeline* p, const uint8_t* table8, const uint16_t* table16) {
  return change(p, [&](IspState& s) {
    s.linear8 = table8;
    s.linear16 = table16;
  });
}
bool isp_put_curve(IspPipeline* p, const uint8_t* curve8, const uint16_t* curve16) {
  change(p, [&](IspState& s) {
    s.curve8 = curve8;
    s.curve16 = curve16;
  });
  tell_camera(p, kTone);
  return p != nullptr;
}
bool isp_put_demosaic_method(IspPipeline* p, IspMethod video, IspMethod still) {
  return change(p, [&](IspState& s) { s.methods = {video, still}; });
}
std::array<IspMethod, 2> isp_demosaic_method(const IspPipeline* p) {
  return p ? p->snapshot().methods : std::array<IspMethod, 2>{};
}
bool isp_put_demosaic(IspPipeline* p, IspDemosaic demosaic, void* context) {
  return change(p, [&](IspState& s) {
    s.demosaic = demosaic;
    s.demosaic_context = context;
  });
}
bool isp_put_bayer_phase(IspPipeline* p, int phase) {
  return change(p, [&](IspState& s) { s.phase = phase >= 0 && phase <= 2 ? phase : 3; });
}
int isp_bayer_phase(const IspPipeline* p) {
  return p ? p->snapshot().phase : 0;
}
void isp_send_to_camera(IspPipeline* p) {
  tell_camera(p, kMatrix | kGains | kTone);
}

// Phases are numbered so that an odd x swaps 0 with 1 and 2 with 3, and an odd y swaps 0 with 2 and 1 with 3.
int bayer_phase_for_offset(int phase, int x, int y) {
  return (phase & 3) ^ (x & 1) ^ (y & 1) << 1;
}
