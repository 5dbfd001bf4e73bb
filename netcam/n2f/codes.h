// The codes of the RTSP stack, and their names in the log.
#pragma once
#include <cstdint>
#include <string>

namespace quorlan {

// The protocol of a channel; Rtsp stands for a channel that has a URL.
enum class Protocol : uint8_t { Udp = 1, Tcp = 2, Rtsp = 8 };
enum class Direction : uint8_t { Out = 1, In = 2, InOut = 3 };
enum class AddrMode : uint8_t {
  Give = 0,     // connects to the peer that the request names
  SActive = 1,  // by UDP, also announces itself to that peer; by TCP, waits for a peer as with RActive
  RActive = 2,  // waits for a peer that announces itself
};

enum class N2fResult : uint32_t {
  Ok = 0,
  BadProtocol = 0x80000101,
  BadDirection = 0x80000102,
  BadAddrMode = 0x80000103,
  TooManySockets = 0x80000107,
  BadAddress = 0x80000108,
  BindFailed = 0x80000109,
  ConnectFailed = 0x8000010a,
  ListenFailed = 0x8000010d,
  ThreadFull = 0x8000010e,
  NotPosted = 0x80000203,
  NoSuchChannel = 0x80000300,
};

std::string ProtocolName(Protocol);
std::string DirectionName(Direction);
std::string AddrModeName(AddrMode);

}  // namespace quorlan
