// The discovery protocol: requests by broadcast that look for cameras, the cameras' answers, and requests that change a
// camera's address.
#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "netcam/core/records.h"
#include "netcam/usys/usys_transceiver.h"

namespace quorlan {

class CMgr;
constexpr uint16_t kDiscoveryPort = 21478;
using SessionId = std::array<uint8_t, 16>;

// These functions return the datagrams of the two requests. The request with network settings is empty if its texts are
// too long.
std::vector<uint8_t> pack_find_request(uint32_t sequence, const SessionId& id);
std::vector<uint8_t> pack_network_request(uint32_t sequence, const std::string& serial, const QuorlanNetwork& settings);
// Returns the camera's answer, or null if the datagram isn't a complete answer to a request with this id.
usys_smartptr<DiscCmdFndRes> unpack_find_response(std::span<const uint8_t> datagram, const SessionId& id);

// Looks for cameras every second, from one local address. All functions are for the reactor's thread.
class discovery_session : public usys_transceiver_udp {
 public:
  discovery_session(usys_smartptr<usys_reactor> reactor, usys_smartptr<CMgr> table);
  // Binds the socket to local_address, so that requests leave only through the interface with that address.
  bool open(uint32_t local_address, uint32_t destination);
  void send_net(const std::string& serial, const QuorlanNetwork& settings);

 protected:
  void handle_input(std::span<const uint8_t> datagram, uint32_t source) override;
  // The socket stays open after an error, since a cable that was pulled out may be plugged in again.
  bool survives_error() override { return true; }
  void on_closed() override { reactor_->cancel_timer(timer_); }

 private:
  void send_find();

  const usys_smartptr<CMgr> table_;
  SessionId id_{};
  uint32_t sequence_ = 0;
  usys_timer_ref timer_;
};

}  // namespace quorlan
