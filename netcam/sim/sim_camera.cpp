#include "netcam/sim/sim_camera.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <system_error>
#include <tuple>

#include "netcam/sim/sim_net.h"
#include "netcam/sim/sim_picture.h"
#include "netcam/sim/sim_video.h"
#include "platform/bytes.h"
#include "platform/clock.h"

namespace netsim {
namespace {

constexpr uint16_t kDiscovery = 21478, kControl = 12000, kStill = 555;

std::string take_text(platform::ByteReader& in) {
  const auto bytes = in.bytes(in.u8());
  return {bytes.begin(), bytes.end()};
}

}  // namespace

void Services::stop() {
  stopped.set();
  for (;;) {  // repeats this, since the threads that end may have started others
    std::vector<std::future<void>> ending;
    {
      const platform::Lock guard(lock_);
      ending.swap(running_);
    }
    if (ending.empty()) return;
  }
}

int open_port(int type, const std::string& address, uint16_t port) {
  const int fd = socket(AF_INET, type | SOCK_CLOEXEC, 0), on = 1;
  setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);  // lets all cameras receive the same broadcast
  const sockaddr_in at = socket_address(address, port);
  if (bind(fd, reinterpret_cast<const sockaddr*>(&at), sizeof at) == 0 && (type != SOCK_STREAM || listen(fd, 8) == 0)) {
    return fd;
  }
  const int error = errno;
  close(fd);
  errno = error;
  return -1;
}

sockaddr_in socket_address(const std::string& address, uint16_t port) {
  sockaddr_in at{};
  at.sin_family = AF_INET;
  at.sin_port = htons(port);
  inet_pton(AF_INET, address.c_str(), &at.sin_addr);
  return at;
}

int wait_readable(std::span<const int> sockets, const platform::Event& stop, int64_t milliseconds) {
  std::vector<pollfd> polled{{stop.descriptor(), POLLIN, 0}};
  for (const int fd : sockets) polled.push_back({fd, POLLIN, 0});
  const int ready = poll(polled.data(), polled.size(), static_cast<int>(milliseconds));
  if (polled[0].revents) return kStopped;
  if (ready > 0) {
    for (size_t i = 1; i < polled.size(); ++i) {
      if (polled[i].revents) return static_cast<int>(i - 1);
    }
  }
  return kTimeout;
}

bool send_all(int fd, std::span<const uint8_t> data) {
  while (!data.empty()) {
    const ssize_t n = send(fd, data.data(), data.size(), MSG_NOSIGNAL);
    if (n <= 0) return false;
    data = data.subspan(static_cast<size_t>(n));
  }
  return true;
}

Camera::Camera(int number, CameraOptions options)
    : options_(std::move(options)), address_("127.0.0." + std::to_string(number + 1)) {
  if (options_.serial.empty()) options_.serial = "qzSIM" + std::to_string(number);
  for (size_t id = 0; id < values_.size(); ++id) values_[id] = options_.ranges[id].def;
  discovery_socket_ = open_port(SOCK_DGRAM, "0.0.0.0", kDiscovery);
  answer_socket_ = open_port(SOCK_DGRAM, address_, 0);
  control_socket_ = open_port(SOCK_DGRAM, address_, kControl);
  still_socket_ = open_port(SOCK_STREAM, address_, kStill);
  if (!has_still_port()) options_.flags &= ~0x08u;
  if (discovery_socket_ < 0 || answer_socket_ < 0 || control_socket_ < 0) {
    throw std::system_error(errno, std::generic_category(), "simulated camera " + address_);
  }
  // The discovery socket is bound to no address, since only such a socket receives broadcasts. It is bound to the
  // loopback device instead. If that isn't allowed, on_discovery() checks who has sent a request.
  setsockopt(discovery_socket_, SOL_SOCKET, SO_BINDTODEVICE, "lo", 2);
  if (options_.scene) live_ = std::make_unique<LivePicture>(*this, options_);
  video_ = std::make_unique<Video>(*this, options_, services_);
  if (options_.stream.empty()) options_.stream = rtsp_url();
  services_.start([this] { datagrams(); });
  if (has_still_port()) services_.start([this] { connections(); });
}

Camera::~Camera() {
  services_.stop();
  for (const int fd : {discovery_socket_, answer_socket_, control_socket_, still_socket_}) {
    if (fd >= 0) close(fd);
  }
}

std::string Camera::rtsp_url() const {
  return "rtsp://" + address_ + ':' + std::to_string(kRtspPort) + "/live";
}
std::string Camera::http_url() const {
  return "http://" + address_ + ':' + std::to_string(kHttpPort) + "/video";
}
int Camera::video_clients() const {
  return video_->clients;
}
void Camera::prepare_video() {
  for (const bool jpeg : {false, true}) video_->clip(jpeg);
}
void Camera::set_video_size(int width, int height) {
  video_->set_size(width, height);
}

int32_t Camera::para(int id) {
  const platform::Lock guard(lock_);
  return values_.at(static_cast<size_t>(id));
}

void Camera::set_para(int id, int32_t value) {
  const platform::Lock guard(lock_);
  values_.at(static_cast<size_t>(id)) = value;
  notify(id, value);
}

CameraOptions::Network Camera::network() {
  const platform::Lock guard(lock_);
  return options_.network;
}

void Camera::set_still(StillAnswer answer) {
  const platform::Lock guard(lock_);
  still_ = std::move(answer);
}

