// How a simulated camera answers requests.
#include <algorithm>
#include <utility>

#include "camlib/sim/sim_camera.h"
#include "platform/bytes.h"
#include "platform/clock.h"

namespace {
constexpr size_t kTraceLimit = 100000;

constexpr uint32_t kFrontEndBytes = 5;
SimRequest front_end_write(std::span<const uint8_t> data, uint16_t session) {
  std::array<uint8_t, kFrontEndBytes> d;
  for (size_t i = 0; i < d.size(); i++) d[i] = data[i] ^ byte_mask(session);
  return {kRequestFrontEnd, static_cast<uint32_t>(d[1] >> 4 | d[2] << 4 | d[3] << 12 | d[4] << 20),
          static_cast<uint16_t>(d[0] | (d[1] & 0xF) << 8), kFrontEndBytes};
}
}  // namespace

bool SimCamera::claim() {
  platform::Lock guard(lock_);
  if (claimed_) return false;
  // The thread starts only now, and not when the camera is listed: a process that was forked in between would lack it.
  if (keeps_time_) pacer_ = std::thread(&SimCamera::pace, this);
  return claimed_ = true;
}
void SimCamera::release() {
  {
    platform::Lock guard(lock_);
    finish_all(kUsbAborted);
    ending_ = true;
  }
  wake_.notify_all();
  if (pacer_.joinable()) pacer_.join();
  platform::Lock guard(lock_);
  claimed_ = ending_ = false;
}

UsbError SimCamera::control(const UsbRequest& request, std::span<uint8_t> data, uint32_t* done) {
  platform::Lock guard(lock_);
  *done = 0;
  if (!plugged_) return kUsbGone;
  const uint8_t code = request.request;
  if (code == kRequestSession) session_ = request.value;

  const bool register_read = code == kRequestRead && request.in && data.size() == 2;
  const bool scrambled = register_read || code == kRequestWrite || code == kRequestSensorWrite || code == 0x13 ||
                         code == kRequestWriteLow || (code == kRequestWriteOld && !board_->plain_old_writes());
  const uint16_t mask = scrambled ? session_mask(session_) : 0;
  const uint16_t value = request.value ^ mask, index = request.index ^ mask;
  if (trace_.size() < kTraceLimit)
    trace_.push_back(code == kRequestFrontEnd && data.size() == kFrontEndBytes
                         ? front_end_write(data, session_)
                         : SimRequest{code, value, index, static_cast<uint32_t>(data.size())});
  if (const auto it = failing_.find(code); it != failing_.end() && it->second > 0) return it->second--, kUsbFailed;
  const UsbError result = answer(request, value, index, data, done);
  pump();
  return result;
}

