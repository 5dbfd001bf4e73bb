// For changes that cost much for each pixel and look at nothing but its colour.
#pragma once
#include "platform/change.h"

// The same result as change(image), but each colour of a large 24-bit picture is worked out only once: photographs have
// about ten times more pixels than colours. `change` gets an image of them, and the original where that gains nothing.
Result change_by_colour(PackedDib& image, const Change& change);
