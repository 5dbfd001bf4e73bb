// Measures how many panoramas of sparse specimens, of specimens with equal parts and of counting chambers are right,
// and how the time grows with the number of images.
#include <cstdio>
#include <ctime>
#include <opencv2/imgproc.hpp>

#include "imaging/bitmap/bridge.h"
#include "imaging/tools/stitch.h"

namespace {

constexpr int kWidth = 640, kHeight = 480, kStepX = 480, kStepY = 360, kJitter = 4;

enum class Kind { Stain, Glow, Cells, Fibres, SmallChips, Chips, LargeChips, Chamber };

// Returns a picture of a specimen, with `objects` objects on average in each field of view.
cv::Mat specimen(Kind kind, int objects, cv::Size size, cv::RNG& random) {
  const bool dark = kind == Kind::Glow || kind == Kind::Fibres;
  cv::Mat scene(size, CV_8UC3, cv::Scalar::all(dark ? 15 : 224));
  if (kind >= Kind::SmallChips && kind <= Kind::LargeChips) {
    const cv::Size sizes[] = {{120, 90}, {330, 260}, {570, 410}};
    cv::Mat chip(sizes[static_cast<int>(kind) - static_cast<int>(Kind::SmallChips)], CV_8UC3, cv::Scalar::all(90));
    for (int i = 0; i < chip.size().area() / 700; ++i)
      cv::rectangle(
          chip,
          {random.uniform(0, chip.cols), random.uniform(0, chip.rows), random.uniform(3, 40), random.uniform(3, 30)},
          cv::Scalar::all(random.uniform(50, 205)), cv::FILLED);
    scene = cv::repeat(chip, size.height / chip.rows + 1, size.width / chip.cols + 1)(cv::Rect({}, size)).clone();
  }
  for (int i = 0; kind == Kind::Chamber && i < size.width / 85; ++i)
    for (const int gap : {-12, 0, 12}) {
      if (i % 4 > 0 && gap != 0) continue;  // each fourth line is triple
      const int at = 90 + 85 * i + gap;
      cv::line(scene, {at, 0}, {at, size.height}, cv::Scalar::all(130), 3);
      cv::line(scene, {0, at}, {size.width, at}, cv::Scalar::all(130), 3);
    }
  for (int i = 0; i < objects * size.area() / (kWidth * kHeight); ++i) {
    const cv::Point at(random.uniform(0, size.width), random.uniform(0, size.height));
    const cv::Size axes(random.uniform(4, 13), random.uniform(4, 13));
    const double level = random.uniform(60., dark ? 240. : 190.), turn = random.uniform(0., 180.);
    const cv::Scalar colour = dark ? cv::Scalar(level / 5, level, level / 3) : cv::Scalar(level, level * 0.8, level);
    if (kind == Kind::Fibres) {
      cv::line(scene, at, at + cv::Point(random.uniform(-150, 150), random.uniform(-150, 150)), colour, 2, cv::LINE_AA);
      continue;
    }
    cv::ellipse(scene, at, axes, turn, 0, 360, colour, cv::FILLED, cv::LINE_AA);
    if (kind == Kind::Cells) cv::ellipse(scene, at, axes / 3, turn, 0, 360, {120, 40, 90}, cv::FILLED, cv::LINE_AA);
  }
  cv::GaussianBlur(scene, scene, {}, 1);
  return scene;
}

struct Outcome {
  bool joined, wrong;
  double seconds;  // seconds of processor time
};

// Stitches the images of a scanned specimen. The last `empty` images show nothing.
Outcome stitch(Kind kind, int objects, int across, int down, int empty = 0) {
  cv::RNG random(static_cast<uint64_t>(100 * static_cast<int>(kind) + objects + down));
  const cv::Size whole(kStepX * (across - 1) + kWidth, kStepY * (down - 1) + kHeight);
  const cv::Mat scene = specimen(kind, objects, whole + cv::Size(kJitter, kJitter), random);
  std::vector<PackedDib> fields;
  for (int i = 0; i < across * down; ++i) {
    const cv::Point at(i % across * kStepX + random.uniform(0, kJitter),
                       i / across * kStepY + random.uniform(0, kJitter));
    cv::Mat field = scene(cv::Rect(at, cv::Size(kWidth, kHeight))).clone(), noise(field.size(), CV_16SC3);
    if (i >= across * down - empty) field = scene.at<cv::Vec3b>(0, 0);
    random.fill(noise, cv::RNG::NORMAL, 0, 4);
    cv::add(field, noise, field, cv::noArray(), CV_8U);
    fields.push_back(ipex_mat_to_dib(field));
  }
  const std::atomic<bool> go_on{false};
  const std::clock_t start = std::clock();
  const Panorama panorama = ipex_stitch(
      fields, {}, [](int) {}, go_on);
  const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  const bool joined = panorama.image && std::ssize(panorama.left_out) == empty;
  return {joined,
          joined && std::abs(panorama.image.width() - whole.width) + std::abs(panorama.image.height() - whole.height) >
                        4 * kJitter,
          seconds};
}

}  // namespace

int main() {
  int all = 0, failed = 0, wrong = 0;
  for (const Kind kind : {Kind::Stain, Kind::Glow, Kind::Cells, Kind::Fibres})
    for (const int objects : {10, 20, 40}) {
      const Outcome outcome = stitch(kind, objects, 4, 1 + all % 2);
      ++all;
      failed += !outcome.joined || outcome.wrong;
      wrong += outcome.wrong;
    }
  printf("%d panoramas of 10 to 40 objects in a field, %d wrong without a word\n", all, wrong);
  printf("ratio: stitch sparse wrong/all = %.3f\n", 1. * failed / all);
  int of_chips = 0, wrong_chips = 0, open = 0;
  for (const Kind kind : {Kind::SmallChips, Kind::Chips, Kind::LargeChips})
    for (const int specks : {0, 10, 40}) {
      const Outcome outcome = stitch(kind, specks, 4, 2);
      ++of_chips;
      wrong_chips += outcome.wrong;
      open += !outcome.joined;
    }
  printf("%d panoramas of equal chips with 0 to 40 specks in a field, %d not joined\n", of_chips, open);
  printf("ratio: stitch equal parts wrong/all = %.3f\n", 1. * wrong_chips / of_chips);
  int of_chambers = 0, wrong_chambers = 0;
  for (const int cells : {10, 40, 150}) {
    ++of_chambers;
    wrong_chambers += stitch(Kind::Chamber, cells, 4, 1).wrong;
  }
  printf("ratio: stitch counting chambers wrong/all = %.3f\n", 1. * wrong_chambers / of_chambers);
  const double few = stitch(Kind::Stain, 150, 3, 3).seconds, many = stitch(Kind::Stain, 150, 5, 5).seconds;
  printf("ratio: stitch an image of 25/of 9 = %.2f\n", many / 25 / (few / 9));
  printf("ratio: stitch with an empty image/without = %.2f\n", stitch(Kind::Stain, 150, 5, 5, 1).seconds / many);
}
