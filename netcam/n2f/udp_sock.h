// The UDP socket of a channel. It serves plain channels, which have no URL, and the RTP packets of RTSP sessions.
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
  bool DrainRtcp();  // reads the RTCP reports that have come; returns whether there was any

  CSocketAddrInfo peer_;
};

}  // namespace quorlan
