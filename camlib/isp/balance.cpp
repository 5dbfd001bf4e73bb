// Makes one-push white and black balances: the means of the colours inside a rectangle of the raw frame become gains or
// levels.
#include <algorithm>
#include <cmath>
#include <limits>

#include "camlib/isp/brightness.h"
#include "camlib/isp/context.h"
#include "camlib/ocl/kernel.h"
#include "platform/math.h"

namespace {

struct Means {
  double red, green, blue;
  double clipped = 0;  // the share of the samples that were too bright for the sensor, from 0 to 1
};
constexpr double kMostClipped = 0.05;  // if more of the samples are clipped, the means would spoil the white balance

// Returns the level from which on samples count as clipped: some sensors are full a little below the greatest sample.
int full_sample(int max) {
  return max - max / 64;
}

// The part of a frame that is measured. Its rows are counted as in the buffer, where the lowest row of the picture
// comes first. measuring_area turns the rectangle `r` of the whole picture into this part. It returns nothing if the
// camera's region of interest doesn't hold all of `r`.
struct Area {
  int left, right, first_row, last_row;
  // Number of the part's pixels before binning; a camera with an image processor sends the sums over these pixels.
  double size;
};
std::optional<Area> measuring_area(const IspPipeline& p, PictureRect r, const IspGeometry& g) {
  int width = p.params.raw_width, height = p.params.raw_height;
  if (g.region) {
    const PictureRect& roi = *g.region;
    if (r.left < roi.left || r.right > roi.right || r.top < roi.top || r.bottom > roi.bottom) return {};
    r = {r.left - roi.left, r.top - roi.top, r.right - roi.left, r.bottom - roi.top};
    width = roi.width();
    height = roi.height();
  }
  const auto clipped = measured_area(r, width, height);
  if (!clipped) return {};
  r = *clipped;
  const double size = static_cast<double>(r.width()) * r.height();
  if (g.binning > 1) {
    const auto reduced = [&](int v) { return v / g.binning & ~1; };
    r = {reduced(r.left), reduced(r.top), reduced(r.right), reduced(r.bottom)};
    height = reduced(height);
    if (r.empty()) return {};
  }
  return Area{r.left, r.right, height - r.bottom, height - r.top, size};
}

// Returns the means of the colours, and the share of clipped samples. `applied` holds the gains with which the camera
// has multiplied the samples. A colour that the camera has amplified may be clipped though the sensor wasn't
// overexposed. So clipped samples are counted only in the colours with the smallest gain.
template <class S>
Means mosaic_means(const IspPipeline& p, const S* samples, const IspGeometry& g, const Area& a,
                   const WbGains& applied) {
  const bool color = p.params.color;
  // Samples of at least `full` count as clipped. With camera_color `full` is p.max itself: the camera's own tone curve
  // may bring other samples close to p.max, though they aren't clipped.
  const int full = p.params.camera_color ? p.max : full_sample(p.max);
  const auto color_of = [&](size_t cell) -> size_t {
    return color ? bayer_colour_table[static_cast<size_t>(g.phase) * 4 + cell] : 0;
  };
  std::array<uint64_t, 4> sums{}, counts{};  // for each of the four places in a cell of 2 x 2 samples
  uint64_t clipped = 0;
  for (int y = a.first_row; y < a.last_row; ++y) {
    const size_t start = static_cast<size_t>(y) * static_cast<size_t>(g.width);
    const S* row = samples + start;
    const uint8_t* const dark = g.dark ? g.dark->levels.data() + start : nullptr;
    for (int first : {a.left, a.left + 1}) {
      const size_t cell = static_cast<size_t>((first & 1) * 2 + (y & 1));
      const size_t channel = color ? 2 - color_of(cell) : 0;
      const int black = g.black[channel];
      uint64_t sum = 0, count = 0, at_most = 0;
      for (int x = first; x < a.right; x += 2, ++count) {
        const int taken = dark ? std::max(black, dark[x] << (p.depth - 8)) : black;
        sum += static_cast<uint64_t>(std::max(std::min<int>(row[x], p.max) - taken, 0));
        at_most += row[x] >= full;
      }
      if (applied.gains[channel] == applied.smallest()) clipped += at_most;
      sums[cell] += sum;
      counts[cell] += count;
    }
  }
  std::array<double, 3> sum{}, count{};
  for (size_t cell = 0; cell < 4; ++cell) {
    const size_t c = color_of(cell);
    sum[c] += static_cast<double>(sums[cell]);
    count[c] += static_cast<double>(counts[cell]);
  }
  const auto mean = [&](size_t c) { return count[c] > 0 ? sum[c] / count[c] : 0; };
  const double share = static_cast<double>(clipped) / std::max(count[0] + count[1] + count[2], 1.0);
  return color ? Means{mean(2), mean(1), mean(0), share} : Means{mean(0), mean(0), mean(0), share};
}

std::optional<Means> measure(const IspPipeline& p, const IspRaw& raw, const IspGeometry& g, IspArea which) {
  const IspState s = p.snapshot();
  const auto area = measuring_area(p, s.areas[static_cast<size_t>(which)], g);
  if (!area) return {};
  const WbGains applied = p.params.camera_color ? effective_gains(s) : WbGains{};
  const auto means_of = [&](const auto* samples) { return mosaic_means(p, samples, g, *area, applied); };
  const uint8_t* const bytes = raw.samples.data();
  Means means = p.params.wide ? means_of(reinterpret_cast<const uint16_t*>(bytes)) : means_of(bytes);
  if (which == IspArea::WhiteBalance && p.params.camera_color) {
    if (const auto sums = channel_sums(raw.sums, SumsOf::WhiteBalance)) {
      const auto mean = [&](size_t c) { return static_cast<double>((*sums)[c]) / area->size; };
      means = {mean(0), mean(1), mean(2), means.clipped};
      // The camera adds up the sensor's samples before it changes colours and tone. So the greatest possible mean
      // follows from the sensor's depth here, and not from the depth of the frame.
      const int full = full_sample((1 << p.params.raw_depth) - 1);
      if (std::max({means.red, means.green, means.blue}) >= full) means.clipped = 1;
    }
  }
  return means;
}

std::array<int32_t, 3> balancing_gains(const Means& m, const std::array<int32_t, 3>& init) {
  constexpr std::array<int32_t, 3> neutral{256, 256, 256};
  constexpr double least = std::numeric_limits<double>::epsilon();
  if (m.red <= least || m.blue <= least) return neutral;
  const auto gain = [&](double mean, int32_t own) {
    const double g = m.green * init[1] / (own * mean / 256);
    return g < std::numeric_limits<int32_t>::max() ? static_cast<int32_t>(std::max(g, 0.0)) : 0;
  };
  const std::array<int32_t, 3> gains{gain(m.red, init[0]), 256, gain(m.blue, init[2])};
  return gains[0] > 0 && gains[2] > 0 ? gains : neutral;
}

// Sets the gains, unless nothing could be measured or too much is clipped: clipped samples look neutral in every light.
// The client hears of the measurement in any case.
void balance_white(IspPipeline& p, const std::optional<Means>& means) {
  const bool refused = means && means->clipped > kMostClipped;
  change(&p, [&](IspState& s) { s.white_refused = refused; });
  if (means && !refused) {
    auto gains = balancing_gains(*means, p.snapshot().init_gains);
    if (p.params.temp_tint) {
      int temperature = 6503, tint = 1000;
      if (!gains_to_temp_tint(gains, &temperature, &tint)) {
        temperature = std::clamp(temperature, 2000, 15000);
        tint = std::clamp(tint, 200, 2500);
        gains = temp_tint_to_gains(temperature, tint);
      }
      {
        platform::Lock guard(p.lock);
        p.state.wb_gains = gains;
        p.state.settings.temperature = temperature;
        p.state.settings.tint = tint;
      }
      isp_store(p, {{"WhiteBalanceTemp", temperature}, {"WhiteBalanceTint", tint}});
    } else {
      const int32_t most = std::ranges::max(gains);
      for (int32_t& v : gains) v = std::clamp(mul_div(128, v, most), 0, 128);
      {
        platform::Lock guard(p.lock);
        p.state.wb_gains = gains;
      }
      isp_store(p, {{"WBGainR", gains[0] - 128}, {"WBGainG", gains[1] - 128}, {"WBGainB", gains[2] - 128}});
    }
    if (p.params.camera_color) p.client.send_wb_gains(effective_gains(p.snapshot()).for_camera());
  }
  const IspState s = p.snapshot();
  if (p.params.temp_tint) {
    p.client.on_temp_tint(s.settings.temperature, s.settings.tint);
  } else {
    p.client.on_wb_gains({s.wb_gains[0] - 128, s.wb_gains[1] - 128, s.wb_gains[2] - 128});
  }
}

}  // namespace

