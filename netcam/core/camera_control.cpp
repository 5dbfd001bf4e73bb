#include "netcam/core/camera_control.h"

#include "netcam/usys/usys_log.h"
#include "netcam/usys/usys_net.h"
#include "platform/bytes.h"
#include "platform/clock.h"

namespace quorlan {
namespace {
using Command = ControlMessage::Command;
using Direction = ControlMessage::Direction;
constexpr uint32_t kMagic = 0x515A4E43;  // the letters "QZNC", with which each message begins
// The camera counts as unreachable if it has sent nothing for kSilent ms, or if values are still missing kUnanswered ms
// after they were last requested.
constexpr uint64_t kSilent = 3000, kUnanswered = 6000;
}  // namespace

std::vector<uint8_t> pack_control(const ControlMessage& message) {
  platform::ByteWriter out(true);
  out.u32(kMagic);
  out.u32(message.sequence);
  out.u8(static_cast<uint8_t>(message.direction));
  out.u8(static_cast<uint8_t>(message.command));
  out.u8(message.id);
  out.u8(message.value ? 4 : 0);
  if (message.value) out.i32(*message.value);
  return out.take();
}

std::optional<ControlMessage> unpack_control(std::span<const uint8_t> datagram) {
  platform::ByteReader in(datagram, true);
  const uint32_t magic = in.u32();
  ControlMessage message;
  message.sequence = in.u32();
  message.direction = Direction{in.u8()};
  message.command = Command{in.u8()};
  message.id = in.u8();
  const uint8_t length = in.u8();
  if (!in.ok() || magic != kMagic || in.left() != length) return {};
  if (length == 4) message.value = in.i32();
  return message;
}

cmd_session::cmd_session(usys_smartptr<usys_reactor> reactor, usys_smartptr<CMgr> table, const DiscCmdFndRes& camera)
    : usys_transceiver_udp(std::move(reactor)),
      table_(std::move(table)),
      serial_(camera.serial),
      address_(camera.address),
      last_heard_(platform::tick_ms()),
      last_request_(last_heard_) {
  for (auto& value : values_) value = -1;
  const QuorlanInst inst = make_inst(camera).inst;
  for (int id = 1; id <= QUORLAN_PARA_LAST; ++id) {
    present_[static_cast<size_t>(id)] = !inst.para[id].absent;
    values_[static_cast<size_t>(id)] = inst.para[id].def;
  }
  forget();
}

bool cmd_session::open() {
  const auto address = usys_parse_ipv4(address_);
  if (!address || !usys_transceiver_udp::open(0)) return false;
  if (!connect(*address, kControlPort)) {
    USYS_LOG("cmd_session::open, connect: errno = %d", errno);
    close();
    return false;
  }
  reactor_->cancel_timer(timer_);  // cancels the timer of the former socket
  timer_ = reactor_->schedule_timer(1000, true, [self = usys_smartptr(this)] { self->poll(); });
  send_para(Command::Get, kAllParas);
  request_missing();
  return true;
}

void cmd_session::end() {
  reactor_->cancel_timer(timer_);
  if (!is_open()) return;
  close_when_sent();
  // flush() usually sends the last messages and closes the socket immediately. If the socket stayed open, a message
  // from the camera could still make this session change the camera's entry in table_, which may already belong to a
  // new session.
  flush();
}

void cmd_session::put(int id, int32_t value) {
  if (id >= 1 && id <= QUORLAN_PARA_LAST && present_[static_cast<size_t>(id)]) {
    send_para(Command::Set, static_cast<uint8_t>(id), value);
  }
}

void cmd_session::heard() {
  last_heard_ = platform::tick_ms();
}

void cmd_session::send_para(Command command, uint8_t id, std::optional<int32_t> value) {
  send_datablock(pack_control({++sequence_, Direction::Unasked, command, id, value}));
}

void cmd_session::forget() {
  known_ = ~present_;
  missing_ = static_cast<int>(present_.count());
}

void cmd_session::request_missing() {
  if (complete()) return;
  last_request_ = platform::tick_ms();
  for (int id = 1; id <= QUORLAN_PARA_LAST; ++id) {
    if (!known_[static_cast<size_t>(id)]) send_para(Command::Get, static_cast<uint8_t>(id));
  }
}

void cmd_session::handle_input(std::span<const uint8_t> datagram, uint32_t) {
  heard();
  const auto message = unpack_control(datagram);
  if (!message) return;
  if (table_->state(serial_)) {
    forget();
    check_complete();
    request_missing();
  }
  const bool reply = message->direction == Direction::Reply && message->command == Command::Get;
  const bool notification = message->direction == Direction::Unasked && message->command == Command::Notify;
  if (message->value && (reply || notification)) store_value(message->id, *message->value);
}

void cmd_session::check_complete() {
  if (complete()) table_->ready(serial_);
}

void cmd_session::store_value(uint8_t id, int32_t value) {
  // The first report of a parameter to this session counts as a change even if the value is the default: the camera may
  // have been listed before with another value, which a stream still remembers.
  const bool changed = values_[id].exchange(value) != value || !reported_[id];
  reported_.set(id);
  if (!known_[id]) {
    known_.set(id);
    --missing_;
    check_complete();
  }
  if (changed && id >= 1 && id <= QUORLAN_PARA_LAST) table_->tell(serial_, id, value);
}

void cmd_session::poll() {
  const uint64_t now = platform::tick_ms();
  if (now - last_heard_ > kSilent || (!complete() && now - last_request_ > kUnanswered)) {
    USYS_LOG("cmd_session::handle_timeout, timeout");
    table_->unreachable(serial_);
  }
  if (!is_open()) return;
  send_para(Command::Get, kAllParas);
  request_missing();
}

}  // namespace quorlan
