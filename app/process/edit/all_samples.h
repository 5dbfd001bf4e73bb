// Blurs, sizes and the like on pictures that have more than lies between black and white.
#pragma once
#include "platform/change.h"

// For rotation, resizing, convolution and rank filters that leave a flat picture as it is: own samples are what is
// changed, and the picture shows the result with the black and white that it had. What is made of no number is none.
Change on_all_samples(const Change&);
