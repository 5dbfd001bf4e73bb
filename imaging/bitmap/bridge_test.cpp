#include "imaging/bitmap/bridge.h"

#include <gtest/gtest.h>

#include <cstring>
#include <opencv2/core.hpp>

namespace {

std::vector<uint8_t> bytes_of(const cv::Mat& m) {
  return {m.datastart, m.dataend};
}

TEST(Bridge, CopiesPixelsAndLeavesThePadding) {
  PackedDib image = PackedDib::create(1, 2, 24);
  const uint8_t rows[8] = {1, 2, 3, 238, 4, 5, 6, 238};
  memcpy(image.edit().rows, rows, 8);
  image.set_resolution({3780, 1890});
  const cv::Mat matrix = ipex_mat_from_dib(image);
  EXPECT_EQ(bytes_of(matrix), (std::vector<uint8_t>{1, 2, 3, 4, 5, 6}));

  uint8_t back[8] = {0, 0, 0, 7, 0, 0, 0, 7};
  ipex_mat_to_bits(matrix, back);
  EXPECT_EQ(std::vector<uint8_t>(back, back + 8), (std::vector<uint8_t>{1, 2, 3, 7, 4, 5, 6, 7}));

  const PackedDib copy = ipex_mat_to_dib(matrix, image);
  EXPECT_EQ(bytes_of(ipex_mat_from_dib(copy)), bytes_of(matrix));
  EXPECT_EQ(copy.resolution(), (Point32{3780, 1890}));
  EXPECT_EQ(ipex_mat_to_dib(matrix).resolution(), (Point32{}));
  EXPECT_FALSE(ipex_mat_to_dib(cv::Mat()));
  EXPECT_FALSE(ipex_mat_to_dib(cv::Mat(2, 2, CV_8UC1)));
}

TEST(Bridge, ReadsEveryDepthThroughItsTable) {
  for (const int bits : {1, 4, 8}) {
    PackedDib image = PackedDib::create(3, 1, bits);
    const DibEdit edit = image.edit();
    for (int i = 0; i < 2; ++i) {
      const uint8_t entry[4] = {static_cast<uint8_t>(i * 10), 20, 30, 0};
      memcpy(edit.table + 4 * i, entry, 4);
    }
    memset(edit.rows, 0, edit.stride);
    edit.rows[bits / 8] = static_cast<uint8_t>(bits == 1 ? 0x40 : 1);  // the middle pixel has index 1
    EXPECT_EQ(bytes_of(ipex_mat_from_dib(image)), (std::vector<uint8_t>{0, 20, 30, 10, 20, 30, 0, 20, 30})) << bits;
  }
  EXPECT_TRUE(ipex_mat_from_dib(PackedDib::create_raw(4, 4, 12, make_fourcc('G', 'B', 'R', 'G'))).empty());
}

TEST(Bridge, ResizesEachSideByAreaOrCubic) {
  PackedDib source = PackedDib::create(6, 2, 24);
  const DibEdit edit = source.edit();
  for (int y = 0; y < 2; ++y)
    for (int i = 0; i < 18; ++i) edit.row(y)[i] = static_cast<uint8_t>(i / 3 * 40 + y * 2);
  PackedDib half = PackedDib::create(3, 1, 24);
  ASSERT_EQ(ipex_resize_dib(source, half, true), Result::Done);
  EXPECT_EQ(bytes_of(ipex_mat_from_dib(half)), (std::vector<uint8_t>{21, 21, 21, 101, 101, 101, 181, 181, 181}));
  PackedDib larger = PackedDib::create(13, 1, 24);
  ASSERT_EQ(ipex_resize_dib(source, larger, true), Result::Done);
  const DibView view = larger.view();
  for (int x = 1; x < 13; ++x) EXPECT_GE(view.rows[3 * x], view.rows[3 * x - 3]);
  EXPECT_EQ(view.rows[3 * 6], 101);  // this pixel lies between columns 2 and 3, whose means are 81 and 121

  PackedDib grey = PackedDib::create(3, 1, 8), none;
  EXPECT_EQ(ipex_resize_dib(source, grey, true), Result::Failed);
  EXPECT_EQ(ipex_resize_dib(none, half, true), Result::Failed);
}

TEST(Bridge, BestFocusIsTheMeanEntropy) {
  // Images of 4 x 4 pixels with 1, 2 and 4 equally frequent grey levels have an entropy of 0, 1 and 2 bits.
  std::vector<double> entropies;
  for (const int levels : {1, 2, 4}) {
    std::vector<uint8_t> rows(48);
    for (size_t i = 0; i < 48; ++i) rows[i] = static_cast<uint8_t>(i / 3 % static_cast<size_t>(levels) * 60);
    entropies.push_back(ipex_grey_entropy(ipex_mat_to_dib(ipex_mat_from_bits(rows.data(), 4, 4))));
    EXPECT_NEAR(entropies.back(), levels / 2, 1e-6);
  }
  EXPECT_EQ(ipex_nearest_to_mean(entropies), 1);
  EXPECT_EQ(ipex_nearest_to_mean(std::vector{2.0, 2.0}), 0);
}

}  // namespace
