// Converts exposure times to slider positions and texts. All times are in microseconds.
#pragma once
#include <QString>
#include <cstdint>

namespace panel {

// The lowest and the highest position of an exposure slider. The time grows with the cube of the position, so that
// short times are as easy to set as long ones. The ends of the slider are exactly the shortest and the longest time.
struct SliderRange {
  int low, high;
};
SliderRange exposure_slider_range(uint32_t minimum, uint32_t maximum);
int exposure_slider_position(uint32_t time, uint32_t minimum, uint32_t maximum);
uint32_t exposure_slider_time(int position, uint32_t minimum, uint32_t maximum);

// Returns a text such as "16.667ms" or "2m30s250ms". Times up to a minute are in milliseconds alone.
QString format_exposure_short(uint32_t time);
// Returns a text such as "2m05s007.000ms". The numbers after the first are padded with zeros, so that the text of a
// shorter time is never wider.
QString format_exposure_long(uint32_t time);

}  // namespace panel
