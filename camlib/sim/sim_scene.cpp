#include "camlib/sim/sim_scene.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camlib/isp/isp.h"
#include "platform/row_function.h"

namespace {

// Blue, green and red of the test chart's colour patches, from left to right. 1 is the brightest.
constexpr double kPatches[6][3] = {{0.90, 0.90, 0.90}, {0.22, 0.26, 0.60}, {0.30, 0.52, 0.28},
                                   {0.58, 0.38, 0.26}, {0.30, 0.62, 0.68}, {0.25, 0.25, 0.25}};

double brightness(int region, int colour, double u, int x, bool binned) {
  switch (region) {
    case 0:
      return kPatches[std::min(5, static_cast<int>(u * 6))][colour];
    case 1:
      return u;
    case 2:
      return x / 2 % 4 < 2 ? (binned ? 0.51 : 0.55) : (binned ? 0.39 : 0.35);
    default:
      return u < 0.5 ? 0.95 : 0.05;
  }
}

// Returns one colour of a pixel as the camera's own image processor makes it. seen(c) is what the sensor sees of the
// colour c.
template <class Seen>
double developed(const SimLook& look, int colour, Seen seen) {
  const size_t row = static_cast<size_t>(2 - colour) * 3;  // the matrix begins with the row for red
  double value = 0;
  for (int c = 0; c < 3; c++)
    value +=
        look.matrix[row + static_cast<size_t>(2 - c)] * std::min(seen(c) * look.gains[static_cast<size_t>(2 - c)], 1.0);
  value = std::clamp(value, 0.0, 1.0);
  if (look.tone.empty()) return value;
  constexpr int kWhite = (1 << kSimLookDepth) - 1;
  return std::min(look.tone[static_cast<size_t>(std::lround(value * kWhite))] / double(kWhite), 1.0);
}

double sensitivity(const SimFrame& f, int colour) {
  const double light = f.covered ? 0 : f.exposure_us * f.gain * f.light / kSimFullExposure;
  return f.white[static_cast<size_t>(f.phase < 0 ? 1 : colour)] * light;
}
int colour_at(const SimFrame& f, int x, int y) {
  return f.phase < 0 ? 1 : bayer_colour_table[f.phase * 4 + (x & 1) * 2 + (y & 1)];
}

ROW_FUNCTION void amplify(float* light, size_t count, float factor) {
  for (size_t i = 0; i < count; i++) light[i] *= factor;
}
ROW_FUNCTION void take_each_second(float* __restrict to, const float* __restrict from, int count) {
  for (int i = 0; i < count; i++) {
    const float kept = to[i], taken = from[i];
    to[i] = i & 1 ? taken : kept;
  }
}
template <class Sample>
ROW_FUNCTION void digitise(const float* __restrict light, const float* __restrict noise, float sigma, float white,
                           Sample* __restrict out, int count) {
  for (int i = 0; i < count; i++) {
    const float value = (light[i] + noise[i] * sigma) * white + 0.5f;
    out[i] = static_cast<Sample>(static_cast<int>(std::min(std::max(value, 0.f), white)));
  }
}

}  // namespace

void SimFrame::cut_out_of(int largest_width, int largest_height) {
  const auto beyond = [](int largest, int now) {
    if (now < 1) return 0;
    return std::max(0, (largest / std::max(1, (largest + now / 2) / now) - now) / 2);
  };
  beyond_x = beyond(largest_width, full_width);
  beyond_y = beyond(largest_height, full_height);
}

void SimScene::set(const SimFrame& frame, std::span<const std::array<int, 2>> defects) {
  if (frame == frame_) return;
  // While a region is being programmed, it may reach beyond the full frame, where only the chart can be drawn.
  const bool within = frame.left >= 0 && frame.top >= 0 && frame.left + frame.width <= frame.full_width &&
                      frame.top + frame.height <= frame.full_height;
  if (!within) {
    scene_.reset();
  } else if (!scene_ || frame.subject != frame_.subject || frame.full_width != frame_.full_width ||
             frame.full_height != frame_.full_height) {
    scene_ =
        sim::make_scene(frame.subject, frame.full_width + 2 * frame.beyond_x, frame.full_height + 2 * frame.beyond_y);
    shown_.reset();
  }
  frame_ = frame;
  row_.resize(size_t(frame.width) * frame.sample_bytes());
  for (std::vector<float>& light : light_) light.resize(size_t(frame.width));
  if (!scene_) set_chart();
  warm_.clear();
  for (int i = 0; i < sim::kWarmPixels && frame.dark_signal; i++) {
    const sim::Pixel warm = sim::warm_pixel(i, frame.full_width, frame.full_height);
    if (warm.x >= frame.left && warm.x < frame.left + frame.width) warm_.push_back(warm);
  }
  stuck_.clear();
  for (const auto& [x, y] : defects)
    if (x >= frame.left && x < frame.left + frame.width && y >= frame.top && y < frame.top + frame.height)
      stuck_.push_back((size_t(y - frame.top) * frame.width + size_t(x - frame.left)) * frame.sample_bytes());
  std::ranges::sort(stuck_);
}

