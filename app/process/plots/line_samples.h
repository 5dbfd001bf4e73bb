// The colours along a measurement shape.
#pragma once
#include <vector>

#include "app/imagewin/dib_image.h"

class CScopeView;

struct LineProfile {
  std::vector<PixelLevels> samples;
  LevelScale scale = {};  // of their levels
  bool exact = false;     // they tell all bits of deeper samples
  bool own = false;       // and are the file's own numbers, with fractions
  double step = 1;        // pixels from one sample to the next, on average: more on a slanted line
  bool operator==(const LineProfile&) const = default;
};

// Pixel by pixel along the selected line, polyline or polygon, as far as it lies in the image or the live frame. Each
// stretch ends before its last point. Empty without such a shape.
LineProfile SampleLineProfile(const CScopeView&);
