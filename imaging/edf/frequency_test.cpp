#include "imaging/edf/frequency.h"

#include <gtest/gtest.h>

#include "imaging/edf/testing_edf.h"

namespace {

PackedDib fuse_with(std::vector<PackedDib> images, const EdfRegister& lay_over) {
  EdfImages source(std::move(images));
  std::atomic<int> percent{0};
  const std::atomic<bool> cancel{false};
  EdfStack stack(source, percent, cancel);
  return edf_fft_fuse(stack, std::vector<std::optional<EdfPlace>>(stack.order.size()),
                      [&](const PackedDib&) { return lay_over; });
}

TEST(EdfFrequency, SharpensAndPressesBrightTones) {
  const EdfRegister as_is = [](PackedDib&, std::vector<uint8_t>&) { return Result::Done; };
  const PackedDib board = fuse_with({2, paint(8, 8, [](int x, int y, int) { return (x + y) % 2 ? 120 : 80; })}, as_is);
  for (int x = 0; x < 8; ++x) EXPECT_NEAR(pixel(board, x, 3)[1], (x + 3) % 2 ? 142 : 58, 1);
  for (const auto& [value, expected] : {std::pair{100, 100}, {200, 198}, {255, 247}})
    EXPECT_NEAR(pixel(fuse_with({2, flat(9, 7, value)}, as_is), 4, 6)[2], expected, 1);
}

TEST(EdfFrequency, NeedsASecondImageThatFits) {
  for (const auto& [result, code] :
       {std::pair{Result::Failed, kEdfFailed}, {Result::Unchanged, kEdfDone}, {Result::Done, kEdfDone}}) {
    int stopped = kEdfDone;
    try {
      fuse_with({3, flat(20, 10, 100)}, [result = result](PackedDib&, std::vector<uint8_t>&) { return result; });
    } catch (const EdfStop& stop) {
      stopped = stop.code;
    }
    EXPECT_EQ(stopped, code);
  }
  EXPECT_EQ(fuse({flat(20, 10, 100)}, {Frequency}).code, kEdfFailed);
}

// The moved image is brighter than the reference, as it may be in real stacks. So there is a step where the reference
// replaces missing data, and this step must not count as detail.
TEST(EdfFrequency, TheEdgeOfAMovedImageIsNoDetail) {
  const EdfRegister moved = [](PackedDib&, std::vector<uint8_t>& coverage) {
    for (int i = 0; i < 80 * 60; ++i) coverage.push_back(i % 80 >= 20 && i / 80 < 45 ? 255 : 0);
    return Result::Done;
  };
  const PackedDib result =
      fuse_with({paint(80, 60, [](int x, int y, int) { return (x + y) % 2 ? 104 : 96; }), flat(80, 60, 160)}, moved);
  int brightest = 0;
  for (int y = 12; y < 55; ++y)
    for (int x = 5; x < 68; ++x) brightest = std::max(brightest, pixel(result, x, y)[1]);
  EXPECT_LE(brightest, 110);
}

TEST(EdfFrequency, ABlurredBackgroundShowsNoEdges) {
  const EdfRegister moved = [](PackedDib&, std::vector<uint8_t>& coverage) {
    for (int i = 0; i < 400 * 300; ++i) coverage.push_back(i / 400 < 290 ? 255 : 0);
    return Result::Done;
  };
  const PackedDib result = fuse_with({paint(400, 300, [](int x, int, int) { return 90 + x / 10; }),
                                      paint(400, 300, [](int x, int, int) { return 130 - x / 10; })},
                                     moved);
  for (int y = 2; y < 298; ++y) ASSERT_NEAR(pixel(result, 40, y)[1], pixel(result, 40, y - 1)[1], 3) << y;
}

// These smooth images have no feature points that could be matched with those of the reference, like images far from
// the focus. They must be used all the same.
TEST(EdfFrequency, TakesSmoothImagesThatMoved) {
  const Scene scene;
  std::vector<PackedDib> images;
  for (int i = 0; i < 4; ++i)
    images.push_back(paint(400, 300, [&](int x, int y, int c) { return 120 + scene(x + 2 * i, y - i, c) / 16; }));
  const EdfResult result = fuse(images, {Frequency});
  EXPECT_EQ(result.code, kEdfDone);
  EXPECT_EQ(result.left_out, std::vector<int>());
}

// A moved image has no data along an edge of the result, and must not darken it.
TEST(EdfFrequency, DriftLeavesNoDarkFrame) {
  std::mt19937 random(3);
  struct Dot {
    int x, y, size, value[3];
  };
  std::vector<Dot> dots;
  for (int i = 0; i < 400; ++i) {
    const auto next = [&](unsigned n) { return static_cast<int>(random() % n); };
    dots.push_back({60 + next(390), 60 + next(290), 2 + next(7), {next(256), next(256), next(256)}});
  }
  const auto scene = [&](int dx, int dy) {
    PackedDib image = flat(520, 420, 180);
    const DibEdit edit = image.edit();
    for (const Dot& dot : dots)
      for (int y = 0; y < dot.size; ++y)
        for (int x = 0; x < dot.size; ++x)
          for (int c = 0; c < 3; ++c)
            edit.row(dot.y + dy + y)[3 * (dot.x + dx + x) + c] = static_cast<uint8_t>(dot.value[c]);
    return image;
  };
  for (const bool automatic : {false, true}) {
    const EdfCommand command{Frequency, None, {.auto_ref = automatic}};
    const EdfResult result = fuse({scene(0, 0), scene(12, 5), scene(-12, -5)}, command);
    ASSERT_EQ(result.code, kEdfDone);
    int darkest = 255;
    for (int y = 0; y < 420; ++y)
      for (int x = 0; x < 520; ++x)
        if (x < 30 || y < 30 || x >= 490 || y >= 390) darkest = std::min(darkest, pixel(result.image, x, y)[0]);
    EXPECT_GE(darkest, 177);
  }
}

}  // namespace
