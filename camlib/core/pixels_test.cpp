#include <gmock/gmock.h>

#include <numeric>
#include <random>

#include "camlib/core/binning.h"
#include "camlib/core/frame_rate.h"
#include "camlib/core/pull.h"
#include "camlib/core/testing_core.h"

namespace {

using testing::ElementsAre;

// ---- Binning

template <class S>
std::vector<int> binned_frame(int size, int step, int factor, bool average, int depth) {
  std::vector<S> frame(static_cast<size_t>(size * size));
  for (int i = 0; i < size * size; i++) frame[static_cast<size_t>(i)] = static_cast<S>(i % size + i / size * step);
  bin_frame(reinterpret_cast<uint8_t*>(frame.data()), size, size, factor, true, average, depth);
  const int left = binned(size, factor);
  return {frame.begin(), frame.begin() + left * left};
}

TEST(Binning, KeepsThePatternOfTheColours) {
  const std::vector<int> expected{11, 12, 15, 16, 21, 22, 25, 26, 51, 52, 55, 56, 61, 62, 65, 66};
  EXPECT_EQ(binned_frame<uint8_t>(10, 10, 2, true, 8), expected);
  EXPECT_EQ(binned_frame<uint16_t>(10, 10, 2, true, 12), expected);
  std::vector<int> sum(16);
  std::ranges::transform(expected, sum.begin(), [](int v) { return std::min(v * 4, 255); });
  EXPECT_EQ(binned_frame<uint8_t>(10, 10, 2, false, 8), sum);
  const auto third = binned_frame<uint8_t>(12, 12, 3, true, 8);
  EXPECT_EQ(third.size(), 16u);
  EXPECT_THAT(std::vector(third.begin(), third.begin() + 4), ElementsAre(26, 27, 32, 33));
  EXPECT_EQ(binned_frame<uint16_t>(16, 100, 4, false, 12)[15], 4095);
}

TEST(Binning, TheExposureAimsAtWhatThePictureShows) {
  const auto mean_of = [](const std::vector<uint8_t>& image) {
    return std::accumulate(image.begin(), image.end(), 0.0) / static_cast<double>(image.size());
  };
  OpenCameraForTest c(u"Usb2CmosF3M1");
  Zentrix_put_AutoExpoEnable(c.camera, 1);
  ASSERT_EQ(c.pull_mode(), S_OK);
  double plain = 0;
  for (const int binning : {1, 2, 4, 0x84}) {
    Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BINNING, binning);
    std::vector<uint8_t> image;
    for (int i = 0, width, height; i < 40; i++) image = c.pull(24, &width, &height);
    if (binning == 1) plain = mean_of(image);
    EXPECT_NEAR(mean_of(image), plain, 0.1 * plain) << binning;

    ASSERT_EQ(Zentrix_Snap(c.camera, 2), S_OK);  // the still is not binned
    ASSERT_TRUE(c.wait(ZENTRIX_EVENT_STILLIMAGE));
    image.resize(680 * 510 * 3);
    ASSERT_EQ(Zentrix_PullStillImage(c.camera, image.data(), 24, nullptr, nullptr), S_OK);
    EXPECT_NEAR(mean_of(image), plain, 0.1 * plain) << binning;
  }
}

template <class S>
void compare_with_the_rule(int depth, bool mosaic) {
  constexpr int width = 1101, height = 37;
  std::mt19937 random(3);
  std::vector<S> frame(width * height);
  for (S& v : frame) v = static_cast<S>(random() & ((1u << depth) - 1));
  for (const int f : {2, 3, 4}) {
    for (const bool average : {false, true}) {
      std::vector<S> out = frame;
      bin_frame(reinterpret_cast<uint8_t*>(out.data()), width, height, f, mosaic, average, depth);
      const int w = binned(width, f), h = binned(height, f);
      for (int y = 0; y < h; y++) {
        for (int x = 0; x < w; x++) {
          const int step = mosaic ? 2 : 1, x0 = f * x - (mosaic ? x % 2 * (f - 1) : 0),
                    y0 = f * y - (mosaic ? y % 2 * (f - 1) : 0);
          int sum = 0;
          for (int i = 0; i < f * f; i++) sum += frame[(y0 + i / f * step) * width + x0 + i % f * step];
          if (average) sum /= f * f;
          ASSERT_EQ(out[y * w + x], std::min(sum, (1 << depth) - 1)) << f << ": " << x << ", " << y;
        }
      }
    }
  }
}
TEST(Binning, FollowsTheRuleAtEveryFactorAndDepth) {
  for (const bool mosaic : {true, false}) {  // false is for monochrome sensors
    compare_with_the_rule<uint8_t>(8, mosaic);
    compare_with_the_rule<uint16_t>(12, mosaic);
  }
}

