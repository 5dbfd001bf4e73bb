#include "netcam/n2f/base_sock.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "netcam/usys/usys_log.h"
#include "platform/bytes.h"
#include "platform/clock.h"

namespace quorlan {
namespace {

constexpr int kSmallBuffer = 8192, kLargeBuffer = 262144;
// The size that is requested for the receive buffer of a UDP socket; the system may give less. A key frame comes in one
// burst, and packets that don't fit into the buffer are lost.
constexpr int kDatagramBuffer = 4 << 20;
// The number of CheckAlive() calls that a channel survives without data, and the number that it survives without a
// connection.
constexpr uint32_t kIdleChecks = 3, kConnectChecks = 2;
constexpr uint64_t kReportEvery = 2048;  // how many packets come between two reports of the statistics

}  // namespace

CBaseSocket::CBaseSocket(const CAddChMsg& request, CPtrQue& pool)
    : request_(request), ring_(pool, format, *request_.client) {
  format.depacketise = request.depacketise;
  request_.peer_address = request.peer_address.substr(0, request.peer_address.find('%'));
}

CBaseSocket::~CBaseSocket() {
  companion.reset();
  USYS_LOG("CBaseSocket::CloseSocket: local = %s:%hu, peer = %s:%hu", request_.local_address.c_str(),
           request_.local_port, request_.peer_address.c_str(), request_.peer_port);
  if (handle_ < 0) return;
  shutdown(handle_, SHUT_RDWR);
  close(handle_);
}

N2fResult CBaseSocket::Create() {
  const bool any = request_.local_address.empty(), session = request_.kind() == Protocol::Rtsp;
  const N2fResult result = GApi::CreateSocket(handle_, any || session ? kAnyAddress : request_.local_address,
                                              session ? 0 : request_.local_port, request_.kind());
  if (result == N2fResult::Ok) SetBuffersByDirection();
  return result;
}

void CBaseSocket::SetBuffersByDirection() {
  GApi::SetSocketBuffers(handle_, request_.direction == Direction::In ? kSmallBuffer : kLargeBuffer,
                         request_.kind() == Protocol::Udp ? kDatagramBuffer : kLargeBuffer);
}

bool CBaseSocket::Connect(const std::string& address, uint16_t port) {
  auto peer = CSocketAddrInfo::Resolve(address, port);
  if (!peer) return false;
  if (connect(handle_, peer->raw(), sizeof peer->address) != 0 && errno != EINPROGRESS) {
    USYS_LOG("tcp connect failed, ret=[%d]", errno);
    return false;
  }
  set_peer(*peer);
  connecting_ = true;
  return true;
}

bool CBaseSocket::finish_connect() {
  connecting_ = false;
  int error = 0;
  socklen_t size = sizeof error;
  if (getsockopt(handle_, SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error != 0) {
    USYS_LOG("tcp connect failed, ret=[%d]", error);
    return false;
  }
  mark_connected();
  return OnConnected();
}

void CBaseSocket::mark_connected() {
  connected_ = true;
  connect_time_ = time(nullptr);
}

void CBaseSocket::set_peer(const CSocketAddrInfo& peer) {
  request_.peer_address = peer.host();
  request_.peer_port = peer.port();
}

bool CBaseSocket::is_stranger(const CSocketAddrInfo& source) const {
  return !request_.peer_address.empty() && source.host() != request_.peer_address;
}

void CBaseSocket::raise_local(ChannelEvent event) const {
  request_.client->on_event(event, {request_.channel, request_.local_address, request_.local_port});
}

void CBaseSocket::raise_connected() const {
  request_.client->on_event(ChannelEvent::Connected, {request_.channel, request_.peer_address, request_.peer_port});
}

bool CBaseSocket::Send(std::span<const uint8_t> bytes) {
  return connected_ && send(handle_, bytes.data(), bytes.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(bytes.size());
}

void CBaseSocket::SendControl(ControlType type) {
  // RTSP sessions and their RTP channels send no control packets, since RTSP servers don't know them.
  if (request_.parent || request_.kind() == Protocol::Rtsp) return;
  Send(pack_control_packet(type, request_.id, request_.kind() == Protocol::Tcp));
}

CBaseSocket::Got CBaseSocket::fill(StreamBuffer& stream) {
  const std::span<uint8_t> room = stream.room();
  const ssize_t length = recv(handle_, room.data(), room.size(), 0);
  if (length > 0) {
    stream.add(static_cast<size_t>(length));
    return Got::Other;
  }
  if (length < 0 && (errno == EAGAIN || errno == EINTR)) return Got::Nothing;
  USYS_LOG("This connection is reset by peer! ChannelID=[%u]", request_.channel);
  LogChannel();
  return Got::Closed;
}

// Returns whether the packet has the payload type of control packets. If the channel's video uses this type, no packet
// counts as a control packet.
bool CBaseSocket::is_control(std::span<const uint8_t> packet) const {
  platform::ByteReader in(packet);
  return in.u8() & 0x80 && (in.u8() & 127) == kControlPayload && !format.GetPayloadCodec(kControlPayload);
}

std::optional<ControlType> CBaseSocket::ParseControl(std::span<const uint8_t> packet) {
  const auto control = unpack_control_packet(packet);
  if (!control) return {};
  if (control->type == ControlType::Active) {
    keep_alive_count_ = 0;
  } else if (control->type == ControlType::Close) {
    USYS_LOG("Peer request CLOSE channel, ChannelID=[%u], DataDir=[%s], PeerIp = %s, Name = %s", request_.channel,
             DirectionName(request_.direction).c_str(), request_.peer_address.c_str(), request_.name.c_str());
  } else if (control->type == ControlType::ParameterSets && format.sets.pps.bytes().empty()) {
    format.sets = unpack_parameter_sets(control->payload).value_or(format.sets);
  }
  return control->type;
}

CBaseSocket::Got CBaseSocket::Accept(std::span<const uint8_t> packet, RtpPacketBuf& buffer) {
  receive_idle_count_ = 0;
  if (packet.size() <= kRtpHeader || packet.size() > kLongestPacket) return Got::Other;
  if (is_control(packet)) return ParseControl(packet) == ControlType::Close ? Got::Closed : Got::Other;
  if (packet.data() != buffer.room().data()) memcpy(buffer.room().data(), packet.data(), packet.size());
  buffer.received = static_cast<uint16_t>(packet.size());
  return Got::Packet;
}

bool CBaseSocket::CountAndQueue(RtpPacketBuf* received) {
  if (!received->Parse(format)) return false;
  if (packets_ % kReportEvery == 0) {
    const double sent =
        static_cast<uint16_t>(received->sequence - std::exchange(reported_sequence_, received->sequence));
    const ChannelStatistics statistics{.kind = request_.kind(),
                                       .packets = packets_,
                                       .loss = sent > 0 ? (sent - double{kReportEvery}) / (sent / 100) : 0};
    if (packets_) {
      request_.client->on_event(ChannelEvent::Statistics, {.id = request_.channel, .statistics = statistics});
      USYS_LOG(
          "\t\t INID=[%u][%s], Local=[%s|%hu], Peer[%s|%hu], %c, Recv=[%lld], Miss=[%.3f%%], Rfc3984Error = %u, "
          "Name = %s",
          request_.channel, ProtocolName(statistics.kind).c_str(), request_.local_address.c_str(), request_.local_port,
          request_.peer_address.c_str(), request_.peer_port, statistics.letter, static_cast<long long>(packets_),
          statistics.loss, format.errors, request_.name.c_str());
    }
  }
  ++packets_;
  ring_.Put(received, platform::tick_ms());
  return true;
}

bool CBaseSocket::CheckAlive() {
  if (connected_ ? receive_idle_count_++ < kIdleChecks : connect_wait_count_++ < kConnectChecks) return true;
  USYS_LOG(connected_ ? "Recv data timeout, Close this channel,ID=[%u], Bind = %s:%hu, Peer = %s:%hu, Name = %s"
                      : "Wait channel connect timeout, Close this channel[%u], Bind = %s:%hu, Peer = %s:%hu, Name = %s",
           request_.channel, request_.local_address.c_str(), request_.local_port, request_.peer_address.c_str(),
           request_.peer_port, request_.name.c_str());
  return false;
}

void CBaseSocket::LogChannel() const {
  tm t{};
  localtime_r(&connect_time_, &t);
  USYS_LOG("\t\t ChID=[%u], IsConnect=[%d], ActiveTime=[%04d-%02d-%02d %02d:%02d:%02d], Name = %s", request_.channel,
           connected_, t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec, request_.name.c_str());
  USYS_LOG("\t\t DataDir=[%s], AddrMode=[%s], Protocol=[%s], Local=[%s|%hu], Peer=[%s|%hu]",
           DirectionName(request_.direction).c_str(), AddrModeName(request_.address_mode).c_str(),
           ProtocolName(request_.kind()).c_str(), request_.local_address.c_str(), request_.local_port,
           request_.peer_address.c_str(), request_.peer_port);
}

}  // namespace quorlan
