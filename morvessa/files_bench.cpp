// Measures how long it takes to encode and decode whole image files. Compares the layered container with a single bzip2
// stream of the same image, reading a JPEG's thumbnail with reading its whole picture, and writing PNG and TIFF with
// writing the container.
#include <cstdio>
#include <filesystem>
#include <random>

#include "morvessa/codecs.h"
#include "platform/bzip2.h"
#include "platform/testing/timing.h"

namespace {

// Returns an image of 60 MB that compresses as badly as a photograph: soft shapes under the noise of a sensor.
PackedDib photograph() {
  PackedDib image = PackedDib::create(5472, 3648, 24);
  const DibEdit edit = image.edit();
  std::minstd_rand random(1);
  for (int y = 0; y < edit.height; ++y) {
    for (int x = 0; x < 3 * edit.width; ++x) {
      const int soft = (x / 3 * y >> 12) + (x / 900 * 40) + y / 64;
      edit.row(y)[x] = static_cast<uint8_t>((soft & 127) + 60 + static_cast<int>(random() % 7));
    }
  }
  return image;
}

}  // namespace

int main() {
  ImageFile file;
  file.image = photograph();
  std::string error;
  morvessa::Bytes stream, packed;
  const auto image = file.image.block().subspan(40);
  const double pack_one = best_ms(1, [&] { stream = platform::pack_bzip2(image); });
  const double pack = best_ms(3, [&] { packed = morvessa::encode_container(file, {}, error); });
  const double unpack_one = best_ms(1, [&] {
    morvessa::Bytes back(image.size());
    (void)platform::unpack_bzip2_into(stream, back);
  });
  const double unpack = best_ms(3, [&] {
    ImageFile back;
    Morvessa_OpenMemory(packed, back, error);
  });
  std::printf("ratio: zqf pack/stream = %.3f\n", pack / pack_one);
  std::printf("ratio: zqf unpack/stream = %.3f\n", unpack / unpack_one);

  const std::string path = std::filesystem::temp_directory_path() / "files_bench.jpg";
  SaveOptions usual;
  usual.quality = 90;
  Morvessa_Save(path, file, usual, error);
  const double thumbnail = best_ms(3, [&] { (void)Morvessa_Thumbnail(path, 256); });
  const double whole = best_ms(3, [&] {
    ImageFile back;
    Morvessa_Open(path, back, error);
  });
  std::filesystem::remove(path);
  std::printf("ratio: jpeg thumbnail/whole = %.3f\n", thumbnail / whole);
  const double png = best_ms(1, [&] { (void)morvessa::encode_png(file, {}, error); });
  const double tiff = best_ms(1, [&] { (void)morvessa::encode_tiff(file, {}, error); });
  std::printf("ratio: png write/zqf write = %.3f\n", png / pack);
  std::printf("ratio: tiff write/zqf write = %.3f\n", tiff / pack);
  std::printf("zqf %.0f ms, %.0f ms; jpeg %.0f ms; png %.0f ms; tiff %.0f ms\n", pack, unpack, whole, png, tiff);
}
