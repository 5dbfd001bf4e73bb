// Every longer piece of work with OpenCV runs through here.
#pragma once
#include <atomic>
#include <functional>

// 0: done, -1: an error or cancelled, -2: no memory; f may throw any of the standard exceptions or OpenCV's.
//
// Matrices are asked for before they are taken: one that the machine has no memory for is refused, where the system
// would grant it and later end the program. With `cancel`, the next matrix that OpenCV wants on this thread after the
// flag was set stops the work, wherever it is.
int run_opencv(const std::function<void()>& f, const std::atomic<bool>* cancel = nullptr);

// For loops that ask OpenCV for nothing: throws once the flag given to run_opencv is set. That thread only.
void stop_if_cancelled();
