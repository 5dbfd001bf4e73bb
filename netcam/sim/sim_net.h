// Sockets of the simulated camera.
#pragma once
#include <netinet/in.h>

#include <cstdint>
#include <span>
#include <string>

#include "platform/event.h"

namespace netsim {

sockaddr_in socket_address(const std::string& address, uint16_t port);
// Opens a socket at this address and port; a stream socket listens there. After a failure returns -1 and sets errno.
int open_port(int type, const std::string& address, uint16_t port);

constexpr int kTimeout = -1, kStopped = -2;
// Waits until one of the sockets can be read, and returns its index. Returns kTimeout if none can in this time, or
// kStopped once `stop` is set.
int wait_readable(std::span<const int> sockets, const platform::Event& stop, int64_t milliseconds);
bool send_all(int fd, std::span<const uint8_t> data);

}  // namespace netsim
