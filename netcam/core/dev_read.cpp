// The reading half of a stream.
#include <algorithm>
#include <chrono>

#include "netcam/core/dev.h"
#include "netcam/core/network.h"
#include "netcam/usys/usys_log.h"
#include "platform/clock.h"

namespace quorlan {
namespace {

constexpr int kRetry = 100;          // ms between two tries to open a lost camera
constexpr uint64_t kSilent = 6000;   // ms without video: the stream is over
constexpr uint64_t kLate = 200'000;  // us behind the clock: a file goes on from here instead of catching up

}  // namespace

void CQuorlan::thread_readpacket() {
  USYS_LOG("CQuorlan::thread_readpacket, enter");
  uint64_t last_good = platform::tick_ms();
  while (running_) {
    if (!open_at_construction_) open();
    if (opened_) {
      last_good = platform::tick_ms();
      queue_.open();
      std::thread decoder;
      recorder_.begin();
      if (start_thread(decoder, &CQuorlan::thread_decode)) {
        read_loop();
        decoder.join();
      } else {
        recorder_.end();
        end_notification();
        running_ = false;
      }
    } else if (running_) {
      if (platform::tick_ms() < last_good + static_cast<uint64_t>(std::max(window_.load(), 0))) {
        sleep(kRetry);
      } else {
        end_notification();
        running_ = false;
      }
    }
    cleanup();
  }
}

void CQuorlan::read_loop() {
  media::Owned<AVPacket> packet;
  uint64_t last_video = platform::tick_ms(), due = platform::tick_us();
  const auto table = has_device() ? device_table() : nullptr;
  bool awaits_key = true;  // a file's packets before it are dropped, and take no time
  av_read_play(input_);
  while (running_) {
    if (paced_) {
      if (const int position = seek_.exchange(0)) awaits_key |= seek_file(position);
    }
    if (paused_) {
      if (!local_file_) queue_.gap();  // a file stays where it is, a camera does not
      sleep(30);
      last_video = platform::tick_ms();
      continue;
    }
    if (!packet) packet.reset(av_packet_alloc());
    network_waits();
    const int error = packet ? av_read_frame(input_, packet.get()) : AVERROR(ENOMEM);
    if (error == AVERROR_EOF) break;
    if (error < 0 || packet->size == 0 || packet->stream_index != stream_index_) {
      if (packet) av_packet_unref(packet.get());
      if (platform::tick_ms() > last_video + kSilent) break;
      if (error < 0) sleep(10);
      continue;
    }
    if (packet->flags & AV_PKT_FLAG_CORRUPT) {
      USYS_LOG("corrupt flag");
      queue_.gap();
      av_packet_unref(packet.get());
      continue;
    }
    if (table) table->heard(serial_);
    if (source_.starts_with("http://")) {  // pictures without a time: that of their arrival
      const auto time = static_cast<int64_t>(platform::tick_ms() - opened_at_);
      packet->pts = packet->dts = av_rescale_q(time, {1, 1000}, video_.time_base);
    }
    if (packet->flags & AV_PKT_FLAG_KEY) awaits_key = false;
    queue_.put(std::move(packet), recorder_.active());
    if (paced_ && !awaits_key) pace(due);
    last_video = platform::tick_ms();  // waiting for the caller is no silence of the source
  }
  queue_.put(PacketQueue::Kind::End);
}

// A position after the last key frame has none to go on to: the one before it then.
bool CQuorlan::seek_file(int milliseconds) {
  const int64_t target = start_time_ + int64_t{1000} * milliseconds;
  if (av_seek_frame(input_, -1, target, 0) < 0 && av_seek_frame(input_, -1, target, AVSEEK_FLAG_BACKWARD) < 0) {
    USYS_LOG("CQuorlan::read_loop, no seek to %d", milliseconds);
    return false;
  }
  queue_.restart();
  return true;
}

// Waits until the next frame of a file is due.
void CQuorlan::pace(uint64_t& due) {
  due += frame_interval_us_;
  const uint64_t now = platform::tick_us();
  if (now > due + kLate) due = now;
  std::unique_lock guard(sleep_lock_);
  changed_.wait_for(guard, std::chrono::microseconds(due > now ? due - now : 0), [&] { return !running_ || paused_; });
  if (paused_) due = platform::tick_us();
}

}  // namespace quorlan
