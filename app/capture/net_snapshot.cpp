#include "app/capture/net_snapshot.h"

#include <cstring>

#include "imaging/bitmap/engine.h"
#include "morvessa/morvessa.h"
#include "platform/message.h"

void net_capture_callback(int, const void* data, size_t length, const BitmapInfoHeader* header, void* window) {
  NetSnapshot snapshot;
  if (data && header) {
    const auto* const bytes = static_cast<const uint8_t*>(data);
    snapshot.data.assign(bytes, bytes + length);
    snapshot.header = *header;
  }
  platform::post_message(reinterpret_cast<uintptr_t>(window), UM_NET_SNAPSHOT, 0, 0, std::move(snapshot));
}

PackedDib net_snapshot_image(const NetSnapshot& snapshot) {
  if (!snapshot.header) return {};
  const BitmapInfoHeader& h = *snapshot.header;
  if (h.biCompression == make_fourcc('J', 'P', 'E', 'G')) {
    ImageFile file;
    std::string error;
    return Morvessa_OpenMemory(snapshot.data, file, error) ? file.image : PackedDib();
  }
  if (h.biCompression != 0 || h.biSize != sizeof h || h.biWidth <= 0 || h.biHeight <= 0) return {};
  // The header of an uncompressed still may leave out the number of bits in a pixel. Then 24 bits are assumed, and the
  // length of the data must fit exactly.
  const int bits = h.biBitCount ? h.biBitCount : 24;
  if (bits != 8 && bits != 24) return {};
  const uint64_t bytes = uint64_t{dib_stride(h.biWidth, bits)} * static_cast<uint64_t>(h.biHeight);
  if (snapshot.data.size() < bytes || (!h.biBitCount && snapshot.data.size() != bytes)) return {};
  PackedDib image = PackedDib::create(h.biWidth, h.biHeight, bits);
  if (image) std::memcpy(image.edit().rows, snapshot.data.data(), bytes);
  return image;
}

bool show_as_live(PackedDib& image, DovrinHandle source) {
  const int flips = dovrin_get_flip(source);
  return (!(flips & kFlipHorizontal) || succeeded(dib_flip_horizontal(image))) &&
         (!(flips & kFlipVertical) || succeeded(dib_flip_vertical(image))) &&
         (!dovrin_get_chrome(source) || succeeded(dib_to_gray(image))) &&
         (!dovrin_get_negative(source) || succeeded(dib_invert(image))) && succeeded(dib_set_bit_count(image, 24));
}
