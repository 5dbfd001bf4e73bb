// The memory of a correction image, which shows what a sensor delivers without light. It is subtracted from later
// frames.
#pragma once
#include <cstdint>
#include <cstdlib>
#include <memory>

struct FreeBlock {
  void operator()(void* p) const { free(p); }
};
using DarkImage = std::unique_ptr<uint8_t[], FreeBlock>;  // has width x height x 3 bytes
