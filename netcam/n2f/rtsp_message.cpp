#include "netcam/n2f/rtsp_message.h"

#include <algorithm>

#include "netcam/n2f/rtp_packet.h"
#include "netcam/usys/usys_log.h"
#include "netcam/usys/usys_net.h"
#include "platform/bytes.h"
#include "platform/text.h"

namespace quorlan {
namespace {

using Kind = StreamItem::Kind;
constexpr size_t kLongestHead = 4096, kLongestBody = 4000;
static_assert(kLongestHead + kLongestBody < StreamBuffer::kSize);

// Reads a packet that comes between the messages: "$", the number of a channel, a length and the data.
StreamItem interleaved_packet(std::span<const uint8_t> stream, const RtspPeer& from) {
  platform::ByteReader in(stream, true);
  in.u8();
  const uint8_t channel = in.u8();
  const uint16_t length = in.u16();
  if (in.ok() && in.position() + length > kLongestHead) {
    USYS_LOG("rtp over rtsp, rtp length is too large: %hu, peer=%s:%hu", length, from.address.c_str(), from.port);
    return {Kind::Broken};
  }
  const auto packet = in.bytes(length);
  if (!in.ok()) return {};
  // The channels 0 and 2 carry RTP packets. All others carry RTCP reports, which aren't needed.
  if (channel != 0 && channel != 2) return {Kind::Skipped, in.position()};
  if (length > kLongestPacket) {
    USYS_LOG("CRtspSock::RecvTcpPacket, buffer too small, peer=%s:%hu", from.address.c_str(), from.port);
    return {Kind::Broken};
  }
  return {Kind::Packet, in.position(), {}, packet};
}

// Returns the length of a message's head, including the empty line at its end. Returns 0 if that line hasn't come yet.
size_t head_length(std::string_view text) {
  for (size_t at = text.find('\n'); at != text.npos; at = text.find('\n', at + 1)) {
    if (text.substr(at + 1).starts_with('\n')) return at + 2;
    if (text.substr(at + 1).starts_with("\r\n")) return at + 3;
  }
  return 0;
}

StreamItem message(std::span<const uint8_t> stream, const RtspPeer& from) {
  platform::ByteReader in(stream);
  const auto head = in.bytes(head_length(as_text(stream).substr(0, kLongestHead)));
  if (head.empty()) {
    if (stream.size() < kLongestHead) return {};
    USYS_LOG("Rtsp ack len > %u", static_cast<unsigned>(kLongestHead));
    return {Kind::Broken};
  }
  const std::string_view told = rtsp_header(as_text(head), "Content-Length");
  const int64_t length = told.empty() ? 0 : platform::parse_integer(told).value_or(-1);
  if (length < 0) {
    USYS_LOG("CRtspSock::RecvTcpPacket, ParseContentLength failed, peer=%s:%hu", from.address.c_str(), from.port);
    return {Kind::Broken};
  }
  if (length > static_cast<int64_t>(kLongestBody)) {
    USYS_LOG("Content-Length: [%u] too long", static_cast<unsigned>(std::min<int64_t>(length, UINT32_MAX)));
    return {Kind::Broken};
  }
  const auto body = in.bytes(static_cast<size_t>(length));
  if (!in.ok()) return {};
  return {Kind::Message, in.position(), head, body};
}

}  // namespace

std::string_view take_until(std::string_view& text, std::string_view ends) {
  const std::string_view taken = text.substr(0, text.find_first_of(ends));
  text.remove_prefix(std::min(taken.size() + 1, text.size()));
  return taken;
}

bool is_plain_word(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) > ' ' && c != 0x7F; });
}

RtspPeer rtsp_peer(std::string_view url) {
  take_until(url, "/");
  take_until(url, "/");
  std::string_view authority = take_until(url, "/?");
  const std::string_view host = take_until(authority, ":");
  const int64_t port = authority.empty() ? 554 : platform::parse_integer(authority).value_or(0);
  if (!usys_parse_ipv4(host) || port < 1 || port > UINT16_MAX) return {{}, 554};
  return {std::string(host), static_cast<uint16_t>(port)};
}

StreamItem next_rtsp_item(std::span<const uint8_t> stream, const RtspPeer& from) {
  if (stream.empty()) return {};
  const uint8_t first = stream[0];
  if (first == '$') return interleaved_packet(stream, from);
  // Some servers send these bytes after a body, but don't count them in its Content-Length.
  if (first == '\r' || first == '\n' || first == 0) return {Kind::Skipped, 1};
  if ((first >= '0' && first <= '9') || ((first | 32) >= 'a' && (first | 32) <= 'z')) return message(stream, from);
  USYS_LOG("CRtspSock::RecvTcpPacket, bad header, peer=%s:%hu", from.address.c_str(), from.port);
  return {Kind::Broken};
}

int rtsp_status(std::string_view head) {
  if (!take_until(head, " ").starts_with("RTSP/")) return 0;
  const int64_t status = platform::parse_integer(take_until(head, " \r\n")).value_or(0);
  return status >= 100 && status <= 999 ? static_cast<int>(status) : 999;
}

std::vector<std::string_view> rtsp_headers(std::string_view head, std::string_view name) {
  std::vector<std::string_view> values;
  while (!head.empty()) {
    std::string_view line = take_until(head, "\r\n");
    if (platform::same_text(platform::trim(take_until(line, ":")), name)) values.push_back(platform::trim(line));
  }
  return values;
}

std::string_view rtsp_header(std::string_view head, std::string_view name) {
  const auto values = rtsp_headers(head, name);
  return values.empty() ? std::string_view() : values.front();
}

}  // namespace quorlan
