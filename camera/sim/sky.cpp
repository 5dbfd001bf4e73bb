// Draws stars and a planet. All lengths are in pixels of a sensor that is 1280 pixels wide, and positions are counted
// from the middle of the picture.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <vector>

#include "camera/sim/subjects.h"

namespace sim {
namespace {

constexpr float kSky = 11 / 255.f;  // together with kDarkOffset this gives the sky a level of 15

class Sky : public Scene {
 public:
  Sky(int width, int height)
      : step_x_(1280.f / static_cast<float>(width)),
        step_y_(step_x_ * static_cast<float>(pixel_aspect(width, height))),
        middle_x_(static_cast<float>(width - 1) / 2),
        middle_y_(static_cast<float>(height - 1) / 2) {}

 protected:
  float place_of_row(int y) const { return (static_cast<float>(y) - middle_y_) * step_y_; }
  // Adds light(distance from `centre`) to the pixels of a row that are at most `reach` away from `centre`. `out` holds
  // the row from pixel x on.
  template <class F>
  void stamp(float centre, float reach, int x, std::span<float> out, F light) const {
    const int first = static_cast<int>(std::ceil((centre - reach) / step_x_ + middle_x_)),
              last = static_cast<int>(std::floor((centre + reach) / step_x_ + middle_x_));
    for (int i = std::max(first, x); i <= last && i - x < std::ssize(out); i++)
      out[static_cast<size_t>(i - x)] += light((static_cast<float>(i) - middle_x_) * step_x_ - centre);
  }

 private:
  const float step_x_, step_y_, middle_x_, middle_y_;
};

class Stars : public Sky {
 public:
  Stars(int width, int height) : Sky(width, height) {
    Chance chance(5);
    // The stars fill a square that is large enough to cover the picture at every turn and drift.
    while (field_.size() < 650) {
      const float faint = chance(0, 1), warmth = chance(-0.12f, 0.12f), peak = (40 + 160 * faint * faint) / 255;
      field_.push_back({chance(-1000, 1000),
                        chance(-1000, 1000),
                        {peak * std::min(1.f, 1 - 2 * warmth), peak * (1 - std::abs(warmth) / 2),
                         peak * std::min(1.f, 1 + 2 * warmth)}});
    }
  }
  void move_to(uint32_t frame) override {
    constexpr double kCircle = 75;  // the field drifts in a circle of this radius, so that the stars never run out
    const double turn = frame * 0.02 * std::numbers::pi / 180, way = frame * 0.4 / kCircle;
    const double cos = std::cos(turn), sin = std::sin(turn);
    const double dx = kCircle * std::sin(way), dy = kCircle * (1 - std::cos(way));
    shown_.clear();
    for (const Star& s : field_)
      shown_.push_back(
          {static_cast<float>(s.x * cos - s.y * sin + dx), static_cast<float>(s.x * sin + s.y * cos + dy), s.peak});
    std::ranges::sort(shown_, {}, &Star::y);
  }
  void row(int colour, int x, int y, std::span<float> out) const override {
    constexpr float kSigma = 2, kReach = 4 * kSigma;
    std::ranges::fill(out, kSky);
    const float at = place_of_row(y);
    for (auto s = std::ranges::lower_bound(shown_, at - kReach, {}, &Star::y); s != shown_.end() && s->y <= at + kReach;
         ++s) {
      const float dy = at - s->y, peak = s->peak[static_cast<size_t>(colour)];
      stamp(s->x, kReach, x, out,
            [&](float dx) { return peak * std::exp(-(dx * dx + dy * dy) / (2 * kSigma * kSigma)); });
    }
  }

 private:
  struct Star {
    float x, y;
    std::array<float, 3> peak;
  };
  std::vector<Star> field_, shown_;
};

class Planet : public Sky {
 public:
  using Sky::Sky;
  void move_to(uint32_t frame) override {
    Chance chance(frame);
    x_ = std::round(chance(-3.49f, 3.49f));  // between two frames the planet jumps by 6 pixels at most
    y_ = std::round(chance(-3.49f, 3.49f));
  }
  void row(int colour, int x, int y, std::span<float> out) const override {
    constexpr float kRadius = 80, kZone[] = {0.58f, 0.68f, 0.72f}, kBelt[] = {0.24f, 0.36f, 0.52f},
                    kSpot[] = {0.20f, 0.32f, 0.62f};
    std::ranges::fill(out, kSky);
    const float v = (place_of_row(y) - y_) / kRadius;
    if (std::abs(v) > 1.02f) return;
    stamp(x_, kRadius + 2, x, out, [&](float dx) {
      const float u = dx / kRadius, r = std::sqrt(u * u + v * v);
      const float edge = std::clamp((1 - r) * kRadius / 2 + 0.5f, 0.f, 1.f);
      if (edge == 0) return 0.f;
      const float latitude = v + 0.10f * u + 0.012f * std::sin(19 * u + 31 * v) + 0.008f * std::sin(43 * u - 17 * v);
      const float belt = std::clamp(
          0.35f - 0.55f * std::cos(13 * latitude) * (1 - 0.7f * std::abs(latitude)) + 0.16f * std::sin(37 * latitude),
          0.f, 1.f);
      const float spot = std::clamp(3 - 3 * std::hypot((u - 0.3f) / 0.2f, (v - 0.36f) / 0.11f), 0.f, 1.f);
      const float shadow = std::clamp(std::hypot(u + 0.35f, v + 0.1f) * 40 - 1.2f, 0.1f, 1.f);  // the shadow of a moon
      const float limb = 0.45f + 0.55f * std::sqrt(std::max(0.f, 1 - r * r));
      return edge * limb * shadow * std::lerp(std::lerp(kZone[colour], kBelt[colour], belt), kSpot[colour], spot);
    });
  }

 private:
  float x_ = 0, y_ = 0;
};

}  // namespace

std::unique_ptr<Scene> make_stars(int width, int height) {
  return std::make_unique<Stars>(width, height);
}
std::unique_ptr<Scene> make_planet(int width, int height) {
  return std::make_unique<Planet>(width, height);
}

}  // namespace sim
