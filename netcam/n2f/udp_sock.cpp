#include "netcam/n2f/udp_sock.h"

#include <sys/socket.h>

#include <cerrno>

#include "netcam/usys/usys_log.h"

namespace quorlan {
namespace {

// The number of CheckAlive() calls that a channel with Direction::InOut survives without a keep-alive message or an
// RTCP report from its peer.
constexpr uint32_t kSilentChecks = 3;
constexpr int kMostReports = 256;  // the most RTCP reports that are read at one check

}  // namespace

bool CUdpSock::Connect(const std::string& address, uint16_t port) {
  const auto peer = CSocketAddrInfo::Resolve(address, port);
  return peer && ConnectTo(*peer);
}

bool CUdpSock::ConnectTo(CSocketAddrInfo peer) {
  if (connect(handle_, peer.raw(), sizeof peer.address) != 0) {
    USYS_LOG("udp connect failed, ret=[%d]", errno);
    return false;
  }
  set_peer(peer);
  peer_ = peer;
  mark_connected();
  if (request_.address_mode == AddrMode::SActive) SendControl(ControlType::Active);
  raise_connected();
  return true;
}

CBaseSocket::Got CUdpSock::Recv(RtpPacketBuf& buffer) {
  const std::span<uint8_t> room = buffer.room();
  CSocketAddrInfo source;
  socklen_t size = sizeof source.address;
  const ssize_t length = recvfrom(handle_, room.data(), room.size(), MSG_TRUNC, source.raw(), &size);
  if (length < 0) {
    if (errno != ECONNREFUSED) return Got::Nothing;
    USYS_LOG("This connection is reset by peer! ChannelID=[%u]", request_.channel);
    LogChannel();
    return Got::Closed;
  }
  // A datagram that is longer than the buffer was cut off, so it is ignored.
  if (static_cast<size_t>(length) > room.size()) return Got::Other;
  const auto packet = room.first(static_cast<size_t>(length));
  if (!connected_) return RecvFirst(packet, source, buffer);
  // A connected socket gets no datagrams from strangers, except those that came before it was connected.
  return source == peer_ ? Accept(packet, buffer) : Got::Other;
}

CBaseSocket::Got CUdpSock::RecvFirst(std::span<const uint8_t> packet, const CSocketAddrInfo& source,
                                     RtpPacketBuf& buffer) {
  if (packet.size() <= kRtpHeader || is_stranger(source)) return Got::Other;
  if (request_.direction == Direction::In && !is_control(packet)) {
    if (!ConnectTo(source)) return Got::Other;
    USYS_LOG("UDP IN channel connected! ChannelID=[%u]", request_.channel);
    LogChannel();
    if (companion && companion->Connect(source.host(), static_cast<uint16_t>(source.port() + 1))) {
      USYS_LOG("UDP IN channel, rtcp connected, ChID=[%u]", request_.channel);
      SendRtcp();
    }
    return Accept(packet, buffer);
  }
  if (ParseControl(packet) == ControlType::Active && request_.direction == Direction::InOut && ConnectTo(source)) {
    USYS_LOG("UDP %s channel connected, ChannelID=[%u]", DirectionName(request_.direction).c_str(), request_.channel);
    LogChannel();
  }
  return Got::Other;
}

void CUdpSock::SendRtcp() {
  companion->Send(pack_rtcp(request_.direction, request_.id));
}

bool CUdpSock::DrainRtcp() {
  int reports = 0;
  for (uint8_t unread; connected_ && reports < kMostReports && recv(companion->handle(), &unread, 1, 0) >= 0;)
    ++reports;
  return reports > 0;
}

bool CUdpSock::CheckAlive() {
  if (companion) {
    if (DrainRtcp()) keep_alive_count_ = 0;
    SendRtcp();
  }
  if (request_.direction == Direction::InOut && keep_alive_count_++ >= kSilentChecks) {
    USYS_LOG("Keep alive timeout, Close this channel, ID=[%u]", request_.channel);
    return false;
  }
  SendControl(ControlType::Active);
  return CBaseSocket::CheckAlive();
}

}  // namespace quorlan
