// Measures how often frames with stars are aligned wrongly or not at all, and how often planets are taken for stars.
// The frames are computed, so their true motion is known.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <functional>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "imaging/bitmap/bridge.h"
#include "imaging/livestack/film_aligner.h"

using namespace livestack;

namespace {

const cv::Size kSize{640, 480};

cv::Matx33d turn_and_shift(double degrees, cv::Point2d by) {
  const cv::Matx23d m = cv::getRotationMatrix2D({320, 240}, degrees, 1);
  return {m(0, 0), m(0, 1), m(0, 2) + by.x, m(1, 0), m(1, 1), m(1, 2) + by.y, 0, 0, 1};
}

// Returns the error of a motion that was found: the mean distance in pixels by which it misses the true places of the
// picture's corners and middle.
double error_of(const cv::Matx33d& found, const cv::Matx33d& truth) {
  const auto right = static_cast<float>(kSize.width), low = static_cast<float>(kSize.height);
  const std::vector<cv::Point2f> places{{0, 0}, {right, 0}, {0, low}, {right, low}, {right / 2, low / 2}};
  std::vector<cv::Point2f> there;
  cv::perspectiveTransform(places, there, found * truth);
  double sum = 0;
  for (size_t i = 0; i < places.size(); ++i) sum += cv::norm(there[i] - places[i]);
  return sum / static_cast<double>(places.size());
}

cv::Mat picture_of(const cv::Mat1f& light, uint64_t seed, double noise) {
  cv::Mat1f grain(light.size());
  cv::RNG(seed).fill(grain, cv::RNG::NORMAL, 15, noise);
  cv::Mat picture;
  cv::cvtColor(cv::Mat1b(light + grain), picture, cv::COLOR_GRAY2RGB);
  return picture;
}

// A field of stars, with more faint stars than bright ones.
struct Sky {
  uint64_t seed;
  int stars;
  double nebula = 0, filament = 4;  // brightness of the nebula, and sigma of its filaments in pixels
  bool colour = false;              // whether the camera has colours

  struct Star {
    cv::Point2d at;
    double peak;
  };
  // Returns the stars in the first frame. They lie beside the nebula.
  std::vector<Star> all() const {
    cv::RNG chance(seed * 7919);
    std::vector<Star> result;
    while (result.size() < static_cast<size_t>(stars)) {
      const double x = chance.uniform(30., 610.), y = chance.uniform(30., 450.);
      const double peak = std::min(300., 20 / chance.uniform(0.05, 1.));
      if (nebula == 0 || std::hypot((x - 290) / 154, (y - 240) / 116) > 1) result.push_back({{x, y}, peak});
    }
    return result;
  }

