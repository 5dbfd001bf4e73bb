// Sockets of the simulated camera.
#pragma once
#include <netinet/in.h>

#include <cstdint>
#include <span>
#include <string>

#include "platform/event.h"

namespace netsim {

sockaddr_in socket_address(const std::string& address, uint16_t port);
// A stream socket listens; returns -1 and sets errno after a failure.
int open_port(int type, const std::string& address, uint16_t port);

constexpr int kTimeout = -1, kStopped = -2;
// Returns the index of a socket that can be read, or one of the two values above.
int wait_readable(std::span<const int> sockets, const platform::Event& stop, int64_t milliseconds);
bool send_all(int fd, std::span<const uint8_t> data);

}  // namespace netsim
