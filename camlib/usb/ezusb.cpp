#include "camlib/usb/ezusb.h"

#include <random>

#include "camlib/log/debug_log.h"
#include "camlib/log/guarded.h"
#include "platform/clock.h"
#include "platform/mutex.h"

namespace {

uint32_t random_number() {
  static platform::Mutex lock;
  static std::random_device source;
  platform::Lock guard(lock);
  return source();
}

}  // namespace

CEzusb::CEzusb(uint32_t transfer_bytes, uint8_t pipe, const ZentrixModel* model, std::u16string id)
    : transfer_bytes_(transfer_bytes),
      pipe_(pipe | 0x80),
      model_(model),
      id_(std::move(id)),
      product_(parse_usb_id(id_).value_or(UsbIdentity{}).product),
      session_(static_cast<uint16_t>(random_number())),
      mask_(session_mask(session_)) {}

CEzusb::~CEzusb() {
  guarded([this] { Close(); });
  // The device is deleted even if Close has failed, since its reads must end before their buffers are freed.
  device_.reset();
}

// ---- Opening and closing

bool CEzusb::OpenHandle() {
  platform::Lock guard(lock_);
  gone_ = timed_out_ = false;
  last_reset_ms_ = 0;
  UsbError error = kUsbFailed;
  device_.reset();  // the old connection ends first, since only one connection at a time gets the frames
  device_ = usb_backend().open(id_, transfer_bytes_ != 0, &error);
  if (!device_) debug_log(1, "open error, %u", error);
  return device_ != nullptr;
}

void CEzusb::ReleaseHandle() {
  platform::Lock guard(lock_);
  device_.reset();
}

bool CEzusb::Open(bool pulse) {
  platform::Lock guard(lock_);
  retries_ = 5;
  const auto ready = [&] {
    if (!OpenHandle()) return false;
    for (Transfer& t : transfers_)
      if (!t.buffer && !(t.buffer = platform::big_block(transfer_bytes_))) return false;
    if (!SelfCheck()) return false;
    Pause(10);
    return CheckHandshake() && (!pulse || (WriteControl(1) && WriteControl(0) && WriteControl(1)));
  };
  if (guarded(false, ready)) return true;
  Close();
  return false;
}

void CEzusb::Close() {
  platform::Lock guard(lock_);
  opened_ = false;
  if (device_) {
    WriteControl(0);
    std::array<uint8_t, 2> reply;
    VendorOrClassRequest({.request = kRequestClosed}, reply);
    device_.reset();  // this ends the reads that are still on their way
  }
  for (Transfer& t : transfers_) {
    t.buffer.reset();
    t.busy = false;
  }
}

bool CEzusb::SelfCheck() {
  const uint64_t start = NowMs();
  do {
    std::array<uint8_t, 2> reply{};
    uint32_t done = 0;
    if (VendorOrClassRequest({.request = kRequestSession, .value = session_}, reply, &done) && done >= 1 &&
        reply[0] == kAcknowledged)
      return true;
    Pause(200);
  } while (NowMs() - start <= 1000);
  debug_log(1, "%s error", "bSelfCheck");
  return false;
}

bool CEzusb::CheckHandshake() {
  Handshake challenge, answer{};
  for (uint8_t& byte : challenge) byte = static_cast<uint8_t>(random_number());
  const auto any_of = [](uint8_t first) { return static_cast<uint8_t>(first + random_number() % kHandshakeCodes); };
  const Handshake expected = handshake_answer(challenge);
  uint32_t done = 0;
  return VendorOrClassRequest({.in = false, .request = any_of(kRequestChallenge)}, challenge) &&
         VendorOrClassRequest({.request = any_of(kRequestAnswer)}, answer, &done) && done == answer.size() &&
         answer == expected;
}

bool CEzusb::VendorOrClassRequest(const UsbRequest& request, std::span<uint8_t> data, uint32_t* done, uint32_t* error) {
  platform::Lock guard(lock_);
  uint32_t moved = 0;
  const bool possible = device_ && data.size() <= kLongestRequest;
  const UsbError result = possible ? device_->control(request, data, &moved) : kUsbFailed;
  if (done) *done = moved;
  if (error) *error = result;
  if (result && device_) debug_log(1, "VendorOrClassRequest error, %u", result);
  if (result == kUsbGone) gone_ = true;
  return result == kUsbOk;
}

uint16_t CEzusb::GetRevision() {
  platform::Lock guard(lock_);
  std::array<uint8_t, 18> d{};
  const uint16_t revision = device_ && device_->descriptor(d) ? static_cast<uint16_t>(d[12] | d[13] << 8) : 0;
  debug_log(2, "GetRevision, %hu", revision);
  return revision;
}

void CEzusb::ResetPort() {
  platform::Lock guard(lock_);
  debug_log(1, "ResetPort");
  if (device_) device_->reset_port();
}

// Returns the device, for use without the lock: a pause must not hold up requests of other threads, which may even
// close the device.
std::shared_ptr<UsbDevice> CEzusb::device() const {
  platform::Lock guard(lock_);
  return device_;
}

void CEzusb::Pause(uint32_t milliseconds) {
  if (const auto d = device())
    d->pause(milliseconds);
  else
    platform::pause_ms(milliseconds);
}

uint64_t CEzusb::NowMs() {
  const auto d = device();
  return d ? d->now_ms() : platform::tick_ms();
}

// ---- The region of interest

bool CEzusb::put_roi(const RawRect& rect) {
  {
    platform::Lock guard(roi_lock_);
    if (rect == requested_) return false;
    requested_ = rect;
    roi_pending_ = true;
  }
  OnRoiSet();
  return true;
}

void CEzusb::clear_roi() {
  platform::Lock guard(roi_lock_);
  requested_ = applied_ = window_ = {};
  roi_pending_ = false;
}

RawRect CEzusb::requested_roi() const {
  platform::Lock guard(roi_lock_);
  return requested_;
}
RawRect CEzusb::applied_roi() const {
  platform::Lock guard(roi_lock_);
  return applied_;
}
RawRect CEzusb::sensor_window() const {
  platform::Lock guard(roi_lock_);
  return window_;
}
bool CEzusb::roi_pending() const {
  platform::Lock guard(roi_lock_);
  return roi_pending_;
}
void CEzusb::mark_roi_pending() {
  platform::Lock guard(roi_lock_);
  roi_pending_ = true;
}

void CEzusb::ApplyRoi() {
  RawRect window;
  {
    platform::Lock guard(roi_lock_);
    roi_pending_ = false;
    applied_ = requested_;
    window = window_ = NormalizeRoi(applied_);
  }
  WriteRoi(window);
}
