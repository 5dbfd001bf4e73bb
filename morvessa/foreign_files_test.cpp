// Kinds of pictures that the suite never writes itself, made by the formats' own libraries.
#include <gmock/gmock.h>
#include <png.h>
#include <tiffio.h>

#include <cstdio>

#include <jpeglib.h>

#include "morvessa/tag_directory.h"
#include "morvessa/testing_files.h"
#include "platform/file.h"

namespace morvessa {
namespace {

constexpr int kWidth = 10, kHeight = 9;

// Every picture here is grey, brighter to the right; where it has transparency, each second column can't be seen.
int grey_at(int x) {
  return x * 20 + 5;
}
int seen_at(int x) {
  return x % 2 ? 0 : 255;
}

// A row of samples with `colours` equal ones for each pixel. Deep ones have a low byte that rounding would notice.
Bytes row_of(int colours, bool alpha, int bits, bool big_endian) {
  Bytes row;
  for (int x = 0; x < kWidth; ++x) {
    for (int c = 0; c < colours + alpha; ++c) {
      const auto value = static_cast<uint8_t>(c < colours ? grey_at(x) : seen_at(x));
      const uint8_t low = c < colours ? 0xF0 : value;
      if (bits == 16 && !big_endian) row.push_back(low);
      row.push_back(value);
      if (bits == 16 && big_endian) row.push_back(low);
    }
  }
  return row;
}

void expect_grey(const PackedDib& image, int bits, bool alpha) {
  ASSERT_TRUE(image);
  ASSERT_EQ(image.bits(), bits);
  ASSERT_EQ(image.width(), kWidth);
  ASSERT_EQ(image.height(), kHeight);
  for (int i = 0; i < kWidth * kHeight; ++i) {
    const int x = i % kWidth, expected = alpha && !seen_at(x) ? 255 : grey_at(x);
    for (int c = 0; c < bits / 8; ++c) ASSERT_EQ(image.view().row(i / kWidth)[x * bits / 8 + c], expected) << x;
  }
}

Bytes png_of(Bytes row, int bits, int type, int interlace = PNG_INTERLACE_NONE, uint8_t significant = 0) {
  Bytes bytes;
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  png_set_write_fn(
      png, &bytes,
      [](png_structp p, png_bytep data, size_t size) {
        auto* out = static_cast<Bytes*>(png_get_io_ptr(p));
        out->insert(out->end(), data, data + size);
      },
      nullptr);
  png_set_IHDR(png, info, kWidth, kHeight, bits, type, interlace, 0, 0);
  const png_color_8 depths{0, 0, 0, significant, 0};
  if (significant) png_set_sBIT(png, info, &depths);
  std::vector<png_bytep> rows(kHeight, row.data());
  png_set_rows(png, info, rows.data());
  png_write_png(png, info, PNG_TRANSFORM_IDENTITY, nullptr);
  png_destroy_write_struct(&png, &info);
  return bytes;
}

ImageFile opened(const Bytes& bytes) {
  ImageFile file;
  std::string error;
  EXPECT_TRUE(Morvessa_OpenMemory(bytes, file, error)) << error;
  return file;
}

Bytes first_pixels(const PackedDib& image, int y, size_t count) {
  return image ? Bytes(image.view().row(y), image.view().row(y) + count) : Bytes();
}

TEST(ForeignFiles, SixteenBitsShowTheUpperEightOfTheDepthInUse) {
  const struct {
    uint16_t dark, bright;
    uint8_t declared;
    Bytes shown;
  } cases[] = {{372, 2761, 0, {23, 172}},  {3, 255, 0, {3, 255}},     {4, 256, 0, {1, 64}},
               {64, 4096, 0, {1, 64}},     {256, 16384, 0, {1, 64}},  {373, 2761, 14, {5, 43}},
               {373, 2761, 16, {23, 172}}, {256, 65520, 12, {1, 255}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    platform::ByteWriter big(true), little;
    for (int x = 0; x < kWidth; ++x) big.u16(x ? c.bright : c.dark), little.u16(x ? c.bright : c.dark);
    const Bytes tiff = test_tiff(little.data(), kWidth, 16, SAMPLEFORMAT_UINT, (1 << c.declared) - 1);
    for (const Bytes& bytes : {png_of(big.data(), 16, PNG_COLOR_TYPE_GRAY, PNG_INTERLACE_NONE, c.declared), tiff}) {
      const PackedDib image = opened(bytes).image;
      EXPECT_EQ(first_pixels(image, 0, 2), c.shown);
      const LevelScale scale = image.level_scale();
      EXPECT_NEAR(scale.count(c.shown[0]), c.dark, scale.white / 255);
      EXPECT_NEAR(scale.count(c.shown[1]), c.bright, scale.white / 255);
    }
  }
}

TEST(ForeignFiles, TiffWithPackedWideAndRealSamples) {
  const auto bytes = [](const auto& samples) {
    const auto* first = reinterpret_cast<const uint8_t*>(samples.data());
    return Bytes(first, first + sizeof samples);
  };
  const struct {
    int bits, format;
    Bytes row, shown;
  } cases[] = {{10, SAMPLEFORMAT_UINT, {0x01, 0x20, 0x0F, 0xFC}, {1, 128, 255}},
               {12, SAMPLEFORMAT_UINT, {0x01, 0x00, 0x20, 0x03, 0x00}, {1, 2, 3}},
               {14, SAMPLEFORMAT_UINT, {0x01, 0x02, 0x00, 0x0F, 0xFF, 0xC0}, {1, 128, 255}},
               {16, SAMPLEFORMAT_INT, bytes(std::array<int16_t, 3>{-100, -80, 0}), {0, 51, 255}},
               {24, SAMPLEFORMAT_UINT, {0, 0, 1, 0, 0, 2, 0, 0, 6}, {0, 51, 255}},
               {32, SAMPLEFORMAT_UINT, bytes(std::array{0u, 800000000u, 4000000000u}), {0, 51, 255}},
               {32, SAMPLEFORMAT_IEEEFP, bytes(std::array{-0.5f, NAN, 0.25f}), {0, 0, 255}},
               {64, SAMPLEFORMAT_IEEEFP, bytes(std::array{0.5, 0.6, 1.0}), {0, 51, 255}}};
  for (const auto& c : cases) {
    const ImageFile file = opened(test_tiff(c.row, 3, c.bits, c.format));
    EXPECT_EQ(first_pixels(file.image, 0, 3), c.shown) << &c - cases;
    EXPECT_TRUE(file.holds_more);
  }
}

TEST(ForeignFiles, OnlyFilesWithMoreThanTheirPictureSaySo) {
  ImageFile own;
  own.image = test_image(8, 8, 24);
  own.info = full_info();
  own.info.date_original = "2024-03-05T06:07:08.123+01:00";
  std::string error;
  for (const Encoder encode : {encode_bmp, encode_jpeg, encode_png, encode_tiff, encode_fits, encode_container}) {
    for (const FitsCompression packing : {FitsCompression::None, FitsCompression::Rice})
      EXPECT_FALSE(opened(encode(own, {.fits_compression = packing}, error)).holds_more);
  }
  const auto changed = [&](Encoder encode, std::string_view from, std::string_view to) {
    Bytes bytes = encode(own, {}, error);
    std::ranges::copy(to, std::ranges::search(bytes, from).begin());
    return bytes;
  };
  const ImageFile fits = opened(changed(encode_fits, "OBJECT  =", "FILTER  ="));
  EXPECT_FALSE(fits.holds_more);
  const Bytes again = encode_fits(fits, {}, error);
  EXPECT_FALSE(std::ranges::search(again, std::string_view("FILTER  = 'M 31")).empty());
  for (const char* word : {"BAYERPAT=", "EGAIN   ="})
    EXPECT_TRUE(opened(changed(encode_fits, "OBJECT  =", word)).holds_more) << word;
  const ImageFile photograph = opened(changed(encode_jpeg, "ZQFI", "XXXX"));  // now the EXIF data is somebody else's
  EXPECT_FALSE(photograph.holds_more);
  EXPECT_EQ(photograph.info.date_original, own.info.date_original);
  EXPECT_FALSE(opened(test_tiff({1, 2, 3}, 3, 8)).holds_more);
  EXPECT_TRUE(opened(test_tiff({1, 2, 3}, 3, 8, SAMPLEFORMAT_UINT, 0, 2)).holds_more);
}

bool contains(const Bytes& file, const Bytes& part) {
  return !std::ranges::search(file, part).empty();
}

TEST(ForeignFiles, JpegKeepsWhatStandsBesideThePicture) {
  ImageFile file;
  file.image = test_image(6, 4, 24);
  std::string error;
  const Bytes plain = encode_jpeg(file, {}, error);
  const std::string_view kExif{"Exif\0\0", 6}, kXmp{"http://ns.adobe.com/xap/1.0/\0<x tiff:Orientation=\"6\"/>", 54};
  Bytes bytes = with_marker(plain, 0xFE, "a comment", {});
  bytes = with_marker(bytes, 0xE2, {"ICC_PROFILE\0\1\1", 14}, test_profile());
  bytes = with_marker(bytes, 0xE1, kXmp, {});
  bytes = with_marker(bytes, 0xE1, kExif, test_exif());
  file = opened(bytes);
  EXPECT_FALSE(file.holds_more);
  EXPECT_EQ(file.image.width(), 4);  // it stands upright
  EXPECT_EQ(file.info.model, "X");
  for (int i = 0; i < 2; ++i) {  // and when it is saved again
    const Bytes saved = encode_jpeg(file, {}, error);
    EXPECT_TRUE(contains(saved, {'a', ' ', 'c', 'o', 'm', 'm', 'e', 'n', 't'}));
    EXPECT_TRUE(contains(saved, test_profile()));
    EXPECT_TRUE(contains(saved, {'n', '=', '"', '1', '"'}));
    const auto block = std::ranges::search(saved, kExif).end();
    ASSERT_LT(block, saved.end());
    EXPECT_EQ(std::string(block + kNoteAt, block + kNoteAt + 8), "the note");
    file = opened(saved);
    EXPECT_EQ(file.image.width(), 4);
  }
  // What a program alone can move, and what would not fit.
  EXPECT_TRUE(opened(with_marker(plain, 0xE2, {"MPF\0", 4}, {})).holds_more);
  Bytes film = plain;
  film.insert(film.end(), {0, 0, 0, 8, 'f', 't', 'y', 'p'});
  EXPECT_TRUE(opened(film).holds_more);
}

TEST(ForeignFiles, PngKeepsWhatStandsBesideThePicture) {
  ImageFile file;
  file.image = test_image(6, 4, 24);
  std::string error;
  const Bytes plain = encode_png(file, {}, error);
  const Bytes text{'D', 'e', 's', 'c', 0, 'S', 'l', 'i', 'd', 'e', ' ', '7'};
  Bytes bytes = with_chunk(plain, "tEXt", text);
  bytes = with_chunk(bytes, "eXIf", test_exif());
  bytes = with_chunk(bytes, "iCCP", packed_profile());
  file = opened(bytes);
  EXPECT_FALSE(file.holds_more);
  EXPECT_EQ(file.image.width(), 4);
  const Bytes saved = encode_png(file, {}, error);
  EXPECT_TRUE(contains(saved, text));
  EXPECT_TRUE(contains(encode_jpeg(file, {}, error), test_profile()));  // in another type too
  EXPECT_EQ(opened(saved).info.model, "X");
  file.image = test_image(6, 4, 8);  // made grey meanwhile
  EXPECT_FALSE(contains(encode_jpeg(file, {}, error), test_profile()));
  EXPECT_TRUE(opened(with_chunk(plain, "abCD", text)).holds_more);  // a capital: it depends on the pixels
}

TEST(ForeignFiles, TiffKeepsPrivateTagsAndProfile) {
  const TestFolder folder;
  const std::string path = folder / "a.tif", scale = "[Scan]\nPixelWidth=1.2e-9";
  TIFFSetWarningHandler(nullptr);
  for (const char* mode : {"wl", "wb"}) {
    for (const uint32_t tag : {34682u, 33628u}) {  // the second holds places in the file
      const TIFFFieldInfo private_tag{
          tag, TIFF_VARIABLE, TIFF_VARIABLE, TIFF_ASCII, FIELD_CUSTOM, 1, 0, const_cast<char*>("Scan")};
      const Bytes profile = test_profile();
      Bytes row(18, 50);
      TIFF* tiff = TIFFOpen(path.c_str(), mode);
      TIFFMergeFieldInfo(tiff, &private_tag, 1);
      TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, 6);
      TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, 1);
      TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
      TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 3);
      TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
      TIFFSetField(tiff, TIFFTAG_ICCPROFILE, profile.size(), profile.data());
      TIFFSetField(tiff, tag, scale.c_str());
      TIFFWriteScanline(tiff, row.data(), 0, 0);
      TIFFClose(tiff);

      ImageFile file;
      std::string error;
      ASSERT_TRUE(Morvessa_Open(path, file, error)) << error;
      EXPECT_EQ(file.holds_more, tag != 34682);
      if (tag != 34682) continue;
      file.layers = {1, 2, 3};
      ASSERT_TRUE(Morvessa_Save(path, file, {}, error)) << error;
      tiff = TIFFOpen(path.c_str(), "r");
      uint32_t count = 0;
      const char* text = nullptr;
      const uint8_t* found = nullptr;
      ASSERT_TRUE(TIFFGetField(tiff, tag, &count, &text));
      EXPECT_EQ(std::string(text, count - 1), scale);
      ASSERT_TRUE(TIFFGetField(tiff, TIFFTAG_ICCPROFILE, &count, &found));
      EXPECT_EQ(Bytes(found, found + count), profile);
      TIFFClose(tiff);
      ASSERT_TRUE(Morvessa_Open(path, file, error)) << error;
      EXPECT_EQ(file.layers, (Bytes{1, 2, 3}));
    }
  }
}

