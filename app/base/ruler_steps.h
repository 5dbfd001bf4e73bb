// Distances of the ticks on rulers, grids and scale bars.
#pragma once

struct RulerStep {
  double step = 1;  // 1, 2 or 5; if ruler_tick_step gets c > 1, also 10, 20, 50, 100 and so on
  // Neighbouring ticks are step * 10^exponent units apart.
  int exponent = 0;
};
// Returns the largest step that takes at most 180 pixels on the screen, or c times as many if c > 1. The step is in a
// unit of which `factor` make one metre. The picture has `calibration` pixels per metre, and `a` pixels of the screen
// show `b` pixels of the picture.
RulerStep ruler_tick_step(double factor, double calibration, double a, double b, int c);
int ruler_pixel_step(int num, int den);  // returns how many image pixels lie between two ticks at this zoom
