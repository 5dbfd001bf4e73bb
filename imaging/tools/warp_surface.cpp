#include "imaging/tools/warp_surface.h"

#include <mutex>
#include <opencv2/imgproc.hpp>
#include <opencv2/stitching/detail/warpers.hpp>

#include "platform/memory.h"

namespace {

// Uses a projection of OpenCV, but replaces OpenCV's loops over the pixels by loops that use all processors.
template <class Warper, bool kByArea>
class Surface : public WarpSurface, private Warper {
 public:
  explicit Surface(float scale) : Warper(scale) {}

  cv::Rect place(cv::Size size, const cv::Mat& camera, const cv::Mat& rotation) override {
    const cv::Rect r = Warper::warpRoi(size, camera, rotation);
    constexpr int kFarthest = 1 << 24;  // beyond this distance, single precision can't tell pixels apart
    const bool near = std::abs(int64_t{r.x}) < kFarthest && std::abs(int64_t{r.y}) < kFarthest;
    if (!near || r.width < 1 || r.height < 1 || r.width > kFarthest || r.height > kFarthest ||
        static_cast<uint64_t>(int64_t{r.width} * r.height) * 16 > platform::memory_available())
      throw cv::Exception(cv::Error::StsOutOfRange, "a camera looks past the panorama", "", "", 0);
    return r;
  }

  cv::Rect warp(const cv::Mat& image, const cv::Mat& camera, const cv::Mat& rotation, cv::Mat& warped,
                cv::Mat& mask) override {
    const cv::Rect r = place(image.size(), camera, rotation);
    warped.create(r.size(), image.type());
    mask.create(r.size(), CV_8U);
    constexpr int kBand = 16;
    cv::parallel_for_(cv::Range(0, (r.height + kBand - 1) / kBand), [&](const cv::Range& bands) {
      auto projector = this->projector_;
      const int first = bands.start * kBand, last = std::min(r.height, bands.end * kBand);
      cv::Mat xs(last - first, r.width, CV_32F), ys(last - first, r.width, CV_32F);
      for (int v = first; v < last; ++v) {
        float *x = xs.ptr<float>(v - first), *y = ys.ptr<float>(v - first);
        uchar* inside = mask.ptr(v);
        for (int u = 0; u < r.width; ++u) {
          projector.mapBackward(static_cast<float>(r.x + u), static_cast<float>(r.y + v), x[u], y[u]);
          inside[u] = x[u] >= -0.5f && x[u] <= static_cast<float>(image.cols) - 0.5f && y[u] >= -0.5f &&
                              y[u] <= static_cast<float>(image.rows) - 0.5f
                          ? 255
                          : 0;
        }
      }
      cv::Mat rows = warped.rowRange(first, last);
      cv::remap(image, rows, xs, ys, cv::INTER_LINEAR, cv::BORDER_REFLECT);
    });
    return r;
  }

 private:
  // Finds the bounding box of the warped image. With some projections, its outermost points always come from the border
  // of the original image, and OpenCV's function looks only there. With the others (kByArea), all pixels are looked at.
  void detectResultRoi(cv::Size size, cv::Point& top_left, cv::Point& bottom_right) override {
    if constexpr (!kByArea) return Warper::detectResultRoi(size, top_left, bottom_right);
    float least[2] = {FLT_MAX, FLT_MAX}, most[2] = {-FLT_MAX, -FLT_MAX};
    std::mutex lock;
    cv::parallel_for_(cv::Range(0, size.height), [&](const cv::Range& rows) {
      auto projector = this->projector_;
      float low[2] = {FLT_MAX, FLT_MAX}, high[2] = {-FLT_MAX, -FLT_MAX}, at[2];
      for (int y = rows.start; y < rows.end; ++y) {
        for (int x = 0; x < size.width; ++x) {
          projector.mapForward(static_cast<float>(x), static_cast<float>(y), at[0], at[1]);
          for (int i = 0; i < 2; ++i) {
            low[i] = std::min(low[i], at[i]);
            high[i] = std::max(high[i], at[i]);
          }
        }
      }
      const std::lock_guard hold(lock);
      for (int i = 0; i < 2; ++i) {
        least[i] = std::min(least[i], low[i]);
        most[i] = std::max(most[i], high[i]);
      }
    });
    top_left = cv::Point(cv::saturate_cast<int>(std::trunc(least[0])), cv::saturate_cast<int>(std::trunc(least[1])));
    bottom_right = cv::Point(cv::saturate_cast<int>(std::trunc(most[0])), cv::saturate_cast<int>(std::trunc(most[1])));
  }
};

template <class Warper, bool kByArea>
std::unique_ptr<WarpSurface> make(float scale) {
  return std::make_unique<Surface<Warper, kByArea>>(scale);
}

}  // namespace

std::unique_ptr<WarpSurface> WarpSurface::create(StitchProjection type, float scale) {
  switch (type) {
    case StitchProjection::Plane:
      return make<cv::detail::PlaneWarper, false>(scale);
    case StitchProjection::Cylindrical:
      return make<cv::detail::CylindricalWarper, false>(scale);
    case StitchProjection::Fisheye:
      return make<cv::detail::FisheyeWarper, true>(scale);
    case StitchProjection::Stereographic:
      return make<cv::detail::StereographicWarper, true>(scale);
    case StitchProjection::Mercator:
      return make<cv::detail::MercatorWarper, true>(scale);
    case StitchProjection::TransverseMercator:
      return make<cv::detail::TransverseMercatorWarper, true>(scale);
    default:
      return make<cv::detail::SphericalWarper, false>(scale);
  }
}
