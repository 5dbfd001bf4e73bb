// When a picture was exposed, and for how long. Each picture has its own Light; a member that is 0 is unknown.
#pragma once
#include <chrono>

struct Light {
  // When the exposure began, by the user's clock; for a stack, the start of its first frame.
  std::chrono::system_clock::time_point began;
  // For a stack, this is the exposure of all frames together if the frames were added up, or that of a single frame if
  // their mean was taken.
  std::chrono::microseconds exposure{0};
  int gain = 0;  // in percent; 0 for a stack of frames with different gains
};