void Camera::notify(int id, int32_t value) {
  if (silent_control) return;
  const auto message = control_message(++sequence_, 0, 2, id, value);
  for (const auto& [address, port] : peers_) {
    sockaddr_in to{};
    to.sin_family = AF_INET;
    to.sin_addr.s_addr = address;
    to.sin_port = port;
    sendto(control_socket_, message.data(), message.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
  }
}

void Camera::datagrams() {
  const int sockets[] = {discovery_socket_, control_socket_};
  for (int ready; (ready = wait_readable(sockets, services_.stopped, -1)) != kStopped;) {
    if (ready < 0) continue;
    uint8_t datagram[2048];
    sockaddr_in from{};
    socklen_t size = sizeof from;
    const ssize_t n = recvfrom(sockets[ready], datagram, sizeof datagram, 0, reinterpret_cast<sockaddr*>(&from), &size);
    if (n <= 0) continue;
    const platform::Lock guard(lock_);
    const std::span<const uint8_t> received(datagram, static_cast<size_t>(n));
    ready == 0 ? on_discovery(received, from) : on_control(received, from);
  }
}

void Camera::on_discovery(std::span<const uint8_t> datagram, const sockaddr_in& from) {
  if (silent_discovery || ntohl(from.sin_addr.s_addr) >> 24 != IN_LOOPBACKNET) return;
  platform::ByteReader in(datagram, true);
  if (in.u16() != 0x515A || in.u8() != 1) return;
  const uint8_t type = in.u8();
  in.u32();
  if (type == 1 && in.left() == 16) {
    const auto answer = find_response(options_, address_, in.bytes(16).first<16>());
    sendto(answer_socket_, answer.data(), answer.size(), 0, reinterpret_cast<const sockaddr*>(&from), sizeof from);
  } else if (type == 3 && take_text(in) == options_.serial) {
    CameraOptions::Network told;
    told.dhcp = in.u8() != 0;
    take_text(in);
    told.mask = take_text(in);
    told.gateway = take_text(in);
    if (in.ok()) options_.network = told;
  }
}

void Camera::on_control(std::span<const uint8_t> datagram, const sockaddr_in& from) {
  if (silent_control) return;
  platform::ByteReader in(datagram, true);
  const uint32_t magic = in.u32(), sequence = in.u32();
  const uint8_t direction = in.u8(), command = in.u8(), id = in.u8(), length = in.u8();
  if (!in.ok() || magic != 0x515A4E43 || direction != 0 || length != in.left()) return;
  const std::pair peer(from.sin_addr.s_addr, from.sin_port);
  if (std::find(peers_.begin(), peers_.end(), peer) == peers_.end()) {
    if (peers_.size() >= 8) peers_.erase(peers_.begin());
    peers_.push_back(peer);
  }
  const auto reply = [&](int which) REQUIRES(lock_) {
    const auto message =
        control_message(sequence, 1, command, which, which == 255 ? 0 : values_[static_cast<size_t>(which)]);
    sendto(control_socket_, message.data(), message.size(), 0, reinterpret_cast<const sockaddr*>(&from), sizeof from);
  };
  const auto present = [&](int which) {
    return which >= 1 && which <= 22 && !options_.ranges[static_cast<size_t>(which)].absent;
  };
  if (command == 1 && id == 255) {
    for (int each = 1; each <= 22; ++each) {
      if (present(each)) reply(each);
    }
    reply(255);  // ends the list; a camera without parameters sends only this, which shows that it is alive
  } else if (command == 1 && present(id)) {
    reply(id);
  } else if (command == 0 && length == 4 && present(id)) {
    const Range& range = options_.ranges[id];
    values_[id] = std::clamp(in.i32(), range.min, range.max);
    reply(id);
    notify(id, values_[id]);
  }
}

void Camera::connections() {
  while (wait_readable({&still_socket_, 1}, services_.stopped, -1) != kStopped) {
    const int connection = accept(still_socket_, nullptr, nullptr);
    if (connection < 0) continue;
    services_.start([this, connection] {
      send_still(connection);
      close(connection);
    });
  }
}

void Camera::send_still(int connection) {
  uint8_t request[83];
  for (size_t have = 0; have < sizeof request;) {
    if (wait_readable({&connection, 1}, services_.stopped, -1) == kStopped) return;
    const ssize_t n = recv(connection, request + have, sizeof request - have, 0);
    if (n <= 0) return;
    have += static_cast<size_t>(n);
  }
  platform::ByteReader in(request, true);
  const uint16_t magic = in.u16(), version = in.u16();
  in.u16();
  const uint16_t id = in.u16();
  in.u32();
  const uint32_t sequence = in.u32();
  in.skip(52);
  const uint32_t length = in.u32();
  in.u32();
  if (magic != 0x4745 || version != 3 || id != 16 || length != 7 || in.u16() != 64 || in.u32() != 1) return;
  StillAnswer answer;
  {
    const platform::Lock guard(lock_);
    answer = still_;
  }
  if (live_ && answer.data.empty() && !options_.still.empty()) {
    std::tie(answer.width, answer.height) = options_.still[0];
    answer.data = live_->still(options_.still[0].first, options_.still[0].second);
  }
  if (!answer.silent) {
    const auto message = still_response(answer, sequence);
    const size_t piece = message.size() / static_cast<size_t>(answer.sends) + 1;
    for (size_t at = 0; at < message.size(); at += piece) {
      if (!send_all(connection, std::span(message).subspan(at, std::min(piece, message.size() - at)))) return;
      if (answer.sends > 1) platform::pause_ms(10);
    }
  }
  // Waits until the library closes the connection, which it does once it has its answer.
  if (!answer.close_after) wait_readable({&connection, 1}, services_.stopped, -1);
}

}  // namespace netsim
