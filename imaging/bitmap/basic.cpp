// What stands under "Helpers" in engine.h.
#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/luminance.h"
#include "imaging/bitmap/pixels.h"
#include "platform/math.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

ROW_FUNCTION void luminance_row(const uint8_t* bgr, int width, uint8_t* levels) {
  for (int x = 0; x < width; ++x) levels[x] = static_cast<uint8_t>(luminance(bgr + 3 * x));
}

ROW_FUNCTION void join_row(const uint8_t* high, const uint8_t* low, int count, uint16_t* samples) {
  for (int i = 0; i < count; ++i) samples[i] = static_cast<uint16_t>(high[i] << 8 | low[i]);
}

ROW_FUNCTION void split_row(const uint16_t* samples, int count, uint8_t* __restrict high, uint8_t* __restrict low) {
  for (int i = 0; i < count; ++i) {
    high[i] = static_cast<uint8_t>(samples[i] >> 8);
    low[i] = static_cast<uint8_t>(samples[i]);
  }
}

ROW_FUNCTION void join_row(const uint8_t* a, const uint8_t* b, const uint8_t* c, const uint8_t* d, int count,
                           uint32_t* samples) {
  for (int i = 0; i < count; ++i) samples[i] = uint32_t{a[i]} << 24 | uint32_t{b[i]} << 16 | uint32_t{c[i]} << 8 | d[i];
}

ROW_FUNCTION void split_row(const uint32_t* samples, int count, int shift, uint8_t* __restrict bytes) {
  for (int i = 0; i < count; ++i) bytes[i] = static_cast<uint8_t>(samples[i] >> shift);
}

bool is_component(DibChannel channel) {
  return channel >= kDibRed && channel <= kDibBlue;
}
int offset_of(DibChannel channel) {
  return kDibBlue - channel;
}  // in blue, green, red

// A 24-bit image as 8 bits: reduce(bgr, width, levels) makes a row.
template <class F>
Result reduce_to_8(PackedDib& image, const F& reduce) {
  const DibView in = image.view();
  PackedDib result = PackedDib::create(in.width, in.height, 8);
  if (!result) return Result::NoMemory;
  const DibEdit out = result.edit();
  platform::for_rows(in.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) reduce(in.row(y), in.width, out.row(y));
  });
  result.set_resolution(image.resolution());
  image = std::move(result);
  return Result::Done;
}

// Of samples with 16 bits, which stay so deep.
Result deep_to_gray(PackedDib& image) {
  const PackedDib low = image.low_bits();
  const DibView upper = image.view(), lower = low.view();
  PackedDib grey = PackedDib::create(upper.width, upper.height, 8), rest = grey;
  const DibEdit to = grey.edit(), to_rest = rest.edit();
  if (!to.rows || !to_rest.rows) return Result::NoMemory;
  platform::for_rows(upper.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      const uint8_t *high = upper.row(y), *below = lower.row(y);
      for (int x = 0; x < upper.width; ++x, high += 3, below += 3) {
        const int sample = luminance(high[0] << 8 | below[0], high[1] << 8 | below[1], high[2] << 8 | below[2]);
        to.row(y)[x] = static_cast<uint8_t>(sample >> 8);
        to_rest.row(y)[x] = static_cast<uint8_t>(sample);
      }
    }
  });
  grey.set_resolution(image.resolution());
  grey.set_level_scale(image.level_scale());
  grey.set_low_bits(std::move(rest));
  image = std::move(grey);
  return Result::Done;
}

}  // namespace

int dib_palette_size(const PackedDib& image) {
  return 4 * image.view().colours;
}

int dib_is_color(const PackedDib& image) {
  const int depth = depth_of(image);
  if (depth == 0 || depth == 24) return depth == 24;
  const DibView view = image.view();
  for (int i = 0; i < view.colours; ++i) {
    const uint8_t* entry = view.table + 4 * i;
    if (entry[0] != entry[1] || entry[1] != entry[2]) return 1;
  }
  return 0;
}

bool is_grey8_dib(const PackedDib& image) {
  return depth_of(image) == 8 && !dib_is_color(image);
}

Result dib_to_levels(PackedDib& image) {
  const int depth = depth_of(image);
  if (depth == 0) return Result::Failed;
  if (depth == 24) return Result::Unchanged;
  if (dib_is_color(image)) return dib_set_bit_count(image, 24);
  const DibView in = image.view();
  PackedDib levels = PackedDib::create(in.width, in.height, 8);  // its table is a ramp
  if (!levels) return Result::NoMemory;
  const DibEdit out = levels.edit();
  if (depth == 8 && memcmp(in.table, out.table, 4 * 256) == 0) return Result::Unchanged;
  platform::for_rows(in.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      uint8_t* const row = out.row(y);
      unpack_row(in.row(y), 0, in.width, depth, row);
      for (int x = 0; x < in.width; ++x) row[x] = in.table[4 * row[x]];
    }
  });
  levels.set_resolution(image.resolution());
  levels.set_level_scale(image.level_scale());
  image = std::move(levels);
  return Result::Done;
}

