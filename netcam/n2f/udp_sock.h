// A channel of datagrams: a plain channel, or the channel that receives a session's RTP.
#pragma once
#include "netcam/n2f/base_sock.h"

namespace quorlan {

class CUdpSock final : public CBaseSocket {
 public:
  using CBaseSocket::CBaseSocket;
  bool Connect(const std::string& address, uint16_t port) override;
  Got Recv(RtpPacketBuf& buffer) override;
  bool CheckAlive() override;

 private:
  bool ConnectTo(CSocketAddrInfo peer);
  Got RecvFirst(std::span<const uint8_t> packet, const CSocketAddrInfo& source, RtpPacketBuf& buffer);
  void SendRtcp();
  bool DrainRtcp();  // returns whether anything had come

  CSocketAddrInfo peer_;
};

}  // namespace quorlan