// A maker's note stays at its place in an EXIF block; in a TIFF file that may lie behind all pixels.
TEST(ForeignFiles, AMakersNoteOfATiffMakesNoOtherFileLarge) {
  const TestFolder folder;
  const std::string path = folder / "a.tif";
  std::string error;
  ASSERT_TRUE(Morvessa_Save(path, {.image = test_image(8, 8, 24)}, {}, error)) << error;
  Bytes tiff(platform::read_file(path).value());
  const bool big_endian = tiff[0] == 'M';
  bool whole = true;
  TagDirectory main(big_endian), exif(big_endian);
  for (const TagValue& v :
       read_tags(tiff, platform::ByteReader(std::span(tiff).subspan(4), big_endian).u32(), big_endian, whole))
    main.value(v);
  tiff.resize(1 << 20);
  const auto append = [&](const TagDirectory& directory) {
    const auto at = static_cast<uint32_t>(tiff.size());
    platform::ByteWriter out(big_endian);
    directory.write(out, at);
    tiff.insert(tiff.end(), out.data().begin(), out.data().end());
    return at;
  };
  exif.undefined(37500, Bytes(20, 7));
  main.longs(34665, {append(exif)});
  const uint32_t at = append(main);
  platform::ByteWriter place(big_endian);
  place.u32(at);
  std::ranges::copy(place.data(), tiff.begin() + 4);

  ImageFile file;
  ASSERT_TRUE(Morvessa_OpenMemory(tiff, file, error)) << error;
  EXPECT_TRUE(file.holds_more);
  ASSERT_TRUE(Morvessa_Save(folder / "a.png", file, {}, error)) << error;
  EXPECT_LT(std::filesystem::file_size(folder / "a.png"), 10'000u);
}

TEST(ForeignFiles, JpegMayLackItsEndButNoPixels) {
  ImageFile file, back;
  file.image = test_image(64, 48, 24);
  std::string error;
  Bytes bytes = encode_jpeg(file, {}, error);
  const PackedDib whole = opened(bytes).image;
  bytes.resize(bytes.size() - 2);
  EXPECT_TRUE(same_pixels(opened(bytes).image, whole));
  bytes.resize(bytes.size() - 20);
  EXPECT_FALSE(Morvessa_OpenMemory(bytes, back, error));
  EXPECT_EQ(error, "The file ends early.");
}

TEST(ForeignFiles, AnUnknownFitsPackingIsNoDamage) {
  ImageFile file;
  file.image = test_image(8, 8, 8);
  std::string error;
  Bytes bytes = encode_fits(file, {.fits_compression = FitsCompression::Rice}, error);
  std::ranges::copy(std::string_view("PLIO"), std::ranges::search(bytes, std::string_view("RICE")).begin());
  EXPECT_FALSE(Morvessa_OpenMemory(bytes, file, error));
  EXPECT_THAT(error, testing::HasSubstr("PLIO_1. This packing can't be read"));
}

TEST(ForeignFiles, BmpWithRunsTheOldestHeaderOrATableItDoesNotNeed) {
  const struct {
    int header, bits, compression;
    Bytes rows, bottom, top;
  } cases[] = {{40, 8, 1, {1, 2, 0, 3, 1, 0, 1, 0, 0, 0, 0, 2, 1, 0, 9, 2, 0, 1}, {2, 1, 0, 1}, {0, 2, 2, 2}},
               {40, 4, 2, {3, 0x12, 1, 0x20, 0, 0, 1, 0x10, 0, 3, 0x20, 0x10}, {0x12, 0x12}, {0x12, 0x01}},
               {12, 8, 0, {0, 1, 2, 0, 2, 2, 1, 1}, {0, 1, 2, 0}, {2, 2, 1, 1}},
               {40, 16, 0, {31, 0, 0, 0, 0, 0, 0, 0, 0, 0x7C, 0, 0, 0, 0, 0, 0}, {255, 0, 0}, {0, 0, 255}},
               {40, 24, 0, Bytes(24, 7), Bytes(12, 7), Bytes(12, 7)}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const PackedDib image = opened(test_bmp(c.header, c.bits, c.compression, c.rows)).image;
    ASSERT_EQ(first_pixels(image, 0, c.bottom.size()), c.bottom);
    EXPECT_EQ(first_pixels(image, 1, c.top.size()), c.top);
    if (c.bits > 8) continue;
    EXPECT_EQ(image.view().colours, 3);
    EXPECT_EQ(image.view().table[8], 200);
  }
}

TEST(ForeignFiles, PngWithDeepSamplesTransparencyAndInterlacing) {
  for (const int type :
       {PNG_COLOR_TYPE_GRAY, PNG_COLOR_TYPE_GRAY_ALPHA, PNG_COLOR_TYPE_RGB, PNG_COLOR_TYPE_RGB_ALPHA}) {
    for (const int bits : {8, 16}) {
      for (const int interlace : {PNG_INTERLACE_NONE, PNG_INTERLACE_ADAM7}) {
        SCOPED_TRACE(std::to_string(type) + " " + std::to_string(bits) + " " + std::to_string(interlace));
        const bool alpha = type & PNG_COLOR_MASK_ALPHA;
        const int colours = type & PNG_COLOR_MASK_COLOR ? 3 : 1;
        const Bytes bytes = png_of(row_of(colours, alpha, bits, true), bits, type, interlace);
        ImageFile file;
        std::string error;
        ASSERT_TRUE(Morvessa_OpenMemory(bytes, file, error)) << error;
        expect_grey(file.image, 8 * colours, alpha);
        EXPECT_EQ(file.holds_more, alpha || bits == 16);
      }
    }
  }
}

TEST(ForeignFiles, TiffWithDeepSamplesTransparencyTilesAndPlanes) {
  const TestFolder folder;
  const std::string path = folder / "a.tif";
  const struct {
    int colours, bits;
    bool alpha, tiled;
    uint16_t planes, orientation;
    int result;        // bits
    int channels = 0;  // further ones, as microscopes have them
  } cases[] = {{1, 16, false, false, 1, 1, 8},  {1, 16, false, true, 1, 1, 8},   {3, 16, false, true, 1, 1, 24},
               {3, 8, true, false, 1, 1, 24},   {3, 16, true, false, 1, 1, 24},  {3, 8, false, false, 2, 1, 24},
               {1, 8, false, false, 1, 4, 8},   {3, 16, false, false, 2, 1, 24}, {1, 16, false, false, 1, 4, 8},
               {1, 8, false, false, 2, 1, 8, 4}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    TIFF* tiff = TIFFOpen(path.c_str(), "w");
    const int samples = c.colours + c.alpha + c.channels;
    const uint16_t unassociated = EXTRASAMPLE_UNASSALPHA, unspecified[4] = {};
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kWidth);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, kHeight);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, c.bits);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, samples);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, c.planes);
    TIFFSetField(tiff, TIFFTAG_ORIENTATION, c.orientation);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, c.colours == 3 ? PHOTOMETRIC_RGB : PHOTOMETRIC_MINISBLACK);
    if (c.alpha) TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &unassociated);
    if (c.channels) TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, c.channels, unspecified);
    Bytes row = row_of(c.planes == 2 ? 1 : c.colours, c.alpha, c.bits, false);
    if (c.tiled) {
      TIFFSetField(tiff, TIFFTAG_TILEWIDTH, 16);
      TIFFSetField(tiff, TIFFTAG_TILELENGTH, 16);
      const size_t row_size = static_cast<size_t>(16 * samples * c.bits / 8);
      Bytes tile(16 * row_size);
      for (size_t y = 0; y < kHeight; ++y)
        std::copy(row.begin(), row.end(), tile.begin() + static_cast<ptrdiff_t>(y * row_size));
      TIFFWriteEncodedTile(tiff, 0, tile.data(), static_cast<tmsize_t>(tile.size()));
    } else {
      for (uint16_t plane = 0; plane < (c.planes == 2 ? samples : 1); ++plane) {
        for (uint32_t y = 0; y < kHeight; ++y) TIFFWriteScanline(tiff, row.data(), y, plane);
      }
    }
    TIFFClose(tiff);
    ImageFile file;
    std::string error;
    ASSERT_TRUE(Morvessa_Open(path, file, error)) << error;
    expect_grey(file.image, c.result, c.alpha);
  }
}

