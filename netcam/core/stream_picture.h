// Turns decoded pictures into the images that applications get.
#pragma once
#include <cstdint>

#include "media/bgr_converter.h"
#include "netcam/core/stream_rows.h"
#include "platform/memory.h"

class IDfcBaseImpl;

namespace quorlan {

// Returns how many bytes lie between the starts of two rows of a 24-bit image.
constexpr size_t dib_pitch(int width) {
  return (static_cast<size_t>(width) * 24 + 31) / 32 * 4;
}
// Returns the number of bytes of a whole image, or 0 if the image would be empty or have more than INT32_MAX bytes.
constexpr uint32_t dib_size(int64_t width, int64_t height) {
  if (width < 1 || height < 1 || width > INT32_MAX / 3 || height > INT32_MAX / 3) return 0;
  const uint64_t size = dib_pitch(static_cast<int>(width)) * static_cast<uint64_t>(height);
  return size <= INT32_MAX ? static_cast<uint32_t>(size) : 0;
}

struct PictureSettings : RowSettings {
  bool top_down = false;
};

// Converts decoded video frames to pictures with 24 bits per pixel. Each decoding thread has one converter, which uses
// its buffers again for the next frame.
class PictureConverter {
 public:
  // Writes the picture into `out`, in rows of dib_pitch(width) bytes. The rows go from the bottom up, unless the
  // settings say otherwise. `dark` is the dark-field correction, or null. It gets the picture before the settings are
  // applied, and corrects it or uses it to capture a new dark field. Returns false if the format can't be converted or
  // memory is short; then the content of `out` is undefined.
  bool convert(const AVFrame& frame, const PictureSettings& settings, IDfcBaseImpl* dark, uint8_t* out);

 private:
  bool reserve(size_t bytes);
  media::BgrConverter to_bgr_{media::BgrConverter::kFast};
  platform::BigBlock rows_;
  size_t reserved_ = 0;
};

}  // namespace quorlan
