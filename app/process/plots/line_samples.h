// Reads the colours along a measurement shape.
#pragma once
#include <vector>

#include "platform/types.h"

class CScopeView;

// Returns the colours of the pixels along the selected line, polyline or polygon, as far as they lie in the image or
// the live frame. Each edge ends before its last point, where the next one begins. Returns nothing if there is no such
// shape.
std::vector<ColorRef> SampleLineProfile(const CScopeView&);
