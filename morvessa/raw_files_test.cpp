// What other programs find in DNG and FITS files, and what these files give back.
#include <fitsio.h>
#include <gmock/gmock.h>
#include <libraw/libraw.h>

#include <cmath>
#include <cstdlib>
#include <ctime>

#include "morvessa/deep_samples.h"
#include "morvessa/kept.h"
#include "morvessa/testing_files.h"

namespace morvessa {
namespace {

constexpr uint32_t kGbrg = make_fourcc('G', 'B', 'R', 'G'), kMono = make_fourcc('Y', 'Y', 'Y', 'Y');

// The value behind a FITS keyword, as it stands in the header.
std::string fits_value(const Bytes& fits, const std::string& key) {
  const std::string_view text(reinterpret_cast<const char*>(fits.data()), fits.size());
  for (size_t at = 0; at + 80 <= text.size(); at += 80) {
    if (text.substr(at, 10) == key + std::string(8 - key.size(), ' ') + "= ") {
      const std::string_view value = text.substr(at + 10, 70);
      return std::string(value.substr(0, value.find(" /")));
    }
  }
  return {};
}

std::string quoted(const std::string& value) {
  const size_t end = value.find_last_of('\'');
  std::string text = end == value.npos ? value : value.substr(1, end - 1);
  while (text.ends_with(' ')) text.pop_back();
  return text;
}

void replace(Bytes& bytes, std::string_view from, std::string_view to) {
  ASSERT_EQ(from.size(), to.size());
  const auto at = std::search(bytes.begin(), bytes.end(), from.begin(), from.end());
  ASSERT_NE(at, bytes.end());
  std::copy(to.begin(), to.end(), at);
}

TEST(RawFiles, TellTheColoursOfThePicturesTopLeftCell) {
  const struct {
    const char *fourcc, *even, *odd;
  } cases[] = {{"GBRG", "BGGR", "GRBG"}, {"RGGB", "GBRG", "RGGB"}, {"BGGR", "GRBG", "BGGR"}, {"GRBG", "RGGB", "GBRG"}};
  for (const auto& c : cases) {
    for (const int height : {24, 25}) {
      const char* expected = height % 2 ? c.odd : c.even;
      ImageFile file;
      std::string error;
      file.image = test_raw(30, height, 12, make_fourcc(c.fourcc[0], c.fourcc[1], c.fourcc[2], c.fourcc[3]));
      EXPECT_EQ(quoted(fits_value(encode_fits(file, {}, error), "BAYERPAT")), expected);

      Bytes dng = encode_dng(file, {}, error);
      LibRaw raw;
      ASSERT_EQ(raw.open_buffer(dng.data(), dng.size()), LIBRAW_SUCCESS);
      std::string pattern;
      for (int i = 0; i < 4; ++i) pattern += raw.imgdata.idata.cdesc[raw.COLOR(i / 2, i % 2)];
      EXPECT_EQ(pattern, expected) << c.fourcc << height;
    }
  }
}

TEST(RawFiles, AnotherReaderFindsTheDngsSamplesWhiteLevelAndExposure) {
  for (const auto& [bits, fourcc] : {std::pair{8, kGbrg}, {12, kGbrg}, {16, kGbrg}, {12, kMono}}) {
    SCOPED_TRACE(bits);
    ImageFile file;
    file.image = test_raw(31, 22, bits, fourcc);
    file.info = full_info();
    const uint16_t most = static_cast<uint16_t>((1 << bits) - 1);
    memcpy(file.image.edit().row(21), &most, bits > 8 ? 2 : 1);  // the picture's top left
    std::string error;
    Bytes dng = encode_dng(file, {}, error);
    LibRaw raw;
    ASSERT_EQ(raw.open_buffer(dng.data(), dng.size()), LIBRAW_SUCCESS);
    ASSERT_EQ(raw.unpack(), LIBRAW_SUCCESS);
    EXPECT_EQ(raw.imgdata.color.maximum, most);
    EXPECT_FLOAT_EQ(raw.imgdata.other.shutter, 0.025f);
    EXPECT_STREQ(raw.imgdata.idata.model, "Model 5");
    ASSERT_EQ(raw.imgdata.sizes.raw_width, 31);
    ASSERT_EQ(raw.imgdata.sizes.raw_height, 22);
    EXPECT_EQ(raw.imgdata.rawdata.raw_image[0], most);
    const DibView view = file.image.view();
    const size_t row = raw.imgdata.sizes.raw_pitch / 2;
    for (int y = 0; y < 22; ++y) {
      for (int x = 0; x < 31; ++x) {
        const uint8_t* stored = view.row(21 - y) + x * (bits > 8 ? 2 : 1);
        const int sample = bits > 8 ? stored[0] | stored[1] << 8 : stored[0];
        ASSERT_EQ(raw.imgdata.rawdata.raw_image[row * static_cast<size_t>(y) + static_cast<size_t>(x)], sample);
      }
    }
  }
}

// What the demosaic was given: it puts the sample's upper 8 bits into blue.
struct Asked {
  uint32_t fourcc = 0;
  int width = 0, height = 0, depth = 0;
  RawColours colours{};
} g_asked;
template <size_t kBytes>
void show_samples(uint32_t fourcc, int width, int height, const void* raw, void* bgr, uint8_t depth,
                  const ZentrixColors* colours) {
  g_asked = {fourcc, width, height, depth, {colours ? *colours : ZentrixColors{}}};
  const size_t sample = depth > 8 ? 2 : 1, stride = dib_stride(width, 24 * kBytes);
  memset(bgr, 0, stride * static_cast<size_t>(height));
  for (int i = 0; i < width * height; ++i) {
    memcpy(static_cast<uint8_t*>(bgr) + stride * static_cast<size_t>(i / width) + 3 * kBytes * size_t(i % width),
           static_cast<const uint8_t*>(raw) + sample * static_cast<size_t>(i + 1) - kBytes, kBytes);
  }
}

TEST(RawFiles, EveryMosaicTellsHowTheLivePictureMadeItsColours) {
  const TestFolder folder;
  ImageFile file;
  file.info.colours = {{.gain = {2, 1, 1.6f}, .matrix = {1.5f, -0.25f, -0.25f, -0.5f, 1.5f, 0, 0, -1, 2}, .curve = 15}};
  std::string error;
  Morvessa_SetDemosaic(show_samples<1>, show_samples<2>);
  for (const int bits : {8, 12}) {
    file.image = test_raw(32, 24, bits, kGbrg);
    SerWriter ser;
    ASSERT_TRUE(ser.open(folder / "a.ser", 32, 24, bits, kGbrg, file.info, error) && ser.write(file.image.view()) &&
                ser.close(error));
    ASSERT_TRUE(Morvessa_Save(folder / "a.dng", file, {}, error));
    ASSERT_TRUE(Morvessa_Save(folder / "a.fit", file, {}, error));
    for (const char* name : {"a.ser", "a.dng", "a.fit"}) {
      SCOPED_TRACE(name);
      ImageFile back;
      g_asked = {};
      ASSERT_TRUE(Morvessa_Open(folder / name, back, error)) << error;
      EXPECT_EQ(g_asked.depth, bits > 8 ? 16 : 8);
      EXPECT_EQ(bool(back.image.low_bits()), bits > 8);
      EXPECT_EQ(back.image.level_scale(), back.image.low_bits() ? (LevelScale{0, 65535}) : LevelScale{})
          << "its levels are no samples any more";
      for (int i = 0; i < 3; ++i) EXPECT_NEAR(g_asked.colours.gain[i], file.info.colours.gain[i], 1e-3);
      for (int i = 0; i < 9; ++i) EXPECT_NEAR(g_asked.colours.matrix[i], file.info.colours.matrix[i], 3e-3) << i;
      EXPECT_EQ(g_asked.colours.curve, 15);
      EXPECT_TRUE(back.info.toned);
    }
  }
  Morvessa_SetDemosaic(nullptr);
  Bytes dng = encode_dng(file, {}, error);
  LibRaw raw;  // other programs
  ASSERT_EQ(raw.open_buffer(dng.data(), dng.size()), LIBRAW_SUCCESS);
  EXPECT_NEAR(raw.imgdata.color.cam_mul[0] / raw.imgdata.color.cam_mul[1], 2, 1e-3);
  EXPECT_NEAR(raw.imgdata.color.cam_mul[2] / raw.imgdata.color.cam_mul[1], 1.6, 1e-3);
}

TEST(RawFiles, MosaicsOpenInColourAsTheRawFrameStood) {
  ImageFile file, back;
  std::string error;
  for (const int height : {22, 23}) {
    file.image = test_raw(31, height, 12, kGbrg);
    const Bytes dng = encode_dng(file, {}, error);
    ASSERT_TRUE(Morvessa_OpenMemory(dng, back, error)) << error;
    EXPECT_EQ(back.image.bits(), 8);  // nobody knows colours yet
    Morvessa_SetDemosaic(show_samples<1>);
    for (const Bytes& bytes : {dng, encode_fits(file, {}, error)}) {
      g_asked = {};
      ASSERT_TRUE(Morvessa_OpenMemory(bytes, back, error)) << error;
      ASSERT_EQ(back.image.bits(), 24);
      EXPECT_EQ(g_asked.fourcc, kGbrg);
      EXPECT_EQ(g_asked.width, 31);
    }
    Bytes photograph = dng;  // of a camera whose colours are its own
    replace(photograph, {"\x7E\0\0\x10\x27", 5}, {"\x70\0\0\x10\x27", 5});
    ImageFile seen;
    ASSERT_TRUE(Morvessa_OpenMemory(dng, back, error));
    ASSERT_TRUE(Morvessa_OpenMemory(photograph, seen, error));
    Morvessa_SetDemosaic(nullptr);
    for (int i = 0; i < 31 * height; ++i) {
      const uint8_t* stored = file.image.view().row(i / 31) + i % 31 * 2;
      const int sample = stored[0] | stored[1] << 8;
      const double light = sample / 4095.0;
      ASSERT_EQ(back.image.view().row(i / 31)[i % 31 * 3], sample >> 4);
      ASSERT_NEAR(seen.image.view().row(i / 31)[i % 31 * 3],
                  255 * (light < 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055), 0.51);
    }
  }
}

// Whatever the file and its brightest sample: a level of one picture means the same in the next.
TEST(RawFiles, MonochromeFramesOpenWithTheLevelsOfTheLivePicture) {
  const TestFolder folder;
  ImageFile file;
  file.image = PackedDib::create_raw(9, 4, 12, kMono);
  for (int i = 0; i < 36; ++i) {
    const auto sample = static_cast<uint16_t>(i * 23);
    memcpy(file.image.edit().row(i / 9) + i % 9 * 2, &sample, 2);
  }
  std::string error;
  SerWriter ser;
  ASSERT_TRUE(ser.open(folder / "a.ser", 9, 4, 12, kMono, {}, error) && ser.write(file.image.view()) &&
              ser.close(error));
  ASSERT_TRUE(Morvessa_Save(folder / "a.dng", file, {}, error));
  ASSERT_TRUE(Morvessa_Save(folder / "a.fit", file, {}, error));
  ASSERT_TRUE(Morvessa_Save(folder / "b.fit", file, {.fits_stretch = false}, error));
  ASSERT_TRUE(Morvessa_Save(folder / "c.fit", file, {.fits_compression = FitsCompression::Rice}, error));
  for (const auto& [name, white] :
       {std::pair{"a.ser", 4095}, {"a.dng", 4095}, {"a.fit", 65535}, {"b.fit", 4095}, {"c.fit", 65535}}) {
    ImageFile back;
    ASSERT_TRUE(Morvessa_Open(folder / name, back, error)) << name << error;
    for (int i = 0; i < 36; ++i) ASSERT_EQ(back.image.view().row(i / 9)[i % 9], i * 23 >> 4) << name;
    EXPECT_EQ(back.image.level_scale(), (LevelScale{0, static_cast<double>(white)})) << name;
    const PackedDib low = back.image.low_bits();
    ASSERT_TRUE(low) << name;
    for (int i = 0; i < 36; ++i) ASSERT_EQ(low.view().row(i / 9)[i % 9] >> 4, i * 23 & 15) << name;
  }
}

// Each sample into its own colour.
void sort_samples(uint32_t fourcc, int width, int height, const void* raw, void* bgr, uint8_t depth,
                  const ZentrixColors*) {
  const int step = depth > 8 ? 2 : 1;
  const uint8_t* from = static_cast<const uint8_t*>(raw) + step - 1;
  for (int y = 0; y < height; ++y) {
    uint8_t* to = static_cast<uint8_t*>(bgr) + dib_stride(width, 24) * static_cast<size_t>(y);
    memset(to, 0, dib_stride(width, 24));
    for (int x = 0; x < width; ++x)
      to[3 * x + static_cast<int>(
                     std::string_view("BGR").find(static_cast<char>(fourcc >> 8 * (2 * (x & 1) + (y & 1)))))] = *from,
                                                                                                      from += step;
  }
}

// DNG tells how the samples lie; in the other files they are turned, and their colours with them.
TEST(RawFiles, ATurnedCamerasFrameOpensUpright) {
  const TestFolder folder;
  ImageFile file, back;
  std::string error;
  file.image = test_raw(5, 3, 8, kMono);
  file.info.orientation = 6;  // turned to the right
  ASSERT_TRUE(Morvessa_OpenMemory(encode_dng(file, {}, error), back, error)) << error;
  ASSERT_EQ(back.image.width(), 3);
  EXPECT_EQ(back.image.view().row(4)[2], file.image.view().row(2)[0]);  // top left goes to top right

  Morvessa_SetDemosaic(sort_samples);
  for (const auto& [width, height] : {std::pair{12, 10}, {13, 10}, {12, 11}, {13, 11}}) {
    for (const int bits : {8, 12}) {
      file.image = test_raw(width, height, bits, kGbrg);
      for (int& lies = file.info.orientation = 1; lies <= 8; ++lies) {
        SCOPED_TRACE(testing::Message() << width << " x " << height << ", " << bits << " bits, orientation " << lies);
        ImageFile dng;
        ASSERT_TRUE(Morvessa_OpenMemory(encode_dng(file, {}, error), dng, error)) << error;
        ASSERT_TRUE(Morvessa_OpenMemory(encode_fits(file, {}, error), back, error)) << error;
        EXPECT_TRUE(same_pixels(back.image, dng.image));
        SerWriter ser;
        ASSERT_TRUE(ser.open(folder / "a.ser", width, height, bits, kGbrg, file.info, error) &&
                    ser.write(file.image.view()) && ser.close(error));
        ASSERT_TRUE(Morvessa_Open(folder / "a.ser", back, error)) << error;
        EXPECT_TRUE(same_pixels(back.image, dng.image));
      }
    }
  }
  Morvessa_SetDemosaic(nullptr);
}

TEST(Fits, DeepSamplesFillSixteenBitsWhenAsked) {
  ImageFile file;
  file.image = test_raw(8, 8, 12, kGbrg);
  const uint16_t most = 4095;
  memcpy(file.image.edit().row(7), &most, 2);
  for (const auto& [stretch, value] : {std::pair{true, 65520}, {false, 4095}}) {
    SaveOptions options;
    options.fits_stretch = stretch;
    std::string error;
    const Bytes fits = encode_fits(file, options, error);
    ASSERT_EQ(fits.size(), 5760u);
    EXPECT_EQ(static_cast<int16_t>(fits[2880] << 8 | fits[2881]) + 32768, value);  // the first sample of the top row
  }
}

TEST(Fits, EveryCompressionGivesThePixelsBack) {
  const TestFolder folder;
  for (const int height : {3, 17}) {
    for (const int compression : {0, 1, 2, 3}) {
      for (const int bits : {8, 24}) {
        SCOPED_TRACE(std::to_string(height) + " rows, " + std::to_string(compression));
        ImageFile file, back;
        file.image = test_image(21, height, bits);
        file.image.set_level_scale({0.5, 3501});
        SaveOptions options;
        options.fits_compression = FitsCompression{compression};
        std::string error;
        ASSERT_TRUE(Morvessa_Save(folder / "we[1].fit", file, options, error)) << error;
        ASSERT_TRUE(Morvessa_Open(folder / "we[1].fit", back, error)) << error;
        EXPECT_TRUE(same_pixels(file.image, back.image));
        EXPECT_EQ(back.image.level_scale(), file.image.level_scale());
      }
    }
  }
}

TEST(Fits, DeepSamplesOutliveEveryCompressionToo) {
  ImageFile file, plain;
  file.image = test_raw(33, 18, 16, kMono);
  std::string error;
  ASSERT_TRUE(Morvessa_OpenMemory(encode_fits(file, {}, error), plain, error)) << error;
  for (const int compression : {1, 2, 3}) {
    SaveOptions options;
    options.fits_compression = FitsCompression{compression};
    ImageFile back;
    ASSERT_TRUE(Morvessa_OpenMemory(encode_fits(file, options, error), back, error)) << error;
    EXPECT_TRUE(same_pixels(back.image, plain.image)) << compression;
  }
}

TEST(RawFiles, APictureWithSixteenBitsKeepsThem) {
  const TestFolder folder;
  ImageFile file;
  file.image = test_image(33, 18, 24);
  PackedDib low = file.image;
  const DibEdit rest = low.edit();
  for (size_t i = 0; i < rest.stride * 18; ++i) rest.rows[i] ^= 0x5A;
  const DibEdit sky = file.image.edit();
  for (size_t i = 0; i < sky.stride * 18; ++i) sky.rows[i] &= 15;  // it stays as dark as it is
  file.image.set_low_bits(low);
  for (const auto& [name, compression] : {std::pair{"a.tif", 0}, {"a.fits", 0}, {"a.fits", 1}, {"a.fits", 3}}) {
    ImageFile back;
    std::string error;
    ASSERT_TRUE(Morvessa_Save(folder / name, file, {.fits_compression = FitsCompression{compression}}, error)) << error;
    ASSERT_TRUE(Morvessa_Open(folder / name, back, error)) << error;
    EXPECT_TRUE(same_pixels(back.image, file.image)) << name;
    ASSERT_TRUE(back.image.low_bits()) << name;
    EXPECT_TRUE(same_pixels(back.image.low_bits(), file.image.low_bits())) << name;
    EXPECT_EQ(back.image.level_scale(), (LevelScale{0, 65535}));
    EXPECT_FALSE(back.holds_more) << name;
    back.image.set_low_bits({});  // as behind a filter
    ASSERT_TRUE(Morvessa_Save(folder / name, back, {}, error) && Morvessa_Open(folder / name, back, error)) << error;
    EXPECT_FALSE(back.image.low_bits()) << name;
  }
}

TEST(RawFiles, APictureOfACameraWithoutColoursIsGrey) {
  const TestFolder folder;
  ImageFile file;
  file.image = PackedDib::create(33, 18, 24);
  PackedDib low = file.image;
  const DibEdit upper = file.image.edit(), lower = low.edit();
  for (size_t i = 0; i < upper.stride * 18; ++i)
    upper.rows[i] = 20, lower.rows[i] = static_cast<uint8_t>(i % upper.stride / 3);
  file.image.set_low_bits(low);
  for (const char* const name : {"a.tif", "a.fits"}) {
    for (const bool grey : {false, true}) {
      file.info.grey = grey;
      ImageFile back;
      std::string error;
      ASSERT_TRUE(Morvessa_Save(folder / name, file, {}, error) && Morvessa_Open(folder / name, back, error)) << error;
      ASSERT_EQ(back.image.bits(), grey ? 8 : 24) << name;
      EXPECT_EQ(back.image.view().row(7)[grey ? 32 : 96], 20);
      ASSERT_TRUE(back.image.low_bits()) << name;
      EXPECT_EQ(back.image.low_bits().view().row(7)[grey ? 32 : 96], 32);
    }
    ImageFile marked = file, back;
    marked.image.edit().row(3)[5] = 255;
    std::string error;
    ASSERT_TRUE(Morvessa_Save(folder / name, marked, {}, error) && Morvessa_Open(folder / name, back, error)) << error;
    EXPECT_TRUE(same_pixels(back.image, marked.image)) << name;
  }
  keep_own_samples(file.image);
  ASSERT_TRUE(spread_own_samples(file.image, {0, 100}));  // all white now, by choice
  ImageFile back;
  std::string error;
  ASSERT_TRUE(Morvessa_OpenMemory(encode_fits(file, {}, error), back, error)) << error;
  ASSERT_TRUE(back.image.bits() == 8 && OwnSamples(back.image));
  EXPECT_EQ(OwnSamples(back.image).at(7, 32), 20 << 8 | 32);
}

// The samples as the usual library reads them.
std::vector<uint16_t> read_elsewhere(Bytes bytes) {
  fitsfile* fits = nullptr;
  int status = 0, any = 0, kind = 0;
  void* memory = bytes.data();
  size_t size = bytes.size();
  fits_open_memfile(&fits, "image", READONLY, &memory, &size, 0, nullptr, &status);
  LONGLONG sides[3] = {0, 0, 1};
  fits_get_img_sizell(fits, 3, sides, &status);
  if (sides[0] == 0) fits_movabs_hdu(fits, 2, &kind, &status), fits_get_img_sizell(fits, 3, sides, &status);
  std::vector<uint16_t> samples(static_cast<size_t>(sides[0] * sides[1] * sides[2]));
  fits_read_img(fits, TUSHORT, 1, static_cast<LONGLONG>(samples.size()), nullptr, samples.data(), &any, &status);
  fits_close_file(fits, &status);
  EXPECT_EQ(status, 0);
  return samples;
}

// As microscopes' cameras save them: whoever opens and saves such a file finds the same samples.
TEST(RawFiles, TwelveBitsStayTwelve) {
  const std::vector<uint16_t> samples{0, 1, 255, 256, 2000, 3900};
  Bytes row(12);
  memcpy(row.data(), samples.data(), row.size());
  ImageFile file, back;
  std::string error;
  ASSERT_TRUE(Morvessa_OpenMemory(test_tiff(row, 6, 16), file, error)) << error;
  EXPECT_EQ(read_elsewhere(encode_fits(file, {}, error)), samples);
  for (const auto encode : {encode_tiff, encode_fits}) {
    ASSERT_TRUE(Morvessa_OpenMemory(encode(file, {}, error), back, error)) << error;
    EXPECT_EQ(back.image.level_scale(), (LevelScale{0, 4095}));
    EXPECT_EQ(read_elsewhere(encode_fits(back, {}, error)), samples);
  }
}

TEST(Fits, AnotherReaderFindsEverySample) {
  for (const int compression : {0, 1, 2, 3}) {
    for (const int height : {3, 35}) {
      SCOPED_TRACE(std::to_string(height) + " rows, " + std::to_string(compression));
      ImageFile file;
      SaveOptions options;
      options.fits_compression = FitsCompression{compression};
      std::string error;
      file.image = test_image(21, height, 24);
      std::vector<uint16_t> samples = read_elsewhere(encode_fits(file, options, error));
      ASSERT_EQ(samples.size(), 63u * static_cast<size_t>(height));
      for (int i = 0; i < 63 * height; ++i) {
        const int plane = i / 21 / height, y = height - 1 - i / 21 % height;
        ASSERT_EQ(samples[static_cast<size_t>(i)], file.image.view().row(y)[i % 21 * 3 + 2 - plane]) << i;
      }
      file.image = test_raw(21, height, 16, kGbrg);
      samples = read_elsewhere(encode_fits(file, options, error));
      ASSERT_EQ(samples.size(), 21u * static_cast<size_t>(height));
      for (int i = 0; i < 21 * height; ++i) {
        const uint8_t* stored = file.image.view().row(height - 1 - i / 21) + i % 21 * 2;
        ASSERT_EQ(samples[static_cast<size_t>(i)], stored[0] | stored[1] << 8) << i;
      }
    }
  }
}

// As Process > Binary makes them, or a file with a table of its own.
TEST(Fits, GreysHaveOnePlaneWhateverTheirDepth) {
  for (const int bits : {1, 4, 8}) {
    ImageFile file;
    std::string error;
    file.image = test_image(21, 3, bits);
    const DibEdit edit = file.image.edit();
    for (int i = 0; i < edit.colours; ++i) memset(edit.table + 4 * i, 255 - i * 255 / (edit.colours - 1), 3);
    const std::vector<uint16_t> samples = read_elsewhere(encode_fits(file, {}, error));
    ASSERT_EQ(samples.size(), 63u) << bits;
    for (int i = 0; i < 63; ++i)
      EXPECT_EQ(samples[static_cast<size_t>(i)], edit.table[4 * dib_index(edit.row(2 - i / 21), i % 21, bits)]) << bits;
  }
}

TEST(Fits, ReadsWhatAnotherWriterPacked) {
  // A ramp of floats: kept as whole numbers, or as it is when that would lose too much.
  std::vector<float> ramp(100 * 50);
  for (size_t i = 0; i < ramp.size(); ++i)
    ramp[i] = static_cast<float>(i % 100) * 1000 + static_cast<float>(i * 7 % 11);
  for (const int method : {RICE_1, GZIP_1, GZIP_2, HCOMPRESS_1}) {
    for (const int type : {SHORT_IMG, LONG_IMG, FLOAT_IMG}) {
      fitsfile* fits = nullptr;
      int status = 0;
      size_t room = 1 << 20;
      void* memory = calloc(room, 1);
      LONGLONG sides[2] = {100, 50}, end = 0;
      fits_create_memfile(&fits, &memory, &room, 0, realloc, &status);
      fits_set_compression_type(fits, method, &status);
      if (method != HCOMPRESS_1) fits_set_quantize_method(fits, SUBTRACTIVE_DITHER_2, &status);  // zeros stay zeros
      fits_create_imgll(fits, type, 2, sides, &status);
      std::vector<int16_t> shorts;
      std::vector<int32_t> longs;
      for (const float value : ramp) {
        shorts.push_back(static_cast<int16_t>(value / 4));
        longs.push_back(static_cast<int32_t>(value));
      }
      if (type == SHORT_IMG) fits_write_img(fits, TSHORT, 1, 5000, shorts.data(), &status);
      if (type == LONG_IMG) fits_write_img(fits, TINT, 1, 5000, longs.data(), &status);
      if (type == FLOAT_IMG) fits_write_img(fits, TFLOAT, 1, 5000, ramp.data(), &status);
      fits_flush_file(fits, &status);
      fits_get_hduaddrll(fits, nullptr, nullptr, &end, &status);
      fits_close_file(fits, &status);
      ASSERT_EQ(status, 0);
      ImageFile file;
      std::string error;
      const auto* bytes = static_cast<uint8_t*>(memory);
      ASSERT_TRUE(Morvessa_OpenMemory({bytes, static_cast<size_t>(end)}, file, error)) << error << method << type;
      free(memory);
      for (const int x : {0, 25, 50, 99}) EXPECT_NEAR(file.image.view().row(20)[x], x * 255 / 99, 1) << method << type;
      if (type != FLOAT_IMG) continue;
      EXPECT_EQ(OwnSamples(file.image).at(0, 0), 0) << method;
    }
  }
}

TEST(Fits, TellsOfImagesInExtensions) {
  const TestFolder folder;
  const std::string path = folder / "several.fits";
  fitsfile* fits = nullptr;
  int status = 0;
  long sides[] = {4, 3};
  fits_create_file(&fits, path.c_str(), &status);
  fits_create_img(fits, BYTE_IMG, 0, nullptr, &status);
  for (int i = 0; i < 3; ++i) fits_create_img(fits, SHORT_IMG, 2, sides, &status);
  fits_close_file(fits, &status);
  ASSERT_EQ(status, 0);
  ImageFile file;
  std::string error;
  ASSERT_TRUE(Morvessa_Open(path, file, error)) << error;
  EXPECT_EQ(file.images, 3);
  EXPECT_TRUE(file.holds_more);
}

// As arrays of several dimensions come into files. Half a place on Earth stays half.
TEST(Fits, AxesOfOneSampleDontCount) {
  struct {
    std::vector<LONGLONG> sides;
    ImageShape shape;
  } cases[] = {{{5, 4, 1, 1}, {5, 4, 8}},  {{1, 5, 4}, {5, 4, 8}},  {{5, 1, 4, 1}, {5, 4, 8}},
               {{5, 4, 1, 3}, {5, 4, 24}}, {{5, 1, 3}, {5, 1, 24}}, {{1, 4}, {1, 4, 8}}};
  for (auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    fitsfile* fits = nullptr;
    int status = 0;
    size_t room = 2 * 2880;
    void* memory = calloc(room, 1);
    double latitude = 48.1;
    fits_create_memfile(&fits, &memory, &room, 0, realloc, &status);
    fits_create_imgll(fits, BYTE_IMG, static_cast<int>(c.sides.size()), c.sides.data(), &status);
    fits_write_key(fits, TDOUBLE, "SITELAT", &latitude, nullptr, &status);
    fits_close_file(fits, &status);
    ASSERT_EQ(status, 0);
    ImageFile file;
    std::string error;
    ASSERT_TRUE(Morvessa_OpenMemory({static_cast<uint8_t*>(memory), room}, file, error)) << error;
    free(memory);
    EXPECT_EQ((ImageShape{file.image.width(), file.image.height(), file.image.bits()}), c.shape);
    EXPECT_EQ(file.images, 1);
    const Bytes again = encode_fits(file, {}, error);
    EXPECT_EQ(std::stod(fits_value(again, "SITELAT")), latitude);
    EXPECT_EQ(fits_value(again, "SITELONG"), "");
  }
}

TEST(Fits, RowsStandAsTheHeaderSays) {
  ImageFile file, back;
  file.image = PackedDib::create(4, 3, 8);
  const DibEdit edit = file.image.edit();
  for (int y = 0; y < 3; ++y) memset(edit.row(y), y, 4);  // top row 2, and first in the file
  std::string error;
  for (const auto& [order, bottom] :
       {std::pair{"ROWORDER= 'TOP-DOWN'", 0}, {"ROWORDER= 'BOTTOM-U'", 2}, {"ROWORDEX= 'TOP-DOWN'", 2}}) {
    Bytes fits = encode_fits(file, {}, error);
    replace(fits, "ROWORDER= 'TOP-DOWN'", order);
    ASSERT_TRUE(Morvessa_OpenMemory(fits, back, error)) << error;
    EXPECT_EQ(back.image.view().row(0)[0], bottom) << order;
  }
  Bytes fits = encode_fits(file, {}, error);
  replace(fits, "NAXIS1  =                    4", "NAXIS1  =           2000000000");
  EXPECT_FALSE(Morvessa_OpenMemory(fits, back, error));
}

TEST(Fits, APackedImageHasItsOwnKeywords) {
  ImageFile file, back;
  std::string error;
  file.image = test_image(5, 3, 8);
  file.info.object = "M31";
  file.info.observer = "25.1";
  Bytes fits = encode_fits(file, {.fits_compression = FitsCompression::Rice}, error);
  replace(fits, "EXTEND  =                    T", "OBJECT  =                    1");  // of the whole file
  replace(fits, "OBSERVER=", "ZEROPT  =");
  ASSERT_TRUE(Morvessa_OpenMemory(fits, back, error)) << error;
  fits = encode_fits(back, {}, error);
  EXPECT_EQ(quoted(fits_value(fits, "OBJECT")), "M31");
  EXPECT_EQ(quoted(fits_value(fits, "ZEROPT")), "25.1");
}

// A solved picture of another program: its first row is the lowest one.
TEST(Fits, AStarStaysInItsPlaceInTheSky) {
  ImageFile file, back;
  std::string error;
  file.image = test_image(5, 3, 8);
  Bytes fits = encode_fits(file, {}, error);
  const auto end = std::ranges::search(fits, std::string_view("END     ")).begin();
  std::string cards;
  for (std::string card :
       {"CRPIX1  = 7", "CRPIX2  = 1.5", "CRVAL1  = 83.8", "DATE-OBS= '2024-03-05' / UT", "THEAP   = 77", "END"}) {
    card.resize(80, ' ');
    cards += card;
  }
  std::ranges::copy(cards, end);
  replace(fits, "ROWORDER= 'TOP-DOWN'", "ROWORDER= 'BOTTOM-U'");
  const auto has = [&](const Bytes& bytes, std::string_view text) { return !std::ranges::search(bytes, text).empty(); };
  for (const FitsCompression packing : {FitsCompression::None, FitsCompression::Rice}) {
    ASSERT_TRUE(Morvessa_OpenMemory(fits, file, error)) << error;
    EXPECT_FALSE(file.holds_more);
    const Bytes again = encode_fits(file, {.fits_compression = packing}, error);
    EXPECT_EQ(read_elsewhere(again), read_elsewhere(fits));  // row by row
    EXPECT_TRUE(has(again, "CRPIX2  = 1.5 ") && has(again, "DATE-OBS= '2024-03-05' / UT"));
    EXPECT_FALSE(has(again, "THEAP"));
    ASSERT_TRUE(Morvessa_OpenMemory(again, back, error)) << error;
    EXPECT_TRUE(same_pixels(back.image, file.image));
    const auto opened = file.kept;
    file.kept = cropped(opened, {.left = 2, .top = 7, .bottom = 1});
    const Bytes part = encode_fits(file, {.fits_compression = packing}, error);
    EXPECT_TRUE(has(part, "CRPIX2  =           0.50000000 ") && has(part, "CRVAL1  = 83.8"));
    file.kept = reshaped(opened);
    const Bytes turned = encode_fits(file, {.fits_compression = packing}, error);
    EXPECT_TRUE(has(turned, "DATE-OBS= '2024-03-05' / UT") && file.kept->lost_sky);
    EXPECT_FALSE(has(turned, "CRPIX2") || has(turned, "CRVAL1"));
  }
}

PackedDib ramp_with_a_hot_pixel(uint32_t fourcc, int hot) {
  PackedDib image = PackedDib::create_raw(200, 100, 16, fourcc);
  const DibEdit edit = image.edit();
  for (int i = 0; i < 20000; ++i) {
    const auto sample = static_cast<uint16_t>(i == 77 ? hot : 1000 + i % 200 * 10);
    memcpy(edit.row(i / 200) + i % 200 * 2, &sample, 2);
  }
  return image;
}

// Of a colour camera, by another program.
TEST(Fits, AMosaicKeepsWhatIsAboveWhite) {
  ImageFile file, back;
  file.image = ramp_with_a_hot_pixel(kGbrg, 65000);
  std::string error;
  Bytes fits = encode_fits(file, {}, error);
  replace(fits, "LEVEL255", "UNKNOWN1");
  Morvessa_SetDemosaic(show_samples<1>, show_samples<2>);
  EXPECT_TRUE(Morvessa_OpenMemory(fits, back, error)) << error;
  file.info.colours.gain[1] = 1;  // then what is shown are no samples any more
  Bytes coloured = encode_fits(file, {}, error);
  replace(coloured, "LEVEL255", "UNKNOWN1");
  ImageFile other;
  EXPECT_TRUE(Morvessa_OpenMemory(coloured, other, error)) << error;
  EXPECT_FALSE(OwnSamples(other.image));
  replace(fits, "BSCALE  =                    1", "BSCALE  =                 .001");
  replace(fits, "BZERO   =                32768", "BZERO   =               32.768");
  EXPECT_TRUE(Morvessa_OpenMemory(fits, other, error)) << error;
  EXPECT_NEAR(OwnSamples(other.image).at(0, 77 * 3 + 2), 65, .001);
  EXPECT_NEAR(OwnSamples(other.image).at(50, 99 * 3), 1.99, .001);
  EXPECT_NEAR(other.image.level_scale().white, 2.99, .001);
  for (const auto& [offset, fourcc] : {std::pair{"XBAYROFF= 1             ", make_fourcc('R', 'G', 'G', 'B')},
                                       {"YBAYROFF= 1             ", make_fourcc('B', 'G', 'G', 'R')}}) {
    Bytes cropped = fits;  // and its pattern is that of the whole frame
    replace(cropped, "COLORTYP= 'Bayer mosaic'", offset);
    EXPECT_TRUE(Morvessa_OpenMemory(cropped, other, error)) << error;
    EXPECT_EQ(g_asked.fourcc, fourcc) << offset;
  }
  Morvessa_SetDemosaic(nullptr);
  EXPECT_EQ(back.image.level_scale(), (LevelScale{1000, 2990}));
  const OwnSamples own(back.image);
  ASSERT_TRUE(own);
  EXPECT_EQ(own.at(0, 77 * 3 + 2), 65000);
  EXPECT_EQ(own.at(50, 99 * 3), 1990);
  EXPECT_EQ(back.image.view().row(50)[99 * 3], 127);

  ASSERT_TRUE(spread_own_samples(back.image, {2500, 2600}));  // most are black now, by choice
  fits = encode_fits(back, {}, error);
  ASSERT_TRUE(Morvessa_OpenMemory(fits, back, error)) << error;
  EXPECT_EQ(back.image.level_scale(), (LevelScale{2500, 2600}));
  replace(fits, "BZERO   =                32768", "BZERO   =                    0");  // by another program
  ASSERT_TRUE(Morvessa_OpenMemory(fits, back, error)) << error;
  EXPECT_LT(back.image.level_scale().white, 0);
}

// As calibration leaves them: a pixel that was dead in the flat field becomes enormous.
TEST(Fits, AMosaicOfFractionsKeepsThemBesideAnEnormousPixel) {
  const TestFolder folder;
  constexpr long kSides[] = {12, 10};
  Morvessa_SetDemosaic(show_samples<1>, show_samples<2>);
  for (const std::string order : {"TOP-DOWN", "BOTTOM-UP"}) {
    std::vector<float> samples;
    for (int i = 0; i < 120; ++i) {
      const int y = order == "TOP-DOWN" ? i / 12 : 9 - i / 12;  // RGGB from the top
      samples.push_back(i == 50 ? 1e9f : y % 2 && i % 2 ? 500.125f : y % 2 || i % 2 ? 2000.5f : 1000.25f);
    }
    const std::string path = folder / (order + ".fits"), pattern = order == "TOP-DOWN" ? "RGGB" : "GBRG";
    fitsfile* fits = nullptr;
    int status = 0;
    fits_create_file(&fits, path.c_str(), &status);
    fits_create_img(fits, FLOAT_IMG, 2, const_cast<long*>(kSides), &status);
    fits_update_key_str(fits, "BAYERPAT", pattern.c_str(), nullptr, &status);
    fits_update_key_str(fits, "ROWORDER", order.c_str(), nullptr, &status);
    fits_write_img(fits, TFLOAT, 1, 120, samples.data(), &status);
    fits_close_file(fits, &status);
    ASSERT_EQ(status, 0);
    ImageFile file;
    std::string error;
    ASSERT_TRUE(Morvessa_Open(path, file, error)) << error;
    const OwnSamples own(file.image);
    ASSERT_TRUE(own);
    for (const int y : {0, 1, 8, 9})
      for (size_t x = 0; x < 36; ++x) ASSERT_EQ(own.at(y, x), (std::array{500.125f, 2000.5f, 1000.25f})[x % 3]) << x;
  }
  Morvessa_SetDemosaic(nullptr);
}

TEST(Fits, FewHotPixelsDoNotDarkenTheRest) {
  ImageFile file, back;
  file.image = ramp_with_a_hot_pixel(kMono, 65535);
  std::string error;
  Bytes fits = encode_fits(file, {}, error);
  replace(fits, "LEVEL255", "UNKNOWN1");  // as from another program
  ASSERT_TRUE(Morvessa_OpenMemory(fits, back, error)) << error;
  EXPECT_EQ(back.image.level_scale(), (LevelScale{1000, 2990}));
  const uint8_t* row = back.image.view().row(50);
  EXPECT_EQ(row[0], 0);
  EXPECT_EQ(row[100], 128);
  EXPECT_EQ(row[199], 255);
  const Bytes saved = encode_fits(back, {.fits_compression = FitsCompression::Rice}, error);
  EXPECT_EQ(read_elsewhere(saved), read_elsewhere(fits));  // the hot one, too

  replace(fits, "BSCALE  =                    1", "BSCALE  =                  .25");  // no whole numbers any more
  ASSERT_TRUE(Morvessa_OpenMemory(fits, file, error)) << error;
  for (const FitsCompression packing : {FitsCompression::None, FitsCompression::Rice}) {
    ASSERT_TRUE(Morvessa_OpenMemory(encode_fits(file, {.fits_compression = packing}, error), back, error)) << error;
    const OwnSamples before(file.image), own(back.image);
    ASSERT_TRUE(own);
    for (int i = 0; i < 20000; ++i)
      ASSERT_EQ(own.at(i / 200, static_cast<size_t>(i % 200)), before.at(i / 200, static_cast<size_t>(i % 200)));
  }
}

// Of another program, with a sign or without: what is opened and saved has the same samples, by way of a TIFF as well.
TEST(Fits, SixteenBitsOfAnotherProgramStayTheSame) {
  ImageFile file, back, tiff;
  file.image = PackedDib::create_raw(200, 100, 16, kMono);
  const DibEdit edit = file.image.edit();
  for (int i = 0; i < 20000; ++i) {
    const auto sample = static_cast<uint16_t>(31000 + std::min(i * 7 % 8999, 8950));
    memcpy(edit.row(i / 200) + i % 200 * 2, &sample, 2);
  }
  const auto data = [](const Bytes& fits) { return Bytes(fits.end() - 14 * 2880, fits.end()); };
  for (const std::string_view zero : {"32768", "    0"}) {
    std::string error;
    Bytes fits = encode_fits(file, {}, error);
    replace(fits, "LEVEL255", "UNKNOWN1");
    replace(fits, "32768", zero);
    ASSERT_TRUE(Morvessa_OpenMemory(fits, back, error)) << error;
    EXPECT_TRUE(back.holds_more);
    ASSERT_TRUE(Morvessa_OpenMemory(encode_tiff(back, {}, error), tiff, error)) << error;
    EXPECT_EQ(tiff.image.level_scale(), back.image.level_scale());
    EXPECT_EQ(data(encode_fits(tiff, {}, error)), data(fits));
    for (const double black : {back.image.level_scale().black, 0.0}) {
      ASSERT_TRUE(spread_own_samples(back.image, {black, 40000}));
      EXPECT_EQ(data(encode_fits(back, {}, error)), data(fits)) << black;
    }
    PackedDib low = tiff.image.low_bits();  // a filter's samples lie between the counts
    ++low.edit().row(3)[5];
    tiff.image.set_low_bits(low);
    ASSERT_TRUE(Morvessa_OpenMemory(encode_fits(tiff, {}, error), back, error)) << error;
    EXPECT_TRUE(same_pixels(back.image, tiff.image) && same_pixels(back.image.low_bits(), low));
    EXPECT_EQ(back.image.level_scale(), tiff.image.level_scale());
  }
}

TEST(Fits, SixteenBitsWhoseWhiteIsTheLeastStayTheSame) {
  const PackedDib levels = test_image(20, 10, 8);
  for (const LevelScale& scale : {LevelScale{32767, -32768}, {65535, 0}, {100000, 0}}) {
    ImageFile file{.image = levels}, back;
    file.image.set_low_bits(levels);
    file.image.set_level_scale(scale);
    std::string error;
    ASSERT_TRUE(Morvessa_OpenMemory(encode_fits(file, {}, error), back, error)) << error;
    EXPECT_TRUE(same_pixels(back.image, file.image)) << scale.black;
    EXPECT_EQ(back.image.level_scale(), scale);
  }
}

TEST(Fits, FractionsOutliveASaveAndAnother) {
  ImageFile file, back;
  file.image = PackedDib::create_raw(200, 100, 16, kMono);
  const DibEdit edit = file.image.edit();
  for (int i = 0; i < 20000; ++i) {
    const auto sample = static_cast<uint16_t>(1000 + i * 7 % 8999);
    memcpy(edit.row(i / 200) + i % 200 * 2, &sample, 2);
  }
  std::string error;
  Bytes fits = encode_fits(file, {}, error);
  replace(fits, "LEVEL255", "UNKNOWN1");
  replace(fits, "BSCALE  =                    1", "BSCALE  =                 .001");
  ASSERT_TRUE(Morvessa_OpenMemory(fits, file, error)) << error;
  const LevelScale scale = file.image.level_scale();
  EXPECT_LT(scale.white - scale.black, 9);
  for (const auto encode : {encode_fits, encode_tiff}) {
    ASSERT_TRUE(Morvessa_OpenMemory(encode(file, {}, error), back, error)) << error;
    EXPECT_TRUE(same_pixels(back.image, file.image) && same_pixels(back.image.low_bits(), file.image.low_bits()));
    EXPECT_NEAR(back.image.level_scale().white, scale.white, 1e-5);
  }
}

TEST(Fits, TimesAreUniversalInTheFileAndLocalOutside) {
  setenv("TZ", "UTC-2", 1);
  tzset();
  ImageFile file, back;
  file.image = test_image(5, 5, 8);
  file.info = full_info();
  file.info.date_original = "2024-10-27T02:30:08.123+03:00";  // whatever the machine's own time is now
  std::string error;
  const Bytes fits = encode_fits(file, {}, error);
  EXPECT_EQ(quoted(fits_value(fits, "DATE-OBS")), "2024-10-26T23:30:08.123");
  EXPECT_EQ(quoted(fits_value(fits, "DATE")), "2024-03-05T04:07:09");
  EXPECT_EQ(std::stod(fits_value(fits, "EXPTIME")), 0.025);
  EXPECT_EQ(std::stod(fits_value(fits, "CCD-TEMP")), -10.5);
  ASSERT_TRUE(Morvessa_OpenMemory(fits, back, error)) << error;
  unsetenv("TZ");
  tzset();
  CaptureInfo kept = file.info;  // what the format has a place for
  kept.date_original = "2024-10-27T01:30:08.123+02:00";
  kept.date_digitised += "+02:00";
  kept.copyright = kept.comment = kept.description = "";  // for those who read the header
  EXPECT_NE(std::ranges::search(fits, std::string_view("COMMENT Slide 7 ")).size(), 0);
  EXPECT_EQ(back.info, kept);
}

}  // namespace
}  // namespace morvessa