TEST(ForeignFiles, TiffOfEveryDepthStandsAsItsOrientationSays) {
  const TestFolder folder;
  const std::string path = folder / "a.tif";
  // The file has three by two pixels, of which the first two are white. Pictures: top row first.
  const std::string pictures[] = {"##./...",  ".##/...",  ".../.##",  ".../##.",
                                  "#./#./..", ".#/.#/..", "../.#/.#", "../#./#."};
  const struct {
    int bits, samples, photometric;
    Bytes first_row;
  } kinds[] = {{1, 1, PHOTOMETRIC_MINISBLACK, {0xC0}},
               {2, 1, PHOTOMETRIC_MINISBLACK, {0xF0}},  // through the library's conversion
               {4, 1, PHOTOMETRIC_MINISBLACK, {0xFF, 0}},
               {8, 1, PHOTOMETRIC_MINISBLACK, {255, 255, 0}},
               {16, 1, PHOTOMETRIC_MINISBLACK, {255, 255, 255, 255, 0, 0}},
               {8, 3, PHOTOMETRIC_RGB, {255, 255, 255, 255, 255, 255, 0, 0, 0}}};
  for (const auto& kind : kinds) {
    for (int orientation = 1; orientation <= 8; ++orientation) {
      SCOPED_TRACE(testing::Message() << &kind - kinds << ", orientation " << orientation);
      TIFF* tiff = TIFFOpen(path.c_str(), "w");
      TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, 3);
      TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, 2);
      TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, kind.bits);
      TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, kind.samples);
      TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
      TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, kind.photometric);
      TIFFSetField(tiff, TIFFTAG_ORIENTATION, orientation);
      Bytes rows[] = {kind.first_row, Bytes(kind.first_row.size())};
      for (uint32_t y = 0; y < 2; ++y) TIFFWriteScanline(tiff, rows[y].data(), y, 0);
      TIFFClose(tiff);
      ImageFile file;
      ImageShape shape;
      std::string error, picture;
      ASSERT_TRUE(Morvessa_Open(path, file, error) && Morvessa_Shape(path, shape)) << error;
      const DibView view = file.image.view();
      EXPECT_EQ(shape, (ImageShape{view.width, view.height, view.bits}));
      for (int y = view.height; y-- > 0; picture += y ? "/" : "") {
        for (int x = 0; x < view.width; ++x)
          picture += (view.bits == 24 ? view.row(y)[3 * x] : dib_index(view.row(y), x, view.bits)) ? '#' : '.';
      }
      EXPECT_EQ(picture, pictures[orientation - 1]);
    }
  }
}

