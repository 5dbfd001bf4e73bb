// The colours along a measurement shape.
#pragma once
#include <vector>

#include "platform/types.h"

class CScopeView;

// Pixel by pixel along the selected line, polyline or polygon, as far as it lies in the image or the live frame. Each
// stretch ends before its last point. Empty without such a shape.
std::vector<ColorRef> SampleLineProfile(const CScopeView&);
