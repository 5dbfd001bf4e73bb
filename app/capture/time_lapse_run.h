// A time-lapse that runs: when its next picture is due, and when it has them all.
#pragma once
#include <QTimer>
#include <functional>

#include "app/capture/time_lapse_block.h"

class TimeLapseRun {
 public:
  // take: false when there was no picture to take, or no time for it; it may end the run. complete: has ended it.
  TimeLapseRun(std::function<bool()> take, std::function<void()> complete);

  void start(const TimeLapse& plan);
  void stop() { timer_.stop(); }
  void step();  // by itself at intervals; by the caller with each frame, when every_frame()

  bool every_frame() const { return plan_.every_frame; }
  int taken() const { return taken_; }
  int total() const { return plan_.limited ? plan_.images : 0; }  // 0: no limit

 private:
  const std::function<bool()> take_;
  const std::function<void()> complete_;
  TimeLapse plan_;
  int taken_ = 0;
  QTimer timer_;
};
