#include "imaging/tools/filters.h"

#include <gtest/gtest.h>

#include <opencv2/core/ocl.hpp>
#include <opencv2/imgproc.hpp>
#include <opencv2/photo.hpp>

#include "imaging/bitmap/bridge.h"
#include "imaging/tools/wide_blur.h"
#include "platform/parallel.h"

namespace {

using Rows = std::vector<std::vector<int>>;

// Returns a grey picture; at 24 bits all its channels are equal.
PackedDib picture(const Rows& rows, int bits) {
  PackedDib image = PackedDib::create(static_cast<int>(rows[0].size()), static_cast<int>(rows.size()), bits);
  const DibEdit edit = image.edit();
  const int channels = bits / 8;
  for (int y = 0; y < edit.height; ++y)
    for (int i = 0; i < edit.width * channels; ++i)
      edit.row(y)[i] = static_cast<uint8_t>(rows[static_cast<size_t>(y)][static_cast<size_t>(i / channels)]);
  return image;
}

Rows channel(const PackedDib& image, int which) {
  const DibView view = image.view();
  const int channels = std::max(view.bits / 8, 1);
  Rows rows(static_cast<size_t>(view.height));
  for (int y = 0; y < view.height; ++y)
    for (int x = 0; x < view.width; ++x) rows[static_cast<size_t>(y)].push_back(view.row(y)[x * channels + which]);
  return rows;
}

// Returns soft shapes with a little noise, in colour.
cv::Mat scene(int width, int height) {
  cv::Mat coarse(height / 8 + 1, width / 8 + 1, CV_8UC3), fine(height, width, CV_8UC3), result;
  cv::RNG random(7);
  random.fill(coarse, cv::RNG::UNIFORM, 0, 250);
  random.fill(fine, cv::RNG::UNIFORM, 0, 12);
  cv::resize(coarse, result, fine.size(), 0, 0, cv::INTER_CUBIC);
  return result + fine;
}

struct Tool {
  const char* name;
  Change run;
  int least_bits = 8;
};
const Tool kTools[] = {
    {"nlm", [](PackedDib& i) { return ipex_nlm_denoise(i, 3, 3, 5, 7); }},
    {"bilateral", [](PackedDib& i) { return ipex_bilateral(i, 5, 20); }},
    {"wiener", ipex_adaptive_wiener},
    {"deinterlace", ipex_deinterlace},
    {"recursive", [](PackedDib& i) { return ipex_edge_preserving_smooth(i, kSmoothRecursive, 4, 40); }, 24},
    {"normalized", [](PackedDib& i) { return ipex_edge_preserving_smooth(i, kSmoothNormalizedConvolution, 4, 40); },
     24},
    {"detail", [](PackedDib& i) { return ipex_detail_enhance(i, 60, 40); }, 24},
    {"local colour", [](PackedDib& i) { return ipex_local_color_correction(i, 50); }},
    {"clahe", [](PackedDib& i) { return ipex_clahe(i, 40); }},
    {"unsharp", [](PackedDib& i) { return ipex_unsharp_mask(i, 2, 5, 3); }},
    {"laplacian", ipex_laplacian_sharpen},
    {"amsr", ipex_amsr},
};

TEST(Filters, TakeTheirDepthsAndChangeNothingElse) {
  const cv::Mat colours = scene(61, 40);
  for (const Tool& tool : kTools) {
    SCOPED_TRACE(tool.name);
    for (const int bits : {4, 8, 24}) {
      if (bits == 8 && tool.least_bits > 8) continue;
      PackedDib image = PackedDib::create(61, 40, bits);
      if (bits == 24) image = ipex_mat_to_dib(colours);
      if (bits == 8) {
        cv::Mat grey(40, 61, CV_8U, image.edit().rows, image.view().stride);
        cv::cvtColor(colours, grey, cv::COLOR_BGR2GRAY);
      }
      image.set_resolution({100, 200});
      const PackedDib before = image;
      const bool taken = bits >= 8;
      EXPECT_EQ(tool.run(image), taken ? Result::Done : Result::Failed);
      // A changed image has pixels of its own, and `before` keeps the old ones.
      EXPECT_EQ(image.shares_with(before), !taken);
      EXPECT_EQ(image.bits(), bits);
      EXPECT_EQ(image.resolution(), (Point32{100, 200}));
      if (!taken) continue;
      EXPECT_TRUE(channel(image, 0) != channel(before, 0));
      // The result must not depend on the number of threads.
      PackedDib again = before;
      platform::Workers(1).run([&] { EXPECT_EQ(tool.run(again), Result::Done); });
      EXPECT_TRUE(channel(again, 0) == channel(image, 0));
    }
    PackedDib none;
    EXPECT_EQ(tool.run(none), Result::Failed);
    for (const auto& [width, height] : {std::pair(1, 1), std::pair(1, 9), std::pair(2, 2), std::pair(9, 1)}) {
      PackedDib tiny = picture(Rows(static_cast<size_t>(height), std::vector<int>(static_cast<size_t>(width), 90)), 24);
      const bool field = tool.run == nullptr || std::string(tool.name) != "deinterlace" || height > 1;
      EXPECT_EQ(tool.run(tiny), field ? Result::Done : Result::Failed) << width << " x " << height;
    }
  }
}

TEST(Filters, LeaveNoTracesOfColour) {
  cv::Mat levels;
  cv::cvtColor(scene(61, 40), levels, cv::COLOR_BGR2GRAY);
  cv::cvtColor(levels, levels, cv::COLOR_GRAY2BGR);
  for (const Tool& tool : kTools) {
    PackedDib image = ipex_mat_to_dib(levels);
    ASSERT_EQ(tool.run(image), Result::Done);
    EXPECT_TRUE(channel(image, 0) == channel(image, 1)) << tool.name;
    EXPECT_TRUE(channel(image, 1) == channel(image, 2)) << tool.name;
  }
}

TEST(Filters, GiveTheirValues) {
  struct {
    const char* name;
    Change run;
    Rows from, to;
  } const cases[] = {
      {"surroundings of one pixel",
       [](PackedDib& i) { return ipex_local_color_correction(i, 1); },
       {{0, 64, 127, 128, 200, 255}},
       {{0, 96, 127, 128, 178, 255}}},
      {"no noise, white", ipex_adaptive_wiener, Rows(7, std::vector<int>(6, 255)), Rows(7, std::vector<int>(6, 255))},
      {"no noise, grey", ipex_adaptive_wiener, Rows(7, std::vector<int>(6, 77)), Rows(7, std::vector<int>(6, 77))},
      {"deinterlace", ipex_deinterlace, {{10}, {20}, {30}, {40}}, {{10}, {15}, {25}, {30}}},
      {"deinterlace two rows", ipex_deinterlace, {{10}, {20}}, {{10}, {10}}},
      {"laplacian",
       ipex_laplacian_sharpen,
       {{50, 50, 50, 50}, {50, 100, 50, 50}, {50, 50, 50, 50}},
       {{50, 0, 50, 50}, {0, 255, 0, 50}, {50, 0, 50, 50}}},
      {"unsharp below the threshold",
       [](PackedDib& i) { return ipex_unsharp_mask(i, 0, 40, 2); },
       {{50, 50, 60, 50, 50, 50, 250, 50}},
       {{50, 50, 60, 50, 50, 0, 255, 0}}},
      {"no reach",
       [](PackedDib& i) { return ipex_edge_preserving_smooth(i, kSmoothNormalizedConvolution, 0, 40); },
       {{10, 200, 30}},
       {{10, 200, 30}}},
      {"no range", [](PackedDib& i) { return ipex_detail_enhance(i, 60, 0); }, {{10, 200, 30}}, {{10, 200, 30}}},
  };
  for (const auto& c : cases) {
    for (const int bits : {8, 24}) {
      PackedDib image = picture(c.from, bits);
      EXPECT_TRUE(succeeded(c.run(image)));
      EXPECT_EQ(channel(image, bits / 8 - 1), c.to) << c.name << ", " << bits << " bits";
    }
  }
}

TEST(Filters, TreatGreyAndColourAlike) {
  cv::Mat grey;
  cv::cvtColor(scene(90, 70), grey, cv::COLOR_BGR2GRAY);
  Rows rows(70);
  for (int y = 0; y < 70; ++y) rows[static_cast<size_t>(y)].assign(grey.ptr(y), grey.ptr(y) + 90);
  for (const auto& run : {ipex_amsr, +[](PackedDib& i) { return ipex_local_color_correction(i, 60); }}) {
    PackedDib single = picture(rows, 8), triple = picture(rows, 24);
    ASSERT_EQ(run(single), Result::Done);
    ASSERT_EQ(run(triple), Result::Done);
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(channel(triple, i) == channel(single, 0));
  }
}

TEST(Filters, NonLocalMeansShowsNoTiles) {
  // The filter divides this image into 2 x 2 tiles; the lower two are one pixel high.
  const cv::Mat from = scene(1101, 41);
  cv::ocl::setUseOpenCL(false);
  cv::Mat expected;
  cv::fastNlMeansDenoisingColored(from, expected, 20, 9, 5, 15);
  PackedDib image = ipex_mat_to_dib(from);
  ASSERT_EQ(ipex_nlm_denoise(image, 20, 9, 5, 15), Result::Done);
  EXPECT_EQ(cv::norm(ipex_mat_from_dib(image), expected, cv::NORM_INF), 0);
}

TEST(Filters, AgreeWithTheLibrary) {
  const cv::Mat from = scene(400, 330);
  cv::Mat expected;
  const auto compare = [&](const char* name, Result (*run)(PackedDib&)) {
    PackedDib image = ipex_mat_to_dib(from);
    ASSERT_EQ(run(image), Result::Done);
    EXPECT_LE(cv::norm(ipex_mat_from_dib(image), expected, cv::NORM_INF), 2) << name;
    EXPECT_LE(cv::norm(ipex_mat_from_dib(image), expected, cv::NORM_L1), 0.01 * static_cast<double>(from.total()));
  };
  cv::edgePreservingFilter(from, expected, cv::RECURS_FILTER, 50, 0.4f);
  compare("recursive", [](PackedDib& i) { return ipex_edge_preserving_smooth(i, kSmoothRecursive, 50, 40); });
  cv::edgePreservingFilter(from, expected, cv::NORMCONV_FILTER, 50, 0.4f);
  compare("normalized",
          [](PackedDib& i) { return ipex_edge_preserving_smooth(i, kSmoothNormalizedConvolution, 50, 40); });
  cv::detailEnhance(from, expected, 50, 0.4f);
  compare("detail", [](PackedDib& i) { return ipex_detail_enhance(i, 50, 40); });

  for (const int type : {CV_32F, CV_64F}) {
    for (const int size : {1, 7, 151}) {  // the largest kernel reaches beyond both borders
      cv::Mat plane(45, 70, type), blurred;
      cv::randu(plane, 0, 1);
      cv::GaussianBlur(plane, blurred, cv::Size(size, size), 0);
      wide_blur(plane, size, 0);
      EXPECT_LE(cv::norm(plane, blurred, cv::NORM_INF), type == CV_32F ? 1e-6 : 1e-14) << size;
    }
  }
}

TEST(Filters, DecolorizeKeepsContrast) {
  cv::Mat colours = scene(500, 460), expected, boost;
  cv::decolor(colours, expected, boost);
  const auto decolorized = [](PackedDib image) {
    EXPECT_EQ(ipex_decolorize(image), Result::Done);
    return image;
  };
  PackedDib image = ipex_mat_to_dib(colours);
  image.set_resolution({7, 8});
  PackedDib grey = decolorized(image);
  EXPECT_EQ(grey.resolution(), (Point32{7, 8}));
  EXPECT_EQ(grey.view().table[4 * 200], 200);
  cv::extractChannel(ipex_mat_from_dib(grey), boost, 0);
  EXPECT_LE(cv::norm(boost, expected, cv::NORM_INF), 2);

  // cv::decolor fails for pictures with few colours, and ipex_decolorize must not. These pictures have two colours,
  // only greys, and a single colour.
  colours.setTo(cv::Scalar(0, 120, 0));
  colours.colRange(250, 500).setTo(cv::Scalar(0, 0, 235));
  Rows rows = channel(decolorized(ipex_mat_to_dib(colours)), 0);
  EXPECT_EQ(std::abs(rows[5][3] - rows[5][300]), 255);
  const PackedDib steps = picture({{0, 60, 120, 180, 255}}, 24);
  rows = channel(decolorized(steps), 0);
  EXPECT_EQ(rows[0].front(), 0);
  EXPECT_NEAR(rows[0][2], 120, 15);
  EXPECT_EQ(rows[0].back(), 255);
  EXPECT_EQ(channel(decolorized(picture({{77}}, 24)), 0), (Rows{{77}}));

  EXPECT_EQ(ipex_decolorize(grey), Result::Failed);
}

}  // namespace
