#include "netcam/usys/usys_transceiver.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "netcam/usys/usys_log.h"

namespace quorlan {
namespace {

// The most messages in a queue, and the size of a block for received data, which has room for the longest datagram.
constexpr size_t kQueueLimit = 256, kBlock = 64 << 10;

bool busy(int error) {
  return error == EAGAIN || error == EWOULDBLOCK || error == EINPROGRESS || error == EINTR;
}

sockaddr_in socket_address(uint32_t address, uint16_t port) {
  sockaddr_in out{};
  out.sin_family = AF_INET;
  out.sin_addr.s_addr = htonl(address);
  out.sin_port = htons(port);
  return out;
}

}  // namespace

usys_transceiver::~usys_transceiver() {
  if (socket_ >= 0) ::close(socket_);
}

bool usys_transceiver::open_socket(int type) {
  socket_ = socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (socket_ < 0) USYS_LOG("socket: errno = %d", errno);
  return socket_ >= 0;
}

bool usys_transceiver::send_datablock(std::vector<uint8_t> message) {
  if (message.empty()) return true;
  {
    const platform::Lock guard(queue_lock_);
    if (queue_.size() >= kQueueLimit) {
      USYS_LOG("send_datablock: send retry deque full, size = %zu", queue_.size());
      return false;
    }
    queue_.push_back(std::move(message));
    // If an earlier message is still in the queue, the reactor is already waiting until the socket can take it.
    if (queue_.size() > 1) return true;
  }
  reactor_->notify();
  return true;
}

void usys_transceiver::close_when_sent() {
  {
    const platform::Lock guard(queue_lock_);
    queue_.push_back(std::nullopt);
  }
  reactor_->notify();
}

void usys_transceiver::close() {
  if (socket_ < 0) return;
  const usys_smartptr<usys_transceiver> keep(this);  // the reactor may hold the last reference, and removes it below
  ::close(std::exchange(socket_, -1));
  {
    const platform::Lock guard(queue_lock_);
    queue_.clear();
  }
  reactor_->remove_handler(this);
  on_closed();
}

bool usys_transceiver::has_queued() {
  const platform::Lock guard(queue_lock_);
  return !queue_.empty();
}

void usys_transceiver::flush() {
  while (is_open()) {
    // This pointer stays valid without the lock, since only this thread takes messages out.
    std::vector<uint8_t>* front;
    {
      const platform::Lock guard(queue_lock_);
      if (queue_.empty()) return;
      front = queue_.front() ? &*queue_.front() : nullptr;
    }
    const Sent sent = front ? send_front(*front) : Sent::Failed;
    if (sent == Sent::Failed) return close();
    if (sent != Sent::All) return;
    const platform::Lock guard(queue_lock_);
    queue_.pop_front();
  }
}

bool usys_transceiver_udp::open(uint32_t local_address) {
  if (!open_socket(SOCK_DGRAM)) return false;
  const sockaddr_in local = socket_address(local_address, 0);
  if (bind(socket_, reinterpret_cast<const sockaddr*>(&local), sizeof local) != 0) {
    USYS_LOG("bind: errno = %d", errno);
    ::close(std::exchange(socket_, -1));
    return false;
  }
  reactor_->register_handler(this);
  return true;
}

bool usys_transceiver_udp::connect(uint32_t address, uint16_t port) {
  const sockaddr_in peer = socket_address(address, port);
  return ::connect(socket_, reinterpret_cast<const sockaddr*>(&peer), sizeof peer) == 0;
}

void usys_transceiver_udp::handle_read() {
  uint8_t datagram[kBlock];
  sockaddr_in source{};
  socklen_t size = sizeof source;
  const ssize_t n = recvfrom(socket_, datagram, sizeof datagram, 0, reinterpret_cast<sockaddr*>(&source), &size);
  if (n >= 0) return handle_input({datagram, static_cast<size_t>(n)}, ntohl(source.sin_addr.s_addr));
  if (busy(errno)) return;
  USYS_LOG("recvfrom: errno = %d", errno);
  if (!survives_error()) close();
}

usys_transceiver::Sent usys_transceiver_udp::send_front(std::span<const uint8_t> message) {
  const sockaddr_in to = socket_address(send_address_, send_port_);
  const ssize_t n = send_port_ ? sendto(socket_, message.data(), message.size(), MSG_NOSIGNAL,
                                        reinterpret_cast<const sockaddr*>(&to), sizeof to)
                               : send(socket_, message.data(), message.size(), MSG_NOSIGNAL);
  if (n >= 0) return Sent::All;
  if (busy(errno)) return Sent::Blocked;
  USYS_LOG("handle_error: %zd socket error: %d", n, errno);
  return survives_error() ? Sent::All : Sent::Failed;
}

void usys_transceiver_tcp::connect(uint32_t address, uint16_t port) {
  if (!open_socket(SOCK_STREAM)) return on_closed();
  connected_ = false;
  sent_ = filled_ = 0;
  const int attempts = 4;  // with this number, the system gives up after about half a minute
  setsockopt(socket_, IPPROTO_TCP, TCP_SYNCNT, &attempts, sizeof attempts);
  const sockaddr_in peer = socket_address(address, port);
  if (::connect(socket_, reinterpret_cast<const sockaddr*>(&peer), sizeof peer) != 0 && errno != EINPROGRESS) {
    USYS_LOG("connect: errno = %d", errno);
    return close();
  }
  reactor_->register_handler(this);  // handle_write is called once the connection stands or has failed
}

void usys_transceiver_tcp::handle_write() {
  if (!connected_) {
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(socket_, SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error != 0) {
      USYS_LOG("connect: errno = %d", error);
      return close();
    }
    connected_ = true;
    on_connected();
  }
  flush();
}

usys_transceiver::Sent usys_transceiver_tcp::send_front(std::span<const uint8_t> message) {
  const ssize_t n = send(socket_, message.data() + sent_, message.size() - sent_, MSG_NOSIGNAL);
  if (n < 0 && busy(errno)) return Sent::Blocked;
  if (n < 0) {
    USYS_LOG("handle_error: %zd socket error: %d", n, errno);
    return Sent::Failed;
  }
  sent_ += static_cast<size_t>(n);
  if (sent_ < message.size()) return Sent::Blocked;
  sent_ = 0;
  return Sent::All;
}

void usys_transceiver_tcp::handle_read() {
  if (received_.size() == filled_) received_.resize(filled_ + kBlock);
  const ssize_t n = recv(socket_, received_.data() + filled_, received_.size() - filled_, 0);
  if (n < 0 && busy(errno)) return;
  if (n <= 0) return close();
  filled_ += static_cast<size_t>(n);
  size_t at = 0;
  while (at < filled_) {
    const std::span<const uint8_t> rest(received_.data() + at, filled_ - at);
    const int64_t length = frame_length(rest);
    if (length < 0 || length > kFrameLimit) {
      USYS_LOG("a frame of %lld bytes", static_cast<long long>(length));
      return close();
    }
    if (length == 0 || static_cast<size_t>(length) > rest.size()) {
      received_.resize(std::max(received_.size(), at + static_cast<size_t>(length)));
      break;
    }
    if (!handle_input(rest.first(static_cast<size_t>(length)))) return close();
    if (!is_open()) return;
    at += static_cast<size_t>(length);
  }
  memmove(received_.data(), received_.data() + at, filled_ - at);  // moves the rest of the data to the front
  filled_ -= at;
}

}  // namespace quorlan
