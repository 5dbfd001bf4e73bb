// Makes images for the engine's tests, and reads single pixels.
#pragma once
#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <vector>

#include "imaging/bitmap/engine.h"

namespace testing_dib {

struct Colour {
  int r = 0, g = 0, b = 0;
  bool operator==(const Colour&) const = default;
};
inline std::ostream& operator<<(std::ostream& out, Colour c) {
  return out << c.r << ' ' << c.g << ' ' << c.b;
}

// index_of and colour_of count y from the bottom row, which is stored first.
inline int index_of(const PackedDib& image, int x, int y) {
  const DibView v = image.view();
  const uint8_t* row = v.row(y);
  return v.bits == 1   ? row[x / 8] >> (7 - x % 8) & 1
         : v.bits == 4 ? (x % 2 ? row[x / 2] & 15 : row[x / 2] >> 4)
                       : row[x];
}
inline Colour colour_of(const PackedDib& image, int x, int y) {
  const DibView v = image.view();
  const uint8_t* p = v.bits == 24 ? v.row(y) + 3 * x : v.table + 4 * index_of(image, x, y);
  return {p[2], p[1], p[0]};
}

// Returns an image whose bytes are filled with a pattern. make24 and make_indexed then set the pixels, but leave the
// pattern in the padding of the rows. So tests notice a result that depends on the padding.
inline PackedDib empty(int width, int height, int bits) {
  PackedDib image = PackedDib::create(width, height, bits);
  const DibEdit edit = image.edit();
  for (size_t i = 0; i < edit.stride * static_cast<size_t>(height); ++i) edit.rows[i] = static_cast<uint8_t>(0xA5 + i);
  return image;
}
inline PackedDib make24(int width, int height, const std::function<Colour(int x, int y)>& colour) {
  PackedDib image = empty(width, height, 24);
  const DibEdit edit = image.edit();
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const Colour c = colour(x, y);
      uint8_t* p = edit.row(y) + 3 * x;
      p[0] = static_cast<uint8_t>(c.b), p[1] = static_cast<uint8_t>(c.g), p[2] = static_cast<uint8_t>(c.r);
    }
  }
  return image;
}
inline PackedDib make_indexed(int width, int height, int bits, const std::function<int(int x, int y)>& index) {
  PackedDib image = empty(width, height, bits);
  const DibEdit edit = image.edit();
  const int per_byte = 8 / bits, mask = (1 << bits) - 1;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      uint8_t& byte = edit.row(y)[x / per_byte];
      const int shift = (per_byte - 1 - x % per_byte) * bits;
      byte = static_cast<uint8_t>((byte & ~(mask << shift)) | (index(x, y) & mask) << shift);
    }
  }
  return image;
}
inline PackedDib random_image(int width, int height, int bits, unsigned seed = 1) {
  std::mt19937 random(seed);
  if (bits != 24) return make_indexed(width, height, bits, [&](int, int) { return static_cast<int>(random() >> 8); });
  return make24(width, height, [&](int, int) {
    const auto v = static_cast<int>(random() & 0xFFFFFF);
    return Colour{v >> 16, v >> 8 & 255, v & 255};
  });
}
inline void set_entry(PackedDib& image, int i, Colour c) {
  uint8_t* entry = image.edit().table + 4 * i;
  entry[0] = static_cast<uint8_t>(c.b), entry[1] = static_cast<uint8_t>(c.g), entry[2] = static_cast<uint8_t>(c.r);
}

// Returns the values of all pixels without padding, bottom row first: indexes, or blue, green, red.
inline std::vector<uint8_t> values_of(const PackedDib& image) {
  std::vector<uint8_t> values;
  for (int y = 0; y < image.height(); ++y)
    for (int x = 0; x < image.width(); ++x) {
      if (image.bits() != 24) {
        values.push_back(static_cast<uint8_t>(index_of(image, x, y)));
      } else {
        const Colour c = colour_of(image, x, y);
        for (const int v : {c.b, c.g, c.r}) values.push_back(static_cast<uint8_t>(v));
      }
    }
  return values;
}
inline std::vector<uint8_t> bytes_of(const PackedDib& image) {
  const auto block = image.block();
  return {block.begin(), block.end()};
}

inline uint32_t crc32(const std::vector<uint8_t>& bytes) {
  uint32_t crc = 0xFFFFFFFFu;
  for (const uint8_t b : bytes) {
    crc ^= b;
    for (int i = 0; i < 8; ++i) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320u : 0);
  }
  return ~crc;
}

}  // namespace testing_dib
