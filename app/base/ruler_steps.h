// Distances of the ticks on rulers, grids and scale bars.
#pragma once

struct RulerStep {
  double step = 1;   // 1, 2 or 5 times a power of ten
  int exponent = 0;  // the step counts units of ten to this power
};
// A step about 180 pixels wide, in a unit of which `factor` make a metre, with `calibration` pixels per metre at a zoom
// of a : b; c > 1 takes c times as much.
RulerStep ruler_tick_step(double factor, double calibration, double a, double b, int c);
int ruler_pixel_step(int num, int den);  // image pixels between two ticks at this zoom
