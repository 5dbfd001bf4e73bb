// Steps that work on the finished picture, since they can't be done while the raw frame is rendered row by row.
#pragma once
#include <cstdint>
#include <vector>

#include "camlib/isp/isp.h"

struct IspTurn {
  bool flip_x = false, flip_y = false;  // flips come first
  int quarter = 0;  // comes after the flips: 90 or 270 degrees clockwise, as the user sees it; for 180, set both flips
  bool negative = false;
  int max = 255;  // greatest value of an element; `negative` turns 0 into this value
  bool any() const { return flip_x || flip_y || quarter || negative; }
};
// Copies a picture and turns the copy. A quarter turn swaps its width and height. The copy's row padding and the fourth
// elements of its pixels are not written.
void turn_picture(IspFormat, const uint8_t* from, int width, int height, const IspTurn&, uint8_t* to);

// Scales a picture from the size of the raw frame to that of the output: averages several columns into one, and
// interpolates missing rows.
void resample_to_output(IspFormat, const uint8_t* from, int from_width, int from_height, uint8_t* to, int width,
                        int height);
// Converts `levels`, which has one level for each pixel of the picture, into one level for each sample of the raw
// frame, whose size differs. Each sample gets the level of the pixel that is computed from it.
std::vector<uint8_t> levels_of_samples(const std::vector<uint8_t>& levels, int from_width, int from_height, int width,
                                       int height);
// Returns the part of the raw frame from which this part of the picture is made.
RawRect resampled_from(const RawRect& part, int from_width, int from_height, int width, int height);
