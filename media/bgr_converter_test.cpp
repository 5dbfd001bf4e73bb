#include "media/bgr_converter.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace media {
namespace {

TEST(BgrConverter, GreenIsGreenHoweverThePictureIsMarked) {
  const struct {
    AVColorSpace matrix;
    AVColorRange range;
    uint8_t y, cb, cr;
  } greens[] = {{AVCOL_SPC_BT709, AVCOL_RANGE_MPEG, 173, 42, 26},
                {AVCOL_SPC_BT709, AVCOL_RANGE_JPEG, 182, 30, 12},
                {AVCOL_SPC_UNSPECIFIED, AVCOL_RANGE_UNSPECIFIED, 145, 54, 34},
                {AVCOL_SPC_SMPTE170M, AVCOL_RANGE_JPEG, 150, 44, 21},
                {AVCOL_SPC_BT2020_NCL, AVCOL_RANGE_MPEG, 164, 47, 25}};
  constexpr int kWidth = 1280, kHeight = 720;
  for (const auto quality : {BgrConverter::kFast, BgrConverter::kFine}) {
    BgrConverter to_bgr(quality);  // a single converter, since a stream's pictures may change their colour matrix
    for (const auto& green : greens) {
      const Owned<AVFrame> picture(av_frame_alloc());
      picture->format = AV_PIX_FMT_YUV420P;
      picture->width = kWidth;
      picture->height = kHeight;
      picture->colorspace = green.matrix;
      picture->color_range = green.range;
      ASSERT_EQ(av_frame_get_buffer(picture.get(), 0), 0);
      for (int plane = 0; plane < 3; ++plane) {
        const uint8_t value = plane == 0 ? green.y : plane == 1 ? green.cb : green.cr;
        std::fill_n(picture->data[plane], picture->linesize[plane] * (plane ? kHeight / 2 : kHeight), value);
      }
      std::vector<uint8_t> rows(size_t{kWidth} * kHeight * 3);
      ASSERT_TRUE(to_bgr.convert(*picture, rows.data(), kWidth * 3));
      for (const size_t at : {size_t{0}, rows.size() - 3}) {
        EXPECT_NEAR(rows[at], 0, 3) << &green - greens;
        EXPECT_NEAR(rows[at + 1], 255, 3) << &green - greens;
        EXPECT_NEAR(rows[at + 2], 0, 3) << &green - greens;
      }
    }
  }
}

TEST(BgrConverter, EachPixelIsItsOwn) {
  using Columns = std::array<std::array<int, 3>, 2>;  // the colours of the even and of the odd columns
  const struct {
    const char* name;
    AVPixelFormat format;
    int bytes, colour_rows;
    Columns picture, bgr;
  } cases[] = {
      {"planes of ten bits",
       AV_PIX_FMT_GBRP10LE,
       2,
       4,
       {{{40, 80, 1000}, {1000, 120, 40}}},
       {{{20, 10, 250}, {30, 250, 10}}}},
      {"red and blue", AV_PIX_FMT_YUVJ444P, 1, 4, {{{76, 85, 255}, {29, 255, 107}}}, {{{0, 0, 255}, {255, 0, 0}}}},
      {"ten bits", AV_PIX_FMT_YUV420P10LE, 2, 2, {{{940, 512, 512}, {64, 512, 512}}}, {{{255, 255, 255}, {0, 0, 0}}}},
  };
  constexpr int kWidth = 64, kHeight = 4;
  for (const auto& c : cases) {
    const Owned<AVFrame> picture(av_frame_alloc());
    picture->format = c.format;
    picture->width = kWidth;
    picture->height = kHeight;
    if (c.format == AV_PIX_FMT_GBRP10LE) picture->colorspace = AVCOL_SPC_RGB;
    ASSERT_EQ(av_frame_get_buffer(picture.get(), 0), 0);
    for (size_t plane = 0; plane < 3; ++plane) {
      for (int i = 0; i < picture->linesize[plane] * (plane ? c.colour_rows : kHeight); ++i) {
        const int value = c.picture[static_cast<size_t>(i / c.bytes % 2)][plane];
        picture->data[plane][i] = static_cast<uint8_t>(value >> 8 * (i % c.bytes));
      }
    }
    for (const auto quality : {BgrConverter::kFast, BgrConverter::kFine}) {
      std::vector<uint8_t> rows(size_t{kWidth} * kHeight * 3);
      ASSERT_TRUE(BgrConverter(quality).convert(*picture, rows.data(), kWidth * 3));
      for (size_t i = 0; i < rows.size(); ++i) ASSERT_NEAR(rows[i], c.bgr[i / 3 % 2][i % 3], 3) << c.name << ' ' << i;
    }
  }
}

}  // namespace
}  // namespace media
