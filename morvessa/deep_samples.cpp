#include "morvessa/deep_samples.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <mutex>

#include "morvessa/samples.h"
#include "platform/memory.h"
#include "platform/parallel.h"

namespace morvessa {
int depth_of_scale(const LevelScale& scale) {
  int bits = 9;
  while (bits < 16 && scale != scale_of_depth(bits)) ++bits;
  return bits;
}

LevelScale OwnSamples::ends() const {
  const DibView& view = bytes_[3];
  float least = std::numeric_limits<float>::max(), most = std::numeric_limits<float>::lowest();
  std::mutex mutex;
  platform::for_rows(view.height, [&](int first, int last) {
    float low = std::numeric_limits<float>::max(), high = std::numeric_limits<float>::lowest();
    for (int y = first; y < last; ++y) {
      for (size_t i = 0; i < static_cast<size_t>(view.width * view.bits / 8); ++i) {
        const float sample = at(y, i);
        if (std::isfinite(sample)) low = std::min(low, sample), high = std::max(high, sample);
      }
    }
    const std::lock_guard lock(mutex);
    least = std::min(least, low), most = std::max(most, high);
  });
  return least <= most ? LevelScale{least, most} : LevelScale{};
}

bool OwnSamples::has_gaps() const {
  const DibView& view = bytes_[3];
  std::atomic<bool> found = false;
  platform::for_rows(view.height, [&](int first, int last) {
    for (int y = first; y < last && !found; ++y)
      for (size_t i = 0; i < static_cast<size_t>(view.width * view.bits / 8); ++i)
        if (!std::isfinite(at(y, i))) found = true;
  });
  return found;
}

LevelScale OwnSamples::bright() const {
  const DibView& view = bytes_[3];
  const auto width = static_cast<size_t>(view.width * view.bits / 8);
  const size_t count = width * static_cast<size_t>(view.height);
  if (count * sizeof(float) > platform::memory_available()) return ends();
  std::vector<float> samples(count);
  platform::for_rows(view.height, [&](int first, int last) {
    for (int y = first; y < last; ++y)
      for (size_t i = 0; i < width; ++i) samples[width * static_cast<size_t>(y) + i] = at(y, i);
  });
  const SampleRange range = bright_range(samples);
  return {range.black, range.white};
}

LevelScale OwnSamples::whole() const {
  const auto [least, most] = ends();
  return {std::min({first_.black, first_.white, least}), std::max({first_.black, first_.white, most})};
}

void keep_own_samples(PackedDib& image, const std::function<void(int row, std::span<float>)>& read) {
  std::array<PackedDib, 4> bytes;
  std::array<DibEdit, 4> to;
  for (size_t i = 0; i < 4; ++i) {
    bytes[i] = PackedDib::create(image.width(), image.height(), image.bits());
    to[i] = bytes[i].edit();
    if (!to[i].rows) return;
  }
  platform::for_rows(image.height(), [&](int first, int last) {
    std::vector<float> row(static_cast<size_t>(image.width() * image.bits() / 8));
    for (int y = first; y < last; ++y) {
      read(y, row);
      for (size_t i = 0; i < 4; ++i) {
        std::ranges::transform(row, to[i].row(y), [shift = 24 - 8 * i](float sample) {
          return static_cast<uint8_t>(std::bit_cast<uint32_t>(sample) >> shift);
        });
      }
    }
  });
  for (size_t i = 3; i > 0; --i) bytes[i - 1].set_low_bits(std::move(bytes[i]));
  bytes[0].set_level_scale(image.level_scale());
  PackedDib low = image.low_bits();
  low.set_low_bits(std::move(bytes[0]));
  image.set_low_bits(std::move(low));
}

void keep_own_samples(PackedDib& image) {
  const LevelScale scale = image.level_scale();
  const PackedDib low = image.low_bits();
  const DibView upper = image.view(), lower = low.view();
  std::vector<float> samples(65536);
  for (int light = 0; light < 65536; ++light) {
    const double sample = scale.count(light / double{kSamplesPerLevel}), whole = std::round(sample);
    const bool near = std::abs(sample - whole) * 65535 * 1.99 <= std::abs(scale.white - scale.black);
    samples[static_cast<size_t>(light)] = static_cast<float>(near ? whole : sample);  // it was one, and was rounded
  }
  keep_own_samples(image, [&](int y, std::span<float> row) {
    for (size_t i = 0; i < row.size(); ++i)
      row[i] = samples[static_cast<size_t>(upper.row(y)[i] << 8 | lower.row(y)[i])];
  });
}

bool spread_own_samples(PackedDib& image, const LevelScale& scale) {
  const OwnSamples own(image);
  PackedDib low = image.low_bits();
  const PackedDib behind = low.low_bits();
  const DibEdit upper = image.edit(), lower = low.edit();
  if (!upper.rows || !lower.rows) return false;
  platform::for_rows(upper.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      for (size_t i = 0; i < static_cast<size_t>(upper.width * upper.bits / 8); ++i) {
        const uint16_t light = sixteen_bits(own.at(y, i), scale);
        upper.row(y)[i] = static_cast<uint8_t>(light >> 8);
        lower.row(y)[i] = static_cast<uint8_t>(light);
      }
    }
  });
  low.set_low_bits(behind);
  image.set_low_bits(std::move(low));
  image.set_level_scale(scale);
  return true;
}

}  // namespace morvessa
