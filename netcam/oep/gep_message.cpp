#include "netcam/oep/gep_message.h"

#include "netcam/usys/usys_log.h"
#include "platform/bytes.h"
#include "platform/bzip2.h"

namespace quorlan {
namespace {

using Compress = gep_header::Compress;
// The first two bytes of a message; in their answers, cameras use either number.
constexpr uint16_t kMagic = 0x4745, kOtherMagic = 0x5652;
constexpr uint16_t kVersion = 3;  // version of the messages that the library sends
constexpr uint16_t IE_RESULT = 16, IE_Capture = 64, kElementImage = 65;
constexpr size_t kHeader = 76, kNames = 48;
constexpr uint32_t kUnpackedLimit = 0x2000000;  // the most bytes of an unpacked message, including its header

// Reads the length of an element. This length has 32 bits in version 3, and 16 bits in all other versions.
uint32_t element_length(platform::ByteReader& in, uint16_t version) {
  return version == 3 ? in.u32() : in.u16();
}

// Unpacks the body of a compressed message. The body begins with the length of the unpacked message, including the
// header.
std::optional<std::vector<uint8_t>> decompress(std::span<const uint8_t> body) {
  platform::ByteReader in(body, true);
  const uint32_t total = in.u32();
  if (!in.ok() || total <= kHeader + 4 || total > kUnpackedLimit) return {};
  std::vector<uint8_t> out(total - kHeader);
  if (!platform::unpack_bzip2_into(in.bytes(in.left()), out)) return {};
  return out;
}

bool read_result(platform::ByteReader& in, uint16_t version, int32_t& result) {
  const uint16_t tag = in.u16();
  const uint32_t length = element_length(in, version);
  result = in.i32();
  // Some cameras count only the value in the element's length, and others the whole element.
  return in.ok() && tag == IE_RESULT && (length == 4 || length == (version == 3 ? 10 : 8));
}

}  // namespace

std::optional<gep_header> unpack_gep_header(std::span<const uint8_t> message) {
  platform::ByteReader in(message, true);
  gep_header h;
  h.magic = in.u16();
  h.version = in.u16();
  h.compress = Compress{in.u16()};
  h.id = in.u16();
  const uint16_t short_length = in.u16();
  in.skip(2);
  h.sequence = in.u32();
  h.session = in.u32();
  in.skip(kNames);
  const uint32_t long_length = in.u32();
  in.skip(4);
  h.length = h.version >= 3 && h.version <= 255 ? long_length : short_length;
  if (!in.ok() || (h.magic != kMagic && h.magic != kOtherMagic)) return {};
  return h;
}

int64_t gep_frame_length(std::span<const uint8_t> received) {
  if (received.size() < kHeader) return 0;
  const auto header = unpack_gep_header(received);
  return header ? int64_t{kHeader} + header->length : -1;
}

std::vector<uint8_t> pack_capture_request(uint32_t sequence, uint32_t session) {
  platform::ByteWriter out(true);
  for (const uint16_t value : {kMagic, kVersion, uint16_t{0}, kCaptureRequest, uint16_t{0}, uint16_t{1}})
    out.u16(value);
  out.u32(sequence);
  out.u32(session);
  for (size_t i = 0; i < kNames; ++i) out.u8('0');  // the names of the sender and the receiver aren't used
  out.u32(7);
  out.u32(0);
  out.u16(IE_Capture);
  out.u32(1);
  out.u8(1);
  return out.take();
}

std::optional<CaptureResponse> unpack_capture_response(std::span<const uint8_t> message) {
  const auto header = unpack_gep_header(message);
  if (!header || message.size() - kHeader < header->length) return {};
  CaptureResponse response;
  std::span<const uint8_t> body = message.subspan(kHeader, header->length);
  if (header->compress == Compress::Bzip2) {
    auto unpacked = decompress(body);
    if (!unpacked) return {};
    response.unpacked = std::move(*unpacked);
    body = response.unpacked;
  } else if (header->compress != Compress::Plain && header->compress != Compress::AlsoPlain) {
    USYS_LOG("decompress_block unknow compress_flag: %d", static_cast<int>(header->compress));
    return {};
  }
  platform::ByteReader in(body, true);
  if (!read_result(in, header->version, response.result)) return {};
  if (in.left() < 4 || in.u16() != kElementImage) return response;
  element_length(in, header->version);  // skips this length, since the length of the image follows below
  response.width = in.u32();
  response.height = in.u32();
  response.fourcc = in.u32();
  uint32_t length = in.u8();
  if (length == 255) length = in.u32();
  response.data = in.bytes(length);
  response.has_image = true;
  if (!in.ok()) return {};
  return response;
}

}  // namespace quorlan
