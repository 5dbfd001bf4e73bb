// The messages of the simulated camera for discovery, parameters and still images.
#include "netcam/core/discovery_token.h"
#include "netcam/core/testing_video.h"
#include "netcam/sim/sim_camera.h"
#include "platform/bytes.h"
#include "platform/bzip2.h"

namespace netsim {
namespace {

void put_text(platform::ByteWriter& out, const std::string& text) {
  out.u8(static_cast<uint8_t>(text.size()));
  out.text8(text);
}

void put_sizes(platform::ByteWriter& out, const std::vector<std::pair<uint16_t, uint16_t>>& sizes) {
  out.u8(static_cast<uint8_t>(sizes.size()));
  for (const auto& size : sizes) out.u16(size.first);
  for (const auto& size : sizes) out.u16(size.second);
}

void put_range(platform::ByteWriter& out, const Range& range) {
  out.u32(range.absent ? 1 : 0);
  out.i32(range.min);
  out.i32(range.max);
  out.i32(range.def);
}

const std::vector<uint8_t>& still_picture() {
  static const std::vector<uint8_t> jpeg = [] {
    std::vector<uint8_t> data;
    quorlan::testing::VideoSpec spec;
    spec.codec = "mjpeg";
    spec.width = 640;
    spec.height = 480;
    spec.frames = 1;
    spec.format = AV_PIX_FMT_YUVJ420P;
    quorlan::testing::encode_video(
        spec, [&](AVPacket& packet, AVCodecContext&) { data.assign(packet.data, packet.data + packet.size); });
    return data;
  }();
  return jpeg;
}

}  // namespace

std::array<Range, 23> CameraOptions::default_ranges() {
  return {{{true},
           {false, 100, 1000000, 10000},
           {false, 100, 500, 100},
           {false, 16, 235, 120},
           {false, 2000, 15000, 6503},
           {false, 200, 2500, 1000},
           {false, -100, 100, 0},
           {false, -180, 180, 0},
           {false, 0, 255, 128},
           {false, -64, 64, 0},
           {false, 0, 180, 100},
           {false, 0, 1, 1},
           {false, 0, 1, 0},
           {false, 0, 1, 0},
           {false, 0, 2, 1},
           {false, 256, 8192, 2048},
           {true},
           {false, 0, 1, 0},
           {false, 0, 100, 20},
           {false, 0, 4095, 256},
           {false, 0, 4095, 256},
           {false, 0, 4095, 256},
           {false, 0, 100, 0}}};
}

std::vector<uint8_t> find_response(const CameraOptions& options, const std::string& address,
                                   std::span<const uint8_t, 16> session_id) {
  platform::ByteWriter out(true);
  out.text8("QZ");
  out.u8(1);
  out.u8(2);
  out.u32(0);
  out.bytes(quorlan::discovery_token(session_id));
  for (const std::string& text : options.texts) put_text(out, text);
  put_text(out, options.serial);
  out.u8(options.network.dhcp);
  put_text(out, address);
  put_text(out, options.network.mask);
  put_text(out, options.network.gateway);
  put_text(out, options.stream);
  out.u8(static_cast<uint8_t>(options.version));
  out.zeros(3);
  out.u32(options.flags);
  put_sizes(out, options.video);
  for (size_t id = 1; id <= 16; ++id) put_range(out, options.ranges[id]);
  if (options.version >= 2) {
    for (size_t id = 17; id <= 18; ++id) put_range(out, options.ranges[id]);
  }
  if (options.flags & 0x40) {
    for (size_t id = 19; id <= 21; ++id) put_range(out, options.ranges[id]);
  }
  if (options.version >= 3) {
    put_range(out, options.ranges[22]);
    put_sizes(out, options.still);
  }
  return out.take();
}

std::vector<uint8_t> control_message(uint32_t sequence, int direction, int command, int id, int32_t value) {
  platform::ByteWriter out(true);
  out.text8("QZNC");
  out.u32(sequence);
  for (const int byte : {direction, command, id, 4}) out.u8(static_cast<uint8_t>(byte));
  out.i32(value);
  return out.take();
}

std::vector<uint8_t> still_response(const StillAnswer& answer, uint32_t sequence) {
  const std::vector<uint8_t>& data = answer.data.empty() ? still_picture() : answer.data;
  const uint32_t head = answer.whole_lengths ? 6 : 0;
  platform::ByteWriter body(true);
  body.u16(16);
  body.u32(4 + head);
  body.i32(answer.result);
  if (answer.has_image) {
    const bool brief = data.size() < 255;
    body.u16(65);
    body.u32(static_cast<uint32_t>(12 + (brief ? 1 : 5) + data.size()) + head);
    for (const uint32_t value : {answer.width, answer.height, answer.fourcc}) body.u32(value);
    body.u8(static_cast<uint8_t>(brief ? data.size() : 255));
    if (!brief) body.u32(static_cast<uint32_t>(data.size()));
    body.bytes(data);
  }
  std::vector<uint8_t> content = body.take();
  if (answer.compressed) {
    platform::ByteWriter packed(true);
    packed.u32(answer.total ? answer.total : static_cast<uint32_t>(76 + content.size()));
    packed.bytes(platform::pack_bzip2(content));
    content = packed.take();
  }
  platform::ByteWriter out(true);
  for (const int value : {int{answer.magic}, 3, answer.compressed ? 1 : 0, 17, 0, 1})
    out.u16(static_cast<uint16_t>(value));
  out.u32(sequence + answer.wrong_sequence);
  out.u32(1);
  out.text8(std::string(48, '0'));
  out.u32(static_cast<uint32_t>(content.size()));
  out.u32(0);
  out.bytes(content);
  return out.take();
}

}  // namespace netsim
