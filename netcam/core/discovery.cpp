#include "netcam/core/discovery.h"

#include <sys/random.h>
#include <sys/socket.h>

#include <algorithm>

#include "netcam/core/camera_table.h"
#include "netcam/core/discovery_token.h"
#include "netcam/usys/usys_net.h"
#include "platform/bytes.h"
#include "platform/text.h"

namespace quorlan {
namespace {

constexpr uint8_t kFind = 1, kFound = 2, kSettings = 3;
constexpr size_t kHeader = 8, kSettingsLimit = 264;

platform::ByteWriter begin(uint8_t type, uint32_t sequence) {
  platform::ByteWriter out(true);
  out.text8("QZ");
  out.u8(1);
  out.u8(type);
  out.u32(sequence);
  return out;
}

std::string read_text(platform::ByteReader& in) {
  const auto bytes = in.bytes(in.u8());
  return {bytes.begin(), bytes.end()};
}

std::vector<uint16_t> read_column(platform::ByteReader& in, size_t entries) {
  std::vector<uint16_t> column(entries);
  for (uint16_t& value : column) value = in.u16();
  return column;
}

void read_ranges(platform::ByteReader& in, DiscCmdFndRes& response, int first, int last) {
  for (int id = first; id <= last; ++id) {
    QuorlanParaRange& range = response.range[static_cast<size_t>(id)];
    range.absent = in.u32() != 0;
    range.min = in.i32();
    range.max = in.i32();
    range.def = in.i32();
  }
}

}  // namespace

std::vector<uint8_t> pack_find_request(uint32_t sequence, const SessionId& id) {
  platform::ByteWriter out = begin(kFind, sequence);
  out.bytes(id);
  return out.take();
}

std::vector<uint8_t> pack_network_request(uint32_t sequence, const std::string& serial,
                                          const QuorlanNetwork& settings) {
  platform::ByteWriter out = begin(kSettings, sequence);
  const auto put = [&](const std::string& text) {
    out.u8(static_cast<uint8_t>(std::min<size_t>(text.size(), 255)));
    out.text8(text);
  };
  put(serial);
  out.u8(settings.dhcp != 0);
  for (const auto* field : {&settings.address, &settings.mask, &settings.gateway}) {
    put(settings.dhcp ? "" : platform::to_utf8(platform::until_zero({*field, std::size(*field)})));
  }
  return out.size() <= kSettingsLimit ? out.take() : std::vector<uint8_t>();
}

usys_smartptr<DiscCmdFndRes> unpack_find_response(std::span<const uint8_t> datagram, const SessionId& id) {
  if (datagram.size() <= kHeader || datagram[3] != kFound) return nullptr;
  platform::ByteReader in(datagram.subspan(kHeader), true);
  const auto token = in.bytes(16);
  if (!in.ok() || !std::ranges::equal(token, discovery_token(id))) return nullptr;
  const auto response = make_counted<DiscCmdFndRes>();
  DiscCmdFndRes& r = *response;
  for (std::string* text : {&r.text1, &r.text2, &r.text3, &r.serial}) *text = read_text(in);
  r.dhcp = in.u8() != 0;
  for (std::string* text : {&r.address, &r.mask, &r.gateway, &r.stream}) *text = read_text(in);
  r.version = static_cast<int8_t>(in.u8());
  in.skip(3);
  r.flags = in.u32();
  const size_t video = in.u8();
  r.video_width = read_column(in, video);
  r.video_height = read_column(in, video);
  read_ranges(in, r, 1, 16);
  // Some cameras of version 1 have the parameters 17 and 18, like those of version 2.
  if (r.version == 1 && in.left() == 32) r.version = 2;
  if (r.version >= 2) read_ranges(in, r, QUORLAN_PARA_LOWLIGHT, QUORLAN_PARA_SHARPNESS);
  if (r.flags & QUORLAN_FLAG_WBGAIN) read_ranges(in, r, QUORLAN_PARA_WBGAIN_R, QUORLAN_PARA_WBGAIN_B);
  size_t still = 0;
  if (r.version >= 3) {
    read_ranges(in, r, QUORLAN_PARA_DENOISE, QUORLAN_PARA_DENOISE);
    still = in.u8();
  }
  if (!in.ok()) return nullptr;
  r.still_width = read_column(in, still);  // if the datagram ends within the list, the missing sizes become 0
  r.still_height = read_column(in, still);
  return response;
}

discovery_session::discovery_session(usys_smartptr<usys_reactor> reactor, usys_smartptr<CMgr> table)
    : usys_transceiver_udp(std::move(reactor)), table_(std::move(table)) {}

bool discovery_session::open(uint32_t local_address, uint32_t destination) {
  // The id is random, so only devices that have seen the library's requests can answer them.
  if (getrandom(id_.data(), id_.size(), 0) != static_cast<ssize_t>(id_.size())) return false;
  if (!usys_transceiver_udp::open(local_address)) return false;
  const int on = 1;
  setsockopt(socket_, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
  send_address_ = destination;
  send_port_ = kDiscoveryPort;
  timer_ = reactor_->schedule_timer(1000, true, [self = usys_smartptr(this)] { self->send_find(); });
  return true;
}

void discovery_session::send_find() {
  send_datablock(pack_find_request(++sequence_, id_));
}

void discovery_session::send_net(const std::string& serial, const QuorlanNetwork& settings) {
  send_datablock(pack_network_request(++sequence_, serial, settings));
}

void discovery_session::handle_input(std::span<const uint8_t> datagram, uint32_t source) {
  const auto response = unpack_find_response(datagram, id_);
  // A response must come from the address that it contains.
  if (response && usys_parse_ipv4(response->address) == source) table_->add(response);
}

}  // namespace quorlan
