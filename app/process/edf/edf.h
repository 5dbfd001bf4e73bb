// Extended depth of field: fuses a focus stack, 24-bit images of one size, into one image that is sharp everywhere.
// One call is one job, on the thread of its caller; a ui::Job passes its own `percent` and `cancel` on:
//
//   struct Fusion : ui::Job {
//     EdfCommand command; std::unique_ptr<EdfSource> source; EdfResult result;
//     void run() override { result = edf_run(command, *source, percent, cancel); }
//   };
#pragma once
#include <atomic>
#include <cstdint>

#include "app/process/edf/source.h"
#include "platform/packed_dib.h"

// How a job ended. The numbers are those that the main frame shows as messages.
enum EdfCode : int {
  kEdfDone = 0,
  kEdfFailed = -1,  // no image, or with method 2 none that could be laid over the reference
  kEdfNoMemory = -3,
  kEdfCancelled = -4,
  kEdfNotOpened = -8,  // index: the image
  kEdfOtherSize = -9,  // index: the image that differs from the first one
  kEdfNot24Bits = -10,
  kEdfTooMany = -11,  // index: the most that the method takes
};

inline constexpr int kEdfMaxImages = 512;       // methods 0 to 2
inline constexpr int kEdfMaxDepthImages = 256;  // method 3

// Tuning values by method; values outside a range count as its nearest end.
//
//     methods 0 and 1                        method 2                          method 3
// 0   Brightness: gain in percent, 10..240   AutoRef: 1 chooses the reference  Depthmap: recovery, 1..5
// 1   Foreground: weight of detail, 10..240  -                                 Islands: removal, 1..9
// 2   Background: weight of the base, 10..240                                  Lowpass, 100..400
// 3   -                                      -                                 Highpass, 600..900
// 4   -                                      -                                 Contrast, 1..9
// 5   most that images are turned against each other, in tenths of a degree, 1..100 (alignment 2)
struct EdfOptions {
  int32_t v[6] = {};
};

struct EdfCommand {
  int method = 0;  // 0 the sharpest image at each place, 1 a mean weighted by sharpness, 2 in the frequency domain,
                   // 3 by a depth map
  int align = 0;   // methods 0, 1, 3: 0 none, 1 shift and scale, 2 also rotation. The last image stays where it is
  EdfOptions options;
  int threads = 0;  // 0: one for each processor. The result is the same with any number
};

struct EdfResult {
  int code = kEdfFailed;
  int index = -1;
  PackedDib image;  // 24 bits, with the resolution of the first image; null unless the code is 0
};

// percent gets 2 at first and 100 at the end, and never falls. A set flag ends the job within a second. The job's
// threads give way to those of other loops. Memory beyond the sources, for images of 20 megapixels: about one gigabyte,
// however many there are; with method 2 four, and up to eight if they are free.
EdfResult edf_run(const EdfCommand& command, EdfSource& source, std::atomic<int>& percent,
                  const std::atomic<bool>& cancel);
