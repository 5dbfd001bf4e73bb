// The correction image of a dark field.
#pragma once
#include <cstdint>
#include <cstdlib>
#include <memory>

struct FreeBlock {
  void operator()(void* p) const { free(p); }
};
using DarkImage = std::unique_ptr<uint8_t[], FreeBlock>;  // has width x height x 3 bytes
