#include "morvessa/fits_tiles.h"

#include <fitsio.h>
#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "morvessa/bits.h"
#include "morvessa/hcompress.h"
#include "platform/bytes.h"

namespace morvessa {
namespace {

int64_t signed_sample(uint32_t value, int bytes) {
  if (bytes == 1) return value & 0xFF;
  return bytes == 2 ? static_cast<int16_t>(value) : static_cast<int32_t>(value);
}

// Unpacks Rice-coded samples. The packed bytes hold the first sample, then blocks with the difference of each sample
// from the one before. Each block first tells how many low bits of its differences are stored as they are.
bool unpack_rice(const TileFormat& format, std::span<const uint8_t> packed, std::span<double> out) {
  const int size = format.rice_bytes;
  if (size != 1 && size != 2 && size != 4) return false;
  const int code_bits = size == 1 ? 3 : size == 2 ? 4 : 5, plain = size == 1 ? 6 : size == 2 ? 14 : 25;
  BitReader in(packed);
  uint32_t last = in.take(8 * size);
  for (size_t at = 0; at < out.size();) {
    const int low_bits = static_cast<int>(in.take(code_bits)) - 1;
    const size_t end = std::min(out.size(), at + static_cast<size_t>(format.rice_block));
    for (; at < end && in.ok(); ++at) {
      uint32_t difference = 0;
      if (low_bits == plain) {
        difference = in.take(8 * size);
      } else if (low_bits >= 0) {
        difference = in.zeros() << low_bits;
        difference |= in.take(low_bits);
      }
      last += difference & 1 ? ~(difference >> 1) : difference >> 1;
      out[at] = static_cast<double>(signed_sample(last, size));
    }
    if (!in.ok()) return false;
  }
  return true;
}

bool unpack_gzip(const TileFormat& format, std::span<const uint8_t> packed, std::span<double> out) {
  const size_t size = format.scaled ? 4 : static_cast<size_t>(std::abs(format.bitpix)) / 8, count = out.size();
  std::vector<uint8_t> bytes(size * count);
  z_stream stream{};
  if (packed.size() > UINT32_MAX || bytes.size() > UINT32_MAX || inflateInit2(&stream, 16 + 15) != Z_OK) return false;
  stream.next_in = const_cast<Bytef*>(packed.data());
  stream.avail_in = static_cast<uInt>(packed.size());
  stream.next_out = bytes.data();
  stream.avail_out = static_cast<uInt>(bytes.size());
  const int code = inflate(&stream, Z_FINISH);
  inflateEnd(&stream);
  if (code != Z_STREAM_END || stream.avail_out != 0) return false;
  // With GzipShuffled, the inflated data has the first bytes of all samples, then all second bytes, and so on.
  if (format.packing == TilePacking::GzipShuffled) {
    std::vector<uint8_t> joined(bytes.size());
    for (size_t b = 0; b < size; ++b) {
      for (size_t i = 0; i < count; ++i) joined[size * i + b] = bytes[count * b + i];
    }
    bytes.swap(joined);
  }
  platform::ByteReader in(bytes, true);
  for (double& value : out) {
    if (format.scaled || format.bitpix == 32)
      value = in.i32();
    else if (format.bitpix == 8)
      value = in.u8();
    else if (format.bitpix == 16)
      value = in.i16();
    else if (format.bitpix == -32)
      value = static_cast<double>(in.f32());
    else
      value = in.f64();
  }
  return in.ok();
}

std::vector<uint8_t> pack_rice(const TileFormat& format, std::span<const int> samples) {
  const int size = format.rice_bytes, code_bits = size == 1 ? 3 : 4, plain = size == 1 ? 6 : 14;
  const uint32_t mask = size == 1 ? 0xFF : 0xFFFF;
  BitWriter out;
  out.put(static_cast<uint32_t>(samples[0]) & mask, 8 * size);
  int last = samples[0];
  std::vector<uint32_t> block;
  for (size_t at = 0; at < samples.size();) {
    block.clear();
    uint64_t sum = 0;
    for (; at < samples.size() && block.size() < static_cast<size_t>(format.rice_block); ++at) {
      // Differences wrap around like the samples themselves. Small differences of either sign become small numbers.
      const int difference =
          size == 1 ? static_cast<int8_t>(samples[at] - last) : static_cast<int16_t>(samples[at] - last);
      last = samples[at];
      block.push_back(static_cast<uint32_t>(difference < 0 ? ~(difference * 2) : difference * 2));
      sum += block.back();
    }
    // Number of low bits that are stored unchanged from each value. It is the number of bits that half of the mean
    // value needs.
    const int low_bits = std::bit_width(sum / 2 / block.size());
    if (sum == 0) {
      out.put(0, code_bits);
    } else if (low_bits >= plain) {
      out.put(static_cast<uint32_t>(plain) + 1, code_bits);
      for (const uint32_t value : block) out.put(value, 8 * size);
    } else {
      out.put(static_cast<uint32_t>(low_bits) + 1, code_bits);
      for (const uint32_t value : block) {
        for (uint32_t zeros = value >> low_bits; zeros > 0;) {
          const int some = static_cast<int>(std::min(zeros, 32u));
          out.put(0, some);
          zeros -= static_cast<uint32_t>(some);
        }
        out.put(1, 1);
        out.put(value & ((1u << low_bits) - 1), low_bits);
      }
    }
  }
  return out.take();
}

std::vector<uint8_t> pack_gzip(const TileFormat& format, std::span<const int> samples) {
  platform::ByteWriter bytes(true);
  for (const int sample : samples) {
    if (format.bitpix == 8)
      bytes.u8(static_cast<uint8_t>(sample));
    else if (format.bitpix == 16)
      bytes.i16(static_cast<int16_t>(sample));
    else
      bytes.i32(sample);
  }
  z_stream stream{};
  if (deflateInit2(&stream, 5, Z_DEFLATED, 16 + 15, 8, Z_DEFAULT_STRATEGY) != Z_OK) return {};
  std::vector<uint8_t> out(deflateBound(&stream, static_cast<uLong>(bytes.size())));
  stream.next_in = const_cast<Bytef*>(bytes.data().data());
  stream.avail_in = static_cast<uInt>(bytes.size());
  stream.next_out = out.data();
  stream.avail_out = static_cast<uInt>(out.size());
  const int code = deflate(&stream, Z_FINISH);
  out.resize(stream.total_out);
  deflateEnd(&stream);
  return code == Z_STREAM_END ? out : std::vector<uint8_t>();
}

// Packs the samples with fits_hcompress. That function writes at most 34 bits for each sample (33 planes of one bit and
// a sign), and the buffer has room for more.
std::vector<uint8_t> pack_hcompress(std::span<const int> samples, int width, int height) {
  std::vector<int> work(samples.begin(), samples.end());  // the library's transform changes this copy
  const size_t places = (static_cast<size_t>(width) + 2) * (static_cast<size_t>(height) + 2);
  std::vector<uint8_t> out(5 * places + 1024);
  long size = static_cast<long>(out.size());
  int status = 0;
  fits_hcompress(work.data(), width, height, 0, reinterpret_cast<char*>(out.data()), &size, &status);
  if (status) return {};
  out.resize(static_cast<size_t>(size));
  return out;
}

}  // namespace

bool unpack_tile(const TileFormat& format, std::span<const uint8_t> packed, int width, int height,
                 std::span<double> out) {
  switch (format.packing) {
    case TilePacking::Rice:
      return unpack_rice(format, packed, out);
    case TilePacking::Hcompress:
      return unpack_hcompress(packed, height, width, out);
    default:
      return unpack_gzip(format, packed, out);
  }
}

std::vector<uint8_t> pack_tile(const TileFormat& format, std::span<const int> samples, int width, int height) {
  switch (format.packing) {
    case TilePacking::Rice:
      return pack_rice(format, samples);
    case TilePacking::Hcompress:
      return pack_hcompress(samples, width, height);
    default:
      return pack_gzip(format, samples);
  }
}

}  // namespace morvessa