// ---- Formats and bits

CameraImage one_row(IspFormat format, std::vector<uint8_t> bytes, int width, int depth = 8) {
  CameraImage p;
  p.reserve(64);
  std::ranges::copy(bytes, p.block.get());
  p.width = width;
  p.height = 1;
  p.depth = static_cast<uint8_t>(depth);
  p.format = format;
  return p;
}

TEST(PullImage, EveryFormatInTheBitsItAllows) {
  const struct {
    IspFormat format;
    std::vector<uint8_t> pixels;  // the bytes of two pixels
    int depth;
    std::map<int, std::vector<uint8_t>> pulled;  // the bytes that are pulled, for each allowed number of bits
  } cases[] = {
      {IspFormat::Rgb24,
       {10, 200, 30, 255, 255, 255},
       8,
       {{24, {10, 200, 30, 255, 255, 255}}, {32, {10, 200, 30, 0, 255, 255, 255, 0}}, {8, {126, 254}}}},
      {IspFormat::Rgb32,
       {10, 200, 30, 9, 1, 1, 1, 9},
       8,
       {{24, {10, 200, 30, 1, 1, 1}}, {32, {10, 200, 30, 9, 1, 1, 1, 9}}, {8, {126, 0}}}},
      {IspFormat::Rgb48,
       {0xA0, 0, 0x80, 0xC, 0xE0, 1, 0xFF, 0xF, 0xFF, 0xF, 0xFF, 0xF},
       12,
       {{48, {0xA0, 0, 0x80, 0xC, 0xE0, 1, 0xFF, 0xF, 0xFF, 0xF, 0xFF, 0xF}}, {8, {126, 254}}}},
      {IspFormat::Grey8, {7, 8}, 8, {{8, {7, 8}}}},
      {IspFormat::Grey16, {0x70, 0x0F, 0x12, 0}, 12, {{16, {0x70, 0x0F, 0x12, 0}}, {8, {0xF7, 1}}}},
  };
  for (const auto& c : cases) {
    const CameraImage p = one_row(c.format, c.pixels, 2, c.depth);
    for (const int bits : {0, 8, 12, 16, 24, 32, 48}) {
      SCOPED_TRACE(testing::Message() << "format " << static_cast<int>(c.format) << ", " << bits << " bits");
      const auto expected = c.pulled.find(bits);
      ASSERT_EQ(check_copy(p, bits, 0), expected == c.pulled.end() ? E_INVALIDARG : S_OK);
      if (expected == c.pulled.end()) continue;
      const int row = 2 * bits / 8;
      EXPECT_EQ(check_copy(p, bits, row - 1), E_OUTOFMEMORY);
      std::vector<uint8_t> out(static_cast<size_t>(row));
      copy_picture(p, false, out.data(), bits, row);
      EXPECT_EQ(out, expected->second);
    }
  }
  // A monochrome camera has three equal colours: one of them must be copied, since a weighted sum may be off by one.
  uint8_t grey[2];
  copy_picture(one_row(IspFormat::Rgb24, {255, 255, 255, 3, 3, 3}, 2), true, grey, 8, 2);
  EXPECT_THAT(grey, ElementsAre(255, 3));
}

// ---- Frame rate

