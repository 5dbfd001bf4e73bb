#include "imaging/livestack/frame_sum.h"

#include <algorithm>
#include <new>

#include "platform/parallel.h"
#include "platform/row_function.h"

namespace livestack {
namespace {

constexpr int kMostInMean = 1 << 23;  // their sum still fits

ROW_FUNCTION void take_out(const uint8_t* __restrict frame, int32_t* __restrict sum, size_t samples) {
  for (size_t i = 0; i < samples; ++i) sum[i] -= frame[i];
}

ROW_FUNCTION void add_and_show(const uint8_t* __restrict frame, int32_t* __restrict sum, size_t samples, float scale,
                               uint8_t* __restrict shown) {
  for (size_t i = 0; i < samples; ++i) {
    sum[i] += frame[i];
    shown[i] = static_cast<uint8_t>(std::min(255, static_cast<int>(static_cast<float>(sum[i]) * scale + 0.5f)));
  }
}

// What follows the shown 8 bits in the mean. Half a level is added: so the upper 8 bits are the rounded ones.
ROW_FUNCTION void take_low_bits(const int32_t* __restrict sum, size_t samples, float scale,
                                const uint8_t* __restrict shown, uint8_t* __restrict low) {
  for (size_t i = 0; i < samples; ++i) {
    const int exact = static_cast<int>(static_cast<float>(sum[i]) * scale * 256) + 128;
    low[i] = static_cast<uint8_t>(std::clamp(exact - 256 * shown[i], 0, 255));
  }
}

}  // namespace

PackedDib FrameSum::add(const cv::Mat& frame, size_t leaving, float scale) {
  PackedDib result = PackedDib::create(frame.cols, frame.rows, 24);
  if (!result) throw std::bad_alloc();
  const DibEdit shown = result.edit();
  const size_t samples = static_cast<size_t>(frame.cols) * 3;
  platform::for_rows(frame.rows, 16, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      for (size_t i = 0; i < leaving; ++i) take_out(window_[i].ptr(y), sum_.ptr<int32_t>(y), samples);
      add_and_show(frame.ptr(y), sum_.ptr<int32_t>(y), samples, scale, shown.row(y));
      std::fill(shown.row(y) + samples, shown.row(y) + shown.stride, 0);
    }
  });
  return result;
}

PackedDib FrameSum::SumWindow(const cv::Mat& frame, size_t length) {
  if (sum_.empty()) sum_ = cv::Mat::zeros(frame.size(), CV_32SC3);
  const size_t leaving = window_.size() - std::min(window_.size(), length - 1);
  PackedDib result = add(frame, leaving, 1);
  window_.erase(window_.begin(), window_.begin() + static_cast<std::ptrdiff_t>(leaving));
  window_.push_back(frame);
  return result;
}

void FrameSum::seed(const cv::Mat& first) {
  first.convertTo(sum_, CV_32S);
  count_ = 1;
}

PackedDib FrameSum::mean_with(const cv::Mat& frame) {
  if (count_ == kMostInMean) {
    sum_.convertTo(sum_, -1, 0.5);
    count_ /= 2;
  }
  const float scale = 1 / static_cast<float>(count_ + 1);
  PackedDib low = PackedDib::create(frame.cols, frame.rows, 24);
  if (!low) throw std::bad_alloc();
  PackedDib result = add(frame, 0, scale);
  ++count_;
  const DibView shown = result.view();
  const DibEdit to = low.edit();
  platform::for_rows(frame.rows, 16, [&](int first, int last) {
    for (int y = first; y < last; ++y)
      take_low_bits(sum_.ptr<int32_t>(y), static_cast<size_t>(frame.cols) * 3, scale, shown.row(y), to.row(y));
  });
  result.set_low_bits(std::move(low));
  return result;
}

}  // namespace livestack
