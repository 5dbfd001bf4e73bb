#include "app/capture/batch_run.h"

#include <algorithm>
#include <utility>

BatchRun::BatchRun(std::function<void()> record) : record_(std::move(record)) {
  pause_.setSingleShot(true);
  pause_.callOnTimeout([this] { record_(); });
}

void BatchRun::start(const BatchPlan& plan) {
  plan_ = plan;
  done_ = 0;
  record_();
}

bool BatchRun::recorded() {
  if (++done_ >= count()) return false;
  pause_.start(plan_.interval * 1000);
  return true;
}

uint32_t BatchRun::waited() const {
  const int left = std::max(0, pause_.remainingTime());  // ms
  return interval() - static_cast<uint32_t>((left + 999) / 1000);
}
