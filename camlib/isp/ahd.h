// Adaptive homogeneity-directed demosaicing. In its last step each pixel depends on the pixels before it, through the
// whole frame. So the whole frame is made first, and its rows are used afterwards.
#pragma once
#include <memory>
#include <vector>

#include "camlib/isp/demosaic.h"
#include "platform/mutex.h"

template <class S>
class AhdFrame {
 public:
  AhdFrame();
  ~AhdFrame();
  bool make(const Mosaic<S>&);  // returns false if there is no memory
  // Returns row y of blue, green or red (color 0, 1 or 2). The caller may change the row, and kRowPad samples beyond
  // either end of it.
  S* row(size_t color, int y) const { return planes_[color] + pitch_ * static_cast<size_t>(y); }

 private:
  class Lines;
  void refine(const Mosaic<S>&) const;

  platform::BigBlock memory_;
  size_t size_ = 0, pitch_ = 0;
  std::array<S*, 3> planes_{};
  platform::Mutex lock_;
  std::vector<std::unique_ptr<Lines>> lines_ GUARDED_BY(lock_);  // has the Lines objects that no thread uses now
};
