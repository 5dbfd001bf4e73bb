// When and how long a picture was exposed, and how it looks; it goes with the picture. 0 or nothing: not known.
#pragma once
#include <chrono>
#include <cstdint>

struct Light {
  std::chrono::system_clock::time_point began;  // by the user's clock; of a stack: its first frame
  std::chrono::microseconds exposure{0};        // of a sum: all frames together; of a mean: each of them
  int gain = 0;                                 // percent; of a stack: if all frames have the same
  uint32_t look = 0;                            // the same for frames that the user wants to be alike
  bool toned = false;                           // samples follow tone, levels or a curve, not light alone
  int frames = 0;                               // of a stack
  bool sum = false;                             // the stack is the sum of its frames, not their mean
};
