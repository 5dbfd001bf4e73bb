#include "camlib/isp/demosaic.h"

#include <algorithm>
#include <cstring>
#include <utility>

bool RowStore::start(size_t bytes) {
  used_ = 0;
  if (bytes == laid_out_) return true;
  if (bytes > size_) {
    block_ = platform::big_block(bytes);
    size_ = block_ ? bytes : 0;
  }
  laid_out_ = size_ ? bytes : 0;
  // Loops also add up the samples in the padding of the rows (see kRowPad). Old data there could make these sums
  // overflow.
  if (laid_out_) memset(block_.get(), 0, bytes);
  return laid_out_ > 0;
}

template <class S>
bool MosaicRows<S>::start(const Mosaic<S>& m, IspMethod method) {
  m_ = m;
  method_ = method;
  ring_row_.fill(-1);
  prepared_.fill(-1);
  const bool deep = m.max > 4095;
  const size_t row = RowStore::row_bytes(m.width, sizeof(S)), wide = RowStore::row_bytes(m.width, deep ? 4 : 2);
  if (!store_.start(row * (kRing + 6) + (method_ == IspMethod::Vng ? wide * 27 : 0))) return false;
  for (S*& r : ring_) r = store_.take<S>(m.width);
  for (S*& r : greens_) r = store_.take<S>(m.width);
  for (S*& r : unused_) r = store_.take<S>(m.width);
  const auto place = [&]<class T>(std::array<VngRow<T>, 3>& rows) {
    for (VngRow<T>& r : rows) {
      for (T** p :
           {&r.samples, &r.own, &r.opposite, &r.straight, &r.diagonal, &r.north, &r.side, &r.northeast, &r.northwest}) {
        *p = store_.take<T>(m.width);
      }
    }
  };
  if (method_ == IspMethod::Vng) deep ? place(deep_vng_) : place(vng_);
  return true;
}

template <class S>
const S* MosaicRows<S>::raw(int y) {
  if (y < 0 || y >= m_.height) return nullptr;
  const S* in = m_.samples + static_cast<size_t>(y) * static_cast<size_t>(m_.width);
  if (m_.direct() && y > 0 && y < m_.height - 1) return in;
  const size_t slot = static_cast<size_t>(y % kRing);
  if (std::exchange(ring_row_[slot], y) != y) {
    m_.ops->load(in, ring_[slot], m_.width, m_.tables[m_.color(0, y)], m_.tables[m_.color(1, y)], m_.max);
  }
  return ring_[slot];
}

template <class S>
void MosaicRows<S>::border_pixel(const std::array<const S*, 3>& rows, int x, int y,
                                 const std::array<S*, 3>& out) const {
  std::array<uint32_t, 3> sum{}, count{};
  for (int dy = -1; dy <= 1; ++dy) {
    const S* row = rows[static_cast<size_t>(dy + 1)];
    for (int i = std::max(x - 1, 0); row && i <= std::min(x + 1, m_.width - 1); ++i) {
      sum[m_.color(i, y + dy)] += row[i];
      ++count[m_.color(i, y + dy)];
    }
  }
  for (size_t c = 0; c < 3; ++c) out[c][x] = static_cast<S>(c == m_.color(x, y) ? rows[1][x] : sum[c] / count[c]);
}

template <class S>
void MosaicRows<S>::border_ends(int y, const std::array<S*, 3>& out) {
  const std::array<const S*, 3> rows{raw(y - 1), raw(y), raw(y + 1)};
  for (int x : {0, 1, m_.width - 2, m_.width - 1}) border_pixel(rows, x, y, out);
}