void SimScene::set_chart() {
  const SimFrame& frame = frame_;
  const double white = (1 << frame.depth) - 1;
  const auto seen = [&](int region, int colour, int x) {
    const double value = brightness(region, colour, (x + 0.5) / frame.full_width, x, frame.binned());
    return std::clamp(value * sensitivity(frame, colour), 0.0, 1.0);
  };
  sums_ = {};
  for (int region = 0; region < kRegions; region++) {
    for (size_t area = 0; frame.look && area < sums_.size(); area++)
      for (int i = frame.look->areas[area].left; i < std::min(frame.look->areas[area].right, frame.width); i++)
        for (int c = 0; c < 3; c++)
          sums_[area][region][c] += seen(region, c, frame.left + i) * ((1 << kSimLookDepth) - 1);
    for (int parity = 0; parity < 2; parity++) {
      std::vector<uint8_t>& row = rows_[region][parity];
      row.resize(size_t(frame.width) * frame.sample_bytes());
      for (int i = 0; i < frame.width; i++) {
        const int x = frame.left + i;
        const int colour = colour_at(frame, x, parity);
        const double value = frame.look ? developed(*frame.look, colour, [&](int c) { return seen(region, c, x); })
                                        : seen(region, colour, x);
        const auto sample = static_cast<uint16_t>(std::lround(value * white));
        if (frame.depth > 8)
          memcpy(&row[2 * size_t(i)], &sample, 2);
        else
          row[i] = static_cast<uint8_t>(sample);
      }
    }
  }
}

void SimScene::look_at(uint32_t number) {
  if (shown_ != number) scene_->move_to(number);
  shown_ = number;
}

void SimScene::expose(int colour, int y, std::span<float> out) const {
  scene_->row(colour, frame_.left + frame_.beyond_x, frame_.full_height - 1 - y + frame_.beyond_y, out);
  amplify(out.data(), out.size(), static_cast<float>(sensitivity(frame_, colour)));
}

const uint8_t* SimScene::row_of(int y, uint32_t number) {
  const SimFrame& f = frame_;
  const auto white = static_cast<float>((1 << f.depth) - 1);
  const auto deep = reinterpret_cast<uint16_t*>(row_.data());
  const uint8_t* row = row_.data();
  if (scene_) {
    look_at(number);
    const int first = colour_at(f, f.left, y), second = colour_at(f, f.left + 1, y);
    std::vector<float>& light = light_[size_t(first)];
    for (int c = 0; c < 3; c++)
      if (f.look || c == first || c == second) expose(c, y, light_[size_t(c)]);
    if (f.look) {
      for (size_t i = 0; i < light.size(); i++)
        light[i] = static_cast<float>(
            developed(*f.look, i % 2 ? second : first, [&](int c) { return double(light_[size_t(c)][i]); }));
    } else if (first != second) {
      take_each_second(light.data(), light_[size_t(second)].data(), f.width);
    }
    const float* const noise = sim::noise_row(number, y) + f.left;
    if (f.depth > 8)
      digitise(light.data(), noise, f.noise, white, deep, f.width);
    else
      digitise(light.data(), noise, f.noise, white, row_.data(), f.width);
  } else {
    row = rows_[region(y, number)][y & 1].data();
  }
  for (const sim::Pixel& warm : warm_) {
    if (warm.y != y) continue;
    if (row != row_.data()) row = static_cast<uint8_t*>(memcpy(row_.data(), row, row_.size()));
    const auto warmed = [&](int sample) {
      return std::min(white, static_cast<float>(sample) + sim::kWarmPixel * white);
    };
    if (const auto i = size_t(warm.x - f.left); f.depth > 8)
      deep[i] = static_cast<uint16_t>(warmed(deep[i]));
    else
      row_[i] = static_cast<uint8_t>(warmed(row_[i]));
  }
  return row;
}

