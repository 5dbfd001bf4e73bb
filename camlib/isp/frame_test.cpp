// The pipeline against its slow form.
#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <string>

#include "camlib/isp/isp_reference.h"
#include "camlib/isp/rows.h"

namespace {

using reference::Scene;

struct Listener : IspClient {
  std::array<std::array<float, 256>, 4> bins{};
  std::vector<uint32_t> raw_bins;
  void on_histogram(const std::array<std::array<float, 256>, 4>& b) override { bins = b; }
  void on_raw_histogram(const uint32_t* counts, unsigned depth) override {
    raw_bins.assign(counts, counts + (size_t{1} << (depth & 0xFF)) * (depth & 0x8000 ? 1 : 3));
  }
};

struct Case {
  const char* name;
  std::function<void(Scene&)> set;
};

std::vector<uint16_t> ramp(int depth, auto&& f) {
  std::vector<uint16_t> t(size_t{1} << depth);
  for (size_t i = 0; i < t.size(); ++i)
    t[i] = static_cast<uint16_t>(f(static_cast<int>(i), static_cast<int>(t.size()) - 1));
  return t;
}
int depth_of(const Scene& s) {
  return s.params.wide ? s.params.raw_depth : 8;
}
void deep(Scene& s, int depth) {
  s.params.wide = true;
  s.params.raw_depth = static_cast<uint8_t>(depth);
}

const Case kCases[] = {
    {"nothing set", [](Scene&) {}},
    {"black",
     [](Scene& s) {
       s.black = {9, 0, 30};
     }},
    {"white balance", [](Scene& s) { s.gains = temp_tint_to_gains(s.look.temperature = 4100, s.look.tint = 1200); }},
    {"linear table", [](Scene& s) { s.linear = ramp(depth_of(s), [](int v, int max) { return max - v / 2; }); }},
    {"matrix", [](Scene& s) { s.matrix = {1.6, -0.4, -0.2, -0.3, 1.5, -0.2, 0.1, -0.7, 1.6}, s.user_matrix = true; }},
    {"steep matrix", [](Scene& s) { s.matrix = {9, -3, -5, -40, 64, -23, 3, 3.5, -5.5}, s.user_matrix = true; }},
    {"hue and saturation", [](Scene& s) { s.look.hue = -75, s.look.saturation = 255; }},
    {"tone", [](Scene& s) { s.look.contrast = 40, s.look.gamma = 70, s.look.brightness = -12; }},
    {"grey", [](Scene& s) { s.look.monochrome = 1, s.look.gamma = 140; }},
    {"levels",
     [](Scene& s) {
       s.look.level_low = {16, 0, 3, 9}, s.look.level_high = {235, 200, 255, 99};
     }},
    {"grey levels", [](Scene& s) { s.look.monochrome = 1, s.look.level_low[3] = 16, s.look.level_high[3] = 235; }},
    {"own curve",
     [](Scene& s) {
       s.params.curve_allowed = true;
       s.curve = ramp(depth_of(s), [](int v, int max) { return static_cast<int64_t>(v) * v / max; });
     }},
    {"built-in curve",
     [](Scene& s) {
       s.params.curve_allowed = s.params.usb3 = true;
       s.curve = default_curve(depth_of(s));
     }},
    {"vignetting", [](Scene& s) { s.look.vignetting = 1, s.look.vignetting_amount = 0.9; }},
    {"vignetting, dark and grey",
     [](Scene& s) {
       s.look.vignetting = 1, s.look.vignetting_amount = -0.9, s.look.vignetting_mid_point = 0, s.look.monochrome = 1;
     }},
    {"mirrored", [](Scene& s) { s.look.mirror = 1; }},
    {"upside down, negative", [](Scene& s) { s.look.mirror = 2, s.look.options = kIspNegative; }},
    {"half turn", [](Scene& s) { s.look.options = kIspRotate180; }},
    {"quarter turn", [](Scene& s) { s.look.options = kIspRotate90 | kIspNegative; }},
    {"quarter turn back, mirrored", [](Scene& s) { s.look.options = kIspRotate270, s.look.mirror = 3; }},
    {"32 bits", [](Scene& s) { s.params.format = IspFormat::Rgb32, s.look.mirror = 1; }},
    {"32 bits, turned", [](Scene& s) { s.params.format = IspFormat::Rgb32, s.look.options = kIspRotate90; }},
    {"12 bits", [](Scene& s) { deep(s, 12), s.look.gamma = 70; }},
    {"12 bits to 48", [](Scene& s) { deep(s, 12), s.params.format = IspFormat::Rgb48, s.look.options = kIspNegative; }},
    {"14 bits, all",
     [](Scene& s) {
       deep(s, 14);
       s.black = {90, 100, 130};
       s.look.hue = 20, s.look.contrast = -30, s.look.level_low = {4, 5, 6, 7};
       s.matrix = {1.6, -0.4, -0.2, -0.3, 1.5, -0.2, 0.1, -0.7, 1.6}, s.user_matrix = true;
     }},
    {"16 bits", [](Scene& s) { deep(s, 16), s.look.saturation = 200, s.look.gamma = 120; }},
    {"VNG", [](Scene& s) { s.method = 1; }},
    {"VNG, 12 bits", [](Scene& s) { s.method = 1, deep(s, 12); }},
    {"VNG, 16 bits", [](Scene& s) { s.method = 1, deep(s, 16), s.params.format = IspFormat::Rgb48; }},
    {"PPG", [](Scene& s) { s.method = 2; }},
    {"PPG, 16 bits", [](Scene& s) { s.method = 2, deep(s, 16), s.params.format = IspFormat::Rgb48; }},
    {"AHD", [](Scene& s) { s.method = 3; }},
    {"AHD, 12 bits", [](Scene& s) { s.method = 3, deep(s, 12), s.params.format = IspFormat::Rgb48; }},
    {"monochrome camera",
     [](Scene& s) {
       s.params.color = false, s.black = {5, 5, 5}, s.look.contrast = 30;
     }},
    {"monochrome, 12 bits",
     [](Scene& s) {
       deep(s, 12), s.params.color = false, s.params.format = IspFormat::Grey16, s.look.level_low[3] = 20;
     }},
    {"monochrome to 8 bits, vignetting",
     [](Scene& s) {
       deep(s, 12), s.params.color = false, s.params.format = IspFormat::Grey8, s.look.vignetting = 1,
                    s.look.vignetting_amount = 1;
     }},
    {"everything",
     [](Scene& s) {
       s.black = {9, 0, 30};
       s.gains = temp_tint_to_gains(s.look.temperature = 9000, s.look.tint = 800);
       s.linear = ramp(8, [](int v, int) { return v > 250 ? 255 : v; });
       s.look.vignetting = 1, s.look.vignetting_amount = 0.5, s.look.hue = 10, s.look.gamma = 90, s.look.mirror = 3;
       s.look.level_high[1] = 240, s.look.options = kIspNegative;
       s.inverted = {3, 1, 5, 4};
     }},
};

IspPipelinePtr make(const Scene& s, IspClient* client) {
  IspPipelinePtr p = isp_create(s.params, client);
  const IspSettings& look = s.look;
  isp_put_black_levels(p.get(), s.black);
  if (s.params.color) isp_put_temp_tint(p.get(), look.temperature, look.tint);
  isp_put_color_matrix(p.get(), s.matrix, s.user_matrix);
  isp_put_hsb(p.get(), look.hue, look.saturation, look.brightness);
  isp_put_contrast_gamma(p.get(), look.contrast, look.gamma);
  isp_put_monochrome(p.get(), look.monochrome);
  isp_put_level_range(p.get(), look.level_low, look.level_high);
  isp_put_mirror(p.get(), look.mirror & 1, look.mirror & 2);
  isp_put_vignet_enable(p.get(), look.vignetting);
  isp_put_vignet(p.get(), look.vignetting_amount, look.vignetting_mid_point);
  isp_put_option(p.get(), kIspNegative, look.options & kIspNegative);
  isp_put_rotate(p.get(), look.options & kIspRotate90    ? 90
                          : look.options & kIspRotate180 ? 180
                          : look.options & kIspRotate270 ? 270
                                                         : 0);
  isp_put_demosaic_method(p.get(), s.method, 0);
  isp_put_bayer_phase(p.get(), s.phase);
  if (!s.inverted.empty()) {
    isp_put_rect(p.get(), IspArea::Exposure, s.inverted);
    isp_put_ae_rect_shown(p.get(), true);
    std::lock_guard guard(p->lock);
    p->state.blink = 1;
  }
  return p;
}

std::vector<int> noise(int count, int max, unsigned seed) {
  std::mt19937 random(seed);
  std::vector<int> v(static_cast<size_t>(count));
  for (int& s : v) s = static_cast<int>(random() % (static_cast<unsigned>(max) + 1));
  // Smooth parts too, where the better methods decide by small differences.
  for (size_t i = v.size() / 2; i < v.size(); ++i)
    v[i] = std::min(max, v[i] / 16 + static_cast<int>(i % 97) * max / 110);
  return v;
}

std::vector<uint8_t> as_sent(const std::vector<int>& samples, bool wide) {
  std::vector<uint8_t> bytes;
  for (int v : samples) {
    bytes.push_back(static_cast<uint8_t>(v));
    if (wide) bytes.push_back(static_cast<uint8_t>(v >> 8));
  }
  return bytes;
}

void compare(Scene s, int width, int height, const std::string& what) {
  const int depth = depth_of(s), w = width / s.binning & (s.binning > 1 ? ~1 : ~0),
            h = height / s.binning & (s.binning > 1 ? ~1 : ~0);
  if (s.params.width == 0) s.params.width = s.params.raw_width = width, s.params.height = s.params.raw_height = height;
  Listener client;
  const IspPipelinePtr p = make(s, &client);
  const std::vector<uint8_t> linear8(s.linear.begin(), s.linear.end()), curve8(s.curve.begin(), s.curve.end());
  if (!s.linear.empty()) isp_put_linear(p.get(), linear8.data(), s.linear.data());
  if (!s.curve.empty() && !s.params.usb3) isp_put_curve(p.get(), curve8.data(), s.curve.data());

  // Now and then more than the depth allows.
  std::vector<int> samples = noise(w * h, (1 << depth) - 1, 7);
  if (depth > 8 && depth < 16) samples[samples.size() / 3] = 65535;
  const std::vector<uint8_t> raw = as_sent(samples, s.params.wide);
  const size_t bytes = std::max(isp_row_bytes(s.params.format, w) * static_cast<size_t>(h),
                                isp_row_bytes(s.params.format, h) * static_cast<size_t>(w));
  std::vector<uint8_t> before(bytes + 64);
  for (size_t i = 0; i < before.size(); ++i) before[i] = static_cast<uint8_t>(i * 13);
  const reference::Result wanted = reference::render(s, samples, w, h, before);

  for (const RowSet* set : row_sets()) {
    for (int threads : {1, 4}) {
      use_row_set(*set);
      isp_use_threads(p.get(), threads);
      for (bool counted : {false, true}) {
        if (!s.inverted.empty()) {
          std::lock_guard guard(p->lock);
          p->state.blink = 1;
        }
        isp_request_histogram(p.get(), counted);
        isp_put_raw_histogram(p.get(), counted);
        std::vector<uint8_t> picture = before;
        ASSERT_TRUE(isp_process_frame(p.get(), {raw, {}}, {picture.data(), bytes},
                                      s.region.empty() ? nullptr : &s.region, s.binning));
        const auto [a, b] = std::ranges::mismatch(picture, wanted.picture);
        ASSERT_TRUE(a == picture.end()) << what << ", " << set->name << ", " << threads << " threads: byte "
                                        << a - picture.begin() << " is " << int{*a} << ", not " << int{*b};
        if (!counted) continue;
        for (size_t c = 0; c < 4; ++c) {
          for (size_t i = 0; i < 256; ++i)
            ASSERT_EQ(client.bins[c][i], static_cast<float>(wanted.bins[c][i]) / static_cast<float>(w * h)) << what;
        }
        ASSERT_EQ(client.raw_bins, wanted.raw_bins) << what;
      }
    }
  }
}

TEST(Frame, EqualsTheSlowForm) {
  constexpr std::array<std::array<int, 2>, 4> sizes{{{4, 4}, {5, 7}, {64, 48}, {641, 97}}};
  for (const Case& c : kCases) {
    for (int phase = 0; phase < 4; ++phase) {
      for (const auto [width, height] : sizes) {
        Scene s;
        s.phase = phase;
        c.set(s);
        compare(s, width, height,
                std::string(c.name) + ", phase " + std::to_string(phase) + ", " + std::to_string(width) + " x " +
                    std::to_string(height));
        if (HasFatalFailure()) return;
      }
    }
  }
}

}  // namespace
