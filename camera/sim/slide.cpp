// Draws a smear of stained cells around a stage micrometer, in transmitted light. The slide is painted once for each
// picture size, and each frame shows a part of this painting. Lengths are in micrometers from the middle of the slide,
// with y downwards.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <string_view>
#include <vector>

#include "camera/sim/subjects.h"
#include "platform/mutex.h"
#include "platform/parallel.h"
#include "platform/row_function.h"

namespace sim {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;
// The width of the part of the slide that a picture shows, and how far this part drifts to each side, in micrometers.
// The drift is so small that the stage micrometer never leaves the picture.
constexpr float kField = 400, kDriftX = 85, kDriftY = 45;

// Returns the value of a smooth random texture at (x, y), from -1 to 1. The grains of the texture have a size of 1.
float grain(float x, float y) {
  const float left = std::floor(x), top = std::floor(y);
  const auto corner = [&](int right, int down) {
    const auto column = static_cast<uint32_t>(static_cast<int>(left) + right);
    return static_cast<float>(scramble(column + static_cast<uint32_t>(static_cast<int>(top) + down) * 7919) >> 16);
  };
  const auto mix = [](float a, float b, float t) { return a + (b - a) * t * t * (3 - 2 * t); };
  return mix(mix(corner(0, 0), corner(1, 0), x - left), mix(corner(0, 1), corner(1, 1), x - left), y - top) / 32768 - 1;
}

// Returns how much of a pixel lies inside an outline, from 0 to 1. `depth` is the distance of the pixel's middle from
// the outline, and is negative outside. `blur` is the width of the smeared edge.
float inside(float depth, float blur) {
  const float t = std::clamp(depth / blur + 0.5f, 0.f, 1.f);
  return t * t * (3 - 2 * t);
}

// A circle with a wavy outline. Its radius varies by the sum of three waves, which have 2, 3 and 4 periods round the
// circle.
struct Outline {
  float x, y, radius;
  std::array<float, 6> waves{};

  void bend(Chance& chance, float by) {
    for (size_t i = 0; i < waves.size(); i++) waves[i] = chance(-by, by) / static_cast<float>(1 << i / 2);
  }
  float depth(float at_x, float at_y) const {
    const float dx = at_x - x, dy = at_y - y, r = std::sqrt(dx * dx + dy * dy) + 1e-4f, c = dx / r, s = dy / r;
    const float c2 = c * c - s * s, s2 = 2 * c * s;
    const float bent = waves[0] * c2 + waves[1] * s2 + waves[2] * (c2 * c - s2 * s) + waves[3] * (s2 * c + c2 * s) +
                       waves[4] * (c2 * c2 - s2 * s2) + waves[5] * 2 * c2 * s2;
    return radius + std::min(r, radius) * bent - r;
  }
};

// The amount of each dye at a spot.
struct Stain {
  float pink = 0, violet = 0, black = 0;
};

struct Cell {
  Outline body, nucleus, nucleolus;
  float pink, violet, dense;  // amounts of pink and violet dye in the plasma; `dense` is the violet dye in the nucleus