// Makes a row at the upper or lower edge of the frame by the bilinear way. If there is no row above or below, the row
// on the other side takes its place. Green samples stay as they are. In the outermost rows, the missing green is the
// mean of only three neighbours.
template <class S>
void MosaicRows<S>::border_row(int y, const std::array<S*, 3>& out) {
  const S *const up = raw(y - 1), *const mid = raw(y), *const down = raw(y + 1);
  const int green = m_.green(y);
  const size_t own = m_.own(y);
  m_.ops->bilinear(up ? up : down, mid, down ? down : up, m_.width, green, out[own], out[1], out[2 - own]);
  for (int x = green; x < m_.width; x += 2) out[1][x] = mid[x];
  if (!up || !down) {
    const S* const next = up ? up : down;
    for (int x = 1 + green; x < m_.width - 1; x += 2)
      out[1][x] = static_cast<S>((mid[x - 1] + mid[x + 1] + next[x]) / 3);
  }
  border_ends(y, out);
}

template <class S>
void MosaicRows<S>::colors(int y, const std::array<S*, 3>& out) {
  if (y < 2 || y >= m_.height - 2) return border_row(y, out);
  if (method_ == IspMethod::Vng) {
    m_.max > 4095 ? vng(y, deep_vng_, m_.methods->deep_vng, out) : vng(y, vng_, m_.methods->vng, out);
  } else if (method_ == IspMethod::Ppg) {
    ppg(y, out);
  } else {
    const size_t own = m_.own(y);
    m_.ops->bilinear(raw(y - 1), raw(y), raw(y + 1), m_.width, m_.green(y), out[own], out[1], out[2 - own]);
  }
  border_ends(y, out);
}

template <class S>
template <class T>
void MosaicRows<S>::vng(int y, std::array<VngRow<T>, 3>& rows, const VngOps<S, T>& ops, const std::array<S*, 3>& out) {
  std::array<VngRow<T>, 3> near{};
  for (int i = -1; i <= 1; ++i) {
    const size_t slot = static_cast<size_t>((y + i) % 3);
    near[static_cast<size_t>(i + 1)] = rows[slot];
    if (std::exchange(prepared_[slot], y + i) == y + i) continue;
    // Only one row lies above row 1, so row 0 is passed twice. This makes the gradients of row 1 wrong, but nothing
    // uses them.
    const S* const above = raw(y + i - 2);
    const S* const four[] = {above ? above : raw(0), raw(y + i - 1), raw(y + i), raw(y + i + 1)};
    ops.prepare(four, m_.width, m_.green(y + i), rows[slot]);
  }
  const S* const five[] = {raw(y - 2), raw(y - 1), raw(y), raw(y + 1), raw(y + 2)};
  const size_t own = m_.own(y);
  ops.finish(five, near.data(), m_.width, m_.green(y), m_.max, out[own], out[1], out[2 - own]);
}

// Returns the green values of all pixels of row y. They are kept for a while, since the rows above and below need them
// as well.
template <class S>
const S* MosaicRows<S>::ppg_greens(int y) {
  const size_t slot = static_cast<size_t>(y % 3);
  if (std::exchange(prepared_[slot], y) == y) return greens_[slot];
  const std::array<S*, 3> out{unused_[0], greens_[slot], unused_[2]};
  if (y < 2 || y >= m_.height - 2) {
    border_row(y, out);
  } else {
    const S* const five[] = {raw(y - 2), raw(y - 1), raw(y), raw(y + 1), raw(y + 2)};
    m_.methods->ppg_greens(five, m_.width, m_.green(y), m_.max, greens_[slot]);
    border_ends(y, out);
  }
  return greens_[slot];
}

template <class S>
void MosaicRows<S>::ppg(int y, const std::array<S*, 3>& out) {
  const S* const greens[] = {ppg_greens(y - 1), ppg_greens(y), ppg_greens(y + 1)};
  const S* const five[] = {raw(y - 2), raw(y - 1), raw(y), raw(y + 1), raw(y + 2)};
  const size_t own = m_.own(y);
  m_.methods->ppg(five, greens, m_.width, m_.green(y), m_.max, out[own], out[2 - own]);
  std::copy_n(greens[1], m_.width, out[1]);
}

template class MosaicRows<uint8_t>;
template class MosaicRows<uint16_t>;
