// Gives channels their local ports. Each address has ports of its own for each protocol. All ports are even: the next
// port stays free for RTCP. Any thread may call the functions.
#pragma once
#include <bitset>
#include <cstdint>
#include <map>
#include <random>
#include <string>

#include "netcam/n2f/codes.h"
#include "platform/mutex.h"

namespace quorlan {

class CIpPortMgr {
 public:
  // The object manages the ports of each address of this machine, and those of "0.0.0.0". Of the ports that a call of
  // Get() allows, it prefers those from `lowest` to `highest`.
  CIpPortMgr(uint16_t lowest, uint16_t highest);
  // Returns a free port, or 0 if the address is unknown or no port is free. If no port is free, all ports of this
  // address and protocol count as free from then on.
  uint16_t Get(const std::string& address, Protocol protocol, uint16_t lowest, uint16_t highest);
  // Returns false if the address is unknown.
  bool Release(const std::string& address, Protocol protocol, uint16_t port);

 private:
  using PortBlock = std::bitset<32768>;  // the ports in use: bit n stands for port 2 * n
  PortBlock* block(const std::string& address, Protocol protocol) REQUIRES(lock_);
  uint16_t TakeInRange(PortBlock& block, int lowest, int highest) REQUIRES(lock_);
  uint16_t TakeRandom(PortBlock& block, int lowest, int highest) REQUIRES(lock_);
  static uint16_t TakeLowest(PortBlock& block, int lowest, int highest);

  const int lowest_, highest_;
  platform::Mutex lock_;
  // The ports of each address: first those for UDP, then those for all other protocols.
  std::map<std::string, std::pair<PortBlock, PortBlock>> blocks_ GUARDED_BY(lock_);
  std::minstd_rand random_ GUARDED_BY(lock_);
};

}  // namespace quorlan
