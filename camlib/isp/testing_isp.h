// The pipeline in its slow, obvious form: pixel by pixel, one stage after the other over the whole frame. The tests
// compare the fast pipeline with this one, byte for byte.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <vector>

#include "camlib/isp/context.h"

namespace reference {

// Pixels lie row by row without padding. at() does not check its coordinates, so callers must stay
// inside the frame.
struct Image {
  int width = 0, height = 0;
  std::vector<std::array<int, 3>> pixels;  // each pixel has blue, green and red
  Image(int w, int h) : width(w), height(h), pixels(static_cast<size_t>(w) * static_cast<size_t>(h)) {}
  std::array<int, 3>& at(int x, int y) {
    return pixels[static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x)];
  }
  const std::array<int, 3>& at(int x, int y) const { return const_cast<Image*>(this)->at(x, y); }
};

// A raw frame with one sample per pixel. max is the largest sample value and bounds everything
// that limit() returns.
struct Mosaic {
  int width, height, phase, max;
  std::vector<int> samples;
  int at(int x, int y) const {
    return samples[static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x)];
  }
  // The parities of x and y pick one of the four places in the repeating colour pattern. The
  // result is also the index of that colour in an Image pixel: 0 blue, 1 green, 2 red. So 2 - c
  // swaps blue and red and leaves green.
  int color(int x, int y) const { return bayer_colour_table[static_cast<size_t>(phase * 4 + (x & 1) * 2 + (y & 1))]; }
  // The interpolators read up to two samples away in each direction, so a border two pixels wide
  // is left to demosaic_border.
  bool interior(int x, int y) const { return x >= 2 && x < width - 2 && y >= 2 && y < height - 2; }
  // Takes 64 bits so that sums can be passed before they are known to fit.
  int limit(int64_t v) const { return static_cast<int>(std::clamp<int64_t>(v, 0, max)); }
};

// Gives each border pixel the mean of each missing colour in its 3 x 3 surroundings, cut at the
// frame's edges. The frame needs at least two rows and two columns, so that the surroundings
// contain all three colours. A frame under five pixels wide or high has no interior and is made
// here entirely.
inline void demosaic_border(const Mosaic& m, Image& out) {
  for (int y = 0; y < m.height; ++y) {
    for (int x = 0; x < m.width; ++x) {
      if (m.interior(x, y)) continue;
      std::array<int64_t, 3> sum{}, count{};
      for (int v = std::max(y - 1, 0); v <= std::min(y + 1, m.height - 1); ++v) {
        for (int u = std::max(x - 1, 0); u <= std::min(x + 1, m.width - 1); ++u) {
          sum[static_cast<size_t>(m.color(u, v))] += m.at(u, v);
          ++count[static_cast<size_t>(m.color(u, v))];
        }
      }
      for (int c = 0; c < 3; ++c) {
        const size_t k = static_cast<size_t>(c);
        // The pixel's own colour keeps its sample, not the mean.
        out.at(x, y)[k] = c == m.color(x, y) ? m.at(x, y) : m.limit(sum[k] / count[k]);
      }
    }
  }
}

// Fills the interior with plain means of neighbours. Means of samples cannot leave the range, so
// no limit is needed.
inline void demosaic_bilinear(const Mosaic& m, Image& out) {
  for (int y = 2; y < m.height - 2; ++y) {
    for (int x = 2; x < m.width - 2; ++x) {
      const auto r = [&](int dx, int dy) { return m.at(x + dx, y + dy); };
      auto& p = out.at(x, y);
      const int c = m.color(x, y);
      if (c == 1) {
        // Even the measured green is changed here: it is averaged with the green sample diagonally
        // next to it.
        p[1] = (r(0, 0) + r(-1, -1)) >> 1;
        // At a green pixel the row holds one of the other colours and the column the other one, so
        // each has just two neighbours.
        p[static_cast<size_t>(m.color(x + 1, y))] = (r(-1, 0) + r(1, 0)) >> 1;
        p[static_cast<size_t>(m.color(x, y + 1))] = (r(0, -1) + r(0, 1)) >> 1;
      } else {
        p[static_cast<size_t>(c)] = r(0, 0);
        // At a red or blue pixel the four straight neighbours are green, and the four diagonal
        // ones have the opposite colour.
        p[1] = (r(0, -1) + r(0, 1) + r(-1, 0) + r(1, 0)) >> 2;
        p[static_cast<size_t>(2 - c)] = (r(-1, -1) + r(1, -1) + r(-1, 1) + r(1, 1)) >> 2;
      }
    }
  }
}

