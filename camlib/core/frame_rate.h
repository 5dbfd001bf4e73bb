// Counts frames and keeps their number per second within a limit.
#pragma once
#include <array>
#include <cstdint>

#include "platform/mutex.h"

class CFrameRate {
 public:
  void reset();                  // forgets the frames of the last stream
  bool frame(uint64_t now_ms);   // counts a frame that has come, and returns false if the limit drops it
  void put_limit(uint32_t fps);  // frames per second; 0 means no limit
  uint32_t limit() const;
  void put_limit_off(bool off);  // while off is true, the limit stays set but drops no frames

  struct Rate {
    uint32_t frames, milliseconds;  // number of frames within the last half minute, and the exact length of that time
    uint32_t total;                 // number of frames since the start
  };
  Rate rate(uint64_t now_ms) const;

 private:
  bool deliver(uint64_t now_ms) REQUIRES(lock_);

  struct Sample {
    uint64_t ms;
    uint32_t total;
  };
  mutable platform::Mutex lock_;
  uint32_t limit_ GUARDED_BY(lock_) = 0;
  bool off_ GUARDED_BY(lock_) = false;
  uint64_t due_ GUARDED_BY(lock_) = 0;  // time from which the next frame may be delivered, in units of 1 / limit_ ms
  uint64_t first_ GUARDED_BY(lock_) = 0;
  uint32_t total_ GUARDED_BY(lock_) = 0;
  std::array<Sample, 10> ring_ GUARDED_BY(lock_){};  // gets the time and the number of frames so far, every 3 seconds
  // Number of samples since the start; the newest is at samples_ - 1, modulo ring_.size().
  size_t samples_ GUARDED_BY(lock_) = 0;
};