TEST(FrameRate, NeverExceedsTheLimit) {
  const struct {
    // Limit in frames per second; time between frames, and its variation, in milliseconds.
    uint32_t limit, every, jitter;
    int delivered;  // number of frames that are delivered in a minute
  } cases[] = {{10, 40, 0, 500},  {10, 50, 0, 600},  {10, 66, 0, 455},  {1, 300, 0, 50},  {63, 40, 0, 1500},
               {25, 10, 0, 1500}, {30, 20, 0, 1500}, {60, 10, 0, 3600}, {25, 40, 4, 1500}};
  for (const auto& c : cases) {
    CFrameRate rate;
    rate.put_limit(c.limit);
    int delivered = 0;
    for (uint32_t t = 0; t < 60000; t += c.every) delivered += rate.frame(1000000 + t + (t / c.every % 3) * c.jitter);
    EXPECT_NEAR(delivered, c.delivered, 1) << c.limit << " per second, one every " << c.every;
  }
}

TEST(FrameRate, IsMeasuredOverTheLastHalfMinute) {
  CFrameRate rate;
  rate.reset();
  EXPECT_EQ(rate.rate(5000).milliseconds, 0u);
  for (uint64_t now = 5000; now < 105000; now += now < 60000 ? 100 : 50) rate.frame(now);
  const CFrameRate::Rate r = rate.rate(105000);
  EXPECT_EQ(r.total, 550u + 900u);
  EXPECT_NEAR(1000.0 * r.frames / r.milliseconds, 20, 0.1);
  EXPECT_NEAR(r.milliseconds, 27500, 500);
}

// ---- Images as an opened camera delivers them

std::vector<uint8_t> pull_raw(OpenCameraForTest& c, int* width, int* height) {
  for (int tries = 0; tries < 1000; tries++) {
    if (succeeded(Zentrix_PullImage(c.camera, nullptr, 0, width, height))) {
      std::vector<uint8_t> image(size_t(*width) * size_t(*height) * 2 + 100, 0xA5);
      EXPECT_EQ(Zentrix_PullImage(c.camera, image.data(), 0, width, height), S_OK);
      return image;
    }
    c.wait(ZENTRIX_EVENT_IMAGE);
  }
  return {};
}
uint32_t number_of(const std::vector<uint8_t>& raw) {
  return raw[0] | raw[1] << 8 | raw[2] << 16 | static_cast<uint32_t>(raw[3]) << 24;
}

TEST(RawImages, AreTheFramesOfTheSensorInOrder) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_RAW, 1), S_OK);
  ASSERT_EQ(Zentrix_put_AutoExpoEnable(c.camera, 0), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  uint32_t last = 0;
  for (int i = 0; i < 20; i++) {
    int width = 0, height = 0;
    const auto image = pull_raw(c, &width, &height);
    ASSERT_EQ(std::pair(width, height), std::pair(1024, 768));
    const uint32_t number = number_of(image);
    EXPECT_GT(number, last);
    last = number;
    const auto sent = c.sim->picture(number);
    ASSERT_TRUE(std::equal(sent.begin(), sent.end(), image.begin()));
    ASSERT_EQ(image[sent.size()], 0xA5) << "no byte more";
  }
}

// Raw images are pulled with several values of `bits`. Their samples are copied as they are. With 8 bits the caller's
// buffer may have only one byte for each sample, so an image with 16-bit samples must be refused.
TEST(RawImages, OverrunNoBufferForBytes) {
  for (const int high : {0, 1}) {
    OpenCameraForTest c(u"Usb3SonyCmos2M3Alt");
    Zentrix_put_Option(c.camera, ZENTRIX_OPTION_RAW, 1);
    Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BITDEPTH, high);
    ASSERT_EQ(c.pull_mode(), S_OK);
    int width = 0, height = 0;
    Zentrix_get_Size(c.camera, &width, &height);
    std::vector<uint8_t> room(static_cast<size_t>(width * height * 2));
    for (const auto& [bits, fits] : {std::pair{8, !high}, {12, true}, {16, true}}) {
      HRESULT result;
      // Waits for an image only if the pull finds none (E_FAIL). An image that was refused in the previous case is
      // still there, and raises no further event.
      do {
        result = Zentrix_PullImage(c.camera, room.data(), bits, nullptr, nullptr);
      } while (result == E_FAIL && c.wait(ZENTRIX_EVENT_IMAGE));
      EXPECT_EQ(result, fits ? S_OK : E_INVALIDARG) << high << ": " << bits;
    }
  }
}

