// When and how long a picture was exposed. A picture carries this record with it; a value of 0 is unknown.
#pragma once
#include <chrono>

struct Light {
  // When the exposure began, by the user's clock; for a stack, the start of its first frame.
  std::chrono::system_clock::time_point began;
  // for a sum, the exposure of all frames together; for a mean, that of a single frame
  std::chrono::microseconds exposure{0};
  int gain = 0;  // in percent; for a stack, only if all its frames have the same gain
};
