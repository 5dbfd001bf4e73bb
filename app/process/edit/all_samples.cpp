#include "app/process/edit/all_samples.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "morvessa/deep_samples.h"

namespace {

using morvessa::OwnSamples;

constexpr double kReach = 1024;  // times the usual range: what is farther off is no light

double width(const LevelScale& scale) {
  return std::abs(scale.white - scale.black);
}

// The picture with another black and white, and what a change makes of it.
struct Part {
  PackedDib image, low;
  LevelScale scale;

  Result run(const PackedDib& from, const LevelScale& by, const Change& change) {
    image = from;
    scale = by;
    if (!morvessa::spread_own_samples(image, scale)) return Result::NoMemory;
    const Result result = change(image);
    low = image.low_bits();
    return result == Result::Done && !low ? Result::NoMemory : result;
  }
  void read(int y, std::span<float> row) const {
    const uint8_t *upper = image.view().row(y), *lower = low.view().row(y);
    for (size_t i = 0; i < row.size(); ++i)
      row[i] = static_cast<float>(scale.count((upper[i] << 8 | lower[i]) / double{kSamplesPerLevel}));
  }
};

}  // namespace

Change on_all_samples(const Change& change) {
  return [change](PackedDib& image) {
    const OwnSamples own(image);
    if (!own) return change(image);
    const LevelScale shown = image.level_scale();
    LevelScale most = own.bright(), whole = own.whole();
    const double reach = kReach * std::max(width(most), width(shown));
    whole = {std::max(whole.black, most.black - reach), std::min(whole.white, most.white + reach)};
    if (shown.white < shown.black) std::swap(whole.black, whole.white), std::swap(most.black, most.white);
    if (!most || width(shown) < width(most)) most = shown;

    std::atomic<bool> gaps = false;
    PackedDib gap = image;
    morvessa::keep_own_samples(gap, [&](int y, std::span<float> row) {
      for (size_t i = 0; i < row.size(); ++i) {
        row[i] = std::isnan(own.at(y, i));
        if (row[i] != 0) gaps = true;
      }
    });
    Part fine, all, none;
    Result done = fine.run(image, most, change);
    if (done == Result::Done) done = all.run(image, whole, change);
    if (done == Result::Done && gaps) done = none.run(gap, {0, 1}, change);
    if (done != Result::Done) return done;

    PackedDib result = all.image;
    result.set_level_scale(whole);
    morvessa::keep_own_samples(result, [&](int y, std::span<float> row) {
      std::vector<float> coarse(row.size()), missing(row.size());
      fine.read(y, row);
      all.read(y, coarse);
      if (gaps) none.read(y, missing);
      for (size_t i = 0; i < row.size(); ++i) {
        if (std::abs(row[i] - coarse[i]) > width(whole) / 65535) row[i] = coarse[i];
        if (missing[i] > 0) row[i] = NAN;
      }
    });
    if (!morvessa::spread_own_samples(result, shown)) return Result::NoMemory;
    image = std::move(result);
    return Result::Done;
  };
}