  float reach() const { return body.radius * 1.45f + 1.5f; }
  void stain(float x, float y, float blur, Stain& to) const {
    float depth = body.depth(x, y);
    if (depth < -blur - 0.4f) return;
    const float cloud = grain(x * 0.33f + body.y, y * 0.33f), fine = grain(x * 0.9f + y * 0.6f, y * 0.9f - x * 0.6f);
    depth += 0.4f * cloud;
    const float cell = inside(depth, blur), core = nucleus.depth(x, y), in_core = inside(core, blur);
    const float membrane = 1 - inside(depth - 0.4f, 1.2f), thick = 0.62f + 0.38f * inside(depth - 2.5f, 7);
    const float granule = inside(fine + 0.3f * cloud - 0.72f, 0.4f);
    const float plasma = cell * (1 - 0.55f * in_core) * (thick * (1 + 0.26f * cloud + 0.2f * fine) + 0.38f * membrane);
    to.pink += pink * plasma;
    to.violet += violet * plasma + 0.2f * cell * granule;
    if (in_core == 0) return;
    const float chromatin = 0.32f * grain(x * 0.7f - y * 0.4f, y * 0.7f + x * 0.4f) + 0.16f * fine;
    const float rim = 1 - inside(core - 0.45f, 0.9f);
    to.violet += dense * in_core * (1 + chromatin + 0.35f * rim + 0.7f * inside(nucleolus.depth(x, y), 1.5f * blur));
  }
};

std::vector<Cell> scatter_cells() {
  std::vector<Cell> cells;
  Chance chance(12);
  for (int tries = 0; tries < 900; tries++) {
    Outline body{chance(-320, 320), chance(-270, 270), chance(7.5f, 12.5f)};
    const bool touches = !cells.empty() && chance(0, 1) < 0.16f;
    if (touches) {
      const Outline& other = cells.back().body;
      const float angle = chance(0, 2 * kPi), distance = 0.92f * (body.radius + other.radius);
      body.x = other.x + distance * std::cos(angle);
      body.y = other.y + distance * std::sin(angle);
    }
    // No cell lies over the stage micrometer.
    if (std::abs(body.x) < 112 + body.radius && std::abs(body.y + 2) < 23 + body.radius) continue;
    if (std::any_of(cells.begin(), cells.end() - touches, [&](const Cell& c) {
          return std::hypot(c.body.x - body.x, c.body.y - body.y) < 1.22f * (c.body.radius + body.radius) + 1;
        }))
      continue;
    const auto within = [&](const Outline& o, float off, float radius) {
      return Outline{o.x + chance(-off, off) * o.radius, o.y + chance(-off, off) * o.radius, radius};
    };
    body.bend(chance, 0.17f);
    Outline nucleus = within(body, 0.17f, 1.4f + body.radius * chance(0.22f, 0.32f));
    nucleus.bend(chance, 0.11f);
    const Outline nucleolus = within(nucleus, 0.35f, chance(0.5f, 0.95f));
    cells.push_back({body, nucleus, nucleolus, chance(0.45f, 0.80f), chance(0.10f, 0.30f), chance(1.0f, 1.4f)});
  }
  return cells;
}

// A line of the stage micrometer, or a speck of dust.
struct Stroke {
  float x0, y0, x1, y1, half_width, black = 2.8f;

