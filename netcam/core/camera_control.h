// The control channel of one listed camera: sets the camera's parameters and receives their values.
#pragma once
#include <array>
#include <atomic>
#include <bitset>
#include <optional>

#include "netcam/core/camera_table.h"
#include "netcam/usys/usys_transceiver.h"

namespace quorlan {

constexpr uint16_t kControlPort = 12000;
constexpr uint8_t kAllParas = 255;

struct ControlMessage {
  // Unasked is the direction of every message that isn't a reply: the library's requests and the camera's
  // notifications.
  enum class Direction : uint8_t { Unasked = 0, Reply = 1 };
  enum class Command : uint8_t { Set = 0, Get = 1, Notify = 2 };
  uint32_t sequence = 0;
  Direction direction = Direction::Unasked;
  Command command = Command::Set;
  uint8_t id = 0;
  std::optional<int32_t> value;
};
std::vector<uint8_t> pack_control(const ControlMessage&);
// Returns nothing if the datagram is malformed.
std::optional<ControlMessage> unpack_control(std::span<const uint8_t> datagram);

class cmd_session : public usys_transceiver_udp {
 public:
  cmd_session(usys_smartptr<usys_reactor> reactor, usys_smartptr<CMgr> table, const DiscCmdFndRes& camera);

  // These functions are for the reactor's thread. open() opens the socket and asks for all parameters. It is called
  // again after an error has closed the socket.
  bool open();
  void end();
  bool complete() const { return missing_ == 0; }  // returns whether the values of all parameters are known

  // These functions may be called from any thread.
  void put(int id, int32_t value);  // a parameter that the camera lacks is ignored
  int32_t value(int id) const { return values_[static_cast<uint8_t>(id)]; }
  void heard();

 protected:
  void handle_input(std::span<const uint8_t> datagram, uint32_t source) override;

 private:
  void send_para(ControlMessage::Command command, uint8_t id, std::optional<int32_t> value = {});
  void forget();  // marks every parameter of the camera as unknown again
  void request_missing();
  void check_complete();
  void store_value(uint8_t id, int32_t value);
  void poll();

  const usys_smartptr<CMgr> table_;
  const std::string serial_, address_;
  std::bitset<256> present_, known_;
  std::bitset<256> reported_;  // ids of the parameters that the camera has reported to this session
  int missing_ = 0;
  std::array<std::atomic<int32_t>, 256> values_;
  std::atomic<uint32_t> sequence_ = 0;
  std::atomic<uint64_t> last_heard_;  // time of the camera's last message or video packet, in ms
  uint64_t last_request_;
  usys_timer_ref timer_;
};

}  // namespace quorlan
