#include "morvessa/deep_samples.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <mutex>

#include "platform/memory.h"
#include "platform/ordered_float.h"
#include "platform/parallel.h"

namespace morvessa {
namespace {

// How many finite samples there are for each value of 16 bits of their order: the upper ones, or the lower ones of
// those samples whose upper ones are `upper`.
std::vector<uint64_t> count_samples(std::span<const float> samples, int upper) {
  constexpr size_t kPiece = 1 << 20;
  std::vector<uint64_t> all(65536);
  std::mutex mutex;
  platform::for_rows(static_cast<int>((samples.size() + kPiece - 1) / kPiece), [&](int first, int last) {
    std::vector<uint32_t> counts(65536);
    const size_t end = std::min(samples.size(), kPiece * static_cast<size_t>(last));
    for (size_t i = kPiece * static_cast<size_t>(first); i < end; ++i) {
      if (!std::isfinite(samples[i])) continue;
      const uint32_t value = platform::ordered(samples[i]);
      if (upper < 0)
        ++counts[value >> 16];
      else if (value >> 16 == static_cast<uint32_t>(upper))
        ++counts[value & 0xFFFF];
    }
    const std::lock_guard lock(mutex);
    for (size_t i = 0; i < counts.size(); ++i) all[i] += counts[i];
  });
  return all;
}

// The finite sample with this many below it.
float ranked(std::span<const float> samples, const std::vector<uint64_t>& uppers, uint64_t rank) {
  int upper = 0;
  while (rank >= uppers[static_cast<size_t>(upper)]) rank -= uppers[static_cast<size_t>(upper++)];
  const std::vector<uint64_t> lowers = count_samples(samples, upper);
  uint32_t lower = 0;
  while (rank >= lowers[lower]) rank -= lowers[lower++];
  return platform::from_ordered(static_cast<uint32_t>(upper) << 16 | lower);
}

template <class Stored, class Sample>
void unpack_words(const uint8_t* from, std::span<Sample> to) {
  for (Sample& sample : to) {
    Stored word;
    memcpy(&word, from, sizeof word);
    from += sizeof word;
    sample = static_cast<Sample>(word);
  }
}

template <class Sample>
void unpack_bits(const uint8_t* from, int bits, bool with_sign, std::span<Sample> to) {
  uint64_t waiting = 0;
  int have = 0;
  for (Sample& sample : to) {
    for (; have < bits; have += 8) waiting = waiting << 8 | *from++;
    have -= bits;
    uint64_t value = waiting >> have << (64 - bits);
    if (bits == 24) value = __builtin_bswap64(value) << 40;  // whole bytes
    sample = with_sign ? static_cast<Sample>(static_cast<int64_t>(value) >> (64 - bits))
                       : static_cast<Sample>(value >> (64 - bits));
  }
}

}  // namespace

int depth_of_scale(const LevelScale& scale) {
  int bits = 9;
  while (bits < 16 && scale != scale_of_depth(bits)) ++bits;
  return bits;
}

int shown_depth(int declared, unsigned largest) {
  const int needed = static_cast<int>(std::bit_width(largest));
  if (declared > 0 && declared >= needed) return std::clamp(declared, 8, 16);
  // Not 10: dim pictures of the many cameras with 12 bits would look bright beside their others.
  return needed <= 8 ? 8 : needed <= 12 ? 12 : needed <= 14 ? 14 : 16;
}

LevelScale bright_scale(std::span<const float> samples) {
  const std::vector<uint64_t> uppers = count_samples(samples, -1);
  uint64_t count = 0;
  for (const uint64_t n : uppers) count += n;
  if (count == 0) return {};
  const double dark = ranked(samples, uppers, count / 2000);
  double low = ranked(samples, uppers, 0), high = ranked(samples, uppers, std::min(count - 1, count - count / 2000));
  if (high > dark && dark - low > high - dark) low = dark;
  if (high <= low) high = ranked(samples, uppers, count - 1);
  return {low, high > low ? high : low + 1};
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
  return bright_scale(samples);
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

bool SampleType::readable() const {
  return kind == Real ? bits == 16 || bits == 32 || bits == 64 : (bits >= 1 && bits <= 32) || bits == 64;
}

void unpack_samples(const uint8_t* from, int bits, std::span<uint16_t> to) {
  bits == 16 ? unpack_words<uint16_t>(from, to) : unpack_bits(from, bits, false, to);
}

void unpack_samples(const uint8_t* from, SampleType type, std::span<float> to) {
  const auto words = [&]<class Unsigned, class Signed, class Real>() {
    if (type.kind == SampleType::Unsigned) unpack_words<Unsigned>(from, to);
    if (type.kind == SampleType::Signed) unpack_words<Signed>(from, to);
    if (type.kind == SampleType::Real) unpack_words<Real>(from, to);
  };
  switch (type.bits) {
    case 16:
      return words.operator()<uint16_t, int16_t, _Float16>();
    case 32:
      return words.operator()<uint32_t, int32_t, float>();
    case 64:
      return words.operator()<uint64_t, int64_t, double>();
    default:
      return unpack_bits(from, type.bits, type.kind == SampleType::Signed, to);
  }
}

}  // namespace morvessa
