// Measures how bright a raw frame is inside a rectangle. The result is 0 to 255, or -1 if the rectangle lies outside
// the frame. The last column and the bottom row of a frame are never measured. The parameter `added` of
// average_intensity is the number of samples that will be added up for each pixel.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "camera/geometry.h"

std::optional<PictureRect> measured_area(const PictureRect&, int width, int height);

// Cameras that process colour themselves send sums of red, green and blue behind the samples: first those for the
// exposure, then those for the white balance.
enum class SumsOf { Exposure, WhiteBalance };
std::optional<std::array<int64_t, 3>> channel_sums(std::span<const uint8_t> sums, SumsOf);

// Returns the mean level in the rectangle, at most 255, or -1 if the rectangle isn't valid. depth is the depth of the
// sensor. If sums is not empty, it is used in place of the pixels. In the log this function is called
// GetAverageIntensityByte or GetAverageIntensityUshort.
int average_intensity(int width, int height, const PictureRect&, bool wide, int depth, const uint8_t* frame,
                      std::span<const uint8_t> sums, int added = 1);
int average_luma_packed422(int width, int height, const PictureRect&, const uint8_t* frame);
int average_plane8_boosted(int width, int height, const PictureRect&, const uint8_t* frame);
