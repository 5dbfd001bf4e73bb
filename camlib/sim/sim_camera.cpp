#include "camlib/sim/sim_camera.h"

#include <algorithm>
#include <utility>

#include "platform/bytes.h"
#include "platform/bzip2.h"
#include "platform/clock.h"

namespace {
constexpr size_t kTraceLimit = 100000, kEeprom = 65536;
constexpr std::chrono::seconds kPulseAfter{1};
constexpr double kShortestFrame = 5000;                        // microseconds
constexpr char kSerial[] = "AB1711091200000123456789ABCDEF0";  // 31 characters

constexpr uint32_t kFrontEndBytes = 5;
SimRequest front_end_write(std::span<const uint8_t> data, uint16_t session) {
  std::array<uint8_t, kFrontEndBytes> d;
  for (size_t i = 0; i < d.size(); i++) d[i] = data[i] ^ byte_mask(session);
  return {kRequestFrontEnd, static_cast<uint32_t>(d[1] >> 4 | d[2] << 4 | d[3] << 12 | d[4] << 20),
          static_cast<uint16_t>(d[0] | (d[1] & 0xF) << 8), kFrontEndBytes};
}
}  // namespace

uint32_t SimRegisters::operator()(uint8_t request, uint16_t number) const {
  const auto it = values_.find(request << 16 | number);
  return it != values_.end() ? it->second : board_.identity(request, number);
}

SimCamera::SimCamera(uint16_t product, std::string place, std::unique_ptr<SimBoard> board, bool keeps_time)
    : product_(product),
      id_(usb_id(kCameraVendorId, product, place)),
      board_(std::move(board)),
      keeps_time_(keeps_time),
      registers_(*board_),
      block_(make_data_block(kSerial, {})),
      eeprom_(kEeprom, 0xFF) {
  if (keeps_time_) pacer_ = std::thread(&SimCamera::pace, this);
}

SimCamera::~SimCamera() {
  {
    std::lock_guard guard(lock_);
    ending_ = true;
  }
  wake_.notify_all();
  if (pacer_.joinable()) pacer_.join();
}

// ---- Registers

uint32_t SimCamera::reg(uint8_t request, uint16_t number) const {
  std::lock_guard guard(lock_);
  return registers_(request, number);
}

void SimCamera::write(uint8_t request, uint16_t number, uint32_t value) {
  const bool waited = board_->waits_for_trigger(registers_);
  registers_.set(request, number, value);
  board_->written(registers_, request, number);
  const std::optional<int> frames = board_->triggered(registers_, request, number);
  const bool new_mode = board_->waits_for_trigger(registers_) != waited;
  if (!frames && !new_mode) return;
  triggers_ = frames.value_or(0);
  exposed_since_ = Clock::now();
}

std::vector<SimRequest> SimCamera::take_trace() {
  std::lock_guard guard(lock_);
  return std::exchange(trace_, {});
}

std::vector<std::pair<uint16_t, uint16_t>> SimCamera::writes(std::span<const SimRequest> trace, uint8_t request) {
  std::vector<std::pair<uint16_t, uint16_t>> all;
  for (const SimRequest& r : trace)
    if (r.request == request) all.emplace_back(r.index, r.value);
  return all;
}

// ---- Requests

bool SimCamera::claim() {
  std::lock_guard guard(lock_);
  return !std::exchange(claimed_, true);
}
void SimCamera::release() {
  std::lock_guard guard(lock_);
  finish_all(kUsbAborted);
  claimed_ = false;
}

