// Computes the histograms that callers have requested, and derives levels from them.
#include <algorithm>
#include <cmath>

#include "camlib/isp/context.h"

namespace {

void fit_levels(IspSettings& s, const IspBins& histogram) {
  constexpr float kCut = 0.006f;  // the share of all pixels that the levels cut off at either end
  int low = 255, high = 0;
  for (const auto& bins : histogram) {
    // Returns the first bin that isn't cut off. The share of the bins before it is as near to kCut as possible.
    const auto end = [&](int first, int step, int otherwise) {
      float sum = 0;
      for (int i = first; i + step >= 0 && i + step <= 255; i += step) {
        sum += bins[static_cast<size_t>(i)];
        if (std::abs(sum + bins[static_cast<size_t>(i + step)] - kCut) > std::abs(sum - kCut)) return i + step;
      }
      return otherwise;
    };
    low = std::min(low, end(0, 1, 0));
    high = std::max(high, end(255, -1, 255));
  }
  const auto l = static_cast<uint8_t>(low), h = static_cast<uint8_t>(high);
  set_levels(s, {l, l, l, l}, {h, h, h, h});
}

}  // namespace

bool isp_request_histogram(IspPipeline* p, IspHistogram mode) {
  return change(p, [&](IspState& s) REQUIRES(p->lock) {
    s.histogram = mode;
    if (mode != IspHistogram::EveryFrame) p->histogram.reset();
  });
}
bool isp_put_raw_histogram(IspPipeline* p, bool on) {
  return change(p, [&](IspState& s) { s.raw_histogram = on; });
}

bool isp_level_range_auto(IspPipeline* p) {
  return change(p, [&](IspState& s) REQUIRES(p->lock) {
    if (p->histogram)
      fit_levels(s.settings, *p->histogram);
    else
      s.measure_levels = true;
  });
}

void IspState::frame_begins() {
  if (histogram == IspHistogram::NextFrame) histogram = IspHistogram::None;
  measure_levels = false;
}

void isp_take_histogram(IspPipeline& p, const IspState& asked, const IspBins& bins) {
  change(&p, [&](IspState& s) REQUIRES(p.lock) {
    if (s.histogram == IspHistogram::EveryFrame) p.histogram = bins;
    if (asked.measure_levels) fit_levels(s.settings, bins);
  });
  if (asked.histogram != IspHistogram::None) p.client.on_histogram(bins);
}
