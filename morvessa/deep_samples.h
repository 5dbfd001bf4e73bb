// Samples of more than 8 bits on their way to a picture, which shows 8 and may keep 16, and back.
#pragma once
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "platform/packed_dib.h"

namespace morvessa {

constexpr LevelScale scale_of_depth(int bits) {
  return {0, static_cast<double>((1u << bits) - 1)};
}
int depth_of_scale(const LevelScale&);  // the way back, for 9 to 15 bits; 16 for all else
// Of any scale as 16 bits, so that white stays white. Those of 9 bits and more keep their upper 8. What is no number
// becomes 0.
constexpr uint16_t sixteen_bits(double sample, const LevelScale& scale) {
  const double light = (sample - scale.black) * 65535 / (scale.white - scale.black) + 0.5;
  return light > 0 ? static_cast<uint16_t>(light < 65535 ? light : 65535) : uint16_t{0};
}
inline int of_sixteen_bits(int light, const LevelScale& scale) {  // the way back; what lies between is rounded
  return static_cast<int>(std::floor(scale.count(light / double{kSamplesPerLevel}) + 0.5));
}
// What another program's file has, where 16 bits from black to white are not enough: stars in a dark sky, fractions, no
// number; and what any deeper picture had before its range was chosen. The bytes of these floats lie in images behind
// the lower bits. Crops, turns and another black and white leave them as they are, every other change of the levels
// drops them, unless it is made to them.
class OwnSamples {
 public:
  explicit OwnSamples(const PackedDib& image) {
    PackedDib behind = image.low_bits();
    first_ = behind.low_bits().level_scale();
    for (DibView& bytes : bytes_) bytes = (behind = behind.low_bits()).view();
  }
  explicit operator bool() const { return bytes_[3].rows; }
  LevelScale ends() const;    // the least and the most
  LevelScale bright() const;  // see bright_range
  bool has_gaps() const;      // pixels without a value
  LevelScale whole() const;   // black and white that the picture had with them at first, or beyond where samples are
  // The i-th value in a stored row, as the levels lie there.
  float at(int row, size_t i) const {
    uint32_t bits = 0;
    for (const DibView& bytes : bytes_) bits = bits << 8 | bytes.row(row)[i];
    return std::bit_cast<float>(bits);
  }

 private:
  std::array<DibView, 4> bytes_;
  LevelScale first_;
};

// read: a stored row. Without memory the picture goes without them.
void keep_own_samples(PackedDib&, const std::function<void(int row, std::span<float>)>& read);
void keep_own_samples(PackedDib&);  // what its 16 bits stand for
// Gives a picture with its own samples another black and white: its 16 bits are filled anew. False: no memory.
bool spread_own_samples(PackedDib&, const LevelScale&);

}  // namespace morvessa
