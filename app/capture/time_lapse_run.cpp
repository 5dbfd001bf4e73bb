#include "app/capture/time_lapse_run.h"

#include <utility>

TimeLapseRun::TimeLapseRun(std::function<bool()> take, std::function<void()> complete)
    : take_(std::move(take)), complete_(std::move(complete)) {
  timer_.callOnTimeout([this] { step(); });
}

void TimeLapseRun::start(const TimeLapse& plan) {
  plan_ = plan;
  taken_ = 0;
  if (!plan.every_frame) timer_.start(plan.interval * 1000);
}

void TimeLapseRun::step() {
  if (take_() && ++taken_ == total()) complete_();
}
