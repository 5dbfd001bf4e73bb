// Measures how often stars aren't recognised, and how often other things pass for stars. The films are computed, so
// their true motion is known.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "imaging/bitmap/bridge.h"
#include "imaging/livestack/star_matcher.h"
#include "imaging/tools/registration.h"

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
  double nebula = 0;  // brightness of the nebula

  // clear is the share of the light that haze leaves.
  cv::Mat frame(const cv::Matx33d& motion, uint64_t number, double clear = 1) const {
    cv::RNG chance(seed * 7919);
    cv::Mat1f light(kSize, 0.f);
    if (nebula > 0) {  // the nebula has filaments
      cv::Mat1f filaments(kSize);
      chance.fill(filaments, cv::RNG::NORMAL, 1, 5);
      cv::GaussianBlur(filaments, filaments, {}, 4);
      for (int y = 0; y < kSize.height; ++y) {
        for (int x = 0; x < kSize.width; ++x) {
          const double away = std::pow((x - 290) / 77., 2) + std::pow((y - 240) / 58., 2);
          light(y, x) = static_cast<float>(nebula * std::exp(-away / 2)) * std::max(0.f, filaments(y, x));
        }
      }
      cv::warpPerspective(light, light, motion, kSize, cv::INTER_CUBIC);
    }
    for (int i = 0; i < stars; ++i) {
      const cv::Vec3d at = motion * cv::Vec3d(chance.uniform(30., 610.), chance.uniform(30., 450.), 1);
      const double peak = std::min(300., 20 / chance.uniform(0.05, 1.));
      const cv::Rect around = cv::Rect(cvRound(at[0]) - 7, cvRound(at[1]) - 7, 15, 15) & cv::Rect({}, kSize);
      for (int y = around.y; y < around.br().y; ++y) {
        for (int x = around.x; x < around.br().x; ++x)
          light(y, x) += static_cast<float>(peak * std::exp(-(std::pow(x - at[0], 2) + std::pow(y - at[1], 2)) / 4.5));
      }
    }
    return picture_of(light * clear, seed * 1000 + number, 4);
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

// Prints the share of frames that are aligned more than 0.5 pixels off. The films turn, and all of their features lie
// in a nebula.
void nebula() {
  int wrong = 0, all = 0;
  for (const int stars : {15, 30}) {
    for (uint64_t seed = 1; seed <= 5; ++seed) {
      const Sky sky{seed, stars, 100};
      const PackedDib reference = ipex_mat_to_dib(sky.frame(cv::Matx33d::eye(), 0));
      const auto first = stars_of(ipex_mat_over(reference.view()));
      const RegistrationMatcher features(reference, nullptr, 3);
      for (const double turn : {0.2, 0.5}) {
        const cv::Matx33d motion = turn_and_shift(turn, {10 * turn, -5 * turn});
        PackedDib frame = ipex_mat_to_dib(sky.frame(motion, 1));
        const auto found = match_stars(stars_of(ipex_mat_over(frame.view())), first, kSize);
        RegistrationMatcher::Pairs shared;
        const bool alike = features.align(frame, nullptr, nullptr, &shared) == Result::Done;
        const bool asked = !alike || StarField(reference).wider_than(shared.reference);
        ++all, wrong += !asked || !found || error_of(*found, motion) > 0.5;
      }
    }
  }
  std::printf("ratio: stars around a nebula wrong/all = %.2f\n", static_cast<double>(wrong) / all);
}

// Prints the share of films of half-lit planets that pass for star fields.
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
}
