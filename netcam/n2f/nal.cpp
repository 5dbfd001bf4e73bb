#include "netcam/n2f/nal.h"

#include <algorithm>

#include "platform/bytes.h"

namespace quorlan {
namespace {

// Reads the bits of a unit. The extra bytes that keep start codes out of a unit are left out. After the end, the reader
// returns zeros, and ok() returns false.
class BitReader {
 public:
  explicit BitReader(std::span<const uint8_t> data) : in_(data) {}
  bool ok() const { return in_.ok() && !overlong_; }

  uint32_t bit() {
    if (left_ == 0) {
      byte_ = in_.u8();
      if (zeros_ >= 2 && byte_ == 3) {
        zeros_ = 0;
        byte_ = in_.u8();
      }
      zeros_ = byte_ ? 0 : zeros_ + 1;
      left_ = 8;
    }
    return byte_ >> --left_ & 1;
  }
  uint32_t bits(int count) {
    uint32_t value = 0;
    while (count--) value = value << 1 | bit();
    return value;
  }
  uint32_t ue() {
    for (int zeros = 0; zeros < 32; ++zeros) {
      if (bit()) return (1u << zeros) - 1 + bits(zeros);
    }
    overlong_ = true;
    return 0;
  }
  int64_t se() {
    const int64_t code = ue();
    return code & 1 ? (code + 1) / 2 : -code / 2;
  }

 private:
  platform::ByteReader in_;
  uint8_t byte_ = 0;
  int left_ = 0, zeros_ = 0;
  bool overlong_ = false;
};

void skip_scaling_list(BitReader& in, int size) {
  for (int64_t scale = 8; size > 0 && scale != 0; --size) scale = (scale + in.se()) & 255;
}

std::span<const uint8_t> sps_payload(std::span<const uint8_t> sps) {
  for (const auto code : {std::span(kStartCode).subspan(0), std::span(kStartCode).subspan(1)}) {
    platform::ByteReader in(sps);
    if (std::ranges::equal(in.bytes(code.size()), code) && nal_kind(kH264, in.u8()) == NalKind::Sps) {
      return in.bytes(in.left());
    }
  }
  return sps;
}

}  // namespace

int nal_type(uint32_t codec, uint8_t first) {
  return codec == kH265 ? first >> 1 & 63 : first & 31;
}

NalKind nal_kind(uint32_t codec, uint8_t first) {
  using enum NalKind;
  const int type = nal_type(codec, first);
  if (codec == kH265) {
    constexpr NalKind kFrom32[] = {Vps, Sps, Pps, Delimiter};
    return type >= 16 && type <= 21 ? KeyPicture : type < 32 ? Picture : type < 36 ? kFrom32[type - 32] : Other;
  }
  constexpr NalKind kFrom0[] = {Other, Picture, Picture, Picture, Picture, KeyPicture, Other, Sps, Pps, Delimiter};
  return type < 10 ? kFrom0[type] : Other;
}

bool ParamSet::store(std::span<const uint8_t> unit) {
  if (unit.empty() || unit.size() > bytes_.size() - kStartCode.size()) return false;
  std::ranges::copy(unit, std::ranges::copy(kStartCode, bytes_.begin()).out);
  length_ = static_cast<uint32_t>(kStartCode.size() + unit.size());
  return true;
}

// Reads the fields of the parameter set until the picture's size is known. Their order is that of ITU-T H.264,
// 7.3.2.1.1.
PictureSize ReadSpsSize(std::span<const uint8_t> sps) {
  constexpr uint32_t kHighProfiles[] = {100, 110, 122, 244, 44, 83, 86, 118, 128, 144};
  BitReader in(sps_payload(sps));
  const uint32_t profile = in.bits(8);
  in.bits(16);                  // skips the constraints and the level
  if (in.ue() > 31) return {};  // reads the id of the parameter set
  if (std::ranges::count(kHighProfiles, profile)) {
    const uint32_t chroma_format = in.ue();
    if (chroma_format > 3) return {};
    if (chroma_format == 3) in.bit();
    in.ue();  // skips the bit depths
    in.ue();
    in.bit();  // skips the flag for the transform bypass
    const int lists = !in.bit() ? 0 : chroma_format == 3 ? 12 : 8;
    for (int i = 0; i < lists; ++i) {
      if (in.bit()) skip_scaling_list(in, i < 6 ? 16 : 64);
    }
  }
  if (in.ue() > 12) return {};  // reads the number of bits in a frame's number, minus 4
  const uint32_t order_type = in.ue();
  if (order_type > 2) return {};
  if (order_type == 0) in.ue();
  if (order_type == 1) {
    in.bit();
    in.se();
    in.se();
    const uint32_t offsets = in.ue();
    if (offsets > 255) return {};
    for (uint32_t i = 0; i < offsets; ++i) in.se();
  }
  in.ue();  // skips the number of reference frames
  in.bit();
  const uint64_t width = 16 * (uint64_t{in.ue()} + 1), height = 16 * (uint64_t{in.ue()} + 1);
  if (!in.ok() || width > UINT16_MAX || height > UINT16_MAX) return {};
  return {static_cast<uint16_t>(width), static_cast<uint16_t>(height)};
}

}  // namespace quorlan