// Size 1 of this camera has 640 x 480 pixels, but its raw frames have 2048 x 240 samples. Zentrix_PullImage must refuse
// to copy them, since the caller's buffer may only have room for 640 x 480 samples.
TEST(RawImages, OverrunNoBufferOfTheSize) {
  OpenCameraForTest c(u"Usb2FpgaCcdA3M1");
  Zentrix_put_Option(c.camera, ZENTRIX_OPTION_RAW, 1);
  ASSERT_EQ(Zentrix_put_eSize(c.camera, 1), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
  std::vector<uint8_t> room(2048 * 240 + 1, 0xA5);
  int width = 0, height = 0;
  EXPECT_EQ(Zentrix_PullImage(c.camera, room.data(), 8, &width, &height), E_OUTOFMEMORY);
  EXPECT_EQ(room[0], 0xA5);
  EXPECT_EQ(std::pair(width, height), std::pair(2048, 240));
  EXPECT_EQ(Zentrix_PullImageWithRowPitch(c.camera, room.data(), 8, width, &width, &height), S_OK);
  EXPECT_EQ(room.back(), 0xA5);
}

// The camera sends a window that is somewhat wider than the region. The image must still be exactly the region's part
// of the full frame, whatever the colour of the window's first sample.
TEST(Region, IsThatPartOfTheWholePicture) {
  for (const char16_t* model : {u"Usb2CmosF3M1", u"Usb3SonyCmos2M3Alt"}) {
    SCOPED_TRACE(model[3] == '2' ? "the camera cuts" : "the library cuts");
    OpenCameraForTest c(model);
    Zentrix_put_Option(c.camera, ZENTRIX_OPTION_RAW, 1);
    Zentrix_put_AutoExpoEnable(c.camera, 0);
    ASSERT_EQ(c.pull_mode(), S_OK);
    int full_width = 0, full_height = 0, x = 0, y = 0, width = 0, height = 0;
    const auto whole = pull_raw(c, &full_width, &full_height);
    ASSERT_EQ(Zentrix_put_Roi(c.camera, 102, 56, 64, 48), S_OK);
    ASSERT_EQ(Zentrix_get_Roi(c.camera, &x, &y, &width, &height), S_OK);
    EXPECT_THAT((std::array{x, y, width, height}), ElementsAre(102, 56, 64, 48));
    const auto part = pull_raw(c, &width, &height);
    ASSERT_EQ(std::pair(width, height), std::pair(64, 48));
    // `whole` and `part` are from different frames, and something moves in the scene. Only the rows that don't show it
    // can be equal.
    int alike = 0;
    for (int row = 0; row < 48; row++) {
      const size_t raw_row = static_cast<size_t>(full_height - 56 - 48 + row);
      alike += std::equal(part.begin() + row * 64 + 4, part.begin() + row * 64 + 64,
                          whole.begin() + static_cast<ptrdiff_t>(raw_row * static_cast<size_t>(full_width)) + 102 + 4);
    }
    EXPECT_GE(alike, 24);
  }
}

// At their second size these cameras send raw frames that are wider than the picture, and not as high. A region must
// show the right part of the picture all the same.
TEST(Region, OfAFieldReadCcdAtItsSmallSize) {
  constexpr int kX = 142, kY = 106, kWidth = 282, kHeight = 210;
  for (const char16_t* model : {u"Usb2FpgaCcdA3M1", u"Usb2FpgaCcdA4M9", u"Usb2FpgaCcdA5M0"}) {
    SCOPED_TRACE(static_cast<char>(model[12]));
    OpenCameraForTest c(model);
    ASSERT_EQ(Zentrix_put_eSize(c.camera, 1), S_OK);
    ASSERT_EQ(c.pull_mode(), S_OK);
    int full_width = 0, full_height = 0, width = 0, height = 0;
    const auto whole = c.pull(24, &full_width, &full_height);
    ASSERT_EQ(Zentrix_put_Roi(c.camera, kX, kY, kWidth, kHeight), S_OK);
    const auto part = c.pull(24, &width, &height);
    ASSERT_EQ(std::pair(width, height), std::pair(kWidth, kHeight));
    int alike = 0;  // number of equal rows; rows at the borders differ, and so do rows where the scene moves
    for (int row = 0; row < kHeight; row++) {
      const auto from = part.begin() + (row * kWidth + 2) * 3;
      alike += std::equal(from, from + (kWidth - 4) * 3,
                          whole.begin() + ((full_height - kY - kHeight + row) * full_width + kX + 2) * 3);
    }
    EXPECT_GE(alike, kHeight / 2);

    EXPECT_EQ(Zentrix_put_Roi(c.camera, 0, 0, 16, 16), model[12] == '4' ? S_OK : E_INVALIDARG);
    ASSERT_EQ(Zentrix_put_Roi(c.camera, 2, 2, 16, 32), S_OK);
    ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BINNING, 0x84), S_OK);
    c.pull(24, &width, &height);
    EXPECT_EQ(std::pair(width, height), std::pair(4, 8));
  }
}