// Demosaics with variable numbers of gradients. A direction is a step of i columns and j rows. The samples that belong
// to a direction are given relative to this step, so that few formulas serve all eight directions.
inline void demosaic_vng(const Mosaic& m, Image& out) {
  constexpr std::array<std::array<int, 2>, 8> directions{
      {{0, -1}, {1, 0}, {0, 1}, {-1, 0}, {1, -1}, {1, 1}, {-1, -1}, {-1, 1}}};
  for (int y = 2; y < m.height - 2; ++y) {
    for (int x = 2; x < m.width - 2; ++x) {
      const auto r = [&](int dx, int dy) { return m.at(x + dx, y + dy); };
      const int center = r(0, 0), c = m.color(x, y);
      const auto full = [&](int ax, int ay, int bx, int by) { return std::abs(r(ax, ay) - r(bx, by)); };
      // Each difference is halved by itself and loses its fraction. Halving their sum instead
      // could change a gradient by a few units and select other directions.
      const auto half = [&](int ax, int ay, int bx, int by) { return full(ax, ay, bx, by) / 2; };
      std::array<int, 8> gradient{};
      for (size_t d = 0; d < 8; ++d) {
        const auto [i, j] = directions[d];
        int& g = gradient[d];
        // Both pairs lie on the line through the pixel, and each pair compares samples of one
        // colour, so a plain colour change does not count as a gradient.
        g = full(i, j, -i, -j) + full(2 * i, 2 * j, 0, 0);
        if (i == 0 || j == 0) {
          const int u = j, v = i;  // (u, v) is a step at right angles to (i, j)
          // The same two comparisons are repeated on the parallel lines to either side, at half
          // weight.
          g += half(i + u, j + v, -i + u, -j + v) + half(i - u, j - v, -i - u, -j - v);
          g += half(2 * i + u, 2 * j + v, u, v) + half(2 * i - u, 2 * j - v, -u, -v);
        } else if (c != 1) {
          // At red and blue pixels the diagonal gradient adds four green pairs near the line at
          // half weight.
          g += half(i, 0, 0, -j) + half(0, j, -i, 0) + half(2 * i, j, i, 0) + half(i, 2 * j, 0, j);
        } else {
          // At green pixels it adds one pair of each other colour at full weight.
          g += full(i, 2 * j, -i, 0) + full(2 * i, j, 0, -j);
        }
      }
      const auto [least, most] = std::ranges::minmax(gradient);
      // The least gradient is never above the threshold, so at least one direction is taken and n
      // cannot be 0 below. With gradients from 10 to 60, directions up to 40 count.
      const int threshold = least + most / 2;
      int n = 0, own = 0;
      std::array<int, 3> sum{};
      // side is the colour of the neighbours in the row, above that of the neighbours in the
      // column. They are used at green pixels, where the two differ.
      const size_t side = static_cast<size_t>(m.color(x + 1, y)), above = static_cast<size_t>(m.color(x, y + 1));
      for (size_t d = 0; d < 8; ++d) {
        if (gradient[d] > threshold) continue;
        const auto [i, j] = directions[d];
        ++n;
        const bool straight = i == 0 || j == 0;
        if (c != 1) {
          const size_t o = static_cast<size_t>(2 - c);
          // own gathers the pixel's own colour in the chosen directions, and sum gathers the other
          // colours at about the same places, so that their difference is meaningful.
          own += (center + r(2 * i, 2 * j)) >> 1;
          // A straight step lands on green. A diagonal one does not, so the four greens around its
          // end are averaged.
          sum[1] += straight ? r(i, j) : (r(i, 2 * j) + r(0, j) + r(2 * i, j) + r(i, 0)) >> 2;
          // For the opposite colour it is the other way round: the diagonal step lands on it, and
          // a straight step has it on both sides.
          sum[o] += straight ? (r(i + j, j + i) + r(i - j, j - i)) >> 1 : r(i, j);
        } else if (straight) {
          own += (center + r(2 * i, 2 * j)) >> 1;
          // The colour that is missing from this line lies on both sides of it, beside the centre
          // and beside the sample two steps away.
          const int around = (r(j, i) + r(-j, -i) + r(2 * i + j, 2 * j + i) + r(2 * i - j, 2 * j - i)) >> 2;
          sum[side] += j == 0 ? r(i, 0) : around;
          sum[above] += j == 0 ? around : r(0, j);
        } else {
          own += r(i, j);
          sum[side] += (r(i, 2 * j) + r(i, 0)) >> 1;
          sum[above] += (r(0, j) + r(2 * i, j)) >> 1;
        }
      }
      for (int k = 0; k < 3; ++k) {
        // The mean colour difference is added to the measured sample. With center 100, n = 2, own
        // = 200 and a green sum of 260, green becomes 100 + 60 / 2 = 130. The limit is needed
        // since the difference can push the value out of range.
        out.at(x, y)[static_cast<size_t>(k)] =
            k == c ? center : m.limit(center + (sum[static_cast<size_t>(k)] - own) / n);
      }
    }
  }
}