void isp_awb_measure(IspPipeline& p, const IspRaw& raw, const IspGeometry& g) {
  balance_white(p, measure(p, raw, g, IspArea::WhiteBalance));
}

bool isp_white_refused(const IspPipeline* p) {
  return p && p->snapshot().white_refused;
}

void isp_awb_from_sums(IspPipeline& p, const OclSums& sums, int64_t pixels) {
  const auto mean = [&](uint64_t sum) { return static_cast<double>(sum) / static_cast<double>(pixels); };
  const auto& [red, green, blue] = sums.white;
  balance_white(
      p, pixels > 0 ? std::optional(Means{mean(red), mean(green), mean(blue), mean(sums.clipped)}) : std::nullopt);
}

uint16_t black_of_sample(const IspPipeline& p, double level, int added) {
  const int sum = static_cast<int>(std::clamp(level, 0.0, 1.0 * p.max) * (1 << (16 - p.depth)));
  return static_cast<uint16_t>((sum + added - 1) / added);
}
std::array<uint16_t, 3> black_levels(const IspPipeline& p, const IspState& s, int added) {
  std::array<uint16_t, 3> levels{};
  std::ranges::transform(s.black, levels.begin(),
                         [&](int v) { return static_cast<uint16_t>(std::min(v * added >> (16 - p.depth), p.max)); });
  return levels;
}

void isp_abb_measure(IspPipeline& p, const IspRaw& raw, const IspGeometry& g) {
  if (const auto means = measure(p, raw, g, IspArea::BlackBalance)) {
    const auto level = [&](double mean) { return black_of_sample(p, mean, g.added); };
    {
      platform::Lock guard(p.lock);
      p.state.black = {level(means->red), level(means->green), level(means->blue)};
    }
  }
  p.client.on_black_balance(black_levels(p, p.snapshot(), g.added));
}
