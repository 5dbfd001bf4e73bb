// The result of a function that changes an image, and the type of all such functions.
#pragma once
#include <functional>

#include "platform/packed_dib.h"

// If a function returns anything but Done, the image is as before.
enum class [[nodiscard]] Result{
    Done,
    Unchanged,  // there was nothing to do
    NoMemory,
    Failed,   // the function can't change this image, or not with these values
    Stopped,  // the work was cancelled
};
constexpr bool succeeded(Result result) {
  return result == Result::Done || result == Result::Unchanged;
}

using Change = std::function<Result(PackedDib&)>;
