// The result of a function that changes an image, and the type of all such functions.
#pragma once
#include <functional>

#include "platform/packed_dib.h"

// Unless it is Done, the image is as before.
enum class [[nodiscard]] Result{
    Done,
    Unchanged,  // there was nothing to do
    NoMemory,
    Failed,   // not with this image or these values
    Stopped,  // called off
};
constexpr bool succeeded(Result result) {
  return result == Result::Done || result == Result::Unchanged;
}

using Change = std::function<Result(PackedDib&)>;
