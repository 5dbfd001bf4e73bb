// Reads one frame from the bulk pipe, with up to four reads on their way.
#include <algorithm>
#include <cstring>

#include "camlib/log/debug_log.h"
#include "camlib/usb/ezusb.h"
#include "platform/clock.h"

namespace {

constexpr int kCleanUpMs = 5000;

// Waits until one of the events is set. Returns 0 for stop, 1 for the first of the others and so on, and a negative
// number if none is set in time.
int wait_for(platform::Event* stop, std::span<platform::Event* const> others, int64_t timeout_ms) {
  std::array<platform::Event*, 5> all;
  size_t n = 0;
  if (stop) all[n++] = stop;
  for (platform::Event* e : others) all[n++] = e;
  const int which = platform::wait_any({all.data(), n}, timeout_ms);
  return which < 0 || stop ? which : which + 1;
}

}  // namespace

int CEzusb::Grab(const GrabRequest& request) {
  if (!device_ || request.packet == 0 || request.packet > transfer_bytes_ || request.bytes == 0 ||
      request.bytes > request.frame.size())
    return kGrabFailed;
  if (std::ranges::any_of(transfers_, &Transfer::busy)) {  // some reads are left that the last clean-up could not end
    if (const int result = drain(request); result != kGrabNone) return result;
  }

  GrabPacket packet{request, 0, request.bytes / request.packet + 1, {}};  // the last packet has the rest, maybe 0 bytes
  std::array<uint8_t, 4> order;  // slots of the transfers on their way, oldest first
  size_t flying = 0;
  uint32_t issued = 0;
  for (int restarts = 0;;) {
    if (packet.done == packet.count) return kGrabFrame;
    for (uint8_t i = 0; i < transfers_.size() && issued < packet.count; i++) {
      Transfer& t = transfers_[i];
      if (t.busy) continue;
      t.ready.reset();
      if (const UsbError e = device_->submit_read(i, pipe_, {t.buffer.get(), request.packet}, t.ready))
        return after_error(request, e, "submit");
      t.busy = true;
      order[flying++] = i;
      issued++;
    }

    const uint8_t oldest = order[0];
    Transfer& t = transfers_[oldest];
    platform::Event* ready = &t.ready;
    const int which = wait_for(request.stop, {&ready, 1}, request.timeout_ms);
    if (which == 0) return finish(kGrabStopped);
    if (which < 0) {
      debug_log(1, "grab error, no data in time");
      if (timed_out_) return finish(kGrabFailed);
      timed_out_ = true;
      restart_pipe(30);
      return drain(request);
    }

    uint32_t bytes = 0;
    const UsbError error = device_->read_result(oldest, &bytes);
    t.busy = false;
    std::copy(order.begin() + 1, order.begin() + flying--, order.begin());
    if (error) return after_error(request, error, "read");
    retries_ = 5;
    timed_out_ = false;
    packet.data = {t.buffer.get(), bytes};
    if (packet.done == 0 && request.on_begin) request.on_begin();
    if (OnGrabPacket(packet)) {
      packet.done++;
    } else if (restarts++ >= GetFieldCount()) {
      return drain(request);
    } else {  // the frame starts over, beginning with the reads that are still running
      packet.done = 0;
      issued = static_cast<uint32_t>(flying);
    }
  }
}

bool CEzusb::OnGrabPacket(const GrabPacket& packet) {
  const uint32_t expected = packet.expected(), got = static_cast<uint32_t>(packet.data.size());
  const bool ok = got == expected;
  debug_log(ok ? 2 : 1, "OnGrabPacket, %s, nReaded = %u, nLength = %u, nBytesReturned = %u", ok ? "ok" : "bad",
            packet.done, expected, got);
  if (ok && got) {
    const size_t at = size_t{packet.done} * packet.request.packet;
    if (at + got > packet.request.frame.size()) return false;
    memcpy(packet.request.frame.data() + at, packet.data.data(), got);
  }
  return ok;
}

int CEzusb::after_error(const GrabRequest& request, uint32_t error, const char* step) {
  debug_log(1, "grab error, %s, err = %u%s", step, error,
            error == kUsbNoMemory ? ": no USB memory left, see usbcore.usbfs_memory_mb" : "");
  if (error == kUsbAborted) return drain(request);
  if (IsDeviceGone(error)) return finish(kGrabGone);
  if (retries_ == 0) return finish(ShouldResetPort(error) ? kGrabRecoverable : kGrabFailed);
  retries_--;
  restart_pipe(50);
  return gone_ ? finish(kGrabGone) : drain(request);
}

// Waits for the reads on their way, and drops their data.
int CEzusb::drain(const GrabRequest& request) {
  if (request.timeout_ms < 0 || request.timeout_ms > kCleanUpMs) AbortPipe();
  for (;;) {
    std::array<platform::Event*, 4> ready;
    std::array<Transfer*, 4> busy;
    size_t n = 0;
    for (Transfer& t : transfers_) {
      if (!t.busy) continue;
      busy[n] = &t;
      ready[n++] = &t.ready;
    }
    if (n == 0) return kGrabNone;
    const int which = wait_for(request.stop, {ready.data(), n}, request.timeout_ms);
    if (which == 0) return finish(kGrabStopped);
    if (which < 0) return finish(kGrabFailed);
    busy[which - 1]->busy = false;
  }
}

// Ends a grab that was stopped or has failed, and aborts its reads. A read that doesn't end in time keeps its buffer
// until the next grab or Close, and makes the result kGrabFailed.
int CEzusb::finish(int result) {
  AbortPipe();
  const uint64_t end = platform::tick_ms() + kCleanUpMs;
  for (Transfer& t : transfers_) {
    if (!t.busy) continue;
    const uint64_t now = platform::tick_ms();
    if (t.ready.wait(now < end ? static_cast<int64_t>(end - now) : 0))
      t.busy = false;
    else
      result = kGrabFailed;
  }
  return result;
}

bool CEzusb::IsDeviceGone(uint32_t error) {
  if (error == kUsbGone) gone_ = true;
  return gone_;
}

bool CEzusb::ShouldResetPort(uint32_t error) {
  const uint64_t now = NowMs();
  if (!can_recover_ || !notify_io_error_ || error != kUsbFailed || (last_reset_ms_ && now - last_reset_ms_ <= 30000))
    return false;
  last_reset_ms_ = now;
  Pause(200);
  return !gone_;
}

void CEzusb::AbortPipe() {
  debug_log(2, "AbortPipe");
  device_->abort(pipe_);
}

void CEzusb::restart_pipe(uint32_t pause_ms) {
  AbortPipe();
  Pause(20);
  debug_log(1, "ResetPipe");
  device_->reset(pipe_);
  Pause(pause_ms);
}