// Estimates a colour midway between two pixels that have it (k1 and k3), guided by green at all
// three (l1, l2, l3). If green rises or falls throughout, the colour follows in proportion: greens
// 10, 20, 50 with colours 100 and 180 give 100 + 10 * 80 / 40 = 120. The strict comparisons also
// keep the divisor from being 0.
inline int64_t hue_transit(int64_t l1, int64_t l2, int64_t l3, int64_t k1, int64_t k3) {
  if ((l1 < l2 && l2 < l3) || (l3 < l2 && l2 < l1)) return k1 + (l2 - l1) * (k3 - k1) / (l3 - l1);
  // At a peak, dip or plateau of green, the mean is moved by half of green's distance from its
  // neighbours' mean: greens 10, 50, 10 with the same colours give 20 + 140 = 160.
  return (2 * l2 - l1 - l3) / 4 + ((k1 + k3) >> 1);
}

// Works in three passes over the interior. The first stores the measured samples and makes green
// at red and blue pixels; the other two read those values from out and so must come later. At the
// edge of the interior they also read border pixels, so demosaic_border must have run before.
inline void demosaic_ppg(const Mosaic& m, Image& out) {
  const auto each = [&](auto&& f) {
    for (int y = 2; y < m.height - 2; ++y) {
      for (int x = 2; x < m.width - 2; ++x) f(x, y, static_cast<size_t>(m.color(x, y)));
    }
  };
  each([&](int x, int y, size_t c) {
    const auto r = [&](int dx, int dy) { return m.at(x + dx, y + dy); };
    const int center = r(0, 0);
    out.at(x, y)[c] = center;
    if (c == 1) return;
    int best = INT32_MAX;
    for (const auto [i, j] : {std::array{0, -1}, {1, 0}, {-1, 0}, {0, 1}}) {
      const int gradient = 2 * std::abs(r(2 * i, 2 * j) - center) + std::abs(r(i, j) - r(-i, -j));
      // On a tie the earlier direction wins, so the order of the list is part of the result.
      if (gradient >= best) continue;
      best = gradient;
      // Green is mostly the nearer neighbour in the smoothest direction, corrected by a quarter of
      // the change of the pixel's own colour. The weights add up to 4, so a flat area stays as it
      // is.
      out.at(x, y)[1] = m.limit((center + 3 * r(i, j) + r(-i, -j) - r(2 * i, 2 * j)) / 4);
    }
  });
  // Estimates colour k from the two opposite neighbours at (i, j) and (-i, -j), which must already
  // hold both green and k.
  const auto along = [&](int x, int y, int i, int j, size_t k) {
    const auto &a = out.at(x + i, y + j), &b = out.at(x - i, y - j);
    return m.limit(hue_transit(a[1], out.at(x, y)[1], b[1], a[k], b[k]));
  };
  each([&](int x, int y, size_t c) {
    if (c != 1) return;
    const size_t h = static_cast<size_t>(m.color(x + 1, y));
    // The neighbours in the row have colour h, and those in the column have the remaining one.
    out.at(x, y)[h] = along(x, y, -1, 0, h);
    out.at(x, y)[2 - h] = along(x, y, 0, -1, 2 - h);
  });
  each([&](int x, int y, size_t c) {
    if (c == 1) return;
    const size_t o = 2 - c;
    const int g = out.at(x, y)[1], center = m.at(x, y);
    const auto difference = [&](int i) {  // returns the difference along the diagonal through (i, -1) and (-i, 1)
      const auto &a = out.at(x + i, y - 1), &b = out.at(x - i, y + 1);
      return std::abs(center - m.at(x - 2 * i, y + 2)) + std::abs(m.at(x + 2 * i, y - 2) - center) +
             std::abs(g - b[1]) + std::abs(a[1] - g) + std::abs(a[o] - b[o]);
    };
    // Diagonal neighbours of a red pixel are blue and the reverse. The diagonal with the smaller
    // difference is used; on a tie it is the one through (1, -1).
    out.at(x, y)[o] = along(x, y, difference(-1) < difference(1) ? -1 : 1, -1, o);
  });
}

