#include "imaging/livestack/frame_sum.h"

#include <algorithm>
#include <limits>
#include <new>

#include "platform/parallel.h"
#include "platform/row_function.h"

namespace livestack {
namespace {

template <class Sample, int kSign>
ROW_FUNCTION void add_row(const Sample* __restrict frame, size_t samples, int32_t* __restrict sum) {
  for (size_t i = 0; i < samples; ++i) sum[i] += kSign * frame[i];
}

template <class Sample>
ROW_FUNCTION void mean_row(const int32_t* __restrict sum, size_t samples, float scale, Sample* __restrict mean) {
  for (size_t i = 0; i < samples; ++i) mean[i] = static_cast<Sample>(static_cast<float>(sum[i]) * scale + 0.5f);
}

// With 16 bits, of which the upper 8 are shown.
ROW_FUNCTION void show_row(const int32_t* __restrict sum, size_t samples, float scale, uint8_t* __restrict shown,
                           uint8_t* __restrict low) {
  for (size_t i = 0; i < samples; ++i) {
    const int value = std::min(65535, static_cast<int>(static_cast<float>(sum[i]) * scale + 0.5f));
    shown[i] = static_cast<uint8_t>(value >> 8);
    low[i] = static_cast<uint8_t>(value);
  }
}

}  // namespace

template <class Sample>
PackedDib FrameSum::add(const cv::Mat& frame, size_t leaving, float scale) {
  constexpr int kUnit = 65535 / std::numeric_limits<Sample>::max();
  PackedDib result = PackedDib::create(frame.cols, frame.rows, 24), low = PackedDib::create(frame.cols, frame.rows, 24);
  if (!result || !low) throw std::bad_alloc();
  const DibEdit shown = result.edit(), below = low.edit();
  const size_t samples = static_cast<size_t>(frame.cols) * 3;
  platform::for_rows(frame.rows, 16, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      auto* const sum = sum_.ptr<int32_t>(y);
      for (size_t i = 0; i < leaving; ++i) add_row<Sample, -1>(window_[i].ptr<Sample>(y), samples, sum);
      add_row<Sample, 1>(frame.ptr<Sample>(y), samples, sum);
      show_row(sum, samples, kUnit * scale, shown.row(y), below.row(y));
      if (count_) mean_row(sum, samples, scale, mean_.ptr<Sample>(y));
      for (uint8_t* const row : {shown.row(y), below.row(y)}) std::fill(row + samples, row + shown.stride, 0);
    }
  });
  result.set_low_bits(std::move(low));
  return result;
}

PackedDib FrameSum::add(const cv::Mat& frame, size_t leaving, float scale) {
  return frame.depth() == CV_8U ? add<uint8_t>(frame, leaving, scale) : add<uint16_t>(frame, leaving, scale);
}

PackedDib FrameSum::SumWindow(const cv::Mat& frame, size_t length) {
  if (sum_.empty()) sum_ = cv::Mat::zeros(frame.size(), CV_32SC3);
  const size_t leaving = window_.size() - std::min(window_.size(), length - 1);
  PackedDib result = add(frame, leaving, 1);
  window_.erase(window_.begin(), window_.begin() + static_cast<std::ptrdiff_t>(leaving));
  window_.push_back(frame);
  if (frame.depth() == CV_8U) result.set_low_bits({});  // there is nothing in them
  return result;
}

void FrameSum::seed(const cv::Mat& first) {
  first.convertTo(sum_, CV_32S);
  mean_.create(first.size(), first.type());
  count_ = 1;
}

PackedDib FrameSum::mean_with(const cv::Mat& frame) {
  if (count_ == (frame.depth() == CV_8U ? 1 << 23 : 1 << 15)) {  // the sum would not fit
    sum_.convertTo(sum_, -1, 0.5);
    count_ /= 2;
  }
  PackedDib result = add(frame, 0, 1 / static_cast<float>(count_ + 1));
  ++count_;
  return result;
}

}  // namespace livestack
