#include "app/process/edf/source.h"

#include "platform/memory.h"

bool EdfImages::shape(int index, ImageShape& shape) {
  const PackedDib& image = images_[static_cast<size_t>(index)];
  if (!image) return false;
  shape = {image.width(), image.height(), image.raw() ? 0 : image.bits()};
  return true;
}

bool EdfFiles::shape(int index, ImageShape& shape) {
  return Morvessa_Shape(paths_[static_cast<size_t>(index)], shape);
}

PackedDib EdfFiles::fetch(int index) {
  const auto place = static_cast<size_t>(index);
  {
    const std::lock_guard hold(lock_);
    if (decoded_[place]) return decoded_[place];
  }
  ImageFile file;
  std::string error;
  if (!Morvessa_Open(paths_[place], file, error)) return {};
  const uint64_t size = file.image.block().size();
  const std::lock_guard hold(lock_);
  if (!decoded_[place] && held_ + size <= (held_ + platform::memory_available()) / 2) {
    decoded_[place] = file.image;
    held_ += size;
  }
  return file.image;
}

void EdfFiles::done(int index) {
  const std::lock_guard hold(lock_);
  PackedDib& image = decoded_[static_cast<size_t>(index)];
  if (image) held_ -= image.block().size();
  image = {};
}