// Returns the sums of blue, green and red in an area. Only every eighth row is made, and counts for eight rows.
std::array<double, 3> SimScene::measure(const RawRect& area) const {
  std::array<double, 3> sum{};
  std::vector<float> light(size_t(std::min(area.right, frame_.width)));
  const int bottom = std::min(area.bottom, frame_.height);
  for (int y = area.top; y < bottom; y += 8) {
    for (int c = 0; c < 3; c++) {
      expose(c, frame_.top + y, light);
      for (size_t i = size_t(area.left); i < light.size(); i++)
        sum[size_t(c)] += std::min(light[i], 1.f) * ((1 << kSimLookDepth) - 1) * std::min(8, bottom - y);
    }
  }
  return sum;
}

SimScene::Region SimScene::region(int y, uint32_t number) const {
  const int height = frame_.full_height, bar = std::max(2, height / 32);
  if (const int at = (y + height - static_cast<int>(number * 8ull % height)) % height; at < bar) return Bar;
  const int from_top = height - 1 - y;
  return from_top < height * 2 / 5 ? Patches : from_top < height * 3 / 5 ? Wedge : Lines;
}

// Returns what a camera with an image processor sends behind a frame: the sums of the three colours in its two
// measuring areas, and the frame's number.
std::array<uint8_t, 52> SimScene::trailer(uint32_t number) {
  std::array<uint8_t, 52> out{};
  for (size_t area = 0; area < sums_.size(); area++) {
    std::array<double, 3> sum{};
    const RawRect& r = frame_.look->areas[area];
    if (scene_) {
      look_at(number);
      sum = measure(r);
    } else {
      for (int y = r.top; y < std::min(r.bottom, frame_.height); y++)
        for (size_t c = 0; c < 3; c++) sum[c] += sums_[area][region(frame_.top + y, number)][c];
    }
    for (size_t c = 0; c < 3; c++) {
      const auto whole = static_cast<int64_t>(sum[2 - c]);
      memcpy(&out[area * 24 + c * 8], &whole, 8);
    }
  }
  memcpy(&out[48], &number, 4);
  return out;
}

void SimScene::fill(uint32_t number, size_t offset, std::span<uint8_t> out) {
  for (; offset < frame_.header && !out.empty(); offset++, out = out.subspan(1))
    out[0] = static_cast<uint8_t>(number >> 8 * (offset % 4));
  if (out.empty()) return;
  offset -= frame_.header;
  const size_t samples = frame_.samples(), pitch = size_t(frame_.width) * frame_.sample_bytes(), begin = offset;
  size_t done = 0;
  while (done < out.size() && offset < samples) {
    const int row = static_cast<int>(offset / pitch), y = frame_.top + row;
    const size_t in_row = offset % pitch, n = std::min(pitch - in_row, out.size() - done);
    memcpy(out.data() + done, row_of(y, number) + in_row, n);
    done += n;
    offset += n;
  }
  // Behind the samples comes the trailer if there is an image processor, or else the frame's number.
  if (frame_.look && done < out.size()) {
    const auto all = trailer(number);
    for (; done < out.size() && offset - samples < all.size(); done++, offset++) out[done] = all[offset - samples];
  }
  for (; done < out.size(); done++, offset++) out[done] = static_cast<uint8_t>(number >> 8 * ((offset - samples) % 4));
  const auto put = [&](size_t at, uint8_t value) {
    if (at >= begin && at - begin < out.size()) out[at - begin] = value;
  };
  for (auto it = std::ranges::lower_bound(stuck_, begin > 1 ? begin - 1 : 0);
       it != stuck_.end() && *it < begin + out.size(); ++it) {
    put(*it, 0xFF);
    if (frame_.depth > 8) put(*it + 1, static_cast<uint8_t>(((1 << frame_.depth) - 1) >> 8));
  }
  for (size_t i = 0; i < 4 && frame_.subject != sim::Subject::Slide; i++) {
    put(i * frame_.sample_bytes(), static_cast<uint8_t>(number >> 8 * i));
    if (frame_.depth > 8) put(i * 2 + 1, 0);
  }
}

void SimScene::send(uint32_t number, size_t offset, std::span<uint8_t> out) {
  if (frame_.fields == 1) return fill(number, offset, out);
  const auto pitch = static_cast<size_t>(frame_.width), fields = static_cast<size_t>(frame_.fields);
  const size_t rows = static_cast<size_t>(frame_.height) / fields;
  while (!out.empty()) {
    const size_t sent = offset / pitch, at = offset % pitch, n = std::min(pitch - at, out.size());
    const size_t field = sent / rows, row = sent % rows * fields + (field == 0 ? fields - 1 : field - 1);
    fill(number, row * pitch + at, out.first(n));
    offset += n;
    out = out.subspan(n);
  }
}
