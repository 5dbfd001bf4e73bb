// The ticks along one axis of a picture. The rulers and the grid use the same ticks, also the grid in captured frames.
#pragma once
#include <QString>
#include <cstdint>

#include "app/base/new_image.h"

class TickScale {
 public:
  static constexpr int kLabelled = 10;  // every tenth tick has a number, and a grid line

  // `calibration` is the number of pixels per metre, `factor` the number of length units per metre. If either is 0, the
  // scale counts pixels.
  TickScale(double calibration, double factor, Zoom);

  bool calibrated() const { return unit_px_ > 0; }
  // Returns the tick's distance from the picture's edge, in view pixels.
  int position(int64_t tick) const { return position(tick, zoom_); }
  int position(int64_t tick, Zoom other) const;  // returns the position that the tick would have at another zoom
  int64_t first_from(int position) const;  // returns the first tick at this position or after it, never a negative one
  double value(int64_t tick) const;
  QString label(int64_t tick) const;  // returns value(tick) as text, without trailing zeros

 private:
  Zoom zoom_;
  double unit_px_ = 0;  // how many pixels of the picture one length unit takes, or 0 for a scale in pixels
  int step_ = 1;        // distance between two ticks, in pixels or, if calibrated(), in 10^exponent_ length units
  int exponent_ = 0;
};

// Returns how many of the current length unit make one metre, or 0 if the rulers count pixels, as in astronomy mode.
double ruler_unit_factor();
