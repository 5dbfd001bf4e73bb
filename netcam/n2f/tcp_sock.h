// The socket of a plain channel over TCP. With AddrMode::Give it connects to the peer and sends it ControlType::Active.
// In all other modes it listens for one peer, whose first message must be ControlType::Active.
#pragma once
#include "netcam/n2f/base_sock.h"

namespace quorlan {

class CTcpSock final : public CBaseSocket {
 public:
  using CBaseSocket::CBaseSocket;
  N2fResult Create() override;
  bool Listen() override;
  bool Connect(const std::string& address, uint16_t port) override;
  Got Recv(RtpPacketBuf& buffer) override;

 private:
  bool OnConnected() override;
  Got accept_peer();
  Got ReadFrame(RtpPacketBuf& buffer);

  bool listening_ = false;
  StreamBuffer stream_;
};

}  // namespace quorlan
