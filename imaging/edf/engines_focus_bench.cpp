// Measures how well focus stacking does with the usual kinds of stacks. The objects are computed, so their sharp
// picture is known. A simulated camera focuses on them plane by plane, while its picture drifts, grows or turns. Prints
// the shares of wrong results, and the time that alignment takes.
#include <cstdio>
#include <numbers>
#include <opencv2/imgproc.hpp>

#include "imaging/bitmap/bridge.h"
#include "imaging/edf/align.h"
#include "imaging/edf/edf.h"
#include "imaging/tools/wide_blur.h"
#include "platform/parallel.h"
#include "platform/testing/timing.h"

namespace {

// A picture has kWidth x kHeight pixels. The scene also covers a margin of kMargin such pixels on each side. It is
// finer than the picture: one pixel of the picture covers kFine x kFine pixels of the scene.
constexpr int kWidth = 640, kHeight = 480, kMargin = 64, kFine = 2;
const cv::Size kScene((kWidth + 2 * kMargin) * kFine, (kHeight + 2 * kMargin) * kFine);

struct Scene {
  std::vector<cv::Mat1f> blurred;  // copies of the scene's picture, each blurred 1.6 times as much as the one before
  cv::Mat1f depth;                 // depth of each pixel, from 0 to 1
};
// Sigma of the weakest blur, in pixels of the picture, and the factor from one blur to the next.
constexpr double kSharpest = 0.6, kStep = 1.6;

cv::Mat1f noise(uint64_t seed, double blur) {
  cv::RNG random(seed);
  cv::Mat1f plane(kScene);
  random.fill(plane, cv::RNG::NORMAL, 0, 1);
  wide_blur(plane, 0, blur * kFine);
  cv::Scalar mean, deviation;
  cv::meanStdDev(plane, mean, deviation);
  return plane / deviation[0];
}

Scene blur(const cv::Mat1f& picture, const cv::Mat1f& depth) {
  Scene scene{{}, depth};
  double before = 0;
  for (double sigma = kSharpest; sigma < 24; sigma *= kStep) {
    cv::Mat1f next = scene.blurred.empty() ? picture.clone() : scene.blurred.back().clone();
    wide_blur(next, 0, kFine * std::sqrt(sigma * sigma - before * before));
    scene.blurred.push_back(next);
    before = sigma;
  }
  return scene;
}

Scene pollen() {
  cv::Mat1f picture = 190 + 3 * noise(1, 60), depth(kScene, 1.f);
  const cv::Mat1f bumps = noise(2, 2.5), spots = noise(3, 1);
  const double radius = 190 * kFine;
  for (int y = 0; y < kScene.height; ++y)
    for (int x = 0; x < kScene.width; ++x) {
      const double r = std::hypot(x - kScene.width / 2, y - kScene.height / 2) / radius;
      if (r >= 1) continue;
      const double up = std::sqrt(1 - r * r);
      depth(y, x) = static_cast<float>(1 - up);
      picture(y, x) = static_cast<float>(60 + 70 * up + 16 * bumps(y, x) + 10 * spots(y, x));
    }
  return blur(picture, depth);
}

Scene hairs() {
  cv::Mat1f picture = 150 + 9 * noise(4, 1.5) + 12 * noise(5, 6), depth(kScene, 1.f);
  cv::RNG random(6);
  for (int i = 0; i < 40; ++i) {
    const cv::Point from(random.uniform(0, kScene.width), 0), to(random.uniform(0, kScene.width), kScene.height);
    const double height = random.uniform(0., 0.9), value = random.uniform(20, 100);
    cv::line(depth, from, to, height, 9 * kFine);
    cv::line(picture, from, to, value, 4 * kFine);
  }
  return blur(picture, depth);
}

cv::Mat1f slope() {
  cv::Mat1f depth(kScene);
  for (int y = 0; y < kScene.height; ++y)
    for (int x = 0; x < kScene.width; ++x)
      depth(y, x) = std::clamp(static_cast<float>(x - kMargin * kFine) / (kWidth * kFine), 0.f, 1.f);
  return depth;
}

Scene texture() {
  return blur(120 + 12 * noise(7, 1) + 16 * noise(8, 3), slope());
}

Scene grains() {
  cv::Mat1f picture(kScene, 12.f), depth(kScene, 1.f);
  cv::RNG random(9);
  for (int i = 0; i < 350; ++i) {
    const cv::Point at(random.uniform(0, kScene.width), random.uniform(0, kScene.height));
    const int size = random.uniform(2, 9) * kFine;
    cv::circle(depth, at, 2 * size, random.uniform(0., 1.), cv::FILLED);
    cv::circle(picture, at, size, random.uniform(70, 230), cv::FILLED);
  }
  return blur(picture, depth);
}

// Returns a smooth surface with weak scratches and pits.
Scene metal() {
  return blur(130 + 20 * noise(10, 80) + 2 * noise(11, 1.2) + 1.5 * noise(12, 4), slope());
}

// Returns a coin on a plain ground.
Scene coin(double radius, float ground, float metal) {
  cv::Mat1f picture(kScene, ground), depth(kScene, 0.5f);
  const cv::Mat1f relief = metal * (1 + 0.05 * noise(13, 1.5) + 0.05 * noise(14, 5));
  cv::Mat1b inside(kScene, uint8_t{0});
  cv::circle(inside, {kScene.width / 2, kScene.height / 2}, static_cast<int>(radius * kFine), 1, cv::FILLED);
  relief.copyTo(picture, inside);
  return blur(picture, depth);
}

struct Stack {
  const char* name;
  int planes = 10;
  double drift = 0, growth = 0, turn = 0;  // change from plane to plane, in pixels, percent and degrees
  double noise = 2, step = 1;              // step is the number of depths of field between two planes
  bool gamma_encoded = false;              // whether the camera gamma-encodes its images for screens
};

// Returns the matrix that converts a position in the picture of plane i to the position at which the picture of plane 0
// shows the same point of the scene.
cv::Matx33d view(const Stack& stack, int i) {
  const double scale = std::pow(1 + stack.growth / 100, i), angle = stack.turn * i * std::numbers::pi / 180;
  const double a = scale * std::cos(angle), b = scale * std::sin(angle), x = kWidth / 2., y = kHeight / 2.;
  return {a, -b, x - a * x + b * y + 0.8 * stack.drift * i, b, a, y - b * x - a * y - 0.6 * stack.drift * i, 0, 0, 1};
}

// Returns the part of `picture` that the camera sees, at the camera's resolution. `picture` has the size kScene.
cv::Mat1f look(const cv::Mat1f& picture, const cv::Matx33d& view) {
  const cv::Matx33d fine(kFine, 0, kMargin * kFine, 0, kFine, kMargin * kFine, 0, 0, 1);
  cv::Mat1f out;
  cv::warpPerspective(picture, out, fine * view, {kWidth, kHeight}, cv::INTER_CUBIC | cv::WARP_INVERSE_MAP);
  return out;
}

// Returns what the camera sees of a scene when it focuses at the depth `at`, from 0 to 1. The whole scene is `depths`
// times as deep as the camera's depth of field.
cv::Mat1f look(const Scene& scene, const cv::Matx33d& view, double at, double depths) {
  constexpr int kSteps = 1000;
  float levels[kSteps + 1];  // for each distance from the focus, a fractional index into scene.blurred
  for (int i = 0; i <= kSteps; ++i) {
    const double blur = std::hypot(kSharpest, depths / 2 * i / kSteps);
    levels[i] =
        static_cast<float>(std::min(std::log(blur / kSharpest) / std::log(kStep), scene.blurred.size() - 1.001));
  }
  cv::Mat1f picture(kScene);
  for (int y = 0; y < kScene.height; ++y)
    for (int x = 0; x < kScene.width; ++x) {
      const float level = levels[static_cast<int>(std::abs(scene.depth(y, x) - at) * kSteps)];
      const auto k = static_cast<size_t>(level);
      const float share = level - static_cast<float>(k);
      picture(y, x) = scene.blurred[k](y, x) * (1 - share) + scene.blurred[k + 1](y, x) * share;
    }
  return look(picture, view);
}

PackedDib photograph(const cv::Mat1f& seen, double noise, uint64_t seed) {
  PackedDib image = PackedDib::create(kWidth, kHeight, 24);
  const DibEdit edit = image.edit();
  cv::Mat out(kHeight, kWidth, CV_8UC3, edit.rows, edit.stride);
  cv::Mat3f grain(seen.size()), colour;
  cv::RNG(seed).fill(grain, cv::RNG::NORMAL, 0, noise);
  cv::merge(std::vector<cv::Mat>{seen * 0.9, seen, seen * 0.95}, colour);
  cv::Mat(colour + grain).convertTo(out, CV_8U);
  return image;
}

cv::Mat1f details(const cv::Mat1f& picture) {
  cv::Mat1f fine, coarse;
  cv::GaussianBlur(picture, fine, {}, 0.7);
  cv::GaussianBlur(picture, coarse, {}, 4);
  return fine - coarse;
}

// Returns how well the details of a result agree with those of the sharp picture, up to 1. Details that are doubled, or
// half a pixel off, agree only a little.
double likeness(const PackedDib& result, const cv::Mat1f& truth) {
  if (!result) return 0;
  cv::Mat grey;
  cv::cvtColor(ipex_mat_over(result.view()), grey, cv::COLOR_BGR2GRAY);
  const cv::Rect inner(kWidth / 12, kHeight / 12, kWidth * 5 / 6, kHeight * 5 / 6);
  const cv::Mat1f a = details(cv::Mat1f(grey))(inner).clone(), b = details(truth)(inner).clone();
  return a.dot(b) / std::sqrt(a.dot(a) * b.dot(b) + 1e-9);
}

using Make = Scene();
constexpr std::pair<const char*, Make*> kObjects[] = {
    {"pollen", pollen}, {"hairs", hairs}, {"texture", texture}, {"grains", grains}, {"metal", metal}};

struct Series {
  std::vector<PackedDib> images;
  cv::Mat1f truth;  // the picture as the last image would show it if all of it were sharp
};

Series photograph(const Scene& scene, const Stack& stack) {
  Series series{std::vector<PackedDib>(static_cast<size_t>(stack.planes)),
                look(scene.blurred[0], view(stack, stack.planes - 1))};
  platform::for_rows(stack.planes, [&](int first, int last) {
    for (int i = first; i < last; ++i) {
      const double depths = stack.step * (stack.planes - 1), at = i / (stack.planes - 1.);
      cv::Mat1f seen = look(scene, view(stack, i), at, depths);
      if (stack.gamma_encoded) {
        cv::pow(seen / 255, 1 / 2.2, seen);
        seen *= 255;
      }
      series.images[static_cast<size_t>(i)] = photograph(seen, stack.noise, static_cast<uint64_t>(i + 1));
    }
  });
  return series;
}

EdfResult fuse(const Series& series, const EdfCommand& command) {
  EdfImages source(series.images);
  std::atomic<int> percent{0};
  return edf_run(command, source, percent, std::atomic<bool>(false));
}

struct Errors {
  double apart = 0, lengths = 0;  // `apart` is in pixels, `lengths` in percent
};

// Returns the largest errors of the places that alignment finds: how far apart two images show the same thing, and how
// wrong lengths are.
Errors align(const Series& series, const Stack& stack) {
  const EdfGeometry geometry(kWidth, kHeight);
  EdfAligner aligner(geometry, stack.turn == 0 ? 0 : 100, [] {});
  for (const PackedDib& image : series.images) aligner.survey(image);
  for (const PackedDib& image : series.images) aligner.add(EdfFrame(geometry, image));
  Errors most;
  for (int i = 0; const EdfPlace& p : aligner.places(series.images.size() - 1)) {
    const cv::Matx33d found(p.xx, p.xy, p.x0, p.yx, p.yy, p.y0, 0, 0, 1);
    const cv::Matx33d right = view(stack, i++).inv() * view(stack, stack.planes - 1);
    for (const int x : {0, kWidth})
      for (const int y : {0, kHeight})
        most.apart = std::max(most.apart, cv::norm((found - right) * cv::Vec3d(x, y, 1)));
    const double scale = std::sqrt(cv::determinant(found) / cv::determinant(right));
    most.lengths = std::max(most.lengths, 100 * std::abs(scale - 1));
  }
  return most;
}

}  // namespace