  float depth(float x, float y) const {
    const float dx = x1 - x0, dy = y1 - y0;
    const float t = std::clamp(((x - x0) * dx + (y - y0) * dy) / (dx * dx + dy * dy + 1e-6f), 0.f, 1.f);
    return half_width - std::hypot(x - x0 - t * dx, y - y0 - t * dy);
  }
};

// Writes text on the slide, with digits that are 4 wide and 7 high. (x, y) is the top-left corner of the first sign.
// The letter u is drawn as the sign for "micro".
void engrave(std::string_view text, float x, float y, std::vector<Stroke>& to) {
  for (const char sign : text) {
    const auto line = [&](float x0, float y0, float x1, float y1) {
      to.push_back({x + x0, y + y0, x + x1, y + y1, 0.48f});
    };
    // Draws an arc of an ellipse around (cx, cy). `from` and `until` are angles in half turns, clockwise from the
    // right.
    const auto arc = [&](float cx, float cy, float rx, float ry, float from, float until) {
      constexpr float kPieces = 16;
      for (float i = 0; i < kPieces; i++) {
        const float a = kPi * std::lerp(from, until, i / kPieces), b = kPi * std::lerp(from, until, (i + 1) / kPieces);
        line(cx + rx * std::cos(a), cy + ry * std::sin(a), cx + rx * std::cos(b), cy + ry * std::sin(b));
      }
    };
    switch (sign) {
      case '0':
        arc(2, 3.5f, 2, 3.5f, 0, 2);
        break;
      case '1':
        line(1, 1.3f, 2.6f, 0), line(2.6f, 0, 2.6f, 7);
        break;
      case '2':
        arc(2, 1.9f, 1.9f, 1.9f, 1.05f, 2.2f), line(3.54f, 3.02f, 0, 7), line(0, 7, 4, 7);
        break;
      case '5':
        line(3.7f, 0, 0.7f, 0), line(0.7f, 0, 0.4f, 3.1f), arc(1.85f, 4.8f, 2.15f, 2.2f, 1.27f, 2.8f);
        break;
      case 'u':
        line(0.2f, 2.4f, 0.2f, 9), arc(1.9f, 5.2f, 1.7f, 1.8f, 0, 1), line(3.6f, 2.4f, 3.6f, 7);
        break;
      case 'm':
        line(0, 2.4f, 0, 7), arc(1.3f, 3.8f, 1.3f, 1.4f, 1, 2), line(2.6f, 3.8f, 2.6f, 7);
        arc(3.9f, 3.8f, 1.3f, 1.4f, 1, 2), line(5.2f, 3.8f, 5.2f, 7);
        break;
    }
    x += 5.6f;
  }
}

std::vector<Stroke> engrave_micrometer() {
  std::vector<Stroke> strokes{{-100, 8, 100, 8, 0.42f}};
  for (int at = 0; at <= 200; at += 5) {
    const float x = static_cast<float>(at - 100), length = at % 50 == 0 ? 17 : at % 10 == 0 ? 11 : 5.5f;
    strokes.push_back({x, 8, x, 8 - length, at % 10 ? 0.36f : 0.45f});
    if (at % 50) continue;
    const std::string label = std::to_string(at);
    engrave(label, x - 2.8f * static_cast<float>(label.size()) + 0.8f, -19, strokes);
  }
  engrave("um", -5.4f, 10, strokes);
  Chance chance(3);
  for (int i = 0; i < 260; i++) {
    const float x = chance(-320, 320), y = chance(-270, 270);
    strokes.push_back(
        {x, y, x + chance(-0.6f, 0.6f), y + chance(-0.6f, 0.6f), chance(0.1f, 0.5f), chance(0.05f, 0.3f)});
  }
  return strokes;
}

// The painted slide. Its planes hold how much light passes through each pixel, from 0 to 255.
struct Painting {
  Painting(int sensor_width, int sensor_height);
  void paint_row(int y, std::span<const Cell>, std::span<const Stroke>, std::vector<Stain>& stains);

