#include "netcam/n2f/gapi.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

#include "netcam/usys/usys_log.h"
#include "netcam/usys/usys_net.h"

namespace quorlan {

std::optional<CSocketAddrInfo> CSocketAddrInfo::Resolve(const std::string& host, uint16_t port) {
  const auto number = usys_parse_ipv4(host);
  if (!number) {
    USYS_LOG("getaddrinfo() failed! IP=[%s],port=[%u]. [%s]", host.empty() ? "none" : host.c_str(), port,
             "not a numeric address");
    return {};
  }
  return CSocketAddrInfo{{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(*number)}}};
}

std::string CSocketAddrInfo::host() const {
  return ipv4_text(ntohl(address.sin_addr.s_addr));
}

N2fResult GApi::CreateSocket(int& handle, const std::string& address, uint16_t port, Protocol kind) {
  handle = -1;
  auto local = CSocketAddrInfo::Resolve(address, port);
  if (!local) {
    USYS_LOG("Init addr failed, ip=[%s], port=[%u], sockettype=[%s]", address.c_str(), port,
             ProtocolName(kind).c_str());
    return N2fResult::BadAddress;
  }
  const int made =
      socket(AF_INET, (kind == Protocol::Udp ? SOCK_DGRAM : SOCK_STREAM) | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  const int on = 1;  // lets another channel listen on the same port as soon as this one is gone
  if (made >= 0 && kind != Protocol::Udp && port) setsockopt(made, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (made < 0 || bind(made, local->raw(), sizeof local->address) != 0) {
    const int error = errno;
    USYS_LOG("Socket bind failed, ip=[%s], port=[%u], sockettype=[%s]. err=[%d]", address.c_str(), port,
             ProtocolName(kind).c_str(), error);
    if (made >= 0) close(made);
    return N2fResult::BindFailed;
  }
  handle = made;
  return N2fResult::Ok;
}

void GApi::SetSocketBuffers(int handle, int send_size, int receive_size) {
  if (setsockopt(handle, SOL_SOCKET, SO_SNDBUF, &send_size, sizeof send_size) != 0) {
    USYS_LOG("Set sock send_buf failed, SendSize=[%u], RecvSize=[%u]", send_size, receive_size);
  }
  if (setsockopt(handle, SOL_SOCKET, SO_RCVBUF, &receive_size, sizeof receive_size) != 0) {
    USYS_LOG("Set sock recv_buf failed, SendSize=[%u], RecvSize=[%u]", send_size, receive_size);
  }
}

}  // namespace quorlan
