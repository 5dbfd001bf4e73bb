// Reads small valid files, cut off after each byte, and 2000 copies of each with a few random bytes changed. Each must
// be refused or give a valid picture. These tests find most when they run under the sanitizers.
#include <gmock/gmock.h>
#include <zlib.h>

#include "morvessa/testing_files.h"
#include "platform/bytes.h"

namespace morvessa {
namespace {

void put_sum(Bytes& bytes, size_t at, size_t from, size_t size, bool big_endian) {
  const auto sum = static_cast<uint32_t>(crc32_z(0, &bytes[from], size));
  for (size_t i = 0; i < 4; ++i) bytes[at + i] = static_cast<uint8_t>(sum >> 8 * (big_endian ? 3 - i : i));
}

// These functions correct the checksums of a changed file. Otherwise the checksums would reveal nearly all changes
// before the code under test is reached.
void repair_container(Bytes& bytes) {
  if (bytes.size() < 48) return;
  for (size_t i = 0; i < 8; ++i) bytes[32 + i] = static_cast<uint8_t>(uint64_t{bytes.size()} >> 8 * i);
  put_sum(bytes, 44, 0, 44, false);
  platform::ByteReader in(bytes);
  in.skip(48);
  while (in.left() >= 16) {
    const size_t at = in.position();
    in.skip(8);
    const uint64_t size = in.u64();
    if (size > in.left()) return;
    in.skip(size);
    put_sum(bytes, at + 4, at + 16, size, false);
  }
}

void repair_png(Bytes& bytes) {
  platform::ByteReader in(bytes, true);
  in.skip(8);
  while (in.left() >= 12) {
    const size_t at = in.position(), size = in.u32();
    if (size + 8 > in.left()) return;
    in.skip(size + 8);
    put_sum(bytes, at + 8 + size, at + 4, size + 4, true);
  }
}

void open(const Bytes& bytes) {
  // This copy's memory ends where its bytes end, so that the sanitizers find any read beyond them.
  const Bytes exact = bytes;
  ImageFile file;
  ImageShape shape;
  std::string error;
  if (!Morvessa_OpenMemory(exact, file, error)) {
    EXPECT_NE(error, "");
    EXPECT_FALSE(file.image);
    return;
  }
  const DibView view = file.image.view();
  unsigned sum = 0;
  for (int y = 0; y < view.height; ++y) sum += view.row(y)[0] + view.row(y)[view.stride - 1];
  EXPECT_LT(sum, UINT32_MAX);
  EXPECT_TRUE(view.bits == 1 || view.bits == 4 || view.bits == 8 || view.bits == 24);
  if (view.width < 100 && view.height < 100) {  // the information from the damaged file must be writable again
    for (const Encoder encode : {encode_jpeg, encode_png, encode_tiff}) {
      file.layers.clear();
      EXPECT_FALSE(encode(file, {}, error).empty()) << error;
    }
  }
}

void damage(const Bytes& good, void (*repair)(Bytes&) = nullptr) {
  ASSERT_FALSE(good.empty());
  for (size_t size = 0; size < good.size(); ++size) {
    Bytes bytes(good.begin(), good.begin() + static_cast<ptrdiff_t>(size));
    open(bytes);
    if (repair) repair(bytes), open(bytes);
  }
  std::mt19937 random(1);
  for (int i = 0; i < 2000; ++i) {
    Bytes bytes = good;
    for (unsigned n = random() % 4 + 1; n > 0; --n) {
      constexpr uint8_t kEdges[] = {0, 1, 0x7F, 0x80, 0xFF};
      // Half of the changes hit the first bytes, where sizes and offsets are.
      const size_t at = random() % (random() % 2 ? bytes.size() : std::min<size_t>(bytes.size(), 200));
      bytes[at] = random() % 2 ? kEdges[random() % 5] : static_cast<uint8_t>(random());
    }
    if (repair) repair(bytes);
    open(bytes);
  }
}

ImageFile small_file(int bits) {
  ImageFile file;
  file.image = test_image(19, 9, bits, bits == 4);
  file.info.model = "M", file.info.latitude = 1;
  file.layers = {1, 2, 3};
  return file;
}

TEST(DamagedFiles, Bmp) {
  std::string error;
  for (const int bits : {4, 24}) damage(encode_bmp(small_file(bits), {}, error));
  for (const int bits : {4, 8})
    damage(test_bmp(40, bits, bits == 8 ? 1 : 2, {1, 2, 0, 3, 1, 0, 0, 0, 0, 2, 1, 0, 9, 2, 0, 1}));
  damage(test_bmp(12, 8, 0, Bytes(8, 1)));
}

TEST(DamagedFiles, Jpeg) {
  std::string error;
  for (const int bits : {8, 24}) damage(encode_jpeg(small_file(bits), {}, error));
  const Bytes plain = encode_jpeg({.image = test_image(19, 9, 24)}, {}, error);
  damage(with_marker(plain, 0xE1, {"Exif\0\0", 6}, test_exif()));
}

TEST(DamagedFiles, Png) {
  std::string error;
  for (const int bits : {4, 24}) damage(encode_png(small_file(bits), {}, error), repair_png);
  const Bytes plain = encode_png({.image = test_image(19, 9, 24)}, {}, error);
  damage(with_chunk(with_chunk(plain, "eXIf", test_exif()), "iCCP", packed_profile()), repair_png);
}

TEST(DamagedFiles, Tiff) {
  std::string error;
  for (const int bits : {4, 24}) damage(encode_tiff(small_file(bits), {}, error));
  damage(test_tiff(Bytes(16, 9), 4, 12, SAMPLEFORMAT_UINT, 4095));
  damage(test_tiff(Bytes(16, 9), 4, 32, SAMPLEFORMAT_IEEEFP));
}

TEST(DamagedFiles, Dng) {
  std::string error;
  ImageFile file;
  file.image = test_raw(11, 9, 12, make_fourcc('G', 'B', 'R', 'G'));
  damage(encode_dng(file, {}, error));
}

TEST(DamagedFiles, Fits) {
  std::string error;
  for (const int compression : {0, 1, 2, 3}) {
    SaveOptions options;
    options.fits_compression = FitsCompression{compression};
    ImageFile file = small_file(24);
    damage(encode_fits(file, options, error));
  }
}

// The table's rows are so many and so long that the product overflows to 0. The file must be refused.
TEST(DamagedFiles, FitsTableLargerThanMemory) {
  std::string error;
  Bytes file = encode_fits(small_file(24), {.fits_compression = FitsCompression::Rice}, error);
  // Changes a card in the header of the table. This header is the last one in the file.
  const auto put = [&](std::string_view card, std::string_view value) {
    const auto at = std::find_end(file.begin(), file.end(), card.begin(), card.end());
    ASSERT_NE(at, file.end());
    std::ranges::copy(value, std::fill_n(at + 10, 20 - value.size(), ' '));
  };
  put("NAXIS   = ", "0");
  put("NAXIS1  = ", "1099511627776");
  put("NAXIS2  = ", "16777216");
  ImageFile image;
  EXPECT_FALSE(Morvessa_OpenMemory(file, image, error));
}

TEST(DamagedFiles, Container) {
  std::string error;
  for (const int variant : {0, 1, 2}) {
    SaveOptions options;
    options.container = ContainerVariant{variant};
    damage(encode_container(small_file(24), options, error), repair_container);
  }
}

}  // namespace
}  // namespace morvessa
