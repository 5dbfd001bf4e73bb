// Demosaicing by a variable number of gradients, part of row_ops.inl.
//
// Each pixel has eight gradients, which are sums of absolute differences. Neighbours share them: the gradient towards
// the north of one pixel is that towards the south of the pixel above. So each row is prepared once, and a pixel takes
// its gradients from its own row and the row below.
//
// In each chosen direction, a pixel takes its missing colours from the neighbour there. For a colour that this
// neighbour lacks too, it takes the mean of the pixels around the neighbour.

template <class S, class T>
void vng_prepare(const S* const raw[4], int width, int green, const VngRow<T>& out) {
  const S *const a = raw[0], *const b = raw[1], *const c = raw[2], *const d = raw[3];
  const Vec<T> is_green = lanes_of<T>(green);
  for (int x = 0; x < width; x += kLanes<T>) {
    const auto from = [&](const S* row, int dx) INLINE_LAMBDA { return wide<T>(row + x + dx); };
    const Vec<T> a0 = from(a, 0), al = from(a, -1), ar = from(a, 1), b0 = from(b, 0), bl = from(b, -1), br = from(b, 1);
    const Vec<T> c0 = from(c, 0), cl = from(c, -1), cr = from(c, 1), d0 = from(d, 0), dl = from(d, -1), dr = from(d, 1);
    const Vec<T> all2 = from(a, -2), arr = from(a, 2), bll = from(b, -2), brr = from(b, 2);

    const Vec<T> ends = (b0 + d0) >> 1, corners = (bl + br + dl + dr) >> 2, around = (b0 + d0 + cl + cr) >> 2;
    put(out.samples + x, c0);
    put(out.own + x, pick(is_green, (cl + cr) >> 1, c0));
    put(out.opposite + x, pick(is_green, ends, corners));
    put(out.straight + x, pick(is_green, c0, corners));
    put(out.diagonal + x, pick(is_green, ends, around));

    put(out.north + x, distance(b0, d0) + (distance(bl, dl) >> 1) + (distance(br, dr) >> 1) +  //
                           distance(a0, c0) + (distance(al, cl) >> 1) + (distance(ar, cr) >> 1));
    put(out.side + x, distance(cl, cr) + (distance(bl, br) >> 1) + (distance(dl, dr) >> 1));
    const auto diagonal = [&](Vec<T> ahead, Vec<T> b_ahead, Vec<T> a2, Vec<T> b2, Vec<T> c1, Vec<T> c_back,
                              Vec<T> d_back) INLINE_LAMBDA {
      const Vec<T> greens = distance(ahead, c_back) + distance(b2, d0);
      const Vec<T> others =
          (distance(b0, c_back) >> 1) + (distance(c1, d0) >> 1) + (distance(ahead, b0) >> 1) + (distance(b2, c1) >> 1);
      return distance(b_ahead, d_back) + distance(a2, c0) + pick(is_green, greens, others);
    };
    put(out.northeast + x, diagonal(ar, br, arr, brr, cr, cl, dl));
    put(out.northwest + x, diagonal(al, bl, all2, bll, cl, cr, dr));
  }
}

// Returns 32768 / n for n = 1..8, rounded up. The results are unsigned: -32768 stands for 32768.
INLINE Vec<int16_t> inverse(Vec<int16_t> n) {
#if ROW_BYTES == 64
  const __m128i table = _mm_setr_epi16(-32768, 16384, 10923, 8192, 6554, 5462, 4682, 4096);
  return (Vec<int16_t>)_mm512_permutexvar_epi16((Raw)(n - 1), _mm512_castsi128_si512(table));
#elif ROW_BYTES == 32
  const Raw table = _mm256_broadcastsi128_si256(_mm_setr_epi16(-32768, 16384, 10923, 8192, 6554, 5462, 4682, 4096));
  // The shuffle moves single bytes, so each element of the index holds the places of both bytes of its table entry.
  return (Vec<int16_t>)_mm256_shuffle_epi8(table, (Raw)((n - 1) * 0x0202 + 0x0100));
#else
  constexpr int16_t table[8] = {-32768, 16384, 10923, 8192, 6554, 5462, 4682, 4096};
  Vec<int16_t> found{};
  for (int16_t i = 0; i < 8; ++i) found |= (n == static_cast<int16_t>(i + 1)) & table[i];
  return found;
#endif
}

