// Measures how long the pipeline takes for 20 megapixels on eight threads. For comparison it also measures a plain copy
// of the picture on as many threads, and OpenCV's own demosaicing. An argument chooses the row loops of another
// instruction set, such as AVX2.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>
#include <random>
#include <string>
#include <vector>

#include "camlib/isp/context.h"
#include "camlib/isp/rows.h"
#include "platform/memory.h"
#include "platform/parallel.h"

namespace {

constexpr int kWidth = 5472, kHeight = 3648, kThreads = 8;

// The contenders take turns, so that a busy moment of the machine slows all of them down.
struct Contender {
  const char* name;
  std::function<void()> run;
  double best = 1e9;
};
void race(std::vector<Contender>& all, int rounds) {
  for (Contender& c : all) c.run();  // the first run isn't measured, since it also makes tables and gets memory
  for (int i = 0; i < rounds; ++i) {
    for (Contender& c : all) {
      for (int k = 0; k < 3; ++k) {
        const auto start = std::chrono::steady_clock::now();
        c.run();
        c.best = std::min(c.best,
                          std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
      }
    }
  }
  for (const Contender& c : all) printf("%-28s %8.2f ms\n", c.name, c.best);
}

IspPipelinePtr pipeline(int method, bool usual) {
  IspParams params;
  params.width = kWidth;
  params.height = kHeight;
  IspPipelinePtr p = isp_create(params, nullptr);
  isp_use_threads(p.get(), kThreads);
  isp_put_demosaic_method(p.get(), IspMethod{method}, IspMethod{method});
  isp_put_bayer_phase(p.get(), 1);
  if (usual) {
    isp_put_temp_tint(p.get(), 5000, 1100);
    isp_put_color_matrix(p.get(), {1.6, -0.4, -0.2, -0.3, 1.5, -0.2, 0.1, -0.7, 1.6}, true);
    isp_put_contrast_gamma(p.get(), 10, 80);
  }
  return p;
}

}  // namespace

int main(int argc, char** argv) {
  for (const RowSet* set : row_sets()) {
    if (argc > 1 && std::string(argv[1]) == set->name) use_row_set(*set);
  }
  printf("%s\n", row_set().name);
  const size_t samples = size_t{kWidth} * kHeight, bytes = isp_row_bytes(IspFormat::Rgb24, kWidth) * kHeight;
  const platform::BigBlock raw = platform::big_block(samples), picture = platform::big_block(bytes),
                           copy = platform::big_block(bytes);
  std::mt19937 random(1);
  for (int y = 0; y < kHeight; ++y) {  // the scene is a chessboard with soft shades and some noise
    for (int x = 0; x < kWidth; ++x) {
      const double v = 120 + 60 * std::sin(x * 0.01) * std::cos(y * 0.013) + (x / 64 + y / 64) % 2 * 40;
      raw[static_cast<size_t>(y) * kWidth + static_cast<size_t>(x)] = static_cast<uint8_t>(v + random() % 8);
    }
  }
  memset(picture.get(), 0, bytes);

  cv::setNumThreads(kThreads);
  const cv::Mat bayer(kHeight, kWidth, CV_8UC1, raw.get());
  cv::Mat out(kHeight, kWidth, CV_8UC3, picture.get());
  const auto opencv = [&](int code) { return [&, code] { cv::demosaicing(bayer, out, code); }; };
  const auto ours = [&](IspPipeline* p) {
    return [&, p] {
      if (!isp_process_frame(p, {{raw.get(), samples}, {}}, {picture.get(), bytes})) abort();
    };
  };
  platform::Workers workers(kThreads);
  const auto plain_copy = [&] {
    workers.run([&] {
      constexpr size_t piece = 1 << 20;
      platform::for_rows(static_cast<int>((bytes + piece - 1) / piece), [&](int first, int last) {
        const size_t begin = static_cast<size_t>(first) * piece;
        memcpy(copy.get() + begin, picture.get() + begin, std::min(bytes, static_cast<size_t>(last) * piece) - begin);
      });
    });
  };

  const IspPipelinePtr bilinear = pipeline(0, false), usual = pipeline(0, true), vng = pipeline(1, false),
                       ahd = pipeline(3, false);
  std::vector<Contender> fast{{"plain copy", plain_copy},
                              {"OpenCV bilinear", opencv(cv::COLOR_BayerRG2BGR)},
                              {"bilinear", ours(bilinear.get())},
                              {"usual", ours(usual.get())}};
  std::vector<Contender> slow{
      {"OpenCV VNG", opencv(cv::COLOR_BayerRG2BGR_VNG)}, {"VNG", ours(vng.get())}, {"AHD", ours(ahd.get())}};
  race(fast, 40);
  race(slow, 5);
  printf("ratio: isp usual/copy = %.3f\n", fast[3].best / fast[0].best);
  printf("ratio: isp usual/opencv = %.3f\n", fast[3].best / fast[1].best);
  printf("ratio: isp bilinear/opencv = %.3f\n", fast[2].best / fast[1].best);
  printf("ratio: isp vng/opencv = %.3f\n", slow[1].best / slow[0].best);
  printf("ratio: isp ahd/copy = %.3f\n", slow[2].best / fast[0].best);
}
