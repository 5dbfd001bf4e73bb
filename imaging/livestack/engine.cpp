#include "imaging/livestack/engine.h"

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

bool ipex_livestack::PushFrame(const DibView& frame, const Light& light) {
  if (!running_) return true;
  cv::Mat copy;
  const Result copied = run_opencv([&] { copy = ipex_mat_over(frame).clone(); });
  return copied != Result::Done || copy.empty() || PushFrame({std::move(copy), light});
}

bool ipex_livestack::PushFrame(Frame frame) {
  Frame oldest;  // freed after the lock
  const Form form{frame.picture.size(), frame.picture.type(), frame.light.look};
  const platform::Lock guard(lock_);
  if (!form_) {
    form_ = form;
    reference_ = std::move(frame);
  } else if (form == *form_) {
    if (queue_.size() > kQueueLimit) {
      oldest = std::move(queue_.front());
      queue_.pop_front();
    }
    queue_.push_back(std::move(frame));
  } else if (form.look != form_->look) {
    std::swap(left_out_, frame);
  }
  changed_.notify_one();
  return form.look == form_->look;
}

ipex_livestack::Frame ipex_livestack::take_left_out() {
  const platform::Lock guard(lock_);
  return std::exchange(left_out_, {});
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

void ipex_livestack::WorkerThread() {
  platform::Workers spare(platform::processor_count(), true);  // the live picture's loops go first
  Frame first = next_frame();
  Stacker stacker(settings_, std::move(first.picture), first.light);
  for (Frame frame; !(frame = next_frame()).picture.empty();) {
    LiveStackStatus status{};
    spare.run([&] {
      const Result result =
          run_opencv([&] { status = stacker.stack(std::move(frame.picture), align, number, frame.light); }, &stopped_);
      if (result == Result::Done) return;
      status = settings_.type == Type::Planet ? LiveStackStatus::ValidationFailed : LiveStackStatus::TooFewMatches;
    });
    if (stopped_) return;
    callback_(status, status == LiveStackStatus::Stacked ? stacker.result() : PackedDib(), stacker.light());
  }
}

}  // namespace livestack
