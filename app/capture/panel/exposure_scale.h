// Exposure times on a slider, and as texts. Microseconds throughout.
#pragma once
#include <QString>
#include <cstdint>

namespace panel {

// The time grows with the cube of the slider's position, so short times are as easy to set as long ones. The ends of
// the slider are exactly the shortest and the longest time.
struct SliderRange {
  int low, high;
};
SliderRange exposure_slider_range(uint32_t minimum, uint32_t maximum);
int exposure_slider_position(uint32_t time, uint32_t minimum, uint32_t maximum);
uint32_t exposure_slider_time(int position, uint32_t minimum, uint32_t maximum);

// "16.667ms", "2m30s250ms": up to a minute in milliseconds alone.
QString format_exposure_short(uint32_t time);
// "2m30s250.000ms": with all its zeros, so that no shorter time has a wider text.
QString format_exposure_long(uint32_t time);

}  // namespace panel
