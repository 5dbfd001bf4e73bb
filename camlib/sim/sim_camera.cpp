// Registers, events and faults of a simulated camera. sim_requests.cpp has its requests, sim_frames.cpp its frames.
#include "camlib/sim/sim_camera.h"

#include <utility>

namespace {
constexpr size_t kEeprom = 65536;

// Returns the serial number of the camera at a port. Its last digit is the number of the port.
std::string serial_at(const std::u16string& id) {
  return "AB1711091200000123456789ABCDEF" + std::string(1, static_cast<char>(id.back()));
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
      block_(make_data_block(serial_at(id_), {})),
      eeprom_(kEeprom, 0xFF) {}

// ---- Registers

uint32_t SimCamera::reg(uint8_t request, uint16_t number) const {
  platform::Lock guard(lock_);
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
  platform::Lock guard(lock_);
  return std::exchange(trace_, {});
}

std::vector<std::pair<uint16_t, uint16_t>> SimCamera::writes(std::span<const SimRequest> trace, uint8_t request) {
  std::vector<std::pair<uint16_t, uint16_t>> all;
  for (const SimRequest& r : trace)
    if (r.request == request) all.emplace_back(r.index, r.value);
  return all;
}

// ---- Events and faults

void SimCamera::unplug() {
  platform::Lock guard(lock_);
  plugged_ = false;
  control_ = 0;
  finish_all(kUsbGone);
  registers_.clear();
}
void SimCamera::plug() {
  platform::Lock guard(lock_);
  plugged_ = true;
}
bool SimCamera::is_plugged() const {
  platform::Lock guard(lock_);
  return plugged_;
}
void SimCamera::fail(uint8_t request, int times) {
  platform::Lock guard(lock_);
  failing_[request] = times;
}
void SimCamera::wrong_answer(int times) {
  platform::Lock guard(lock_);
  wrong_answers_ = times;
}
void SimCamera::cut_packet(int frames) {
  platform::Lock guard(lock_);
  cut_ = frames;
}
void SimCamera::tear() {
  platform::Lock guard(lock_);
  torn_ = true;
}
void SimCamera::join_late() {
  platform::Lock guard(lock_);
  late_ = true;
}
void SimCamera::fail_reads(int times) {
  platform::Lock guard(lock_);
  failing_reads_ = times;
}
void SimCamera::silence(bool on) {
  platform::Lock guard(lock_);
  silent_ = on;
  pump();
}
void SimCamera::set_defects(std::vector<std::vector<std::array<int, 2>>> rows) {
  platform::Lock guard(lock_);
  defects_ = std::move(rows);
  block_ = make_data_block(serial_at(id_), defects_);
  scene_ = {};
}
void SimCamera::set_light(const std::array<uint16_t, 3>& gains, uint32_t exposure) {
  platform::Lock guard(lock_);
  const double bright = kSimFullExposure / exposure;
  for (size_t c = 0; c < 3; c++) white_[2 - c] = bright * (gains[c] ? double(gains[1]) / gains[c] : 1);
}
void SimCamera::set_scene(const sim::Setting& setting) {
  platform::Lock guard(lock_);
  setting_ = setting;
}
void SimCamera::set_dark_signal(bool on) {
  platform::Lock guard(lock_);
  dark_signal_ = on;
}
void SimCamera::set_data_block(std::vector<uint8_t> block) {
  platform::Lock guard(lock_);
  block_ = std::move(block);
}
void SimCamera::set_board_version(uint8_t version) {
  platform::Lock guard(lock_);
  board_->version = version;
}
void SimCamera::set_variant(uint8_t variant) {
  platform::Lock guard(lock_);
  board_->variant = variant;
}
void SimCamera::set_revision(uint16_t revision) {
  platform::Lock guard(lock_);
  board_->revision = revision;
}
uint16_t SimCamera::revision() const {
  platform::Lock guard(lock_);
  return board_->revision;
}
void SimCamera::trigger() {
  platform::Lock guard(lock_);
  if (triggers_++ == 0) exposed_since_ = Clock::now();
  pump();
}
