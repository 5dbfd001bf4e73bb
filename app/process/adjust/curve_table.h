// The table of a tone curve, made from its control points.
#pragma once
#include <array>
#include <cstdint>
#include <span>

#include "platform/types.h"

using CurveTable = std::array<int32_t, 256>;  // the output level of each input level

// A smooth curve through two or more points (x input, y output) of rising x; level beyond its ends. Points may lie a
// little outside 0..255, the table does not.
CurveTable BuildTable(std::span<const Point32> points);