// Returns sum / n for n = 1..8, rounded towards zero.
INLINE Vec<int16_t> divide(Vec<int16_t> sum, Vec<int16_t> n) {
  const Vec<int16_t> size = size_of(sum);
  const Vec<int16_t> q = (Vec<int16_t>)MM(mulhi_epu16)((Raw)((Vec<uint16_t>)size << 1), (Raw)inverse(n));
  const Vec<int16_t> exact = q + (q * n > size);  // q may be one too great; the comparison is then -1
  return sum < 0 ? -exact : exact;
}
INLINE Vec<int32_t> divide(Vec<int32_t> sum, Vec<int32_t> n) {
  // Adding 0.5 keeps all quotients away from whole numbers, so that rounding can't change their integer part.
  const Vec<float> size = __builtin_convertvector(size_of(sum), Vec<float>) + 0.5f;
  const Vec<int32_t> q = __builtin_convertvector(size / __builtin_convertvector(n, Vec<float>), Vec<int32_t>);
  return sum < 0 ? -q : q;
}

template <class S, class T>
void vng_finish(const S* const raw[5], const VngRow<T> rows[3], int width, int green, int max, S* own, S* greens,
                S* opposite) {
  const VngRow<T>&above = rows[0], &here = rows[1], &below = rows[2];
  const Vec<T> is_green = lanes_of<T>(green), top = all<T>(static_cast<T>(max));
  for (int x = 0; x < width; x += kLanes<T>) {
    const auto from = [&](int dx, int dy) INLINE_LAMBDA { return wide<T>(raw[2 + dy] + x + dx); };
    const Vec<T> center = from(0, 0), side = at(here.side + x);
    const Vec<T> north = at(here.north + x), south = at(below.north + x);
    const Vec<T> east = side + at(here.side + x + 1), west = side + at(here.side + x - 1);
    const Vec<T> northeast = at(here.northeast + x), southwest = at(below.northeast + x - 1);
    const Vec<T> northwest = at(here.northwest + x), southeast = at(below.northwest + x + 1);
    const Vec<T> low = least(least(least(north, south), least(east, west)),
                             least(least(northeast, southwest), least(northwest, southeast)));
    const Vec<T> high =
        most(most(most(north, south), most(east, west)), most(most(northeast, southwest), most(northwest, southeast)));
    const Vec<T> threshold = low + (high >> 1);

    // `missing` stands for green if the pixel isn't green, and otherwise for the other colour of its row.
    Vec<T> n{}, sum_same{}, sum_missing{}, sum_opposite{};
    const auto add = [&](Vec<T> gradient, Vec<T> same, const T* missing, const T* other) INLINE_LAMBDA {
      const Vec<T> chosen = gradient <= threshold;
      n -= chosen;
      sum_same += same & chosen;
      sum_missing += at(missing) & chosen;
      sum_opposite += at(other) & chosen;
    };
    const auto halfway = [&](int dx, int dy) INLINE_LAMBDA { return (center + from(2 * dx, 2 * dy)) >> 1; };
    const auto slanted = [&](int dx, int dy) INLINE_LAMBDA { return pick(is_green, from(dx, dy), halfway(dx, dy)); };
    add(north, halfway(0, -1), above.straight + x, above.own + x);
    add(south, halfway(0, 1), below.straight + x, below.own + x);
    add(east, halfway(1, 0), here.samples + x + 1, here.opposite + x + 1);
    add(west, halfway(-1, 0), here.samples + x - 1, here.opposite + x - 1);
    add(northeast, slanted(1, -1), above.diagonal + x + 1, above.own + x + 1);
    add(southwest, slanted(-1, 1), below.diagonal + x - 1, below.own + x - 1);
    add(northwest, slanted(-1, -1), above.diagonal + x - 1, above.own + x - 1);
    add(southeast, slanted(1, 1), below.diagonal + x + 1, below.own + x + 1);

    const auto finished = [&](Vec<T> sum)
                              INLINE_LAMBDA { return most(least(center + divide(sum - sum_same, n), top), Vec<T>{}); };
    const Vec<T> missing = finished(sum_missing);
    put_narrow<S, T>(greens + x, pick(is_green, center, missing));
    put_narrow<S, T>(own + x, pick(is_green, missing, center));
    put_narrow<S, T>(opposite + x, finished(sum_opposite));
  }
}

template <class S, class T>
constexpr VngOps<S, T> vng_ops() {
  return {vng_prepare<S, T>, vng_finish<S, T>};
}