inline void demosaic_ahd(const Mosaic& m, Image& out) {
  const auto each = [&](auto&& f) {
    for (int y = 2; y < m.height - 2; ++y) {
      for (int x = 2; x < m.width - 2; ++x) f(x, y, static_cast<size_t>(m.color(x, y)));
    }
  };
  // Both candidates keep the colours of the border; only the pixels inside are made here.
  std::array<Image, 2> candidates{out, out}, ycc{out, out};
  // Makes two full pictures: the first takes green from the row, the second from the column. Later
  // steps choose between them pixel by pixel.
  for (size_t k = 0; k < 2; ++k) {
    Image& p = candidates[k];
    const int i = k == 0 ? 1 : 0, j = 1 - i;
    each([&](int x, int y, size_t c) {
      const auto r = [&](int n) { return m.at(x + n * i, y + n * j); };
      // Half of both neighbours and of the centre, less a quarter of the samples two steps away.
      // Each term is shifted by itself, so the lost fractions must stay where they are to match
      // byte for byte.
      p.at(x, y)[1] = c == 1 ? r(0) : m.limit((r(-1) >> 1) + (r(1) >> 1) + (r(0) >> 1) - (r(-2) >> 2) - (r(2) >> 2));
    });
    // This needs a pass of its own, because over() reads the green of neighbours that come later
    // in the frame.
    each([&](int x, int y, size_t c) {
      const auto over = [&](int dx, int dy) { return m.at(x + dx, y + dy) - p.at(x + dx, y + dy)[1]; };
      const int center = m.at(x, y);
      if (c != 1) {
        p.at(x, y)[c] = center;
        // Adds the mean difference between colour and green at the four diagonal neighbours to the
        // green made here.
        p.at(x, y)[2 - c] =
            m.limit(p.at(x, y)[1] + over(-1, -1) / 4 + over(1, -1) / 4 + over(-1, 1) / 4 + over(1, 1) / 4);
      } else {
        const size_t h = static_cast<size_t>(m.color(x + 1, y));
        p.at(x, y)[h] = m.limit(center + over(-1, 0) / 2 + over(1, 0) / 2);
        p.at(x, y)[2 - h] = m.limit(center + over(0, -1) / 2 + over(0, 1) / 2);
      }
    });
    // Integer division gives the step from 8 bits to the depth: 1, 4, 16, 64 or 257. It scales the
    // offsets 16 and 128.
    const double s = m.max / 255;
    for (size_t n = 0; n < p.pixels.size(); ++n) {
      const double b = p.pixels[n][0], g = p.pixels[n][1], r = p.pixels[n][2];
      const auto stored = [&](double v) { return m.limit(static_cast<int64_t>(v)); };
      // Luma, blue chroma and red chroma, in this order. They are stored as limited integers, so
      // the comparisons below work on truncated values.
      ycc[k].pixels[n] = {stored(16 * s + 0.2567882352941176 * r + 0.5041294117647058 * g + 0.09790588235294118 * b),
                          stored(128 * s - 0.1482235294117647 * r - 0.2909921568627451 * g + 0.4392156862745098 * b),
                          stored(128 * s + 0.4392156862745098 * r - 0.36778823529411764 * g - 0.07142745098039215 * b)};
    }
  }
  // For each candidate, counts how many neighbours look alike. Border pixels keep 0, so they have
  // no vote below.
  std::array<std::vector<int>, 2> even{std::vector<int>(out.pixels.size()), std::vector<int>(out.pixels.size())};
  const auto index = [&](int x, int y) {
    return static_cast<size_t>(y) * static_cast<size_t>(m.width) + static_cast<size_t>(x);
  };
  each([&](int x, int y, size_t) {
    const auto luma = [&](size_t k, int dx, int dy) {
      return std::abs(ycc[k].at(x + dx, y + dy)[0] - ycc[k].at(x, y)[0]);
    };
    const auto chroma = [&](size_t k, int dx, int dy) {
      const auto &a = ycc[k].at(x + dx, y + dy), &b = ycc[k].at(x, y);
      const int64_t u = a[1] - b[1], v = a[2] - b[2];
      return u * u + v * v;
    };
    // The luma bound is the smaller of two numbers: the largest step along the row in the first
    // candidate, and along the column in the second.
    const int near_luma = std::min(std::max(luma(0, -1, 0), luma(0, 1, 0)), std::max(luma(1, 0, -1), luma(1, 0, 1)));
    // The root is cut to an integer and squared again later, which lowers the bound: a squared
    // distance of 10 gives 3, so just distances up to 9 pass.
    const int64_t near = static_cast<int64_t>(std::sqrt(static_cast<double>(
        std::min(std::max(chroma(0, -1, 0), chroma(0, 1, 0)), std::max(chroma(1, 0, -1), chroma(1, 0, 1))))));
    for (size_t k = 0; k < 2; ++k) {
      for (const auto [i, j] : {std::array{0, 1}, {1, 0}, {0, 0}, {-1, 0}, {0, -1}}) {
        // The pixel is compared with itself too, which counts whenever it is reached, so the count
        // runs from 1 to 5.
        even[k][index(x, y)] += luma(k, i, j) <= near_luma && chroma(k, i, j) <= near * near;
      }
    }
  });
  // The counts are summed over 3 x 3 pixels, so all of them must be ready first. A tie takes the
  // second candidate.
  each([&](int x, int y, size_t) {
    std::array<int, 2> sum{};
    for (size_t k = 0; k < 2; ++k) {
      for (int j = -1; j <= 1; ++j) {
        for (int i = -1; i <= 1; ++i) sum[k] += even[k][index(x + i, y + j)];
      }
    }
    out.at(x, y) = candidates[sum[0] > sum[1] ? 0 : 1].at(x, y);
  });
  // Pixels are refined in place, so neighbours above and to the left are refined already.
  each([&](int x, int y, size_t) {
    auto& p = out.at(x, y);
    // The straight neighbours come first, because a count of 4 is meant to take just those.
    constexpr std::array<std::array<int, 2>, 8> around{
        {{0, -1}, {-1, 0}, {1, 0}, {0, 1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}}};
    const auto median = [&](size_t count, size_t a, size_t b) {
      std::array<int, 8> d{};
      for (size_t n = 0; n < count; ++n)
        d[n] = out.at(x + around[n][0], y + around[n][1])[a] - out.at(x + around[n][0], y + around[n][1])[b];
      std::sort(d.begin(), d.begin() + static_cast<ptrdiff_t>(count));
      // The count is even, so the median is the mean of the two middle differences.
      return (d[count / 2 - 1] + d[count / 2]) / 2;
    };
    // Red and blue are both rebuilt from the old green. Green then follows from the new red and
    // blue, as the mean of two estimates, so it must come last.
    const int g = p[1];
    p[2] = m.limit(g + median(8, 2, 1));
    p[0] = m.limit(g + median(8, 0, 1));
    p[1] = m.limit((p[2] + p[0] + median(4, 1, 2) + median(4, 1, 0)) / 2);
  });
}

