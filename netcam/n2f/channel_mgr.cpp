// The channel manager knows which thread each channel belongs to, and which ports are in use.
#include <array>
#include <exception>
#include <map>
#include <memory>
#include <utility>

#include "netcam/n2f/net_thread.h"
#include "netcam/n2f/rtsp_message.h"
#include "netcam/usys/usys_log.h"
#include "platform/mutex.h"

namespace quorlan {
namespace {

constexpr uint32_t kThreads = 2, kMostWaiting = 32, kTicksInACheck = 3;
constexpr size_t kLongestLogin = 128;

struct ChannelRecord {
  uint32_t thread;
  Protocol protocol;    // protocol with which the port was taken from the port manager
  uint16_t taken_port;  // port that was taken from the port manager, or 0 if the caller chose the port
};

struct Manager {
  CIpPortMgr ports{0, 64000};
  std::map<uint32_t, ChannelRecord> channels;
  uint32_t ticks = 0;
  std::array<std::unique_ptr<CNetThread>, kThreads> threads;
};

platform::Mutex g_lock;
// Only Shutdown() destroys this object. It stays when the process ends, since its threads may still be running.
Manager* g_channel_mgr GUARDED_BY(g_lock) = nullptr;

N2fResult CheckChannelParams(const ChannelParams& request) {
  if (request.protocol != Protocol::Udp && request.protocol != Protocol::Tcp) {
    USYS_LOG("Unknown Protocol type=[%u]", static_cast<unsigned>(request.protocol));
    return N2fResult::BadProtocol;
  }
  if (request.direction != Direction::In && request.direction != Direction::InOut) {
    USYS_LOG("Unknown data direction=[%u]", static_cast<unsigned>(request.direction));
    return N2fResult::BadDirection;
  }
  if (request.protocol == Protocol::Udp && request.address_mode > AddrMode::RActive) {
    USYS_LOG("Unknown destination addr mode=[%d]", static_cast<int>(request.address_mode));
    return N2fResult::BadAddrMode;
  }
  return is_plain_word(request.url) ? N2fResult::Ok : N2fResult::BadAddress;
}

// Gives the requested channel its id, and passes the request to a thread.
N2fResult PostAddChannel(Manager& manager, CAddChMsg& request) REQUIRES(g_lock) {
  if (const N2fResult result = CheckChannelParams(request); result != N2fResult::Ok) return result;
  ChannelRecord record{0, request.url.empty() ? request.protocol : Protocol::Tcp, 0};
  for (uint32_t i = 1; i < kThreads; ++i) {
    if (manager.threads[i]->load() < manager.threads[record.thread]->load()) record.thread = i;
  }
  if (!request.local_port) {
    record.taken_port = manager.ports.Get(kAnyAddress, record.protocol, request.lowest_port, request.highest_port);
    request.local_port = record.taken_port;
  }
  if (!request.local_port) return N2fResult::NotPosted;
  request.channel = next_channel_id();
  manager.channels[request.channel] = record;
  USYS_LOG("unChID=[%u], unBindPort=[%hu] On Add Channel success!", request.channel, request.local_port);
  manager.threads[record.thread]->PostMsg(request);
  return N2fResult::Ok;
}

}  // namespace

bool CChannelMgr::Startup() {
  const platform::Lock guard(g_lock);
  if (g_channel_mgr) return true;
  auto manager = std::make_unique<Manager>();
  USYS_LOG("Channel manager init success");
  USYS_LOG("Startup all DISTRIBUTE THREAD,begin:");
  for (uint32_t i = 0; i < kThreads; ++i) {
    try {
      manager->threads[i] = std::make_unique<CNetThread>(i, manager->ports);
    } catch (const std::exception&) {
      USYS_LOG("new distribute thread[%u] object failed!", i);
      USYS_LOG("Create dist thread FAILED! num=[%u]", kThreads);
      return false;
    }
    USYS_LOG("Startup [Dist thread %u] success!", i);
  }
  USYS_LOG("Startup all DISTRIBUTE THREAD. end.\n\n");
  USYS_LOG("Create dist thread success, num=[%u]", kThreads);
  g_channel_mgr = manager.release();
  return true;
}

void CChannelMgr::Shutdown() {
  // Destroying the manager closes all channels. Their clients are told, and then call DelChannel, which needs the lock.
  // So this variable stands before `guard` and is destroyed after the lock is released.
  std::unique_ptr<Manager> manager;
  const platform::Lock guard(g_lock);
  manager.reset(std::exchange(g_channel_mgr, nullptr));
}

uint32_t CChannelMgr::AddChannel(const ChannelParams& params) {
  if (params.user.size() + params.password.size() > kLongestLogin) return 0;
  CAddChMsg request{params};
  if (!request.url.empty()) request.address_mode = AddrMode::Give;
  if (const size_t at = request.url.find("rtsp://"); at != std::string::npos) {
    RtspPeer peer = rtsp_peer(request.url.substr(at));
    request.peer_address = std::move(peer.address);
    request.peer_port = peer.port;
  }
  const platform::Lock guard(g_lock);
  if (!g_channel_mgr) return 0;
  uint32_t waiting = 0;
  for (const auto& thread : g_channel_mgr->threads) waiting += thread->waiting();
  if (waiting >= kMostWaiting) {
    USYS_LOG("Pop Msg Failed!CAddChMsg");
    return 0;
  }
  const N2fResult result = PostAddChannel(*g_channel_mgr, request);
  if (result != N2fResult::Ok) USYS_LOG("On Add Channel Failed, return=[0x%08x]", static_cast<unsigned>(result));
  return request.channel;
}

N2fResult CChannelMgr::DelChannel(uint32_t id) {
  const platform::Lock guard(g_lock);
  if (!g_channel_mgr) return N2fResult::NoSuchChannel;
  const auto entry = g_channel_mgr->channels.extract(id);
  if (!entry) {
    USYS_LOG("DELETE channel warning: channel(ID=%u) no exist!", id);
    return N2fResult::NoSuchChannel;
  }
  const ChannelRecord& record = entry.mapped();
  if (record.taken_port) g_channel_mgr->ports.Release(kAnyAddress, record.protocol, record.taken_port);
  g_channel_mgr->threads[record.thread]->PostMsg(CDelChMsg{id});
  USYS_LOG("Send DELETE channel(ID=%u) msg to DIST thread(%u) SUCCESS!", id, record.thread);
  return N2fResult::Ok;
}

void CChannelMgr::OnTimer() {
  const platform::Lock guard(g_lock);
  if (!g_channel_mgr || ++g_channel_mgr->ticks < kTicksInACheck) return;
  g_channel_mgr->ticks = 0;
  for (const auto& thread : g_channel_mgr->threads) thread->PostMsg(CCheckMsg{});
}

}  // namespace quorlan
