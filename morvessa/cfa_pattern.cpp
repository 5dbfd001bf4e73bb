#include "morvessa/morvessa.h"

namespace {

// A fourcc names the colours of 2 x 2 samples: its letter 2 * (x & 1) + (y & 1), counted from 0, is the colour of
// sample x in row y. Row 0 of a raw frame is the picture's bottom row. Files instead name the colours of the 2 x 2
// samples in the picture's top left corner.
constexpr struct {
  uint32_t fourcc;
  const char *even, *odd;  // these four colours as files have them, for a picture of even and of odd height
} kPatterns[] = {
    {make_fourcc('G', 'B', 'R', 'G'), "BGGR", "GRBG"},
    {make_fourcc('R', 'G', 'G', 'B'), "GBRG", "RGGB"},
    {make_fourcc('B', 'G', 'G', 'R'), "GRBG", "BGGR"},
    {make_fourcc('G', 'R', 'B', 'G'), "RGGB", "GBRG"},
};

}  // namespace

std::string_view cfa_pattern(uint32_t fourcc, int height) {
  for (const auto& row : kPatterns) {
    if (row.fourcc == fourcc) return height % 2 ? row.odd : row.even;
  }
  return {};
}

uint32_t cfa_fourcc(std::string_view pattern, int height) {
  for (const auto& row : kPatterns) {
    if (pattern == (height % 2 ? row.odd : row.even)) return row.fourcc;
  }
  return 0;
}
