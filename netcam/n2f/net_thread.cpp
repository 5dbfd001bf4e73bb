#include "netcam/n2f/net_thread.h"

#include <poll.h>
#include <pthread.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <utility>

#include "netcam/n2f/rtsp_sock.h"
#include "netcam/n2f/tcp_sock.h"
#include "netcam/n2f/udp_sock.h"
#include "netcam/usys/usys_log.h"
#include "platform/clock.h"

namespace quorlan {
namespace {

// A thread has at most kMostChannels channels, at most kMostOfAKind UDP sockets, and at most kMostOfAKind TCP sockets.
// The connections to RTSP servers don't count as TCP sockets here.
constexpr size_t kMostChannels = 63, kMostOfAKind = 32;
constexpr size_t kBuffersAtFirst = 1024, kMostBuffers = 10240;
constexpr int kReceivesInATurn = 96;
// Before a session is closed, its RTP channel still receives the video that has already come, in at most this many
// turns.
constexpr int kLastTurns = 16;
constexpr uint16_t kLowestRtpPort = 1025, kHighestRtpPort = 65000;
constexpr int kPortTries = 16;  // number of ports to try, since other programs may use some of them
constexpr uint64_t kForEver = UINT64_MAX;

}  // namespace

CNetThread::CNetThread(uint32_t index, CIpPortMgr& ports)
    : index_(index), ports_(ports), pool_(kBuffersAtFirst, kMostBuffers), thread_([this] {
        pthread_setname_np(pthread_self(), "quorlan n2f");
        USYS_LOG("Init distribute thread[%u] success!", index_);
        DistributeLoop();
        while (!channels_.empty()) CloseChannel(channels_.begin()->first);  // closes all channels when the thread ends
        USYS_LOG("UnInit distribute thread[%u] success!", index_);
      }) {}

CNetThread::~CNetThread() {
  PostMsg(CStopMsg{});
  thread_.join();
}

void CNetThread::PostMsg(CMsgBody message) {
  waiting_ += std::holds_alternative<CAddChMsg>(message);
  {
    const platform::Lock guard(lock_);
    messages_.push_back(std::move(message));
  }
  posted_.set();
}

void CNetThread::DistributeLoop() {
  std::array<pollfd, kMostChannels + 1> watched;
  std::array<uint32_t, kMostChannels> ids;
  for (;;) {
    size_t count = 0;
    uint64_t wait = kForEver;  // milliseconds until a channel has something to do
    for (const auto& [id, channel] : channels_) {
      ids[count] = id;
      watched[count++] = {channel.socket->handle(), channel.socket->connecting() ? short{POLLOUT} : short{POLLIN}, 0};
      wait = std::min(wait, channel.socket->do_what_is_due().value_or(kForEver));
      if (channel.has_more) wait = 0;
    }
    watched[count] = {posted_.descriptor(), POLLIN, 0};
    if (poll(watched.data(), count + 1, wait == kForEver ? -1 : static_cast<int>(wait)) < 0 && errno != EINTR) {
      USYS_LOG("Distribute Thread[%u] select error!", index_);
      platform::pause_ms(10);  // the reason may be that memory is short, and then a later try may succeed
    }
    if (watched[count].revents && !OnMessages()) return;
    for (size_t i = 0; i < count; ++i) {
      const auto found = channels_.find(ids[i]);  // serving an earlier channel in this loop may have closed this one
      if (found == channels_.end() || !(watched[i].revents || found->second.has_more)) continue;
      if (!serve(found->second)) CloseChannel(ids[i]);
    }
  }
}

bool CNetThread::serve(Channel& channel) {
  using Got = CBaseSocket::Got;
  CBaseSocket& socket = *channel.socket;
  if (socket.connecting()) return socket.finish_connect();
  Got got = Got::Other;
  for (int i = 0; i < kReceivesInATurn && (got == Got::Packet || got == Got::Other); ++i) {
    RtpPacketBuf* const buffer = take_buffer();
    got = socket.Recv(*buffer);
    if (got != Got::Packet || !socket.CountAndQueue(buffer)) pool_.PushFront(buffer);
  }
  channel.has_more = got != Got::Nothing;
  return got != Got::Closed;
}

// Returns a free buffer. If all buffers are in use, the channel that holds the most of them loses its packets, so that
// the other channels lose none.
RtpPacketBuf* CNetThread::take_buffer() {
  if (RtpPacketBuf* const buffer = pool_.Pop()) return buffer;
  const auto held = [](const auto& entry) { return entry.second.socket->ring().held(); };
  std::ranges::max_element(channels_, {}, held)->second.socket->ring().Reset();
  return pool_.Pop();
}

bool CNetThread::OnMessages() {
  posted_.reset();
  std::vector<CMsgBody> taken;
  {
    const platform::Lock guard(lock_);
    taken.swap(messages_);
  }
  for (const CMsgBody& message : taken) {
    if (std::holds_alternative<CStopMsg>(message)) return false;  // this is always the last message
    if (std::holds_alternative<CCheckMsg>(message)) CheckChannels();
    if (const auto* add = std::get_if<CAddChMsg>(&message)) OnAddChannel(*add);
    if (const auto* del = std::get_if<CDelChMsg>(&message)) remove_channel(del->channel);
  }
  return true;
}

void CNetThread::OnAddChannel(const CAddChMsg& request) {
  const N2fResult result = open_channel(request);
  --waiting_;
  USYS_LOG("CAddChMsg::Response: unRet = %d, unChID=%u, strBindIp = %s, usBindPort=%hu", static_cast<int>(result),
           request.channel, request.local_address.c_str(), request.local_port);
  request.client->on_event(result == N2fResult::Ok ? ChannelEvent::Added : ChannelEvent::Closed,
                           {request.channel, request.local_address, request.local_port});
}

N2fResult CNetThread::open_channel(const CAddChMsg& request) {
  if (channels_.size() == kMostChannels) return N2fResult::ThreadFull;
  std::unique_ptr<CBaseSocket> socket;
  N2fResult result = open_socket(request, 0, socket);
  if (result == N2fResult::Ok && request.need_rtcp && request.url.empty()) result = CreateRtcpChannel(*socket);
  if (result != N2fResult::Ok) return result;
  USYS_LOG("setlect set=[%u], ChannelID=[%u], sock=[%d], thread index=[%u]", open_ + 1, request.channel,
           socket->handle(), index_);
  channels_[request.channel].socket = std::move(socket);
  ++open_;
  return result;
}

// Opens the socket for a channel. `beside` is the number of open sockets of the same kind that don't belong to a
// channel yet.
N2fResult CNetThread::open_socket(const CAddChMsg& request, size_t beside, std::unique_ptr<CBaseSocket>& socket) {
  const Protocol kind = request.kind();
  for (const auto& [id, channel] : channels_) {
    if (channel.socket->request().kind() == kind) beside += channel.socket->companion ? 2 : 1;
  }
  if (kind != Protocol::Rtsp && beside >= kMostOfAKind) {
    USYS_LOG("[%s] socket exceed the max num! ChID=[%u], Thread=[%u]", ProtocolName(kind).c_str(), request.channel,
             index_);
    return N2fResult::TooManySockets;
  }
  if (kind == Protocol::Rtsp) {
    socket = std::make_unique<CRtspSock>(request, pool_, [this](const auto& self) { return open_rtp_channel(self); });
  } else if (kind == Protocol::Udp) {
    socket = std::make_unique<CUdpSock>(request, pool_);
  } else {
    socket = std::make_unique<CTcpSock>(request, pool_);
  }
  if (const N2fResult result = socket->Create(); result != N2fResult::Ok) {
    USYS_LOG("ChID=[%u], Create or Bind Socket failed!", request.channel);
    return result;
  }
  if (!socket->Listen()) {
    USYS_LOG("ChID=[%u], Listen failed!", request.channel);
    return N2fResult::ListenFailed;
  }
  const bool connects = request.address_mode != AddrMode::RActive && request.peer_port != 0;
  if (connects && !socket->Connect(socket->request().peer_address, request.peer_port)) {
    USYS_LOG("ChID=[%u], Connect FAILED,dst addr=[%s],port=[%u]", request.channel, request.peer_address.c_str(),
             request.peer_port);
    return N2fResult::ConnectFailed;
  }
  return N2fResult::Ok;
}

N2fResult CNetThread::CreateRtcpChannel(CBaseSocket& socket) {
  CAddChMsg request = socket.request();
  USYS_LOG("ChID=[%u], need rtcp channel", request.channel);
  if (request.address_mode != AddrMode::RActive && request.peer_port == 0) return N2fResult::ConnectFailed;
  ++request.local_port;
  ++request.peer_port;
  return open_socket(request, 1, socket.companion);
}

uint16_t CNetThread::open_rtp_channel(const CBaseSocket& session) {
  const CAddChMsg& parent = session.request();
  CAddChMsg request{{.address_mode = AddrMode::RActive,
                     .need_rtcp = true,
                     .name = parent.name,
                     .local_address = kAnyAddress,
                     .peer_address = parent.peer_address,
                     .id = parent.id,
                     .client = parent.client},
                    next_channel_id(),
                    parent.channel};
  N2fResult result = N2fResult::BindFailed;
  for (int i = 0; i < kPortTries && result == N2fResult::BindFailed; ++i) {
    request.local_port = ports_.Get(kAnyAddress, Protocol::Udp, kLowestRtpPort, kHighestRtpPort);
    if (!request.local_port) continue;
    result = open_channel(request);
    if (result != N2fResult::Ok) ports_.Release(kAnyAddress, Protocol::Udp, request.local_port);
  }
  if (result != N2fResult::Ok) return 0;
  channels_.at(request.channel).socket->format = session.format;
  channels_.at(parent.channel).rtp_channel = request.channel;
  return request.local_port;
}

void CNetThread::CheckChannels() {
  std::vector<uint32_t> dead;
  for (const auto& [id, channel] : channels_) {
    if (channel.socket->CheckAlive()) continue;
    channel.socket->LogChannel();
    dead.push_back(id);
  }
  for (const uint32_t id : dead) CloseChannel(id);
}

void CNetThread::CloseChannel(uint32_t id) {
  const auto found = channels_.find(id);
  if (found == channels_.end()) return;
  if (const auto rtp = channels_.find(found->second.rtp_channel); rtp != channels_.end()) {
    for (int turn = 0; turn < kLastTurns && serve(rtp->second) && rtp->second.has_more;) ++turn;
  }
  CBaseSocket& socket = *found->second.socket;
  const uint32_t parent = socket.request().parent;
  socket.SendControl(ControlType::Close);
  socket.raise_local(ChannelEvent::Closed);
  remove_channel(id);
  if (parent) CloseChannel(parent);  // an RTSP session is useless without its RTP channel
}

void CNetThread::remove_channel(uint32_t id) {
  auto entry = channels_.extract(id);
  if (!entry) return;
  --open_;
  const CAddChMsg& request = entry.mapped().socket->request();
  if (request.parent) ports_.Release(kAnyAddress, Protocol::Udp, request.local_port);
  entry.mapped().socket.reset();
  if (entry.mapped().rtp_channel) remove_channel(entry.mapped().rtp_channel);
}

}  // namespace quorlan
