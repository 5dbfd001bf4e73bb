#include "netcam/n2f/ip_port_mgr.h"

#include <algorithm>

#include "netcam/n2f/gapi.h"
#include "netcam/usys/usys_log.h"
#include "netcam/usys/usys_net.h"
#include "platform/clock.h"

namespace quorlan {

CIpPortMgr::CIpPortMgr(uint16_t lowest, uint16_t highest)
    : lowest_(lowest), highest_(highest), random_(static_cast<uint32_t>(platform::tick_us())) {
  for (const uint32_t address : usys_get_ipv4_list()) {
    USYS_LOG("IP address=[%s]\n", ipv4_text(address).c_str());
    blocks_[ipv4_text(address)];
  }
  blocks_[kAnyAddress];
}

CIpPortMgr::PortBlock* CIpPortMgr::block(const std::string& address, Protocol protocol) {
  const auto found = blocks_.find(address);
  if (found == blocks_.end()) return nullptr;
  return protocol == Protocol::Udp ? &found->second.first : &found->second.second;
}

uint16_t CIpPortMgr::Get(const std::string& address, Protocol protocol, uint16_t lowest, uint16_t highest) {
  const platform::Lock guard(lock_);
  PortBlock* const ports = block(address, protocol);
  if (!ports) return 0;
  const uint16_t port = TakeInRange(*ports, lowest, highest);
  USYS_LOG("Get: port=[%hu], LocalAddr=[%s|%hu->%hu], Protocol=[%s]", port, address.c_str(), lowest, highest,
           ProtocolName(protocol).c_str());
  if (!port) {
    ports->reset();
    USYS_LOG("All port is marked at ip=[%s], protocol=[%s]. Clear all mark", address.c_str(),
             ProtocolName(protocol).c_str());
  }
  return port;
}

bool CIpPortMgr::Release(const std::string& address, Protocol protocol, uint16_t port) {
  const platform::Lock guard(lock_);
  PortBlock* const ports = block(address, protocol);
  if (!ports) return false;
  USYS_LOG("Rlease: port=[%u], ip=[%s], protocol=[%s]", port, address.c_str(), ProtocolName(protocol).c_str());
  if (port % 2 == 0) ports->reset(port / 2);
  return true;
}

// Returns a free port from `lowest` to `highest`, or 0 if there is none. Within these limits the preferred ports,
// lowest_ to highest_, come first, then the ports below them, then those above them.
uint16_t CIpPortMgr::TakeInRange(PortBlock& block, int lowest, int highest) {
  uint16_t port = TakeRandom(block, std::max(lowest, lowest_), std::min(highest, highest_));
  if (!port) port = TakeRandom(block, lowest, std::min(highest, lowest_ - 1));
  if (!port) port = TakeRandom(block, std::max(lowest, highest_ + 1), highest);
  return port;
}

uint16_t CIpPortMgr::TakeRandom(PortBlock& block, int lowest, int highest) {
  if (lowest > highest) return 0;
  const int start = std::uniform_int_distribution(lowest, highest)(random_);
  const uint16_t port = TakeLowest(block, start, highest);
  return port ? port : TakeLowest(block, lowest, start);
}

uint16_t CIpPortMgr::TakeLowest(PortBlock& block, int lowest, int highest) {
  for (int half = std::max(1, (lowest + 1) / 2); 2 * half <= highest; ++half) {
    if (block[half]) continue;
    block.set(half);
    return static_cast<uint16_t>(2 * half);
  }
  return 0;
}

}  // namespace quorlan
