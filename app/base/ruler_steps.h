// Distances of the ticks on rulers, grids and scale bars.
#pragma once

struct RulerStep {
  double step = 1;   // is 1, 2 or 5 times a power of ten
  int exponent = 0;  // neighbouring ticks are step * 10^exponent units apart
};
// Returns the largest step that takes at most 180 pixels on the screen, or c times as many if c > 1. The step is in a
// unit of which `factor` make one metre. The picture has `calibration` pixels per metre, and `a` pixels of the screen
// show `b` pixels of the picture.
RulerStep ruler_tick_step(double factor, double calibration, double a, double b, int c);
int ruler_pixel_step(int num, int den);  // returns how many image pixels lie between two ticks at this zoom
