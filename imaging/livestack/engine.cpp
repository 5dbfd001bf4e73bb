#include "imaging/livestack/engine.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include "imaging/bitmap/bridge.h"
#include "imaging/livestack/stacker.h"
#include "imaging/tools/opencv_run.h"
#include "platform/parallel.h"

namespace livestack {

bool ipex_livestack::Start() {
  try {
    worker_ = std::thread([this] { WorkerThread(); });
  } catch (const std::system_error&) {
    return false;
  }
  return running_ = true;
}

void ipex_livestack::Stop() {
  running_ = false;
  {
    const platform::Lock guard(lock_);
    stopped_ = true;
  }
  changed_.notify_one();
  if (worker_.joinable()) worker_.join();
}

void ipex_livestack::PushFrame(const DibView& frame, const Light& light) {
  if (!running_) return;
  cv::Mat copy;
  Frame oldest;  // gets the dropped frame, to free it only after the lock is released
  const Result copied = run_opencv([&] { copy = ipex_mat_over(frame).clone(); });
  if (copied != Result::Done || copy.empty()) return;
  const platform::Lock guard(lock_);
  const Form form{copy.size(), copy.type()};
  if (!form_) {
    form_ = form;
    reference_ = {std::move(copy), light};
  } else if (form == *form_) {
    if (queue_.size() > kQueueLimit) {
      oldest = std::move(queue_.front());
      queue_.pop_front();
    }
    queue_.push_back({std::move(copy), light});
  }
  changed_.notify_one();
}

ipex_livestack::Frame ipex_livestack::next_frame() {
  platform::Lock lock(lock_);
  while (!stopped_ && reference_.picture.empty() && queue_.empty()) changed_.wait(lock);
  if (stopped_) return {};
  if (!reference_.picture.empty()) return std::exchange(reference_, {});
  Frame frame = std::move(queue_.front());
  queue_.pop_front();
  return frame;
}

// Returns the stack as a picture. Of samples with 16 bits only the upper 8 are shown, as in a live picture.
static PackedDib picture_of(const cv::Mat& stack) {
  if (stack.depth() == CV_8U) return ipex_mat_to_dib(stack);
  cv::Mat bytes(stack.size(), CV_8UC3);
  platform::for_rows(stack.rows, 64, [&](int first, int last) {
    for (int y = first; y < last; ++y)
      std::transform(stack.ptr<uint16_t>(y), stack.ptr<uint16_t>(y) + 3 * stack.cols, bytes.ptr(y),
                     [](uint16_t sample) { return static_cast<uint8_t>(sample >> 8); });
  });
  return ipex_mat_to_dib(bytes);
}

void ipex_livestack::WorkerThread() {
  // Stacking runs on threads of low priority, so that it doesn't slow down the live picture.
  platform::Workers spare(platform::processor_count(), true);
  Frame first = next_frame();
  Stacker stacker(settings_, std::move(first.picture), first.light);
  for (Frame frame; !(frame = next_frame()).picture.empty();) {
    LiveStackStatus status{};
    PackedDib shown;
    spare.run([&] {
      const auto stack = [&] {
        status = stacker.stack(std::move(frame.picture), align, number, frame.light);
        if (status == LiveStackStatus::Stacked) shown = picture_of(stacker.result());
      };
      const Result result = run_opencv(stack, &stopped_);
      if (result == Result::Done) return;
      status = settings_.type == Type::Planet ? LiveStackStatus::ValidationFailed : LiveStackStatus::TooFewMatches;
    });
    if (stopped_) return;
    callback_(status, shown, stacker.light());
  }
}

}  // namespace livestack