// The border comes first since two of the methods read it. Methods 1 to 3 are gradients, ppg and
// ahd; any other number means bilinear.
inline void demosaic(const Mosaic& m, int method, Image& out) {
  demosaic_border(m, out);
  constexpr std::array methods{demosaic_bilinear, demosaic_vng, demosaic_ppg, demosaic_ahd};
  methods[method >= 1 && method <= 3 ? static_cast<size_t>(method) : 0](m, out);
}

// The settings with which render() makes a picture from a raw frame. The pipeline under test gets the same settings
// through its setters.
struct Scene {
  IspParams params;
  IspSettings look;
  std::array<uint16_t, 3> black{};  // black levels of red, green and blue
  // init_gains are the camera's own; gains follow from temperature and tint.
  std::array<int32_t, 3> init_gains{256, 256, 256}, gains{256, 256, 256};
  // matrix takes effect if user_matrix is set, or if hue or saturation is not neutral.
  IspMatrix matrix{1, 0, 0, 0, 1, 0, 0, 0, 1};
  bool user_matrix = false;
  std::vector<uint16_t> linear, curve;  // an empty table changes nothing
  // binning is the number of raw pixels that one picture pixel spans along each axis.
  int method = 0, phase = 0, binning = 1;
  // An empty region means the full frame.
  PictureRect region{};
  PictureRect inverted{};  // the part that is shown as a negative, in raw pixels of the full frame
};

