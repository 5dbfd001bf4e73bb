// Every longer piece of work with OpenCV runs through here.
#pragma once
#include <atomic>
#include <functional>

#include "platform/change.h"

// Done, or why f did not come to its end; it may throw any of the standard exceptions or OpenCV's.
//
// A set flag stops f wherever it is inside OpenCV, within a fraction of a second: at the next matrix or parallel loop.
// A matrix that the machine has no memory for is refused, where the system would grant it and later end the program.
// OpenCV's loops share the threads of platform::for_rows, and so the limits of platform::Workers.
Result run_opencv(const std::function<void()>& f, const std::atomic<bool>* cancel = nullptr);

// For long loops of one's own inside f: throws once the flag is set.
void stop_if_cancelled();
