// A batch of recordings that runs: how many are done, and when the next one is due.
#pragma once
#include <QTimer>
#include <cstdint>
#include <functional>

#include "app/capture/batch_plan.h"

class BatchRun {
 public:
  explicit BatchRun(std::function<void()> record);  // is told when the next one is due

  void start(const BatchPlan& plan);  // with the first one
  void stop() { pause_.stop(); }
  bool recorded();  // one is complete; false: it was the last

  bool waits() const { return pause_.isActive(); }  // for the next one
  unsigned done() const { return done_; }
  unsigned count() const { return static_cast<unsigned>(plan_.videos); }
  uint32_t interval() const { return static_cast<uint32_t>(plan_.interval); }  // seconds
  uint32_t waited() const;                                                     // of it

 private:
  const std::function<void()> record_;
  BatchPlan plan_{};
  unsigned done_ = 0;
  QTimer pause_;
};
