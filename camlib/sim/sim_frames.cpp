// The frames of a simulated camera: their times, and the packets in which they are sent.
#include <algorithm>
#include <utility>

#include "camlib/sim/sim_camera.h"

namespace {
constexpr std::chrono::seconds kPulseAfter{1};
constexpr double kShortestFrame = 5000;  // in microseconds
}  // namespace

SimFrame SimCamera::frame() const {
  platform::Lock guard(lock_);
  return asked_frame();
}

SimFrame SimCamera::asked_frame() const {
  SimFrame f = board_->frame(registers_);
  f.white = white_;
  f.subject = setting_.subject;
  const double times = f.exposure_us * f.white[1] / kSimFullExposure;
  if (times > 0) f.light *= setting_.light(times) / times;
  f.noise = setting_.noise_level(times);
  if (f.subject == sim::Subject::Slide && f.binned()) f.noise /= 2;
  f.dark_signal = dark_signal_;
  return f;
}

uint64_t SimCamera::exposure_us() const {
  return static_cast<uint64_t>(frame().exposure_us + 0.5);
}

std::vector<uint8_t> SimCamera::picture(uint32_t number) const {
  platform::Lock guard(lock_);
  SimFrame f = asked_frame();
  f.covered = setting_.covered();
  SimScene scene;
  scene.set(f, defects_of(f.row));
  std::vector<uint8_t> out(f.bytes() - f.header);
  scene.fill(number, f.header, out);
  return out;
}

uint32_t SimCamera::frames_sent() const {
  platform::Lock guard(lock_);
  return number_;
}

std::span<const std::array<int, 2>> SimCamera::defects_of(int row) const {
  if (static_cast<size_t>(row) >= defects_.size()) return {};
  return defects_[row];
}

UsbError SimCamera::submit(int slot, std::span<uint8_t> buffer, platform::Event& ready) {
  platform::Lock guard(lock_);
  if (!plugged_) return kUsbGone;
  reads_.push_back({slot, buffer, &ready});
  pump();
  return kUsbOk;
}

UsbError SimCamera::result(int slot, uint32_t* bytes) const {
  platform::Lock guard(lock_);
  *bytes = results_[slot].bytes;
  return results_[slot].error;
}

void SimCamera::finish(const Read& read, UsbError error, uint32_t bytes) {
  results_[read.slot] = {error, bytes};
  read.ready->set();
}

void SimCamera::finish_all(UsbError error) {
  for (const Read& read : reads_) finish(read, error, 0);
  reads_.clear();
  in_frame_ = false;
}

void SimCamera::abort() {
  platform::Lock guard(lock_);
  finish_all(kUsbAborted);
}

// Returns the time at which the next frame will be exposed and read out, according to the registers. Returns nothing if
// no frame is on its way.
std::optional<SimCamera::Clock::time_point> SimCamera::next_frame(const SimFrame& f) const {
  if (control_ != 3 || silent_ || f.width <= 0 || f.height <= 0) return {};
  const auto due =
      exposed_since_ +
      std::chrono::microseconds(static_cast<int64_t>(std::max({f.exposure_us, f.readout_us(), kShortestFrame})));
  if (triggers_ > 0 || !board_->waits_for_trigger(registers_)) return due;
  if (keeps_time_ && board_->waits_for_pulse(registers_)) return due + kPulseAfter;
  return {};
}

// Begins the next frame if it is due, or returns false. This is called only while somebody waits for a frame, so frames
// that nobody reads are lost.
bool SimCamera::begin_frame() {
  SimFrame f = asked_frame();
  const auto due = next_frame(f);
  if (!due) return false;
  if (keeps_time_) {
    const auto now = Clock::now();
    if (now < *due) return false;
    // If the frame is only a little late, the next one is due as if this one had come in time, so the rate stays.
    exposed_since_ = now - *due < *due - exposed_since_ ? *due : now;
  }
  if (triggers_ > 0) triggers_--;
  f.covered = setting_.covered();
  scene_.set(f, defects_of(f.row));
  number_++;
  at_ = 0;
  cut_this_ = cut_ > 0 && cut_-- > 0;
  return in_frame_ = true;
}

void SimCamera::pump() {
  while (!reads_.empty()) {
    if (!in_frame_ && !begin_frame()) break;
    const Read read = reads_.front();
    reads_.erase(reads_.begin());
    if (failing_reads_ > 0) {
      failing_reads_--;
      in_frame_ = false;
      finish(read, kUsbFailed, 0);
      continue;
    }
    if (late_) {
      late_ = false;
      at_ = read.buffer.size();
    }
    size_t n = std::min(read.buffer.size(), scene_.frame().bytes() - at_);
    if (cut_this_ && at_ > 0) n /= 2;
    in_frame_ = n == read.buffer.size();  // a short read ends the frame
    scene_.send(number_ + (!in_frame_ && std::exchange(torn_, false)), at_, read.buffer.first(n));
    at_ += n;
    finish(read, kUsbOk, static_cast<uint32_t>(n));
  }
  if (!reads_.empty()) wake_.notify_all();
}

// Runs on the thread that sends frames when they are due.
void SimCamera::pace() {
  platform::Lock lock(lock_);
  while (!ending_) {
    const auto due = reads_.empty() ? std::nullopt : next_frame(asked_frame());
    if (!due)
      wake_.wait(lock);
    else if (Clock::now() < *due)
      wake_.wait_until(lock, *due);
    else
      pump();
  }
}