TEST(ForeignFiles, BmpWithAGapOrAShortTable) {
  ImageFile file, back;
  std::string error;
  file.image = test_image(5, 3, 8, true);
  const DibEdit edit = file.image.edit();
  for (int y = 0; y < 3; ++y) {
    for (int x = 0; x < 5; ++x) edit.row(y)[x] &= 15;
  }
  memset(edit.table + 64, 0, 1024 - 64);  // sixteen colours are enough
  const Bytes good = encode_bmp(file, {}, error);
  constexpr size_t kTable = 54, kRows = kTable + 1024;
  for (const bool gap : {true, false}) {
    Bytes bytes = good;
    if (gap)
      bytes.insert(bytes.begin() + kRows, 6, 0xEE);
    else
      bytes.erase(bytes.begin() + kTable + 64, bytes.begin() + kRows);
    const uint32_t rows = gap ? kRows + 6 : kTable + 64;
    memcpy(&bytes[10], &rows, 4);
    memset(&bytes[46], 0, 4);  // colours: as many as there can be
    ASSERT_TRUE(Morvessa_OpenMemory(bytes, back, error)) << error;
    if (!gap) file.image.set_colours(16);
    EXPECT_TRUE(same_pixels(file.image, back.image)) << gap;
  }
}

TEST(ForeignFiles, JpegForPrintersTurnsInkIntoLight) {
  jpeg_compress_struct codec;
  jpeg_error_mgr errors;
  codec.err = jpeg_std_error(&errors);
  jpeg_create_compress(&codec);
  unsigned char* data = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&codec, &data, &size);
  codec.image_width = codec.image_height = 8;
  codec.input_components = 4;
  codec.in_color_space = JCS_CMYK;
  jpeg_set_defaults(&codec);
  jpeg_set_quality(&codec, 100, TRUE);
  jpeg_start_compress(&codec, TRUE);
  Bytes row;
  for (int x = 0; x < 8; ++x) row.insert(row.end(), {0, 255, 255, 255});  // inverted: cyan alone
  JSAMPROW line = row.data();
  while (codec.next_scanline < 8) jpeg_write_scanlines(&codec, &line, 1);
  jpeg_finish_compress(&codec);
  jpeg_destroy_compress(&codec);
  ImageFile file;
  std::string error;
  ASSERT_TRUE(Morvessa_OpenMemory({data, size}, file, error)) << error;
  free(data);
  const uint8_t* pixel = file.image.view().row(3) + 9;
  EXPECT_THAT((std::array{pixel[0], pixel[1], pixel[2]}), testing::ElementsAre(255, 255, 0));
}

}  // namespace
}  // namespace morvessa
