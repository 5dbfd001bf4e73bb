#include "imaging/livestack/frame_sum.h"

#include <algorithm>
#include <limits>

#include "platform/parallel.h"
#include "platform/row_function.h"

namespace livestack {
namespace {

template <class Sample, int kSign>
ROW_FUNCTION void add_row(const Sample* __restrict frame, size_t samples, int32_t* __restrict sum) {
  for (size_t i = 0; i < samples; ++i) sum[i] += kSign * frame[i];
}

// Writes the sums times `scale`. Values above white become white.
template <class Sample>
ROW_FUNCTION void show_row(const int32_t* __restrict sum, size_t samples, float scale, Sample* __restrict shown) {
  constexpr int kWhite = std::numeric_limits<Sample>::max();
  for (size_t i = 0; i < samples; ++i)
    shown[i] = static_cast<Sample>(std::min(kWhite, static_cast<int>(static_cast<float>(sum[i]) * scale + 0.5f)));
}

}  // namespace

template <class Sample>
void FrameSum::add(const cv::Mat& frame, size_t leaving, float scale) {
  result_.create(frame.size(), frame.type());
  const size_t samples = static_cast<size_t>(frame.cols) * 3;
  platform::for_rows(frame.rows, 16, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      auto* const sum = sum_.ptr<int32_t>(y);
      for (size_t i = 0; i < leaving; ++i) add_row<Sample, -1>(window_[i].ptr<Sample>(y), samples, sum);
      add_row<Sample, 1>(frame.ptr<Sample>(y), samples, sum);
      show_row(sum, samples, scale, result_.ptr<Sample>(y));
    }
  });
}

void FrameSum::add(const cv::Mat& frame, size_t leaving, float scale) {
  frame.depth() == CV_8U ? add<uint8_t>(frame, leaving, scale) : add<uint16_t>(frame, leaving, scale);
}

void FrameSum::SumWindow(const cv::Mat& frame, size_t length) {
  if (sum_.empty()) sum_ = cv::Mat::zeros(frame.size(), CV_32SC3);
  const size_t leaving = window_.size() - std::min(window_.size(), length - 1);
  add(frame, leaving, 1);
  window_.erase(window_.begin(), window_.begin() + static_cast<std::ptrdiff_t>(leaving));
  window_.push_back(frame);
}

void FrameSum::seed(const cv::Mat& first) {
  first.convertTo(sum_, CV_32S);
  count_ = 1;
}

void FrameSum::mean_with(const cv::Mat& frame) {
  if (count_ == (frame.depth() == CV_8U ? 1 << 23 : 1 << 15)) {  // the sum is halved before it can exceed 32 bits
    sum_.convertTo(sum_, -1, 0.5);
    count_ /= 2;
  }
  add(frame, 0, 1 / static_cast<float>(count_ + 1));
  ++count_;
}

}  // namespace livestack