UsbError SimCamera::answer(const UsbRequest& request, uint16_t value, uint16_t index, std::span<uint8_t> data,
                           uint32_t* done) {
  const uint8_t code = request.request;
  const auto reply = [&](std::initializer_list<uint8_t> bytes) {
    const size_t n = std::min(bytes.size(), data.size());
    std::copy_n(bytes.begin(), n, data.begin());
    *done = static_cast<uint32_t>(n);
    return kUsbOk;
  };
  const auto reply_bytes = [&](std::span<const uint8_t> bytes) {
    const size_t n = std::min(bytes.size(), data.size());
    std::copy_n(bytes.begin(), n, data.begin());
    *done = static_cast<uint32_t>(n);
    return n ? kUsbOk : kUsbFailed;
  };
  if (request.type != UsbRequest::Vendor) return kUsbFailed;

  if (code >= kRequestChallenge && code < kRequestChallenge + kHandshakeCodes && !request.in &&
      data.size() == challenge_.size()) {
    std::ranges::copy(data, challenge_.begin());
    return kUsbOk;
  }
  if (code >= kRequestAnswer && code < kRequestAnswer + kHandshakeCodes && request.in) {
    Handshake answer = handshake_answer(challenge_);
    if (wrong_answers_ > 0) answer[wrong_answers_-- % 16] ^= 1;
    return reply_bytes(answer);
  }
  if (code >= kRequestGuidePulse && code <= kRequestGuidePulse + 4 && !request.in) {
    guide_until_ms_ = code == kRequestGuidePulse + 4 ? 0 : platform::tick_ms() + paused_ms_ + value * 30u + index;
    return kUsbOk;
  }

  switch (code) {
    case kRequestSession:
      return reply({kAcknowledged, 0});
    case kRequestControl:
      control_ = value;
      if (value != 3) in_frame_ = false;
      exposed_since_ = Clock::now();
      return kUsbOk;
    case kRequestClosed:
      return reply({0, 0});
    case kRequestDataBlock:
      return value >= block_.size() ? kUsbFailed : reply_bytes(std::span(block_).subspan(value));
    case kRequestWrite:
    case kRequestSensorWrite:
    case 0x13:
      write(code, index, value);
      return reply({kAcknowledged});
    case kRequestWriteOld:
      if (request.in && data.size() == 1) write(code, index, value);
      return reply({kAcknowledged});
    case kRequestWriteLow:  // this write completes what the last kRequestWriteOld began
      write(kRequestRead32, index, registers_(kRequestWriteOld, index) << 16 | value);
      return reply({kAcknowledged});
    case kRequestFrontEnd: {
      if (data.size() != kFrontEndBytes) return kUsbFailed;
      const SimRequest written = front_end_write(data, session_);
      write(code, written.index, written.value);
      return kUsbOk;
    }
    case kRequestRead: {
      // As an IN request, kRequestRead reads a register. As an OUT request, it sets the speed of the sensor of 1280 x
      // 1024 pixels.
      if (!request.in) return write(code, 0, index), kUsbOk;
      const uint32_t v = registers_(data.size() == 2 ? kRequestRead : kRequestWrite, index);
      return reply({static_cast<uint8_t>(v >> 8), static_cast<uint8_t>(v), kAcknowledged});
    }
    case 0x12:
      return reply({static_cast<uint8_t>(registers_(0x13, index) >> 8), static_cast<uint8_t>(registers_(0x13, index)),
                    kAcknowledged});
    case kRequestRead32: {
      const uint32_t v = registers_(code, index);
      return reply({static_cast<uint8_t>(v >> 24), static_cast<uint8_t>(v >> 16), static_cast<uint8_t>(v >> 8),
                    static_cast<uint8_t>(v)});
    }
    case kRequestSensorRead:
      return reply({static_cast<uint8_t>(registers_(kRequestSensorWrite, index)), kAcknowledged});
    case kRequestBoardVersion:
      return reply({board_->version});
    case kRequestVariant:
      return reply({board_->variant});
    case kRequestDmaClear:
      in_frame_ = false;
      return reply({kAcknowledged});
    case kRequestResolutionMode:
      write(code, 0, value);
      return reply({kAcknowledged});
    case kRequestSensorRestart:
      board_->written(registers_, code, 0);
      return kUsbOk;
    case kRequestReady:
    case kRequestLed:
      return kUsbOk;
    case kRequestGamma:
      if (data.size() != 2048) return kUsbFailed;
      board_->take_tone(static_cast<uint16_t>((index - 0x2200) * 2), data);
      return kUsbOk;
    case kRequestRegisterBlock: {
      platform::ByteReader in(data);
      while (in.left() >= 4) {
        const uint16_t number = in.u16();
        write(kRequestWrite, number, in.u16());
      }
      return kUsbOk;
    }
    case kRequestGuideState:
      return reply({static_cast<uint8_t>(platform::tick_ms() + paused_ms_ < guide_until_ms_)});
    case kRequestFirmwareVersion:
      return reply_bytes(platform::as_bytes("1.0.0.20171109"));
    case kRequestHardwareVersion:
      return reply_bytes(platform::as_bytes("1.0"));
    case kRequestEepromRead:
      return value >= eeprom_.size() ? kUsbFailed : reply_bytes(std::span(eeprom_).subspan(value));
    case kRequestEepromWrite:
      *done = static_cast<uint32_t>(std::min(data.size(), eeprom_.size() - value));
      std::copy_n(data.begin(), *done, eeprom_.begin() + value);
      return kUsbOk;
    case kRequestUartWrite:
      uart_.insert(uart_.end(), data.begin(), data.end());
      *done = static_cast<uint32_t>(data.size());
      return kUsbOk;
    case kRequestUartRead: {
      const auto n = std::min(uart_.size(), data.size());
      std::copy_n(uart_.begin(), n, data.begin());
      uart_.erase(uart_.begin(), uart_.begin() + static_cast<ptrdiff_t>(n));
      *done = static_cast<uint32_t>(n);
      return kUsbOk;
    }
    default:
      return kUsbFailed;
  }
}

void SimCamera::reset_port() {
  platform::Lock guard(lock_);
  registers_.clear();
  control_ = 0;
  in_frame_ = false;
}

void SimCamera::pause(uint32_t milliseconds) {
  platform::Lock guard(lock_);
  paused_ms_ += milliseconds;
  if (trace_.size() < kTraceLimit) trace_.push_back({kSimPause, milliseconds, 0, 0});
}

uint64_t SimCamera::now_ms() const {
  platform::Lock guard(lock_);
  return platform::tick_ms() + paused_ms_;
}
