// The loops for demosaicing by patterned pixel grouping (PPG). This file is a part of row_ops.inl.

template <class S>
struct Quotient {
  typedef double Real __attribute__((vector_size(2 * ROW_BYTES)));
};
template <>
struct Quotient<uint8_t> {  // for 8-bit samples, float's rounding errors never change the whole part of a quotient
  typedef float Real __attribute__((vector_size(ROW_BYTES)));
};

template <class S>
void ppg_greens(const S* const raw[5], int width, int green, int max, S* out) {
  using T = SumOf<S>;
  const Vec<T> is_green = lanes_of<T>(green), top = all<T>(static_cast<T>(max));
  for (int x = 0; x < width; x += kLanes<T>) {
    const auto from = [&](int dx, int dy) INLINE_LAMBDA { return wide<T>(raw[2 + dy] + x + dx); };
    const Vec<T> center = from(0, 0), up = from(0, -1), down = from(0, 1), left = from(-1, 0), right = from(1, 0);
    const Vec<T> across = distance(left, right), along = distance(up, down);
    Vec<T> smallest{}, guess{};
    bool first = true;
    const auto look = [&](Vec<T> near, Vec<T> opposite, Vec<T> far, Vec<T> change) INLINE_LAMBDA {
      const Vec<T> gradient = 2 * distance(far, center) + change, v = 3 * near + opposite - far;
      guess = first ? v : gradient < smallest ? v : guess;
      smallest = first ? gradient : least(gradient, smallest);
      first = false;
    };
    look(up, down, from(0, -2), along);
    look(right, left, from(2, 0), across);
    look(left, right, from(-2, 0), across);
    look(down, up, from(0, 2), along);
    const Vec<T> missing = most(least(quarter(center + guess), top), Vec<T>{});
    put_narrow<S, T>(out + x, pick(is_green, center, missing));
  }
}

// Returns the missing red or blue of a pixel between two pixels that have this colour, with the values k1 and k3. l1,
// l2 and l3 are the greens of the three pixels in this order. If green only rises or only falls from l1 to l3, the
// colour changes in proportion to it.
template <class S>
INLINE Vec<int32_t> hue_transit(Vec<int32_t> l1, Vec<int32_t> l2, Vec<int32_t> l3, Vec<int32_t> k1, Vec<int32_t> k3,
                                int max) {
  using V = Vec<int32_t>;
  using Real = typename Quotient<S>::Real;
  const V first = l2 - l1, second = l3 - l2;
  const V slope = ((first > 0) & (second > 0)) | ((first < 0) & (second < 0));
  const Real rise = __builtin_convertvector(first & slope, Real) * __builtin_convertvector(k3 - k1, Real);
  const V along = k1 + __builtin_convertvector(rise / __builtin_convertvector(slope ? l3 - l1 : V{} + 1, Real), V);
  const V v = slope ? along : quarter(first - second) + ((k1 + k3) >> 1);
  return most(least(v, all<int32_t>(max)), V{});
}

template <class S>
void ppg(const S* const raw[5], const S* const greens[3], int width, int green, int max, S* own, S* opposite) {
  using V = Vec<int32_t>;
  const V is_green = lanes_of<int32_t>(green);
  for (int x = 0; x < width; x += kLanes<int32_t>) {
    const auto r = [&](int dx, int dy) INLINE_LAMBDA { return wide<int32_t>(raw[2 + dy] + x + dx); };
    const auto g = [&](int dx, int dy) INLINE_LAMBDA { return wide<int32_t>(greens[1 + dy] + x + dx); };
    const V center = r(0, 0), here = g(0, 0);
    const V g_ul = g(-1, -1), g_ur = g(1, -1), g_dl = g(-1, 1), g_dr = g(1, 1);
    const V r_ul = r(-1, -1), r_ur = r(1, -1), r_dl = r(-1, 1), r_dr = r(1, 1);
    const V rising = distance(center, r(-2, 2)) + distance(r(2, -2), center) + distance(here, g_dl) +
                     distance(g_ur, here) + distance(r_ur, r_dl);
    const V falling = distance(center, r(2, 2)) + distance(r(-2, -2), center) + distance(here, g_dr) +
                      distance(g_ul, here) + distance(r_ul, r_dr);
    const V fall = falling < rising;
    const V up = pick(is_green, g(0, -1), pick(fall, g_ul, g_ur)),
            down = pick(is_green, g(0, 1), pick(fall, g_dr, g_dl));
    const V k1 = pick(is_green, r(0, -1), pick(fall, r_ul, r_ur)), k3 = pick(is_green, r(0, 1), pick(fall, r_dr, r_dl));
    put_narrow<S, int32_t>(opposite + x, hue_transit<S>(up, here, down, k1, k3, max));
    const V between = hue_transit<S>(g(-1, 0), here, g(1, 0), r(-1, 0), r(1, 0), max);
    put_narrow<S, int32_t>(own + x, pick(is_green, between, center));
  }
}