TEST(PullImage, PitchZeroPadsNoRow) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  ASSERT_EQ(Zentrix_put_Roi(c.camera, 0, 0, 18, 16), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
  std::vector<uint8_t> image(896, 0xA5);
  ASSERT_EQ(Zentrix_PullImage(c.camera, image.data(), 24, nullptr, nullptr), S_OK);
  EXPECT_THAT(std::vector(image.begin() + 18 * 16 * 3, image.end()), testing::Each(0xA5));
}

// The library's buffers must be large enough for raw images with 16-bit samples, though the chosen format has 8 bits,
// and for pictures that are turned by 90 degrees.
TEST(Images, FitTheirBuffers) {
  OpenCameraForTest c(u"Usb3SonyCmos2M3Alt");
  Zentrix_put_AutoExpoEnable(c.camera, 0);
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BITDEPTH, 1), S_OK);
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_RAW, 1), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  int width = 0, height = 0;
  std::vector<uint8_t> image = pull_raw(c, &width, &height);
  const size_t samples = size_t(width) * size_t(height);
  EXPECT_EQ(image[samples * 2], 0xA5);
  EXPECT_NE(image[samples * 2 - 1], 0xA5);
  c.wait(ZENTRIX_EVENT_IMAGE);
  EXPECT_EQ(Zentrix_PullImage(c.camera, image.data(), 8, nullptr, nullptr), E_INVALIDARG) << "room for bytes only";
  EXPECT_EQ(Zentrix_PullImage(c.camera, image.data(), 12, nullptr, nullptr), S_OK);
  ASSERT_EQ(Zentrix_Stop(c.camera), S_OK);

  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_RAW, 0), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_ROTATE, 90), S_OK);
  int w = 0, h = 0;
  const auto upright = c.pull(24, &w, &h);
  EXPECT_EQ(std::pair(w, h), std::pair(height, width));
  EXPECT_FALSE(upright.empty());
}

// The caller takes two images, and gives them back only after the stream has started again with larger pictures. The
// blocks of these images are then too small to be used again.
TEST(TakenImages, OutliveTheirStreamAndAreReplaced) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  ASSERT_EQ(Zentrix_put_eSize(c.camera, 2), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  const auto take = [&] {
    ImageRecord r{};
    for (int tries = 0; tries < 1000 && !r.buffer; tries++)
      if (c.camera->TakeImage(&r); !r.buffer) c.wait(ZENTRIX_EVENT_IMAGE);
    return r;
  };
  ImageRecord old = take(), freed = take();
  ASSERT_TRUE(old.buffer && freed.buffer);
  EXPECT_EQ(old.width, 680);
  ASSERT_EQ(Zentrix_Stop(c.camera), S_OK);
  ASSERT_EQ(Zentrix_put_eSize(c.camera, 0), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  c.camera->ReturnImage(&old);
  EXPECT_EQ(old.buffer, nullptr);
  c.camera->FreeImage(&freed);
  for (int i = 0; i < 10; i++) {  // more images than the stream has buffers
    ImageRecord r = take();
    ASSERT_TRUE(r.buffer);
    EXPECT_EQ(r.width, 2048);
    EXPECT_GE(r.capacity, 2048u * 1536 * 3);
    i % 2 ? c.camera->FreeImage(&r) : c.camera->ReturnImage(&r);
  }
}

}  // namespace
