// Lookup tables and matrices of the pipeline, made from settings alone. A table has 2^depth entries; they have 16 bits
// even if depth is 8.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

using IspTable = std::vector<uint16_t>;   // an empty table leaves everything as it is
using IspMatrix = std::array<double, 9>;  // its three rows make the new red, green and blue

// Returns a table that applies first, then second; either may be empty.
IspTable join_tables(const IspTable& first, const IspTable& second);

// ---- Raw samples

struct WbGains {
  std::array<int64_t, 3> gains;  // for red, green and blue: the camera's own gains times the user's
  bool active() const { return gains[0] != gains[1] || gains[1] != gains[2]; }
  int64_t smallest() const;
  std::array<uint16_t, 3> for_camera() const;  // returns gains that a camera can apply; 256 changes nothing
};
// Returns a table that multiplies the channel's samples by its gain, divided by the smallest gain. So the channel with
// the smallest gain stays as it is.
IspTable wb_table(int depth, const WbGains&, int channel);
IspTable black_table(int depth, int level);

// ---- Tone

IspTable tone_table(int depth, int contrast, int brightness, int gamma);
IspTable level_table(int depth, int low, int high);  // low must be below high
// Returns the curve that is used if the program has given none; depth is 8, 10, 12 or 14, and any other counts as 16.
const IspTable& default_curve(int depth);
// Copies the 2^depth entries of a caller's table, and limits them to 2^depth - 1.
template <class T>
void read_table(const T* table, int depth, IspTable& to) {
  const int max = (1 << depth) - 1;
  to.assign(table, table + max + 1);
  for (uint16_t& v : to) v = v > max ? static_cast<uint16_t>(max) : v;
}

// ---- Colour

bool neutral_hs(int hue, int saturation);
IspMatrix hs_matrix(int hue, int saturation);
// Returns one matrix that applies color and then hs, in units of 1/16384.
std::array<int32_t, 9> combined_matrix(const IspMatrix& hs, const IspMatrix& color);

// ---- Vignetting

// Returns the gains that even out vignetting. Element i is for pixels at a distance of i pixels from the middle of the
// frame, and the last element is for the corners.
std::vector<double> vignet_gains(int width, int height, double amount, double mid_point);

// ---- Colour temperature

std::array<double, 3> color_temp_to_rgb(double kelvin);  // returns relative linear values of red, green and blue
std::array<int32_t, 3> temp_tint_to_gains(int temperature, int tint);  // a gain of 256 changes nothing
// Returns false if the gains are out of range.
bool gains_to_temp_tint(const std::array<int32_t, 3>& gains, int* temperature, int* tint);