bool dib_has_floats(const PackedDib& image) {
  const PackedDib last = image.low_bits().low_bits().low_bits();
  return last && !last.low_bits();
}

PackedDib dib_join_samples(const PackedDib& image) {
  const bool floats = dib_has_floats(image);
  const PackedDib second = image.low_bits(), third = second.low_bits(), fourth = third.low_bits();
  const DibView a = image.view(), b = second.view(), c = third.view(), d = fourth.view();
  const auto count = static_cast<int>(a.stride);
  PackedDib samples = PackedDib::create_raw(floats ? 2 * count : count, a.height, 16, 1);
  const DibEdit out = samples.edit();
  platform::for_rows(out.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      if (floats)
        join_row(a.row(y), b.row(y), c.row(y), d.row(y), count, reinterpret_cast<uint32_t*>(out.row(y)));
      else
        join_row(a.row(y), b.row(y), count, reinterpret_cast<uint16_t*>(out.row(y)));
    }
  });
  return samples;
}

Result dib_split_samples(const PackedDib& samples, PackedDib& image) {
  const DibView in = samples.view();
  const auto count = static_cast<int>(image.view().stride);
  std::vector<PackedDib> bytes(in.width == count ? 2 : 4);
  std::vector<DibEdit> to;
  for (PackedDib& part : bytes) {
    part = PackedDib::create_like(image, image.width(), image.height());
    to.push_back(part.edit());
    if (!to.back().rows) return Result::NoMemory;
  }
  platform::for_rows(in.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      if (to.size() == 2) split_row(reinterpret_cast<const uint16_t*>(in.row(y)), count, to[0].row(y), to[1].row(y));
      for (int shift = 24; to.size() == 4 && shift >= 0; shift -= 8)
        split_row(reinterpret_cast<const uint32_t*>(in.row(y)), count, shift,
                  to[static_cast<size_t>(3 - shift / 8)].row(y));
    }
  });
  for (size_t i = bytes.size() - 1; i > 0; --i) bytes[i - 1].set_low_bits(std::move(bytes[i]));
  bytes[0].set_level_scale(image.level_scale());
  image = std::move(bytes[0]);
  return Result::Done;
}

LevelScale dib_common_scale(std::span<const LevelScale> scales) {
  LevelScale all;
  for (const LevelScale& own : scales) {
    if (!own) return {};
    const auto [least, most] = std::minmax(own.black, own.white);
    all = all ? LevelScale{std::min(all.black, least), std::max(all.white, most)} : LevelScale{least, most};
  }
  return all && scales[0].black > scales[0].white ? LevelScale{all.white, all.black} : all;  // no negative
}

Result dib_to_scale(PackedDib& image, const LevelScale& scale) {
  const LevelScale own = image.level_scale();
  if (!own || !scale || own == scale) return Result::Unchanged;
  if (const Result made = dib_to_levels(image); !succeeded(made)) return made;
  ByteTable table;
  for (int i = 0; i < 256; ++i) table[static_cast<size_t>(i)] = to_byte(round_int(scale.level(own.count(i))));
  const Result changed = map_bytes(image, table);
  if (changed == Result::Done) image.set_level_scale(scale);
  return changed;
}

Result dib_set_palette(PackedDib& image, std::span<const uint8_t> table) {
  const size_t size = static_cast<size_t>(dib_palette_size(image));
  if (size == 0 || table.size() < size || dib_is_color(image)) return Result::Failed;
  const DibEdit edit = image.edit();
  if (!edit.rows) return Result::NoMemory;
  memcpy(edit.table, table.data(), size);
  for (size_t i = 3; i < size; i += 4) edit.table[i] = 0;
  return Result::Done;
}

int dib_histogram(const PackedDib& image, std::array<int32_t, 256>& counts, DibChannel channel) {
  counts.fill(0);
  const int depth = depth_of(image);
  if (depth == 0) return 0;
  const DibView view = image.view();
  if (is_component(channel)) {
    const Counts found = count_colours(image)[static_cast<size_t>(offset_of(channel))];
    for (size_t i = 0; i < 256; ++i) counts[i] = static_cast<int32_t>(found[i]);
  } else if (channel == kDibLuminance && depth != 24) {
    const Counts indexes = count_indexes(view);
    for (int i = 0; i < view.table_size(); ++i)
      counts[static_cast<size_t>(luminance(view.table + 4 * i))] +=
          static_cast<int32_t>(indexes[static_cast<size_t>(i)]);
  } else if (channel == kDibLuminance) {
    PackedDib grey = image;
    if (dib_to_gray(grey) != Result::Done) return 0;
    const Counts levels = count_indexes(grey.view());
    for (size_t i = 0; i < 256; ++i) counts[i] = static_cast<int32_t>(levels[i]);
  }
  return 1;
}

