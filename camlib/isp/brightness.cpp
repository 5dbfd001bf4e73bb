#include "camlib/isp/brightness.h"

#include <algorithm>
#include <array>
#include <cinttypes>

#include "camlib/log/debug_log.h"
#include "platform/bytes.h"

namespace {

// Converts luma from studio range, in which cameras with packed samples send it, to the full range.
constexpr std::array<int32_t, 256> kLuma = [] {
  std::array<int32_t, 256> t{};
  for (int i = 0; i < 256; ++i) t[static_cast<size_t>(i)] = static_cast<int32_t>((i - 16) * 1.164);
  return t;
}();

template <class S>
uint64_t sum_samples(const uint8_t* frame, int width, int height, const PictureRect& area) {
  uint64_t sum = 0;
  const S* samples = reinterpret_cast<const S*>(frame);
  for (int y = area.top; y < area.bottom; ++y) {
    const S* row = samples + static_cast<size_t>(height - 1 - y) * static_cast<size_t>(width);
    uint32_t part = 0;  // has room for the sum of a row of 65536 samples
    for (int x = area.left; x < area.right; ++x) part += row[x];
    sum += part;
  }
  return sum;
}

}  // namespace

std::optional<PictureRect> measured_area(const PictureRect& r, int width, int height) {
  const PictureRect clipped{std::max(r.left, 0), std::max(r.top, 0), std::min(r.right, width - 1),
                            std::min(r.bottom, height - 1)};
  return clipped.empty() ? std::nullopt : std::optional(clipped);
}

std::optional<std::array<int64_t, 3>> channel_sums(std::span<const uint8_t> sums, SumsOf what) {
  platform::ByteReader in(sums);
  in.skip(static_cast<size_t>(what) * 24);
  const std::array<int64_t, 3> rgb{in.i64(), in.i64(), in.i64()};
  return in.ok() ? std::optional(rgb) : std::nullopt;
}

int average_intensity(int width, int height, const PictureRect& rect, bool wide, int depth, const uint8_t* frame,
                      std::span<const uint8_t> sums, int added) {
  const auto area = measured_area(rect, width, height);
  if (!area) return -1;
  const int shift = std::max(depth - 8, 0);
  const int64_t size = static_cast<int64_t>(area->width()) * area->height();
  const char* const name = wide ? "GetAverageIntensityUshort" : "GetAverageIntensityByte";
  int64_t value;
  if (const auto rgb = channel_sums(sums, SumsOf::Exposure)) {
    debug_log(2, "%s, %" PRId64 ", %" PRId64 ", %" PRId64, name, (*rgb)[0], (*rgb)[1], (*rgb)[2]);
    // The camera's sums have the depth of the sensor even if its samples have 8 bits. In that case the sums are brought
    // to 8 bits, too.
    const auto part = [&](size_t c) {
      return static_cast<double>(wide ? (*rgb)[c] : (*rgb)[c] / (int64_t{1} << shift));
    };
    value =
        static_cast<int64_t>(std::clamp(0.587 * part(1) + 0.299 * part(0) + 0.114 * part(2), 0.0, 1e17)) * added / size;
    if (wide) value >>= shift;
  } else if (wide) {
    value = static_cast<int64_t>(sum_samples<uint16_t>(frame, width, height, *area)) * added / size >> shift;
  } else {
    value = static_cast<int64_t>(sum_samples<uint8_t>(frame, width, height, *area)) * added / size;
  }
  if (wide) debug_log(2, "%s = %" PRId64, name, value);
  return static_cast<int>(std::min<int64_t>(value, 255));
}

int average_luma_packed422(int width, int height, const PictureRect& rect, const uint8_t* frame) {
  const auto area = measured_area(rect, width, height);
  if (!area) return -1;
  int64_t sum = 0;
  for (int y = area->top; y < area->bottom; ++y) {
    const uint8_t* row = frame + static_cast<size_t>(height - 1 - y) * static_cast<size_t>(width) * 2;
    for (int x = area->left; x < area->right; ++x) sum += kLuma[row[2 * x + 1]];
  }
  return static_cast<int>(std::clamp<int64_t>(sum / (static_cast<int64_t>(area->width()) * area->height()), 0, 255));
}

int average_plane8_boosted(int width, int height, const PictureRect& rect, const uint8_t* frame) {
  const auto area = measured_area(rect, width, height);
  if (!area) return -1;
  const uint64_t size = static_cast<uint64_t>(area->width()) * static_cast<uint64_t>(area->height());
  return static_cast<int>(std::min<uint64_t>(sum_samples<uint8_t>(frame, width, height, *area) * 3 / 2 / size, 255));
}
