// Gives shortened and randomly changed data to the parsers of everything that comes from the network. The sanitizers
// find the faults.
#include <gtest/gtest.h>

#include <functional>
#include <numeric>
#include <random>

#include "netcam/core/camera_control.h"
#include "netcam/core/discovery.h"
#include "netcam/core/stream_frames.h"
#include "netcam/n2f/channel_protocol.h"
#include "netcam/n2f/rtsp_login.h"
#include "netcam/n2f/rtsp_message.h"
#include "netcam/n2f/sdp.h"
#include "netcam/n2f/testing_n2f.h"
#include "netcam/oep/gep_message.h"
#include "netcam/sim/sim_camera.h"
#include "platform/bytes.h"

namespace quorlan {
namespace {

using testing::from_hex;
using testing::kSps;

// Returns a parser that does all that happens to an RTP packet until the decoder gets it.
auto rtp_parser(uint32_t codec) {
  return [codec, buffer = std::make_shared<RtpPacketBuf>()](std::span<const uint8_t> data) {
    RtpFormat format;
    format.codecs.fill(codec);
    std::ranges::copy(data, buffer->room().begin());
    buffer->received = static_cast<uint16_t>(data.size());
    if (!buffer->Parse(format)) return;
    EXPECT_TRUE(buffer->data >= buffer->storage.data() &&
                buffer->data + buffer->length <= &buffer->room()[data.size()]);
    FrameAssembler().assemble({.fourcc = codec, .key = true}, nullptr, buffer.get());
  };
}

// Returns a parser for a stream. It gives each message or packet that `next` finds to each of the parsers below,
// whatever its kind is.
auto stream_parser(const std::function<StreamItem(std::span<const uint8_t>)>& next) {
  return [next](std::span<const uint8_t> data) {
    for (StreamItem item; (item = next(data)).length; data = data.subspan(item.length)) {
      ASSERT_LE(item.length, data.size());
      if (const auto control = unpack_control_packet(item.body)) unpack_parameter_sets(control->payload);
      rtsp_status(as_text(item.head));
      RtspLogin("a", "b").InitAuthorization(as_text(item.head));
      ParseDescribeSdpAck("rtsp://h/a", as_text(item.head), as_text(item.body));
    }
  };
}

std::vector<uint8_t> rtsp_stream() {
  const std::string sdp =
      "v=0\r\na=control:*\r\nm=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\na=control:/t\r\n"
      "a=fmtp:96 sprop-parameter-sets=Z0LAHtoCgPbARAAAAwAEAAADAMo8WLqA,aLs=\r\n";
  platform::ByteWriter out;
  out.text8("RTSP/1.0 401 No\r\nWWW-Authenticate: Digest realm=\"a\", nonce=b\r\n\r\n");
  out.text8("RTSP/1.0 200 OK\r\nContent-Base: rtsp://h/\r\nContent-Length: " + std::to_string(sdp.size()) + "\r\n\r\n" +
            sdp);
  out.bytes(from_hex("24 00 0002 AAAA 24 01 0001 BB"));
  return out.take();
}

TEST(Parsers, SurviveDamagedMessages) {
  const SessionId id{7};
  netsim::CameraOptions camera;
  camera.serial = "qzSIM1";
  camera.stream = "rtsp://127.0.0.2/live";
  netsim::StillAnswer still, packed;
  still.data = std::vector<uint8_t>(300, 9);
  packed.data = still.data;
  packed.compressed = true;
  const auto found = [&](std::span<const uint8_t> data) {
    if (const auto response = unpack_find_response(data, id)) make_inst(*response);
  };
  const auto control = [](std::span<const uint8_t> data) { unpack_control(data); };
  const auto capture = [](std::span<const uint8_t> data) {
    const int64_t length = gep_frame_length(data);
    const auto response = unpack_capture_response(data);
    if (!response) return;
    EXPECT_GE(length, 76);
    EXPECT_LE(std::accumulate(response->data.begin(), response->data.end(), uint64_t{0}), 255 * response->data.size());
  };
  struct {
    const char* name;
    std::vector<uint8_t> valid;
    std::function<void(std::span<const uint8_t>)> parse;
  } cases[] = {
      {"find response", netsim::find_response(camera, "127.0.0.2", id), found},
      {"control", netsim::control_message(1, 1, 1, 5, 1000), control},
      {"still image", netsim::still_response(still, 1), capture},
      {"compressed still image", netsim::still_response(packed, 1), capture},
      {"H.264 aggregate", testing::rtp(1, "78 0002 09F0 0018" + kSps + "0002 68BB 0002 6580"), rtp_parser(kH264)},
      {"H.264 fragment", from_hex("B1 60 0001 00000000 00000000 11111111 BEDE0001 22222222 7C87 42C01E 0002"),
       rtp_parser(kH264)},
      {"H.265 aggregate", testing::rtp(1, "6001 0003 4001AA 0003 4201BB 0003 4401CC"), rtp_parser(kH265)},
      {"H.265 fragment", testing::rtp(1, "6201 93 80"), rtp_parser(kH265)},
      {"SPS", from_hex("640028AD843FFFC22132FFFFFFFFFFFFFFFD46468E8078022640"), ReadSpsSize},
      {"RTSP", rtsp_stream(), stream_parser([](auto data) { return next_rtsp_item(data, {}); })},
      {"TCP frame with a control packet",
       from_hex("00 7E7E0032 807A 0000 00000000 00000000 0009 0022 00000001" + kSps + "00000001 68BB"),
       stream_parser(next_tcp_frame)}};
  std::mt19937 random(1);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    for (size_t length = 0; length <= c.valid.size(); ++length) {
      // The vector has exactly the size of the data, so that the sanitizer notices if a parser reads one byte too many.
      c.parse(std::vector<uint8_t>(c.valid.begin(), c.valid.begin() + static_cast<ptrdiff_t>(length)));
    }
    for (int i = 0; i < 2000; ++i) {
      std::vector<uint8_t> changed = c.valid;
      for (unsigned n = 1 + random() % 4; n; --n) changed[random() % changed.size()] = static_cast<uint8_t>(random());
      c.parse(changed);
    }
  }
}

}  // namespace
}  // namespace quorlan