PackedDib dib_copy_rect(const PackedDib& image, int x, int y, int width, int height) {
  const int depth = depth_of(image);
  if (depth == 0 || x < 0 || y < 0 || width < 1 || height < 1 || width > image.width() - x ||
      height > image.height() - y)
    return {};
  PackedDib copy = PackedDib::create_like(image, width, height);
  if (!copy) return {};
  const DibView in = image.view();
  const DibEdit out = copy.edit();
  const int lowest = in.height - y - height;
  platform::for_rows(height, [&](int first, int last) {
    std::vector<uint8_t> indexes(depth < 8 ? static_cast<size_t>(width) : 0);
    for (int row = first; row < last; ++row) {
      const uint8_t* from = in.row(lowest + row);
      const size_t pixel = static_cast<size_t>(depth / 8);
      if (depth >= 8) {
        memcpy(out.row(row), from + pixel * static_cast<size_t>(x), pixel * static_cast<size_t>(width));
      } else {
        unpack_row(from, x, width, depth, indexes.data());
        pack_row(indexes.data(), width, depth, out.row(row));
      }
    }
  });
  copy.set_level_scale(image.level_scale());
  if (const PackedDib low = image.low_bits()) copy.set_low_bits(dib_copy_rect(low, x, y, width, height));
  return copy;
}

Result dib_flip_horizontal(PackedDib& image) {
  const int depth = depth_of(image);
  if (depth == 0) return Result::Failed;
  const LevelScale levels = image.level_scale();
  PackedDib low = image.low_bits();
  if (low && dib_flip_horizontal(low) != Result::Done) return Result::NoMemory;
  const DibEdit edit = image.edit();
  if (!edit.rows) return Result::NoMemory;
  platform::for_rows(edit.height, [&](int first, int last) {
    std::vector<uint8_t> indexes(depth < 8 ? static_cast<size_t>(edit.width) : 0);
    for (int y = first; y < last; ++y) {
      uint8_t* row = edit.row(y);
      if (depth == 24) {
        for (uint8_t *left = row, *right = row + 3 * (edit.width - 1); left < right; left += 3, right -= 3)
          std::swap_ranges(left, left + 3, right);
      } else if (depth == 8) {
        std::reverse(row, row + edit.width);
      } else {
        unpack_row(row, 0, edit.width, depth, indexes.data());
        std::reverse(indexes.begin(), indexes.end());
        pack_row(indexes.data(), edit.width, depth, row);
      }
    }
  });
  image.set_level_scale(levels);
  image.set_low_bits(std::move(low));
  return Result::Done;
}

Result dib_flip_vertical(PackedDib& image) {
  if (depth_of(image) == 0) return Result::Failed;
  const LevelScale levels = image.level_scale();
  PackedDib low = image.low_bits();
  if (low && dib_flip_vertical(low) != Result::Done) return Result::NoMemory;
  const DibEdit edit = image.edit();
  if (!edit.rows) return Result::NoMemory;
  platform::for_rows(edit.height / 2, [&](int first, int last) {
    for (int y = first; y < last; ++y)
      std::swap_ranges(edit.row(y), edit.row(y) + edit.stride, edit.row(edit.height - 1 - y));
  });
  image.set_level_scale(levels);
  image.set_low_bits(std::move(low));
  return Result::Done;
}

Result dib_invert(PackedDib& image) {
  ByteTable table;
  for (int i = 0; i < 256; ++i) table[static_cast<size_t>(i)] = static_cast<uint8_t>(255 - i);
  return map_values(image, table);
}

Result dib_to_gray(PackedDib& image) {
  if (image.bits() == 24 && image.low_bits()) return deep_to_gray(image);
  if (depth_of(image) == 24) return reduce_to_8(image, luminance_row);
  return change_colours(image, [](uint8_t* bgr) { memset(bgr, luminance(bgr), 3); });
}

Result dib_filter_color(PackedDib& image, DibChannel channel) {
  if (!is_component(channel)) return Result::Failed;
  return change_colours(image, [at = offset_of(channel)](uint8_t* bgr) { bgr[at] = 0; });
}

Result dib_extract_channel(PackedDib& image, DibChannel channel) {
  if (!is_component(channel)) return Result::Failed;
  const int at = offset_of(channel);
  if (depth_of(image) == 24) {
    const Result reduced = reduce_to_8(image, [at](const uint8_t* bgr, int width, uint8_t* levels) {
      for (int x = 0; x < width; ++x) levels[x] = bgr[3 * x + at];
    });
    if (reduced != Result::Done) return reduced;
  }
  return change_colours(image, [at](uint8_t* bgr) {
    for (int c = 0; c < 3; ++c)
      if (c != at) bgr[c] = 0;
  });
}