  const int field_width, field_height;
  const float per_x, per_y;      // number of pixels in a micrometer
  const int margin_x, margin_y;  // width of the border into which the field can drift, in pixels
  const int width, height;
  std::array<std::vector<uint8_t>, 3> planes;
};

Painting::Painting(int sensor_width, int sensor_height)
    : field_width(sensor_width),
      field_height(sensor_height),
      per_x(static_cast<float>(sensor_width) / kField),
      per_y(per_x / static_cast<float>(pixel_aspect(sensor_width, sensor_height))),
      margin_x(static_cast<int>(kDriftX * per_x) + 1),
      margin_y(static_cast<int>(kDriftY * per_y) + 1),
      width(field_width + 2 * margin_x),
      height(field_height + 2 * margin_y) {
  static const std::vector<Cell> cells = scatter_cells();
  static const std::vector<Stroke> strokes = engrave_micrometer();
  for (auto& plane : planes) plane.resize(static_cast<size_t>(width) * static_cast<size_t>(height), 255);
  platform::for_rows(height, 16, [&](int first, int last) {
    std::vector<Stain> stains;
    for (int y = first; y < last; y++) paint_row(y, cells, strokes, stains);
  });
}

void Painting::paint_row(int row, std::span<const Cell> cells, std::span<const Stroke> strokes,
                         std::vector<Stain>& stains) {
  stains.assign(static_cast<size_t>(width), {});
  const float middle = static_cast<float>(width - 1) / 2, blur = std::max(0.8f, 3 / per_x);
  const float y = (static_cast<float>(row) - static_cast<float>(height - 1) / 2) / per_y;
  const auto between = [&](float left, float right, auto f) {
    const int last = std::min(width - 1, static_cast<int>(right * per_x + middle));
    for (int i = std::max(0, static_cast<int>(left * per_x + middle)); i <= last; i++)
      f((static_cast<float>(i) - middle) / per_x, stains[static_cast<size_t>(i)]);
  };
  for (const Cell& cell : cells) {
    const float dy = y - cell.body.y, square = cell.reach() * cell.reach() - dy * dy;
    if (square <= 0) continue;
    between(cell.body.x - std::sqrt(square), cell.body.x + std::sqrt(square),
            [&](float x, Stain& to) { cell.stain(x, y, blur, to); });
  }
  for (const Stroke& s : strokes) {
    const float reach = s.half_width + blur;
    if (y < std::min(s.y0, s.y1) - reach || y > std::max(s.y0, s.y1) + reach) continue;
    between(std::min(s.x0, s.x1) - reach, std::max(s.x0, s.x1) + reach, [&](float x, Stain& to) {
      const float depth = s.depth(x, y), covered = inside(depth, blur) - inside(depth - 2 * s.half_width, blur);
      to.black = std::max(to.black, covered * (1 - std::exp(-s.black)));
    });
  }
  // How much of blue, green and red the dyes absorb.
  constexpr float kPink[] = {0.40f, 0.66f, 0.26f}, kViolet[] = {0.56f, 1.00f, 0.84f};
  for (size_t i = 0, at = static_cast<size_t>(row) * stains.size(); i < stains.size(); i++) {
    const Stain& s = stains[i];
    if (s.pink == 0 && s.black == 0) continue;
    for (size_t c = 0; c < 3; c++)
      planes[c][at + i] =
          static_cast<uint8_t>(255 * (1 - s.black) * std::exp(-s.pink * kPink[c] - s.violet * kViolet[c]));
  }
}

// Returns the painting for a size. The last two paintings are kept, since a still may have another size than the live
// picture.
std::shared_ptr<const Painting> painting_of(int width, int height) {
  static platform::Mutex lock;
  static std::array<std::shared_ptr<const Painting>, 2> kept;
  const auto fits = [&](const auto& p) { return p && p->field_width == width && p->field_height == height; };
  platform::Lock guard(lock);
  if (!fits(kept[0])) std::swap(kept[0], kept[1]);
  if (!fits(kept[0])) kept[0] = std::make_shared<Painting>(width, height);
  return kept[0];
}

ROW_FUNCTION void light_of(const uint8_t* from, float* to, size_t count) {
  for (size_t i = 0; i < count; i++) to[i] = from[i] * (1 / 255.f);
}

class Slide : public Scene {
 public:
  Slide(int width, int height)
      : halved_(width > 3200), painting_(painting_of((width + halved_) >> halved_, (height + halved_) >> halved_)) {}

  void move_to(uint32_t frame) override {
    const double phase = 2 * std::numbers::pi * frame / 12000;
    left_ = painting_->margin_x + static_cast<int>(std::lround(kDriftX * painting_->per_x * std::sin(phase)));
    top_ = painting_->margin_y + static_cast<int>(std::lround(kDriftY * painting_->per_y * std::sin(1.5 * phase)));
  }
  void row(int colour, int x, int y, std::span<float> out) const override {
    const size_t start = static_cast<size_t>(top_ + (y >> halved_)) * static_cast<size_t>(painting_->width);
    const uint8_t* const from = painting_->planes[static_cast<size_t>(colour)].data() + start + left_;
    if (!halved_) return light_of(from + x, out.data(), out.size());
    for (size_t i = 0; i < out.size(); i++) out[i] = from[(static_cast<size_t>(x) + i) / 2] * (1 / 255.f);
  }

 private:
  // Whether the painting has half the sensor's width and height. That is enough for the largest sensors, whose pixels
  // are smaller than the finest details that the lens can show.
  const bool halved_;
  const std::shared_ptr<const Painting> painting_;
  int left_ = 0, top_ = 0;
};

}  // namespace

std::unique_ptr<Scene> make_slide(int width, int height) {
  return std::make_unique<Slide>(width, height);
}

}  // namespace sim
