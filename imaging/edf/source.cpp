#include "imaging/edf/source.h"

#include "platform/memory.h"

bool EdfImages::shape(int index, ImageShape& shape) {
  const PackedDib& image = images_[static_cast<size_t>(index)];
  if (!image) return false;
  shape = {image.width(), image.height(), image.raw() ? 0 : image.bits()};
  return true;
}

bool EdfFiles::shape(int index, ImageShape& shape) {
  return read_shape_(paths_[static_cast<size_t>(index)], shape);
}

PackedDib EdfFiles::fetch(int index) {
  const auto place = static_cast<size_t>(index);
  {
    const platform::Lock hold(lock_);
    if (decoded_[place]) return decoded_[place];
  }
  PackedDib image = read_(paths_[place]);
  if (!image) return {};
  const uint64_t size = image.block().size();
  const platform::Lock hold(lock_);
  if (!decoded_[place] && held_ + size <= (held_ + platform::memory_available()) / 2) {
    decoded_[place] = image;
    held_ += size;
  }
  return image;
}

void EdfFiles::done(int index) {
  const platform::Lock hold(lock_);
  PackedDib& image = decoded_[static_cast<size_t>(index)];
  held_ -= image.block().size();
  image = {};
}