int main() {
  const Stack moved[] = {
      {.name = "slow drift", .planes = 20, .drift = 0.3, .step = 0.5},
      {.name = "drift and growth", .drift = 2, .growth = 0.3, .noise = 12},
      {.name = "turn", .turn = 0.1},
      {.name = "slow drift, far planes", .drift = 0.3, .step = 3},
  };
  const Stack still[] = {{.name = "close planes"}, {.name = "far planes", .step = 3}};
  int wrong = 0, incomplete = 0;
  double unlike = 0, aligned = 0, blurred = 0;
  for (const auto& [name, make] : kObjects) {
    const Scene scene = make();
    for (const Stack& stack : moved) {
      const Series series = photograph(scene, stack);
      Errors errors;
      aligned += best_ms(3, [&] { errors = align(series, stack); });
      blurred += best_ms(3, [&] {
        for (const PackedDib& image : series.images) {
          cv::Mat out;
          cv::GaussianBlur(ipex_mat_over(image.view()), out, {}, 5);
        }
      });
      const auto [apart, lengths] = errors;
      printf("%s, %s: %.2f pixels apart, lengths %.2f %% wrong\n", name, stack.name, apart, lengths);
      wrong += apart > 1 || lengths > 0.2;
    }
    for (const Stack& stack : still) {
      const Series series = photograph(scene, stack);
      const EdfResult frequency = fuse(series, {EdfMethod::Frequency});
      const double alike = likeness(fuse(series, {}).image, series.truth);
      printf("%s, %s: likeness %.2f; by frequency %.2f, %zu left out\n", name, stack.name, alike,
             likeness(frequency.image, series.truth), frequency.left_out.size());
      incomplete += frequency.code != kEdfDone || !frequency.left_out.empty();
      unlike = std::max(unlike, 1 - alike);
    }
  }
  const Stack one_object{.name = "still", .planes = 15, .gamma_encoded = true};
  int resized = 0;
  for (const double radius : {60, 90, 130, 200})
    for (const auto& [ground, metal] : {std::pair(180.f, 30.f), {6.f, 110.f}}) {
      const double lengths = align(photograph(coin(radius, ground, metal), one_object), one_object).lengths;
      printf("coin of %.0f pixels, still: lengths %.2f %% wrong\n", radius, lengths);
      resized += lengths > 0.2;
    }
  printf("ratio: focus moved wrong/all = %.2f\n", wrong / 20.);
  printf("ratio: focus one object still wrong/all = %.2f\n", resized / 8.);
  printf("ratio: focus align/blur = %.2f\n", aligned / blurred);
  printf("ratio: focus frequency incomplete/all = %.2f\n", incomplete / 10.);
  printf("ratio: focus sharpest unlike = %.2f\n", unlike);
}
