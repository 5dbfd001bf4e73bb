// The functions of isp.h that work without an open camera: they convert raw frames and pictures, and measure sharpness.
#include <algorithm>
#include <array>

#include "camlib/isp/context.h"

namespace {

// Tables that turn YUV into RGB by ITU-R BT.601, where black has the luma 16 and white 235.
struct YuvTables {
  std::array<int32_t, 256> luma{}, red{}, green_u{}, green_v{}, blue{};
};
constexpr YuvTables kYuv = [] {
  YuvTables t;
  for (int i = 0; i < 256; ++i) {
    const size_t k = static_cast<size_t>(i);
    const float y = static_cast<float>(i - 16), c = static_cast<float>(i - 128);
    t.luma[k] = static_cast<int32_t>(y * 1.164f);
    t.red[k] = static_cast<int32_t>(c * 1.596f);
    t.green_u[k] = static_cast<int32_t>(c * 0.391f);
    t.green_v[k] = static_cast<int32_t>(c * 0.813f);
    t.blue[k] = static_cast<int32_t>(c * 2.018f);
  }
  return t;
}();

struct LumaTables {
  std::array<double, 256> red{}, green{}, blue{};
};
constexpr LumaTables kLuma = [] {
  LumaTables t;
  for (int i = 0; i < 256; ++i) {
    t.red[static_cast<size_t>(i)] = i * 0.299;
    t.green[static_cast<size_t>(i)] = i * 0.587;
    t.blue[static_cast<size_t>(i)] = i * 0.114;
  }
  return t;
}();

}  // namespace

void yuv422_to_bgr24(const uint8_t* from, uint8_t* to, int width, int height) {
  const size_t pairs = static_cast<size_t>(width) * static_cast<size_t>(height) / 2;
  for (size_t i = 0; i < pairs; ++i, from += 4) {
    const uint8_t u = from[1], v = from[3];
    for (int k : {0, 2}) {
      const int32_t y = kYuv.luma[from[k]];
      const auto limit = [](int32_t c) { return static_cast<uint8_t>(std::clamp(c, 0, 255)); };
      *to++ = limit(y + kYuv.blue[u]);
      *to++ = limit(y - kYuv.green_u[u] - kYuv.green_v[v]);
      *to++ = limit(y + kYuv.red[v]);
    }
  }
}

// Packed 4:2:2 is converted directly. All other frames go through a pipeline without any settings.
bool debayer(uint32_t fourcc, int width, int height, const void* raw, uint8_t* picture, int depth) {
  if (!raw || !picture || width <= 0 || height <= 0) return false;
  if (fourcc == make_fourcc('Y', 'U', 'Y', '2') || fourcc == make_fourcc('Y', 'U', 'Y', 'V')) {
    yuv422_to_bgr24(static_cast<const uint8_t*>(raw), picture, width, height);
    return true;
  }
  const bool grey = fourcc == make_fourcc('Y', 'Y', 'Y', 'Y');
  if (depth > 16 || depth < (grey ? 1 : 8)) return false;
  int phase = 0;
  for (int i = 1; i < 4; ++i) phase = fourcc == bayer_fourcc(i) ? i : phase;
  IspParams p;
  p.width = width;
  p.height = height;
  p.color = !grey;
  p.wide = depth > 8;
  p.raw_depth = static_cast<uint8_t>(std::max(depth, 8));
  const IspPipelinePtr pipeline = isp_create(p, nullptr);
  if (!pipeline) return false;
  isp_use_threads(pipeline.get(), platform::processor_count());
  const size_t samples = static_cast<size_t>(width) * static_cast<size_t>(height);
  return isp_process_still(pipeline.get(), {{static_cast<const uint8_t*>(raw), samples * (p.wide ? 2 : 1)}, {}},
                           {picture, isp_row_bytes(p.format, width) * static_cast<size_t>(height)},
                           {width, height, width, height, phase});
}

double calc_clarity_factor(const void* picture, int bits, int width, int height) {
  if (!picture || width < 5 || height < 5 || (bits != 8 && bits != 24 && bits != 32)) return 0;
  const int w = width / 5, h = height / 5, left = (width - w) / 2, first = (height - h) / 2;
  const size_t pixel = static_cast<size_t>(bits) / 8, pitch = (pixel * static_cast<size_t>(width) + 3) / 4 * 4;
  const auto luma = [&](int x, int y) -> int {
    const uint8_t* p =
        static_cast<const uint8_t*>(picture) + pitch * static_cast<size_t>(y) + pixel * static_cast<size_t>(x);
    return bits == 8 ? p[0] : static_cast<int>(kLuma.green[p[1]] + kLuma.red[p[2]] + kLuma.blue[p[0]]);
  };
  const auto sum = [&](auto&& f) {
    double all = 0;
    for (int y = first; y < first + h; ++y) {
      for (int x = left; x < left + w; ++x) all += f(luma(x, y));
    }
    return all / w / h;
  };
  const double mean = sum([](int l) { return static_cast<double>(l); });
  return sum([&](int l) { return (l - mean) * (l - mean); });
}