  // `clear` is the share of the light that comes through the haze. If clouded is set, only the three brightest stars
  // can be seen.
  cv::Mat frame(const cv::Matx33d& motion, uint64_t number, double clear = 1, bool clouded = false) const {
    cv::Mat1f light(kSize, 0.f);
    if (nebula > 0) {
      cv::Mat1f filaments(kSize);
      cv::RNG(seed).fill(filaments, cv::RNG::NORMAL, 1, 1.25 * filament);
      cv::GaussianBlur(filaments, filaments, {}, filament);
      for (int y = 0; y < kSize.height; ++y) {
        for (int x = 0; x < kSize.width; ++x) {
          const double away = std::pow((x - 290) / 77., 2) + std::pow((y - 240) / 58., 2);
          light(y, x) = static_cast<float>(nebula * std::exp(-away / 2)) * std::max(0.f, filaments(y, x));
        }
      }
      cv::warpPerspective(light, light, motion, kSize, cv::INTER_CUBIC);
    }
    std::vector<Star> shown = all();
    if (clouded) {
      std::ranges::sort(shown, std::greater(), &Star::peak);
      shown.resize(3);
    }
    for (const Star& star : shown) {
      const cv::Vec3d at = motion * cv::Vec3d(star.at.x, star.at.y, 1);
      const cv::Rect around = cv::Rect(cvRound(at[0]) - 7, cvRound(at[1]) - 7, 15, 15) & cv::Rect({}, kSize);
      for (int y = around.y; y < around.br().y; ++y) {
        for (int x = around.x; x < around.br().x; ++x)
          light(y, x) +=
              static_cast<float>(star.peak * std::exp(-(std::pow(x - at[0], 2) + std::pow(y - at[1], 2)) / 4.5));
      }
    }
    cv::Mat picture = picture_of(light * clear, seed * 1000 + number, 4);
    if (colour) picture += cv::Scalar(0, 2, 1);
    return picture;
  }
};

// Prints the share of frames that can't be laid over a clear frame after haze has taken light away.
void haze() {
  int wrong = 0, all = 0;
  for (const int stars : {12, 25, 40}) {
    for (uint64_t seed = 1; seed <= 10; ++seed, ++all) {
      const Sky sky{seed, stars};
      const double far = static_cast<double>(seed);
      const cv::Matx33d motion = turn_and_shift(seed % 5 ? far : 180, {6 * far, -4 * far});
      const auto first = stars_of(sky.frame(cv::Matx33d::eye(), 0)), frame = stars_of(sky.frame(motion, 1, 0.25));
      const bool enough = std::min(first.size(), frame.size()) >= kLeastStars;
      const auto found = enough ? match_stars(frame, first, kSize) : std::nullopt;
      wrong += !found || error_of(*found, motion) > 1;
    }
  }
  std::printf("ratio: stars hazy frames refused/all = %.2f\n", static_cast<double>(wrong) / all);
}

// How far the sky has turned in a frame of a film, in degrees, and whether clouds hide most stars.
struct Pose {
  double turn;
  bool clouded = false;
};

// Returns how many frames of a film are aligned wrongly. An aligned frame is wrong if the places of the stars are
// darker in it than in a copy that is aligned by the known motion. A frame that can't be aligned is wrong unless it is
// clouded.
int wrong_frames(const Sky& sky, const std::vector<Pose>& poses) {
  std::vector<PackedDib> frames{ipex_mat_to_dib(sky.frame(cv::Matx33d::eye(), 0))};
  const auto motion = [](const Pose& pose) { return turn_and_shift(pose.turn, {10 * pose.turn, -5 * pose.turn}); };
  for (const Pose& pose : poses)
    frames.push_back(ipex_mat_to_dib(sky.frame(motion(pose), frames.size(), 1, pose.clouded)));
  const auto light = [&](const PackedDib& frame) {
    cv::Mat grey;
    cv::Mat1f fine, coarse;
    cv::cvtColor(ipex_mat_over(frame.view()), grey, cv::COLOR_RGB2GRAY);
    grey.convertTo(grey, CV_32F);
    cv::blur(grey, fine, {3, 3});
    cv::blur(grey, coarse, {15, 15});
    double sum = 0;
    for (const Sky::Star& star : sky.all()) sum += fine(star.at) - coarse(star.at);
    return sum;
  };
  const FilmAligner aligner(frames[0], frames[1]);
  int wrong = 0;
  for (size_t i = 0; i < poses.size(); ++i) {
    std::vector<uint8_t> coverage;
    const PackedDib truly = moved_by(frames[i + 1], cv::Mat(motion(poses[i]).inv()), coverage);
    const bool aligned = aligner.align(frames[i + 1], coverage) == Result::Done;
    wrong += aligned ? light(frames[i + 1]) < 0.9 * light(truly) : !poses[i].clouded;
  }
  return wrong;
}

// Prints the share of frames that are aligned wrongly when the sky has turned a little and nearly all details of the
// picture lie in a nebula.
void nebula() {
  int wrong = 0, all = 0;
  for (const int stars : {10, 20}) {
    for (uint64_t seed = 1; seed <= 4; ++seed) {
      for (const Sky& sky : {Sky{seed, stars, 100}, Sky{seed, stars, 200, 8, true}, Sky{seed, stars, 600, 13, true}})
        ++all, wrong += wrong_frames(sky, {{0.3}});
    }
  }
  std::printf("ratio: stars around a nebula wrong/all = %.2f\n", static_cast<double>(wrong) / all);
}

// Prints the share of frames that are aligned wrongly when the sky turns from frame to frame, and clouds hide nearly
// all stars of every second frame.
void clouds() {
  int wrong = 0, all = 0;
  for (const int stars : {7, 15, 40}) {
    for (uint64_t seed = 1; seed <= 4; ++seed)
      all += 3, wrong += wrong_frames({seed, stars}, {{0.4, true}, {0.8}, {1.2, true}});
  }
  std::printf("ratio: stars between clouds wrong/all = %.2f\n", static_cast<double>(wrong) / all);
}

// Prints the share of films that are wrongly taken for star fields, though they show a half-lit planet.
void planets() {
  int taken = 0, all = 0;
  for (const double radius : {30., 50., 80.}) {
    for (const double towards_sun : {0.35, 0.65, 0.95}) {
      for (const double noise : {3., 5., 7., 10.}) {
        cv::Mat1f disc(kSize, 0.f);
        for (int y = 0; y < kSize.height; ++y) {
          for (int x = 0; x < kSize.width; ++x) {
            const double across = (x - 320) / radius, rest = 1 - across * across - std::pow((y - 240) / radius, 2);
            if (rest <= 0) continue;
            const double lit = std::sqrt(rest) * std::sqrt(1 - towards_sun * towards_sun) + across * towards_sun;
            disc(y, x) = static_cast<float>(180 * std::max(0., lit));
          }
        }
        cv::GaussianBlur(disc, disc, {}, 1.5);
        const auto seed = static_cast<uint64_t>(++all) * 10;
        const StarField field(ipex_mat_to_dib(picture_of(disc, seed, noise)));
        bool passes = false;
        for (uint64_t i = 1; i < 5; ++i) {
          PackedDib frame = ipex_mat_to_dib(picture_of(disc, seed + i, noise));
          std::vector<uint8_t> coverage;
          passes = passes || field.align(frame, coverage, nullptr) == Result::Done;
        }
        taken += passes;
      }
    }
  }
  std::printf("ratio: stars planets taken for sky/all = %.2f\n", static_cast<double>(taken) / all);
}

}  // namespace

int main() {
  planets();
  haze();
  nebula();
  clouds();
}