// The four bins have 256 entries at any depth. raw_bins has one entry for each sample value, for
// red, green and blue in turn, or a single set if the picture is grey.
struct Result {
  std::vector<uint8_t> picture;
  std::array<std::vector<uint32_t>, 4> bins;  // histograms of luma, red, green and blue
  std::vector<uint32_t> raw_bins;
};

inline int luma(const std::array<int, 3>& p) {
  return static_cast<int>(0.299 * p[2] + 0.587 * p[1] + 0.114 * p[0]);
}
// Equal channels are returned untouched, since the weighted sum can fall just short of the value
// and be cut to one less.
inline int grey(const std::array<int, 3>& p) {
  return p[0] == p[1] && p[1] == p[2] ? p[0] : luma(p);
}

// Renders a frame from width x height raw samples. picture is what the output buffer holds beforehand, since not every
// byte of it is overwritten.
inline Result render(const Scene& s, const std::vector<int>& raw, int width, int height, std::vector<uint8_t> picture) {
  const IspParams& p = s.params;
  const int depth = p.wide ? p.raw_depth : 8, max = (1 << depth) - 1;
  const uint8_t flags = s.look.process_flags;
  Mosaic m{width, height, s.phase, max, raw};
  // A region can start on another colour of the pattern. Row 0 of the samples is the bottom row of
  // the region, so the vertical offset is counted from the bottom.
  if (!s.region.empty()) m.phase = bayer_phase_for_offset(s.phase, s.region.left, p.height - s.region.bottom);

  std::array<int64_t, 3> gains{};
  // The products need 64 bits; just their ratios to the smallest matter.
  for (size_t c = 0; c < 3; ++c) gains[c] = int64_t{s.init_gains[c]} * s.gains[c];
  const int64_t weakest = std::min({gains[0], gains[1], gains[2]});
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      int& v = m.samples[static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x)];
      // Black levels and gains are ordered red, green, blue, the reverse of color(). A monochrome
      // frame uses the first entry.
      const size_t c = p.color ? static_cast<size_t>(2 - m.color(x, y)) : 0;
      // Samples are cut before anything else, so that later they can index tables of 2^depth
      // entries.
      v = std::min(v, max);
      if (flags & kIspBlackBalance) v = std::max(v - s.black[c], 0);
      // Black is subtracted before this, so the gain does not multiply the black level.
      if (p.color && (flags & kIspWhiteBalance))
        v = static_cast<int>(
            std::min(static_cast<double>(v) * static_cast<double>(gains[c]) / static_cast<double>(weakest), 1.0 * max));
      if (!s.linear.empty() && (flags & kIspLinear)) v = s.linear[static_cast<size_t>(v)];
    }
  }

  Image image(width, height);
  if (p.color) {
    demosaic(m, s.method, image);
  } else {
    for (size_t n = 0; n < image.pixels.size(); ++n) image.pixels[n].fill(m.samples[n]);
  }

  if (s.look.vignetting && s.region.empty()) {
    const auto table = vignet_gains(p.raw_width, p.raw_height, s.look.vignetting_amount, s.look.vignetting_mid_point);
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        // Distances are measured in raw pixels, because the table was made for the raw size. A
        // binned picture thus reads the same gains as a full one.
        const double dx = (width / 2 - x) * s.binning, dy = (height / 2 - y) * s.binning;
        const double g = table[static_cast<size_t>(std::sqrt(dx * dx + dy * dy))];
        auto& q = image.at(x, y);
        const double b = q[0], n = q[1], r = q[2];
        const auto lim = [&](double v) { return v > 0 ? v < max ? static_cast<int>(v) : max : 0; };
        // The gain does not multiply the channels: all three get about the same addition, (g - 1)
        // * (luma + 18.63), so colour differences remain. A grey of 100 with g = 1.5 becomes 159.
        q = {lim((0.29901792 * g - 0.29895) * r + (0.58697404 * g - 0.58701) * n + (0.11399476 * g + 0.88595) * b +
                 18.6304 * g - 18.635),
             lim((0.29901792 * g - 0.299) * r + (0.58697404 * g + 0.41304) * n + (0.11399476 * g - 0.11403) * b +
                 18.6304 * g - 18.639),
             lim((0.29901792 * g + 0.70096) * r + (0.58697404 * g - 0.58701) * n + (0.11399476 * g - 0.11395) * b +
                 18.6304 * g - 18.634)};
        // The constants differ slightly between channels, so one result is copied to keep a
        // monochrome pixel grey.
        if (!p.color) q.fill(q[2]);
      }
    }
  }

  const bool levels =
      s.look.level_low != std::array<uint8_t, 4>{} || s.look.level_high != std::array<uint8_t, 4>{255, 255, 255, 255};
  const bool color_stage = flags & kIspColor;
  // The monochrome setting has an effect only while the colour stage or the levels are active.
  const bool is_grey = !p.color || (s.look.monochrome && (color_stage || levels));
  const IspTable tone = color_stage ? tone_table(depth, s.look.contrast, s.look.brightness, s.look.gamma) : IspTable{};
  const auto m9 = combined_matrix(hs_matrix(s.look.hue, s.look.saturation), s.matrix);
  Result out;
  for (auto& b : out.bins) b.resize(256);
  out.raw_bins.resize((static_cast<size_t>(max) + 1) * (is_grey ? 1 : 3));
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      // The steps run in a fixed order: grey, matrix, tone, histograms, levels, curve, raw
      // histogram, inverted part. So bins do not show levels or curve, while raw_bins do, and
      // neither shows an inversion.
      auto& q = image.at(x, y);
      if (is_grey) q.fill(grey(q));
      if (!is_grey && color_stage && (s.user_matrix || s.look.hue != 0 || s.look.saturation != 128)) {
        // The copy is needed because each row reads all three old values while the new ones are
        // being written.
        const auto in = q;
        for (size_t row = 0; row < 3; ++row) {
          // An entry can reach 64 * 16384, and times a 16-bit sample this overflows 32 bits.
          const int64_t sum =
              int64_t{m9[row * 3]} * in[2] + int64_t{m9[row * 3 + 1]} * in[1] + int64_t{m9[row * 3 + 2]} * in[0];
          q[2 - row] = sum < 0 ? 0 : static_cast<int>(std::min<int64_t>(sum >> 14, max));
        }
      }
      for (int& v : q) v = tone.empty() ? v : tone[static_cast<size_t>(v)];

      ++out.bins[0][static_cast<size_t>((is_grey ? q[0] : luma(q)) >> (depth - 8))];
      for (size_t c = 0; c < 3; ++c) ++out.bins[c + 1][static_cast<size_t>(q[2 - c] >> (depth - 8))];

      for (size_t c = 0; c < 3; ++c) {
        // Grey pictures use the fourth pair of levels; colour ones use the pair with the channel's
        // own index.
        const size_t pair = is_grey ? 3 : c;
        const int low = s.look.level_low[pair], high = s.look.level_high[pair];
        q[c] = std::min(static_cast<int>(std::max(0, q[c] - (low << (depth - 8))) * 255.0 / (high - low)), max);
        if (p.color && !s.curve.empty() && (flags & kIspCurve)) q[c] = s.curve[static_cast<size_t>(q[c])];
      }
      for (size_t c = 0; c < (is_grey ? 1 : 3); ++c)
        ++out.raw_bins[(static_cast<size_t>(max) + 1) * c + static_cast<size_t>(q[2 - c])];

      const PictureRect& i = s.inverted;
      // Converts raw coordinates of the full frame into picture pixels, relative to the region.
      const auto place = [&](int edge, int start) { return (edge - start) / s.binning; };
      // The rectangle counts rows from the other end, so y is flipped. Its right and bottom edges
      // are not included.
      if (x >= place(i.left, s.region.left) && x < place(i.right, s.region.left) &&
          height - 1 - y >= place(i.top, s.region.top) && height - 1 - y < place(i.bottom, s.region.top)) {
        for (int& v : q) v = max - v;
      }
    }
  }

  // The picture is mirrored, made negative and turned, and then written into rows of the format.
  const bool bytes = p.format != IspFormat::Rgb48 && p.format != IspFormat::Grey16;
  // If several turn bits are set, 90 goes before 180, and 180 before 270.
  const int turn = s.look.options & kIspRotate90    ? 90
                   : s.look.options & kIspRotate180 ? 180
                   : s.look.options & kIspRotate270 ? 270
                                                    : 0;
  const bool quarter = turn == 90 || turn == 270;
  // After a quarter turn the rows are as long as the picture was high.
  const size_t pitch = isp_row_bytes(p.format, quarter ? height : width);
  // Elements per pixel, indexed by the number of the format. Where there are four, the loop below
  // writes three, and the fourth keeps what picture held before.
  const size_t step = std::array<size_t, 5>{3, 3, 4, 1, 1}[static_cast<size_t>(p.format)];
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      // Mirroring picks the source pixel, and the turn then places it, so the mirror applies to
      // the unturned picture.
      const auto& q = image.at(s.look.mirror & 1 ? width - 1 - x : x, s.look.mirror & 2 ? height - 1 - y : y);
      int column = x, row = y;
      if (turn == 90) {
        // With a picture 4 wide and 3 high, pixel (0, 0) goes to column 0, row 3 here, and to
        // column 2, row 0 for 270.
        column = y;
        row = width - 1 - x;
      } else if (turn == 180) {
        column = width - 1 - x;
        row = height - 1 - y;
      } else if (turn == 270) {
        column = height - 1 - y;
        row = x;
      }
      for (size_t c = 0; c < std::min<size_t>(step, 3); ++c) {
        const int v = s.look.options & kIspNegative ? max - q[c] : q[c];
        const size_t element = static_cast<size_t>(column) * step + c;
        uint8_t* to = picture.data() + pitch * static_cast<size_t>(row);
        if (bytes) {
          // Byte formats keep the top 8 bits of the sample.
          to[element] = static_cast<uint8_t>(v >> (depth - 8));
        } else {
          const uint16_t word = static_cast<uint16_t>(v);
          // Copying bytes works even if the row does not start at an even address.
          memcpy(to + element * 2, &word, 2);
        }
      }
    }
  }
  out.picture = std::move(picture);
  return out;
}

}  // namespace reference
