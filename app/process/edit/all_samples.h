// Blurs, sizes and the like on pictures that have more than lies between black and white.
#pragma once
#include "platform/change.h"

// For a change that leaves a flat picture as it is: then its numbers don't depend on the range that is shown. With own
// samples it is made on those that most are like, for which 16 bits are finest, and once more on all. What is made of
// no number is none.
Change on_all_samples(const Change&);
