// Addresses and sockets of the RTSP stack. Addresses are IPv4 and numeric, since looking up a name would hold up the
// thread that serves the channels.
#pragma once
#include <netinet/in.h>

#include <cstdint>
#include <optional>
#include <string>

#include "netcam/n2f/codes.h"

namespace quorlan {

constexpr char kAnyAddress[] = "0.0.0.0";

struct CSocketAddrInfo {
  static std::optional<CSocketAddrInfo> Resolve(const std::string& host, uint16_t port);
  std::string host() const;
  uint16_t port() const { return ntohs(address.sin_port); }

  bool operator==(const CSocketAddrInfo& other) const {
    return address.sin_addr.s_addr == other.address.sin_addr.s_addr && address.sin_port == other.address.sin_port;
  }
  sockaddr* raw() { return reinterpret_cast<sockaddr*>(&address); }
  sockaddr_in address{};
};

namespace GApi {

// Opens a socket, which is bound and non-blocking. After a failure `handle` is -1.
N2fResult CreateSocket(int& handle, const std::string& address, uint16_t port, Protocol kind);
void SetSocketBuffers(int handle, int send_size, int receive_size);

}  // namespace GApi
}  // namespace quorlan
