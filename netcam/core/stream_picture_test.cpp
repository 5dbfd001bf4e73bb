#include "netcam/core/stream_picture.h"

#include <gtest/gtest.h>
extern "C" {
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include <cstring>

#include "camera/dark_field_engine.h"
#include "media/owned.h"

namespace quorlan {
namespace {

// Returns a picture with random content in this format. With `bottom_up`, its last row comes first in memory, so that
// its pitch is negative. Some decoders deliver such pictures.
media::Owned<AVFrame> make_frame(AVPixelFormat format, int width, int height, bool bottom_up = false) {
  media::Owned<AVFrame> frame(av_frame_alloc());
  frame->format = format;
  frame->width = width;
  frame->height = height;
  EXPECT_EQ(av_frame_get_buffer(frame.get(), 0), 0);
  uint32_t seed = 1;
  for (int plane = 0; plane < 3 && frame->data[plane]; ++plane) {
    const int rows = plane && format == AV_PIX_FMT_YUV420P ? (height + 1) / 2 : height;
    for (int i = 0; i < rows * frame->linesize[plane]; ++i) {
      frame->data[plane][i] = static_cast<uint8_t>((seed = seed * 1664525 + 1013904223) >> 24);
    }
  }
  if (bottom_up) {
    frame->data[0] += frame->linesize[0] * (height - 1);
    frame->linesize[0] *= -1;
  }
  return frame;
}

TEST(PictureConverter, ArrangesEveryPixel) {
  for (const auto& [width, height] : {std::pair{322, 242}, {64, 6}, {3, 2}}) {
    for (const bool bottom_up : {false, true}) {
      const media::Owned<AVFrame> frame = make_frame(AV_PIX_FMT_BGR24, width, height, bottom_up);
      for (int settings = 0; settings < 16; ++settings) {
        const bool grey = settings & 1, top_down = settings & 2, mirror = settings & 4, negative = settings & 8;
        std::vector<uint8_t> out(dib_size(width, height), 99);
        PictureConverter converter;
        ASSERT_TRUE(converter.convert(*frame, {{grey, mirror, negative}, top_down}, nullptr, out.data()));
        for (int y = 0; y < height; ++y) {
          for (int x = 0; x < width; ++x) {
            const uint8_t* from = frame->data[0] + y * frame->linesize[0] + x * 3;
            const uint8_t* got =
                out.data() + (top_down ? y : height - 1 - y) * dib_pitch(width) + (mirror ? width - 1 - x : x) * 3;
            for (int c = 0; c < 3; ++c) {
              int want = from[c];
              if (grey) want = (int(from[2] * 76.544) + int(from[1] * 150.272) + int(from[0] * 29.184)) / 256;
              if (negative) want = 255 - want;
              ASSERT_EQ(got[c], want) << width << " settings " << settings << " at " << x << "," << y;
            }
          }
        }
      }
    }
  }
}

// For some settings and widths, the converter has a faster way. It must give the same image as the usual way, including
// the last column.
TEST(PictureConverter, EveryWayOfADecodedPictureIsTheSame) {
  for (const AVPixelFormat format : {AV_PIX_FMT_YUV420P, AV_PIX_FMT_YUV444P}) {
    for (const auto& [width, height] : {std::pair{320, 240}, {322, 242}, {328, 10}, {335, 241}}) {
      const media::Owned<AVFrame> frame = make_frame(format, width, height);
      PictureConverter converter;
      const size_t pitch = dib_pitch(width), bytes = width * 3u;
      std::vector<uint8_t> plain(dib_size(width, height)), turned(plain), negative(plain);
      ASSERT_TRUE(converter.convert(*frame, {}, nullptr, plain.data()));
      ASSERT_TRUE(converter.convert(*frame, {{}, true}, nullptr, turned.data()));
      ASSERT_TRUE(converter.convert(*frame, {{.negative = true}}, nullptr, negative.data()));
      for (uint8_t& value : negative) value = ~value;
      for (int y = 0; y < height; ++y) {
        EXPECT_EQ(memcmp(&plain[y * pitch], &turned[(height - 1 - y) * pitch], bytes), 0) << width << " row " << y;
        EXPECT_EQ(memcmp(&plain[y * pitch], &negative[y * pitch], bytes), 0) << width << " row " << y;
      }
    }
  }
}

// A file may have pictures in any format that the scaler can read. All of them must be converted, even those that can't
// be scaled in bands or at every size, such as colour mosaics.
TEST(PictureConverter, TakesEveryFormatOfTheScaler) {
  for (auto* kind = av_pix_fmt_desc_next(nullptr); kind; kind = av_pix_fmt_desc_next(kind)) {
    const AVPixelFormat format = av_pix_fmt_desc_get_id(kind);
    if (!sws_isSupportedInput(format)) continue;
    for (const auto& [width, height] : {std::pair{64, 70}, {35, 33}, {40, 1}, {1, 40}}) {
      media::Owned<AVFrame> frame(av_frame_alloc());
      frame->format = format;
      frame->width = width;
      frame->height = height;
      ASSERT_EQ(av_frame_get_buffer(frame.get(), 0), 0);
      memset(frame->buf[0]->data, 0x3c, frame->buf[0]->size);
      std::vector<uint8_t> out(dib_size(width, height));
      const bool converted = PictureConverter().convert(*frame, {}, nullptr, out.data());
      EXPECT_TRUE(converted || width == 1 || height == 1) << kind->name << " " << width;
    }
  }
}

TEST(RowFunction, FastOnesGiveWhatThePlainOnesGive) {
  uint32_t seed = 7;
  std::vector<uint8_t> row(3 * 100);
  for (uint8_t& value : row) value = static_cast<uint8_t>((seed = seed * 1664525 + 1013904223) >> 24);
  for (int settings = 0; settings < 8; ++settings) {
    const RowSettings s{(settings & 1) != 0, (settings & 2) != 0, (settings & 4) != 0};
    for (int width = 1; width <= 100; ++width) {
      std::vector<uint8_t> fast(row.size(), 99), plain(row.size(), 99);
      row_function(s)(fast.data(), row.data(), width);
      plain_row_function(s)(plain.data(), row.data(), width);
      ASSERT_EQ(fast, plain) << settings << " width " << width;
    }
  }
}

TEST(PictureConverter, TakesTheDarkFieldOffBeforeAnythingElse) {
  const int width = 21, height = 4;
  const media::Owned<AVFrame> frame = make_frame(AV_PIX_FMT_YUV444P, width, height);
  PictureConverter converter;
  std::vector<uint8_t> before(dib_size(width, height)), after(before);
  ASSERT_TRUE(converter.convert(*frame, {}, nullptr, before.data()));

  IDfcBaseImpl dark(width, height);
  auto* image = static_cast<uint8_t*>(calloc(width * height, 3));
  image[0] = image[1] = image[2] = 12;  // only the top-left pixel of the dark field isn't black
  ASSERT_EQ(dark.put_image(image, width, height), S_OK);
  dark.enable(true);
  ASSERT_TRUE(converter.convert(*frame, {{.negative = true}}, &dark, after.data()));
  const size_t top_left = (height - 1) * dib_pitch(width);
  for (size_t i = 0; i < after.size(); ++i) {
    if (i % dib_pitch(width) >= width * 3u) continue;
    const int dark_value = i >= top_left && i < top_left + 3 ? 12 : 0;
    ASSERT_EQ(255 - after[i], std::max(before[i] - dark_value, 0)) << i;
  }
}

TEST(PictureConverter, SizesThatNoCallerCanBeGiven) {
  EXPECT_EQ(dib_size(3, 2), 24u);
  for (const auto& [width, height] : {std::pair{43690, 32768}, {0, 10}, {10, -1}, {30000, 30000}}) {
    EXPECT_EQ(dib_size(width, height), 0u) << width;
  }
}

}  // namespace
}  // namespace quorlan