UsbError SimCamera::control(const UsbRequest& request, std::span<uint8_t> data, uint32_t* done) {
  std::lock_guard guard(lock_);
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
    case kRequestWriteLow:  // completes what the last kRequestWriteOld began
      write(kRequestRead32, index, registers_(kRequestWriteOld, index) << 16 | value);
      return reply({kAcknowledged});
    case kRequestFrontEnd: {
      if (data.size() != kFrontEndBytes) return kUsbFailed;
      const SimRequest written = front_end_write(data, session_);
      write(code, written.index, written.value);
      return kUsbOk;
    }
    case kRequestRead: {
      if (!request.in) return write(code, 0, index), kUsbOk;  // the speed of one sensor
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
  std::lock_guard guard(lock_);
  registers_.clear();
  control_ = 0;
  in_frame_ = false;
}

void SimCamera::pause(uint32_t milliseconds) {
  std::lock_guard guard(lock_);
  paused_ms_ += milliseconds;
  if (trace_.size() < kTraceLimit) trace_.push_back({kSimPause, milliseconds, 0, 0});
}

uint64_t SimCamera::now_ms() const {
  std::lock_guard guard(lock_);
  return platform::tick_ms() + paused_ms_;
}

// ---- Frames

SimFrame SimCamera::frame() const {
  std::lock_guard guard(lock_);
  return asked_frame();
}

SimFrame SimCamera::asked_frame() const {
  SimFrame f = board_->frame(registers_);
  f.white = white_;
  f.subject = setting_.subject;
  f.noise = setting_.noise_level();
  if (f.subject == sim::Subject::Slide && f.binned()) f.noise /= 2;
  f.dark_signal = dark_signal_;
  return f;
}

uint64_t SimCamera::exposure_us() const {
  return static_cast<uint64_t>(frame().exposure_us + 0.5);
}

std::vector<uint8_t> SimCamera::picture(uint32_t number) const {
  std::lock_guard guard(lock_);
  SimFrame f = asked_frame();
  f.covered = setting_.covered();
  SimScene scene;
  scene.set(f, defects_of(f.row));
  std::vector<uint8_t> out(f.bytes() - f.header);
  scene.fill(number, f.header, out);
  return out;
}

uint32_t SimCamera::frames_sent() const {
  std::lock_guard guard(lock_);
  return number_;
}

std::span<const std::array<int, 2>> SimCamera::defects_of(int row) const {
  if (static_cast<size_t>(row) >= defects_.size()) return {};
  return defects_[row];
}

UsbError SimCamera::submit(int slot, std::span<uint8_t> buffer, platform::Event& ready) {
  std::lock_guard guard(lock_);
  if (!plugged_) return kUsbGone;
  reads_.push_back({slot, buffer, &ready});
  pump();
  return kUsbOk;
}

UsbError SimCamera::result(int slot, uint32_t* bytes) const {
  std::lock_guard guard(lock_);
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
  std::lock_guard guard(lock_);
  finish_all(kUsbAborted);
}

// When it is exposed, as the registers stand now. Nothing: none is on its way.
std::optional<SimCamera::Clock::time_point> SimCamera::next_frame(const SimFrame& f) const {
  if (control_ != 3 || silent_ || f.width <= 0 || f.height <= 0) return {};
  const auto due =
      exposed_since_ +
      std::chrono::microseconds(static_cast<int64_t>(std::max({f.exposure_us, f.readout_us(), kShortestFrame})));
  if (triggers_ > 0 || !board_->waits_for_trigger(registers_)) return due;
  if (keeps_time_ && board_->waits_for_pulse(registers_)) return due + kPulseAfter;
  return {};
}

// A frame begins only when somebody waits for it; in between nothing is kept.
bool SimCamera::begin_frame() {
  SimFrame f = asked_frame();
  const auto due = next_frame(f);
  if (!due) return false;
  if (keeps_time_) {
    const auto now = Clock::now();
    if (now < *due) return false;
    exposed_since_ = now - *due < *due - exposed_since_ ? *due : now;  // a little late: the rate stays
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

// Frames of cameras that keep their time.
void SimCamera::pace() {
  std::unique_lock lock(lock_);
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

// ---- What befalls it

void SimCamera::unplug() {
  std::lock_guard guard(lock_);
  plugged_ = false;
  control_ = 0;
  finish_all(kUsbGone);
  registers_.clear();
}
void SimCamera::plug() {
  std::lock_guard guard(lock_);
  plugged_ = true;
}
bool SimCamera::is_plugged() const {
  std::lock_guard guard(lock_);
  return plugged_;
}
void SimCamera::fail(uint8_t request, int times) {
  std::lock_guard guard(lock_);
  failing_[request] = times;
}
void SimCamera::wrong_answer(int times) {
  std::lock_guard guard(lock_);
  wrong_answers_ = times;
}
void SimCamera::cut_packet(int frames) {
  std::lock_guard guard(lock_);
  cut_ = frames;
}
void SimCamera::tear() {
  std::lock_guard guard(lock_);
  torn_ = true;
}
void SimCamera::join_late() {
  std::lock_guard guard(lock_);
  late_ = true;
}
void SimCamera::fail_reads(int times) {
  std::lock_guard guard(lock_);
  failing_reads_ = times;
}
void SimCamera::silence(bool on) {
  std::lock_guard guard(lock_);
  silent_ = on;
  pump();
}
void SimCamera::set_defects(std::vector<std::vector<std::array<int, 2>>> rows) {
  std::lock_guard guard(lock_);
  defects_ = std::move(rows);
  block_ = make_data_block(kSerial, defects_);
  scene_ = {};
}
void SimCamera::set_light(const std::array<uint16_t, 3>& gains, uint32_t exposure) {
  std::lock_guard guard(lock_);
  const double bright = kSimFullExposure / exposure;
  for (size_t c = 0; c < 3; c++) white_[2 - c] = bright * (gains[c] ? double(gains[1]) / gains[c] : 1);
}
void SimCamera::set_scene(const sim::Setting& setting) {
  std::lock_guard guard(lock_);
  setting_ = setting;
}
void SimCamera::set_dark_signal(bool on) {
  std::lock_guard guard(lock_);
  dark_signal_ = on;
}
void SimCamera::set_data_block(std::vector<uint8_t> block) {
  std::lock_guard guard(lock_);
  block_ = std::move(block);
}
void SimCamera::set_board_version(uint8_t version) {
  std::lock_guard guard(lock_);
  board_->version = version;
}
void SimCamera::set_variant(uint8_t variant) {
  std::lock_guard guard(lock_);
  board_->variant = variant;
}
void SimCamera::set_revision(uint16_t revision) {
  std::lock_guard guard(lock_);
  board_->revision = revision;
}
uint16_t SimCamera::revision() const {
  std::lock_guard guard(lock_);
  return board_->revision;
}
void SimCamera::trigger() {
  std::lock_guard guard(lock_);
  if (triggers_++ == 0) exposed_since_ = Clock::now();
  pump();
}

// ---- Data block

std::vector<uint8_t> make_data_block(std::string_view serial, std::span<const std::vector<std::array<int, 2>>> rows) {
  constexpr size_t kGroup = 255;
  platform::ByteWriter table;
  table.u8('2');
  table.u16(static_cast<uint16_t>(rows.size()));
  for (const auto& pixels : rows) {
    std::map<std::pair<int, int>, std::vector<std::array<int, 2>>> groups;
    for (const auto& p : pixels) groups[{p[0] / 255, p[1] / 255}].push_back(p);
    table.u32(static_cast<uint32_t>(pixels.size()));
    for (const auto& [high, group] : groups) {
      table.u8(static_cast<uint8_t>(high.first));
      table.u8(static_cast<uint8_t>(high.second));
      table.u16(static_cast<uint16_t>(group.size()));
      for (const auto& p : group) table.u8(static_cast<uint8_t>(p[1] % kGroup));
      for (const auto& p : group) table.u8(static_cast<uint8_t>(p[0] % kGroup));
    }
  }
  const std::vector<uint8_t> packed = platform::pack_bzip2(table.data());
  platform::ByteWriter block;
  block.u32(static_cast<uint32_t>(packed.size() + 9));
  block.u8('2');
  block.u32(static_cast<uint32_t>(table.size()));
  block.bytes(packed);
  std::string record(serial);
  record.resize(32);
  block.text8(record);
  return block.take();
}
