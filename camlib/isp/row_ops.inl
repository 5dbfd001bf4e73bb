// Compiled once for each instruction set. Everything here is local to its file, and no standard header with inline
// functions comes in: the linker might keep the copy that not every processor can run.
#include "camlib/isp/rows.h"

namespace {

template <class T>
inline T smaller(T a, T b) {
  return a < b ? a : b;
}
inline int limit(int v, int max) {
  return v < 0 ? 0 : v > max ? max : v;
}
// Truncates; what is no number gives 0.
inline int sample(double v, int max) {
  return v > 0 ? v < max ? static_cast<int>(v) : max : 0;
}

template <class S>
void load(const S* in, S* out, int width, const S* even, const S* odd, int max) {
  if (!even && !odd) {
    for (int x = 0; x < width; ++x) out[x] = smaller(in[x], static_cast<S>(max));
    return;
  }
  for (int x = 0; x < width; x += 2) {
    const S a = smaller(in[x], static_cast<S>(max)), b = x + 1 < width ? smaller(in[x + 1], static_cast<S>(max)) : S{0};
    out[x] = even ? even[a] : a;
    out[x + 1] = odd ? odd[b] : b;
  }
}

template <class S>
void bilinear(const S* up, const S* mid, const S* down, int width, int green, S* own, S* greens, S* opposite) {
  for (int x = 0; x < width; ++x) {
    const bool is_green = (x & 1) == green;
    const int c = mid[x], sides = mid[x - 1] + mid[x + 1], ends = up[x] + down[x];
    const int corners = up[x - 1] + up[x + 1] + down[x - 1] + down[x + 1];
    own[x] = static_cast<S>(is_green ? sides >> 1 : c);
    greens[x] = static_cast<S>(is_green ? (c + up[x - 1]) >> 1 : (sides + ends) >> 2);
    opposite[x] = static_cast<S>(is_green ? ends >> 1 : corners >> 2);
  }
}

template <class S, class Sum>
void multiply(S* b, S* g, S* r, int width, const int32_t* m, int max) {
  for (int x = 0; x < width; ++x) {
    const Sum in_r = r[x], in_g = g[x], in_b = b[x];
    const auto out = [&](int row) {
      const Sum sum = m[row * 3] * in_r + m[row * 3 + 1] * in_g + m[row * 3 + 2] * in_b;
      const Sum v = sum >> 14;
      return static_cast<S>(v < 0 ? 0 : v > max ? max : v);
    };
    r[x] = out(0);
    g[x] = out(1);
    b[x] = out(2);
  }
}

template <class S>
void matrix(S* b, S* g, S* r, int width, const int32_t* m, int max) {
  int64_t most = 0;
  for (int row = 0; row < 9; row += 3) {
    int64_t sum = 0;
    for (int i = row; i < row + 3; ++i) sum += m[i] < 0 ? -static_cast<int64_t>(m[i]) : m[i];
    most = sum > most ? sum : most;
  }
  if (most * max < INT32_MAX) {
    multiply<S, int32_t>(b, g, r, width, m, max);
  } else {
    multiply<S, int64_t>(b, g, r, width, m, max);
  }
}

template <class S>
void table(S* row, int width, const S* t) {
  for (int x = 0; x < width; ++x) row[x] = t[row[x]];
}

template <class S>
void to_bytes(const S* row, int width, const uint8_t* t, uint8_t* out) {
  for (int x = 0; x < width; ++x) out[x] = t[row[x]];
}

inline int luma_of(int b, int g, int r) {
  return static_cast<int>(0.299 * r + 0.587 * g + 0.114 * b);
}

template <class S>
void luma(const S* b, const S* g, const S* r, int width, S* out) {
  for (int x = 0; x < width; ++x) out[x] = static_cast<S>(luma_of(b[x], g[x], r[x]));
}

template <class S>
void grey(const S* b, const S* g, const S* r, int width, S* out) {
  for (int x = 0; x < width; ++x) {
    const int l = luma_of(b[x], g[x], r[x]);
    out[x] = b[x] == g[x] && g[x] == r[x] ? b[x] : static_cast<S>(l);
  }
}

template <class S>
void vignet(S* b, S* g, S* r, int width, int dx, int dy, int step, const double* gains, int max) {
  const double dy2 = static_cast<double>(dy) * dy;
  for (int x = 0; x < width; ++x) {
    const double d = dx - static_cast<double>(x) * step;
    const double v = gains[static_cast<int>(__builtin_sqrt(d * d + dy2))];
    const double red = 0.29901792 * v, green = 0.58697404 * v, blue = 0.11399476 * v, shift = 18.6304 * v;
    const double in_r = r[x], in_g = g[x], in_b = b[x];
    b[x] = static_cast<S>(
        sample((red - 0.29895) * in_r + (green - 0.58701) * in_g + (blue + 0.88595) * in_b + shift - 18.635, max));
    g[x] = static_cast<S>(
        sample((red - 0.299) * in_r + (green + 0.41304) * in_g + (blue - 0.11403) * in_b + shift - 18.639, max));
    r[x] = static_cast<S>(
        sample((red + 0.70096) * in_r + (green - 0.58701) * in_g + (blue - 0.11395) * in_b + shift - 18.634, max));
  }
}

template <class S>
void reverse(const S* row, int width, S* out) {
  for (int x = 0; x < width; ++x) out[x] = row[width - 1 - x];
}

template <class S, int Step>
void pack(const S* b, const S* g, const S* r, int width, S* out) {
  for (int x = 0; x < width; ++x, out += Step) {
    out[0] = b[x];
    out[1] = g[x];
    out[2] = r[x];
  }
}

template <class S>
constexpr RowOps<S> ops() {
  return {load<S>, bilinear<S>, matrix<S>,  table<S>,   to_bytes<S>, luma<S>,
          grey<S>, vignet<S>,   reverse<S>, pack<S, 3>, pack<S, 4>};
}

}  // namespace

extern const RowSet ROW_SET;
constinit const RowSet ROW_SET = {ROW_SET_NAME, ops<uint8_t>(), ops<uint16_t>()};
