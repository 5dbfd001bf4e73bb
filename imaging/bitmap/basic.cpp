// The functions under "Helpers" in engine.h.
#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/luminance.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

ROW_FUNCTION void luminance_row(const uint8_t* bgr, int width, uint8_t* levels) {
  for (int x = 0; x < width; ++x) levels[x] = static_cast<uint8_t>(luminance(bgr + 3 * x));
}

bool is_component(DibChannel channel) {
  return channel >= kDibRed && channel <= kDibBlue;
}
// Returns the place of a channel in a pixel, whose bytes are blue, green and red.
int offset_of(DibChannel channel) {
  return kDibBlue - channel;
}

// Turns an image of 24 bits into one of 8 bits. reduce(bgr, width, levels) makes one row of the new image.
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
  // A new image of 8 bits has a table that rises from 0 to 255.
  PackedDib levels = PackedDib::create(in.width, in.height, 8);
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
  image = std::move(levels);
  return Result::Done;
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
  return copy;
}

Result dib_flip_horizontal(PackedDib& image) {
  const int depth = depth_of(image);
  if (depth == 0) return Result::Failed;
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
  return Result::Done;
}

Result dib_flip_vertical(PackedDib& image) {
  if (depth_of(image) == 0) return Result::Failed;
  const DibEdit edit = image.edit();
  if (!edit.rows) return Result::NoMemory;
  platform::for_rows(edit.height / 2, [&](int first, int last) {
    for (int y = first; y < last; ++y)
      std::swap_ranges(edit.row(y), edit.row(y) + edit.stride, edit.row(edit.height - 1 - y));
  });
  return Result::Done;
}

Result dib_invert(PackedDib& image) {
  ByteTable table;
  for (int i = 0; i < 256; ++i) table[static_cast<size_t>(i)] = static_cast<uint8_t>(255 - i);
  return map_values(image, table);
}

Result dib_to_gray(PackedDib& image) {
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
