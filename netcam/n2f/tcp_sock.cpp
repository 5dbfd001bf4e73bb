#include "netcam/n2f/tcp_sock.h"

#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "netcam/usys/usys_log.h"

namespace quorlan {

N2fResult CTcpSock::Create() {
  const N2fResult result = CBaseSocket::Create();
  const int on = 1;
  if (result == N2fResult::Ok && setsockopt(handle_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) != 0) {
    USYS_LOG("setsockopt TCP_NODELAY failed!");
  }
  return result;
}

bool CTcpSock::Listen() {
  if (request_.address_mode == AddrMode::Give) return true;
  listening_ = listen(handle_, 1) == 0;
  if (!listening_) USYS_LOG("Tcp Socket listen failed");
  return listening_;
}

bool CTcpSock::Connect(const std::string& address, uint16_t port) {
  return listening_ || CBaseSocket::Connect(address, port);
}

bool CTcpSock::OnConnected() {
  SendControl(ControlType::Active);
  return true;
}

CBaseSocket::Got CTcpSock::Recv(RtpPacketBuf& buffer) {
  return listening_ ? accept_peer() : ReadFrame(buffer);
}

CBaseSocket::Got CTcpSock::accept_peer() {
  CSocketAddrInfo peer;
  socklen_t size = sizeof peer.address;
  const int accepted = accept4(handle_, peer.raw(), &size, SOCK_NONBLOCK | SOCK_CLOEXEC);
  if (accepted < 0) {
    if (errno == EAGAIN || errno == EINTR) return Got::Nothing;
    USYS_LOG("tcp socket accept failed, channelID=[%u]", request_.channel);
    USYS_LOG("TCP %s channel accept FAILED, ChannelID=[%u], Channel closed", DirectionName(request_.direction).c_str(),
             request_.channel);
    return Got::Closed;
  }
  if (is_stranger(peer)) {
    close(accepted);
    return Got::Other;
  }
  close(std::exchange(handle_, accepted));
  listening_ = false;
  set_peer(peer);
  SetBuffersByDirection();
  raise_connected();
  USYS_LOG("TCP %s channel accept SUCCESS, ChannelID=[%u], Wait active", DirectionName(request_.direction).c_str(),
           request_.channel);
  return Got::Other;
}

CBaseSocket::Got CTcpSock::ReadFrame(RtpPacketBuf& buffer) {
  const StreamItem frame = next_tcp_frame(stream_.bytes());
  if (frame.kind == StreamItem::Kind::Incomplete) return fill(stream_);
  stream_.consume(frame.length);
  if (connected_) return frame.kind == StreamItem::Kind::Packet ? Accept(frame.body, buffer) : Got::Other;

  const std::string direction = DirectionName(request_.direction);
  if (ParseControl(frame.body) != ControlType::Active) {
    USYS_LOG("TCP %s channel active FAILED, Invalid GUID, ChannelID=[%u]", direction.c_str(), request_.channel);
    return Got::Closed;
  }
  mark_connected();
  USYS_LOG("TCP %s channel active SUCCESS, ChannelID=[%u]", direction.c_str(), request_.channel);
  LogChannel();
  return Got::Other;
}

}  // namespace quorlan
