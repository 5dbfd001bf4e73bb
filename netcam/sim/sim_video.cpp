#include "netcam/sim/sim_video.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <map>
#include <optional>
#include <system_error>
#include <utility>

#include "netcam/core/testing_video.h"
#include "netcam/sim/sim_net.h"
#include "netcam/sim/sim_picture.h"
#include "platform/bytes.h"
#include "platform/clock.h"
#include "platform/md5.h"
#include "platform/text.h"

namespace netsim {
namespace {

constexpr int kRate = 25;
// The time stamp of the first frame. It is so large that the time stamps soon reach their end and start again at 0.
constexpr uint32_t kFirstTime = 0xFFFF0000;
constexpr uint32_t kSource = 0x51534D31;  // number of the sender, which each RTP packet contains

// Returns the numbered picture with a strip of noise below its middle. So a key frame takes many packets, as that of a
// real camera does.
std::vector<uint8_t> paint(int width, int height, int number) {
  auto bgr = quorlan::testing::numbered_picture(width, height, number);
  uint32_t noise = 1;
  for (int y = height / 2 + 16; y < height / 2 + 48 && y < height; ++y) {
    for (int i = width * 3 / 4; i < width * 9 / 4; ++i) {
      noise = noise * 1664525 + 1013904223;
      bgr[static_cast<size_t>(y) * width * 3 + i] = static_cast<uint8_t>(noise >> 24);
    }
  }
  return bgr;
}

std::vector<std::vector<uint8_t>> split_units(std::span<const uint8_t> data) {
  std::vector<std::vector<uint8_t>> units;
  size_t start = 0;
  for (size_t i = 0; i + 3 <= data.size(); ++i) {
    if (data[i] || data[i + 1] || data[i + 2] != 1) continue;
    if (start) units.emplace_back(&data[start], &data[i - (data[i - 1] == 0 ? 1 : 0)]);
    start = i + 3;
    i += 2;
  }
  if (start) units.emplace_back(data.begin() + static_cast<ptrdiff_t>(start), data.end());
  return units;
}

std::string base64(std::span<const uint8_t> data) {
  constexpr char kLetters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string out;
  for (size_t i = 0; i < data.size(); i += 3) {
    uint32_t group = 0;
    for (size_t k = 0; k < 3; ++k) group = group << 8 | (i + k < data.size() ? data[i + k] : 0u);
    for (size_t k = 0; k < 4; ++k) out += i + k > data.size() ? '=' : kLetters[group >> (18 - 6 * k) & 63];
  }
  return out;
}

std::string md5_text(const std::string& text) {
  return platform::hex(platform::md5(platform::as_bytes(text)));
}

// A client's request: its method, its URL, and its lines by their names in lower case.
struct Request {
  std::string method, url;
  std::map<std::string, std::string> lines;
  std::string line(const std::string& name) const {
    const auto found = lines.find(name);
    return found == lines.end() ? std::string() : found->second;
  }
};

// Removes a whole request from the front of the received bytes and returns it. Packets that the client sends between
// its requests are skipped.
std::optional<Request> take_request(std::string& received) {
  while (received.size() >= 4 && received[0] == '$') {
    const size_t length = 4u + static_cast<uint8_t>(received[2]) * 256u + static_cast<uint8_t>(received[3]);
    if (received.size() < length) return {};
    received.erase(0, length);
  }
  const size_t end = received.find("\r\n\r\n");
  if (end == std::string::npos) return {};
  Request request;
  size_t at = received.find("\r\n");
  const std::string first = received.substr(0, at);
  const size_t space = first.find(' ');
  request.method = first.substr(0, space);
  if (space != std::string::npos) request.url = first.substr(space + 1, first.rfind(' ') - space - 1);
  while (at < end) {
    at += 2;
    const size_t next = received.find("\r\n", at), colon = received.find(':', at);
    if (colon < next) {
      request.lines[platform::lower_case(received.substr(at, colon - at))] =
          platform::trim(received.substr(colon + 1, next - colon - 1));
    }
    at = next;
  }
  const size_t body = static_cast<size_t>(platform::parse_integer(request.line("content-length")).value_or(0));
  if (received.size() < end + 4 + body) return {};
  received.erase(0, end + 4 + body);
  return request;
}

// Returns the value of a field in a text such as name="value" or name=value.
std::string field(const std::string& text, const std::string& name) {
  size_t at = text.find(name + '=');
  if (at == std::string::npos) return {};
  at += name.size() + 1;
  const bool quoted = at < text.size() && text[at] == '"';
  return quoted ? text.substr(at + 1, text.find('"', at + 1) - at - 1)
                : text.substr(at, text.find_first_of(",; ", at) - at);
}

class RtspClient {
 public:
  RtspClient(Video& video, int connection) : video_(video), connection_(connection) {}
  ~RtspClient() {
    if (rtp_ >= 0) close(rtp_);
    if (rtcp_ >= 0) close(rtcp_);
  }
  void run();

