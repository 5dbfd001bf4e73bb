// Tables for isp_put_linear. Some cameras start with one of them. Each table is a line with bends at a few points.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

using ToneCurve = std::array<uint8_t, 256>;

struct Knot {
  int in, out;
};
constexpr ToneCurve tone_curve(std::initializer_list<Knot> knots) {
  ToneCurve curve{};
  const Knot* from = knots.begin();
  for (const Knot* to = from + 1; to != knots.end(); from = to++)
    for (int i = from->in; i <= to->in; i++)
      curve[static_cast<size_t>(i)] =
          static_cast<uint8_t>(from->out + (to->out - from->out) * (i - from->in) / (to->in - from->in));
  return curve;
}

inline constexpr ToneCurve kTone0M3 =
    tone_curve({{0, 0}, {12, 0}, {32, 18}, {64, 55}, {128, 121}, {192, 189}, {224, 224}, {255, 255}});
inline constexpr ToneCurve kTone1M3 =
    tone_curve({{0, 0}, {9, 5}, {32, 30}, {64, 64}, {128, 127}, {192, 188}, {224, 224}, {255, 255}});
inline constexpr ToneCurve kTone3M1 =  // also serves the sensor of 1.9 megapixels
    tone_curve({{0, 0},
                {1, 0},
                {2, 1},
                {4, 2},
                {8, 6},
                {10, 9},
                {16, 15},
                {32, 33},
                {64, 67},
                {128, 132},
                {192, 192},
                {224, 224},
                {255, 255}});
inline constexpr ToneCurve kTone5M0 =  // also serves the sensor of 4.9 megapixels
    tone_curve({{0, 0},
                {1, 0},
                {2, 1},
                {4, 2},
                {8, 6},
                {10, 8},
                {16, 15},
                {32, 32},
                {64, 66},
                {128, 131},
                {192, 190},
                {224, 224},
                {255, 255}});
inline constexpr ToneCurve kTone8M0 =  // serves the sensors of 8 to 9.8 megapixels
    tone_curve({{0, 0},
                {2, 0},
                {4, 1},
                {8, 3},
                {10, 5},
                {16, 12},
                {32, 29},
                {64, 63},
                {128, 127},
                {192, 190},
                {224, 224},
                {255, 255}});
inline constexpr ToneCurve kTone13M5 =
    tone_curve({{0, 0}, {8, 0}, {10, 1}, {16, 3}, {32, 18}, {64, 54}, {128, 120}, {192, 187}, {224, 224}, {255, 255}});
inline constexpr ToneCurve kToneCcd = tone_curve({{0, 0}, {11, 0}, {255, 255}});  // for CCD cameras with USB 2
