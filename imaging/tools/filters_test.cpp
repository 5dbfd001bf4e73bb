#include "imaging/tools/filters.h"

#include <gtest/gtest.h>

#include <opencv2/core/ocl.hpp>
#include <opencv2/imgproc.hpp>
#include <opencv2/photo.hpp>
#include <set>

#include "imaging/bitmap/bridge.h"
#include "imaging/bitmap/engine.h"
#include "imaging/tools/wide_blur.h"
#include "platform/parallel.h"

namespace {

using Rows = std::vector<std::vector<int>>;

// A grey picture; at 24 bits all channels are equal.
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

// Soft shapes with a little noise, in colour.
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
};
const Tool kTools[] = {
    {"nlm", [](PackedDib& i) { return ipex_nlm_denoise(i, 3, 3, 5, 7); }},
    {"bilateral", [](PackedDib& i) { return ipex_bilateral(i, 5, 20); }},
    {"wiener", ipex_adaptive_wiener},
    {"deinterlace", ipex_deinterlace},
    {"recursive", [](PackedDib& i) { return ipex_edge_preserving_smooth(i, kSmoothRecursive, 4, 40); }},
    {"normalized", [](PackedDib& i) { return ipex_edge_preserving_smooth(i, kSmoothNormalizedConvolution, 4, 40); }},
    {"detail", [](PackedDib& i) { return ipex_detail_enhance(i, 60, 40); }},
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
      EXPECT_EQ(image.shares_with(before), !taken);  // and others who hold the image still see it as it was
      EXPECT_EQ(image.bits(), bits);
      EXPECT_EQ(image.resolution(), (Point32{100, 200}));
      if (!taken) continue;
      EXPECT_TRUE(channel(image, 0) != channel(before, 0));
      // Whatever the number of threads.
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

// CV_16U, stored as the upper and the lower bytes.
PackedDib deep_picture(const cv::Mat& samples) {
  PackedDib image = PackedDib::create(samples.cols, samples.rows, 8 * samples.channels());
  image.set_low_bits(image);
  EXPECT_EQ(ipex_map_samples(image, image, [&](const cv::Mat&, cv::Mat& to) { samples.copyTo(to); }), Result::Done);
  return image;
}
cv::Mat samples_of(const PackedDib& image) {
  cv::Mat samples;
  PackedDib copy = image;
  EXPECT_EQ(ipex_map_samples(image, copy, [&](const cv::Mat& from, cv::Mat&) { from.copyTo(samples); }), Result::Done);
  return samples;
}

TEST(Filters, KeepSamplesOf16Bits) {
  std::vector<Tool> tools(std::begin(kTools), std::end(kTools));
  tools.push_back({"kernel", [](PackedDib& i) { return dib_convolve(i, *dib_builtin_kernel("gauss 5x5"), 2, 8); }});
  tools.push_back({"bias", [](PackedDib& i) { return dib_convolve(i, *dib_builtin_kernel("sculpt "), 1, 10); }});
  tools.push_back({"median", [](PackedDib& i) { return dib_rank_filter(i, 3, 2, 50); }});
  tools.push_back({"erosion", [](PackedDib& i) { return dib_erode(i, *dib_builtin_kernel("Cross 3x3"), 1); }});
  tools.push_back({"edges", [](PackedDib& i) { return dib_edge_filter(i, kSizeSmall, 1, 10, kEdgeSobel); }});
  tools.push_back({"equalization", [](PackedDib& i) { return dib_equalize(i, kEqualizeLinear); }});
  const cv::Mat colours = scene(61, 40);
  cv::Mat grey, samples;
  cv::cvtColor(colours, grey, cv::COLOR_BGR2GRAY);
  for (const Tool& tool : tools) {
    for (const cv::Mat& levels : {colours, grey}) {
      SCOPED_TRACE(std::string(tool.name) + (levels.channels() == 1 ? ", grey" : ", colour"));
      // The same levels become the same, but for what the others lose by rounding.
      levels.convertTo(samples, CV_16U, 257);
      PackedDib deep = deep_picture(samples), plain = deep;
      plain.set_low_bits({});
      ASSERT_EQ(tool.run(deep), Result::Done);
      ASSERT_EQ(tool.run(plain), Result::Done);
      const cv::Mat upper = ipex_mat_from_dib(deep), expected = ipex_mat_from_dib(plain);
      EXPECT_LE(cv::norm(upper, expected, cv::NORM_L1), static_cast<double>(3 * upper.total()));
      // A picture that lies within one level keeps what it shows.
      levels.convertTo(samples, CV_16U, 1, 40 * 256);
      deep = deep_picture(samples);
      deep.set_level_scale({0, 4095});
      ASSERT_EQ(tool.run(deep), Result::Done);
      const bool bytes_alone = std::string("clahe") == tool.name;
      EXPECT_EQ(!deep.low_bits(), bytes_alone);
      if (bytes_alone) continue;
      EXPECT_EQ(deep.level_scale(), (LevelScale{0, 4095}));
      samples = samples_of(deep).reshape(1);
      EXPECT_GT(std::set<int>(samples.begin<ushort>(), samples.end<ushort>()).size(), 20u);
    }
  }
}

// Files of monochrome cameras would get three planes.
TEST(Filters, LeaveNoTracesOfColour) {
  cv::Mat levels;
  cv::cvtColor(scene(61, 40), levels, cv::COLOR_BGR2GRAY);
  cv::cvtColor(levels, levels, cv::COLOR_GRAY2BGR);
  levels.convertTo(levels, CV_16U, 251);
  for (const Tool& tool : kTools) {
    PackedDib image = deep_picture(levels);
    ASSERT_EQ(tool.run(image), Result::Done);
    for (const PackedDib& bytes : {image, image.low_bits()}) {
      if (!bytes) continue;
      EXPECT_TRUE(channel(bytes, 0) == channel(bytes, 1)) << tool.name;
      EXPECT_TRUE(channel(bytes, 1) == channel(bytes, 2)) << tool.name;
    }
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
  const cv::Mat from = scene(1101, 41);  // two tiles each way, the last of one row
  cv::ocl::setUseOpenCL(false);
  cv::Mat expected;
  cv::fastNlMeansDenoisingColored(from, expected, 20, 9, 5, 15);
  PackedDib image = ipex_mat_to_dib(from);
  ASSERT_EQ(ipex_nlm_denoise(image, 20, 9, 5, 15), Result::Done);
  EXPECT_EQ(cv::norm(ipex_mat_from_dib(image), expected, cv::NORM_INF), 0);
}

TEST(Filters, NonLocalMeansKeepsALoneBeadInAnyDepth) {
  cv::Mat levels(60, 80, CV_8U, cv::Scalar(8)), samples;
  cv::randu(levels.rowRange(0, 20), 6, 12);
  levels.at<uchar>(30, 40) = 156;
  levels.convertTo(samples, CV_16U, kSamplesPerLevel);
  PackedDib deep = deep_picture(samples), plain = deep;
  plain.set_low_bits({});
  for (PackedDib* const image : {&deep, &plain}) ASSERT_EQ(ipex_nlm_denoise(*image, 3, 3, 13, 7), Result::Done);
  samples_of(deep).convertTo(samples, CV_32F, 1. / kSamplesPerLevel);
  cv::extractChannel(ipex_mat_from_dib(plain), levels, 0);
  levels.convertTo(levels, CV_32F);
  EXPECT_GT(samples.at<float>(30, 40), 150);
  EXPECT_LT(cv::norm(samples, levels, cv::NORM_INF), 1);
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
    for (const int size : {1, 7, 151}) {  // the last one reaches beyond both borders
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

  // Pictures of few colours, where the library gives up: two of them, only greys, a single one.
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