 private:
  bool answer(const Request& request);
  bool allowed(const Request& request) const;
  std::string describe();
  std::string set_up(const std::string& transport);
  bool send_frame();
  bool tell_clock();
  bool send_packet(std::span<const uint8_t> payload, uint32_t time, bool last);
  bool transmit(std::span<const uint8_t> packet);

  Video& video_;
  const int connection_;
  const std::string nonce_ = md5_text(std::to_string(platform::tick_us()));
  int rtp_ = -1, rtcp_ = -1;
  bool interleaved_ = false, playing_ = false;
  uint64_t started_ = 0;
  uint32_t frame_ = 0;
  int packets_ = 0;
  std::shared_ptr<const Clip> clip_;
  size_t place_ = 0;
  bool new_sets_ = false;
  std::vector<uint8_t> late_;
};

void RtspClient::run() {
  std::string received;
  for (;;) {
    int64_t wait = -1;
    if (playing_) {
      const uint64_t due = started_ + uint64_t{frame_} * 1000 / kRate / video_.options.rtp.speed;
      const uint64_t now = platform::tick_ms();
      wait = due > now ? static_cast<int64_t>(due - now) : 0;
    }
    const int ready = wait_readable({&connection_, 1}, video_.services.stopped, wait);
    if (ready == kStopped) return;
    if (ready == kTimeout) {
      if (!send_frame()) return;
      continue;
    }
    char buffer[4096];
    const ssize_t n = recv(connection_, buffer, sizeof buffer, 0);
    if (n <= 0) return;
    received.append(buffer, static_cast<size_t>(n));
    while (const auto request = take_request(received)) {
      if (!video_.camera.silent_video && !answer(*request)) return;
    }
  }
}

bool RtspClient::allowed(const Request& request) const {
  const CameraOptions& o = video_.options;
  const std::string given = request.line("authorization");
  if (o.login == CameraOptions::Login::None || request.method == "OPTIONS") return true;
  if (o.login == CameraOptions::Login::Basic) {
    return given == "Basic " + base64(platform::as_bytes(o.user + ':' + o.password));
  }
  const std::string who = md5_text(o.user + ":cam:" + o.password),
                    what = md5_text(request.method + ':' + field(given, "uri"));
  return given.starts_with("Digest ") && field(given, "response") == md5_text(who + ':' + nonce_ + ':' + what);
}

bool RtspClient::answer(const Request& request) {
  std::string status = "200 OK", lines, body;
  if (!allowed(request)) {
    status = "401 Unauthorized";
    lines = video_.options.login == CameraOptions::Login::Basic
                ? "WWW-Authenticate: Basic realm=\"cam\"\r\n"
                : "WWW-Authenticate: Digest realm=\"cam\", nonce=\"" + nonce_ + "\"\r\n";
  } else if (request.method == "OPTIONS") {
    lines = "Public: OPTIONS, DESCRIBE, SETUP, PLAY, GET_PARAMETER, TEARDOWN\r\n";
  } else if (request.method == "DESCRIBE") {
    body = describe();
    lines = "Content-Base: " + request.url +
            "/\r\nContent-Type: application/sdp\r\nContent-Length: " + std::to_string(body.size()) + "\r\n";
  } else if (request.method == "SETUP") {
    const std::string wanted = request.line("transport");
    const int refusal = wanted.find("interleaved") != std::string::npos ? video_.camera.refuse_connection.load() : 0;
    if (refusal == Camera::kNoAnswer) return true;
    const std::string transport = refusal > 200 ? "" : set_up(wanted);
    if (transport.empty())
      status = std::to_string(refusal ? refusal : 461) + " Unsupported Transport";
    else
      lines = "Transport: " + transport + "\r\nSession: 12345678;timeout=60\r\n";
  } else if (request.method == "PLAY") {
    if (!interleaved_ && rtp_ < 0) {
      status = "455 Method Not Valid in This State";
    } else if (!playing_) {  // a second PLAY changes nothing
      playing_ = true;
      started_ = platform::tick_ms() + static_cast<uint64_t>(video_.camera.first_after);
    }
    lines = "Session: 12345678\r\nRange: npt=0.000-\r\n";
  } else if (request.method != "GET_PARAMETER" && request.method != "TEARDOWN") {
    status = "501 Not Implemented";
  }
  const std::string reply = "RTSP/1.0 " + status + "\r\nCSeq: " + request.line("cseq") + "\r\n" + lines + "\r\n" + body;
  return send_all(connection_, platform::as_bytes(reply)) && request.method != "TEARDOWN";
}

std::string RtspClient::describe() {
  const bool h265 = video_.options.rtp.h265;
  std::string format = h265 ? "a=rtpmap:96 H265/90000\r\na=fmtp:96 profile-id=1"
                            : "a=rtpmap:96 H264/90000\r\na=fmtp:96 packetization-mode=1";
  if (video_.options.parameter_sets_in_sdp) {
    const char* const names[2][3] = {{"; sprop-parameter-sets=", ",", ","},
                                     {"; sprop-vps=", "; sprop-sps=", "; sprop-pps="}};
    const auto clip = video_.clip(false);
    for (size_t i = 0; i < clip->sets.size() && i < 3; ++i) format += names[h265][i] + base64(clip->sets[i]);
  }
  const std::string& address = video_.camera.address();
  return "v=0\r\no=- 0 0 IN IP4 " + address + "\r\ns=Simulated camera\r\nc=IN IP4 0.0.0.0\r\nt=0 0\r\n" +
         "m=video 0 RTP/AVP 96\r\n" + format + "\r\na=control:track1\r\n" +
         (video_.options.rtp.sound ? "m=audio 0 RTP/AVP 0\r\na=control:track2\r\n" : "");
}

std::string RtspClient::set_up(const std::string& transport) {
  if (transport.find("interleaved") != std::string::npos) {
    interleaved_ = true;
    return "RTP/AVP/TCP;unicast;interleaved=0-1";
  }
  const auto port =
      platform::parse_integer(field(transport, "client_port").substr(0, field(transport, "client_port").find('-')));
  if (!port || *port < 1 || *port > 65534 || transport.find("multicast") != std::string::npos || rtp_ >= 0) return {};
  sockaddr_in peer{}, own{};
  socklen_t size = sizeof peer;
  getpeername(connection_, reinterpret_cast<sockaddr*>(&peer), &size);
  peer.sin_port = htons(static_cast<uint16_t>(*port));
  rtp_ = open_port(SOCK_DGRAM, video_.camera.address(), 0);
  rtcp_ = open_port(SOCK_DGRAM, video_.camera.address(), 0);
  const auto port_of = [&](int fd) {
    getsockname(fd, reinterpret_cast<sockaddr*>(&own), &size);
    return std::to_string(ntohs(own.sin_port));
  };
  if (rtp_ < 0 || rtcp_ < 0 || connect(rtp_, reinterpret_cast<const sockaddr*>(&peer), sizeof peer) != 0) return {};
  return "RTP/AVP;unicast;client_port=" + std::to_string(*port) + '-' + std::to_string(*port + 1) +
         ";server_port=" + port_of(rtp_) + '-' + port_of(rtcp_);
}

// Sends a frame. Its last packet is marked as the end of the frame.
bool RtspClient::send_frame() {
  if (!clip_ || clip_->frames[place_].key) {
    if (const auto newest = video_.clip(false); newest != clip_) {
      new_sets_ = clip_ != nullptr;
      clip_ = newest;
      place_ = new_sets_ ? 0 : static_cast<size_t>(video_.camera.first_frame);
    }
  }
  const Clip::Frame& frame = clip_->frames[place_];
  place_ = (place_ + 1) % clip_->frames.size();
  std::vector<std::span<const uint8_t>> units;
  if (frame.key && (new_sets_ || !video_.options.parameter_sets_in_sdp)) {
    units.assign(clip_->sets.begin(), clip_->sets.end());
  }
  units.insert(units.end(), frame.units.begin(), frame.units.end());
  const RtpOptions& rtp = video_.options.rtp;
  if (rtp.sound && interleaved_ && frame_ % kRate == 0 && !tell_clock()) return false;
  const auto payloads = packetise(rtp, std::move(units));
  for (const auto& payload : payloads) {
    const bool last = &payload == &payloads.back();
    if (last && rtp.before_last_packet) rtp.before_last_packet();
    if (!send_packet(payload, kFirstTime + (frame_ + frame.shown_later) * (90000 / kRate), last)) return false;
  }
  ++frame_;
  return true;
}

// Sends a report with the camera's clock. This is done once a second.
bool RtspClient::tell_clock() {
  platform::ByteWriter out(true);
  out.u32(0x24010000 | 28);  // the sign "$", the number 1 of the channel, and the length
  out.u32(0x80C80006);       // version, type, and the length in words
  out.u32(kSource);
  out.u32(0xE0000000 + 2 * frame_ / kRate);  // the camera's clock in seconds, which runs twice as fast as it should
  out.u32(0);
  out.u32(kFirstTime + frame_ * (90000 / kRate));
  out.u32(0);  // the numbers of packets and bytes that were sent aren't told
  out.u32(0);
  return transmit(out.data());
}

bool RtspClient::send_packet(std::span<const uint8_t> payload, uint32_t time, bool last) {
  const int number = packets_++;
  if (video_.camera.silent_video || number == video_.camera.drop_packet) return true;
  platform::ByteWriter out(true);
  if (interleaved_) {
    out.u16(0x2400);  // the sign "$" and the number 0 of the channel
    out.u16(static_cast<uint16_t>(12 + payload.size()));
  }
  out.u8(0x80);
  out.u8(static_cast<uint8_t>(last ? 0x80 | 96 : 96));
  out.u16(static_cast<uint16_t>(video_.options.rtp.first_sequence + number));
  out.u32(time);
  out.u32(kSource);
  out.bytes(payload);
  if (number == video_.camera.late_packet) {
    late_ = out.take();
    return true;
  }
  if (number == video_.camera.repeat_packet && !transmit(out.data())) return false;
  return transmit(out.data()) && (late_.empty() || transmit(std::exchange(late_, {})));
}

// Sends a packet. Errors of UDP are ignored, since the stream ends with the RTSP connection anyway.
bool RtspClient::transmit(std::span<const uint8_t> packet) {
  if (interleaved_) return video_.camera.refuse_connection || send_all(connection_, packet);
  const int loss = video_.camera.udp_loss;
  if (!loss || packets_ % loss) send(rtp_, packet.data(), packet.size(), MSG_NOSIGNAL);
  return true;
}

void rtsp_client(Video& video, int connection) {
  RtspClient(video, connection).run();
}

// Sends JPEG pictures without end. Each has a header of its own, unless the client asks for "/plain": then the pictures
// follow each other directly.
void http_client(Video& video, int connection) {
  std::string received;
  std::optional<Request> request;
  while (!(request = take_request(received))) {
    char buffer[4096];
    if (wait_readable({&connection, 1}, video.services.stopped, -1) == kStopped) return;
    const ssize_t n = recv(connection, buffer, sizeof buffer, 0);
    if (n <= 0) return;
    received.append(buffer, static_cast<size_t>(n));
  }
  const bool plain = request->url.ends_with("/plain");
  std::string head = std::string("HTTP/1.0 200 OK\r\nContent-Type: ") +
                     (plain ? "video/x-motion-jpeg" : "multipart/x-mixed-replace; boundary=frame") + "\r\n\r\n";
  const uint64_t started = platform::tick_ms();
  for (uint64_t frame = 0;; ++frame) {
    const uint64_t due = started + frame * 1000 / kRate, now = platform::tick_ms();
    if (video.services.stopped.wait(due > now ? static_cast<int64_t>(due - now) : 0)) return;
    if (video.camera.silent_video) continue;
    const auto clip = video.clip(true);
    const std::vector<uint8_t>& picture = clip->frames[frame % clip->frames.size()].units[0];
    if (!plain) {
      head += "--frame\r\nContent-Type: image/jpeg\r\nContent-Length: " + std::to_string(picture.size()) + "\r\n\r\n";
    }
    if (!send_all(connection, platform::as_bytes(head)) || !send_all(connection, picture)) return;
    head = plain ? "" : "\r\n";
  }
}

}  // namespace

Video::Video(Camera& camera, const CameraOptions& options, Services& services)
    : camera(camera),
      options(options),
      services(services),
      rtsp_(open_port(SOCK_STREAM, camera.address(), kRtspPort)),
      http_(open_port(SOCK_STREAM, camera.address(), kHttpPort)),
      width_(options.video.empty() ? 320 : options.video[0].first),
      height_(options.video.empty() ? 240 : options.video[0].second) {
  if (rtsp_ < 0 || http_ < 0) throw std::system_error(errno, std::generic_category(), "simulated camera's video");
  services.start([this] { serve(rtsp_, rtsp_client); });
  services.start([this] { serve(http_, http_client); });
}

Video::~Video() {
  for (const int fd : {rtsp_, http_}) {
    if (fd >= 0) close(fd);
  }
}

void Video::serve(int socket, void (*client)(Video&, int)) {
  while (wait_readable({&socket, 1}, services.stopped, -1) != kStopped) {
    const int connection = accept(socket, nullptr, nullptr);
    if (connection < 0) continue;
    const timeval patience{1, 0};  // a client that reads nothing must not hold up the end of the camera
    setsockopt(connection, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    services.start([this, client, connection] {
      ++clients;
      client(*this, connection);
      --clients;
      close(connection);
    });
  }
}

void Video::set_size(int width, int height) {
  const platform::Lock guard(lock_);
  width_ = width;
  height_ = height;
  h264_ = jpeg_ = nullptr;
}

std::shared_ptr<const Clip> Video::clip(bool jpeg) {
  const platform::Lock guard(lock_);
  LivePicture* const live = camera.live_picture();
  if (const uint64_t now = platform::tick_ms(); live && now - taken_ >= 1000 / kRate / 2) {
    h264_ = jpeg_ = nullptr;
    taken_ = now;
  }
  std::shared_ptr<const Clip>& made = jpeg ? jpeg_ : h264_;
  if (made) return made;
  auto clip = std::make_shared<Clip>();
  quorlan::testing::VideoSpec spec;
  spec.width = width_;
  spec.height = height_;
  spec.paint = paint;
  if (live) {
    spec.frames = 1;
    spec.bit_rate = live->bits_per_second();
    spec.paint = [live](int width, int height, int) { return live->take(width, height); };
  }
  if (jpeg) {
    spec.codec = "mjpeg";
    spec.format = AV_PIX_FMT_YUVJ420P;
  } else {
    if (options.rtp.h265) spec.codec = "libx265";
    if (options.rtp.adjust_clip) options.rtp.adjust_clip(spec);
  }
  quorlan::testing::encode_video(spec, [&](AVPacket& packet, AVCodecContext& context) {
    const std::span<const uint8_t> data(packet.data, static_cast<size_t>(packet.size));
    const bool key = packet.flags & AV_PKT_FLAG_KEY;
    if (jpeg) {
      clip->frames.push_back({true, {{data.begin(), data.end()}}});
    } else {
      clip->frames.push_back({key, split_units(data), static_cast<int>(packet.pts - std::ssize(clip->frames))});
      clip->sets = split_units({context.extradata, static_cast<size_t>(context.extradata_size)});
    }
  });
  made = clip;
  return made;
}

}  // namespace netsim
