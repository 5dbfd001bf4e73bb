// The loops over one row of samples, once for each instruction set. All sets give the same results to the last bit.
//
// Rows lie in blocks with kRowPad samples to spare on both sides, which a loop may read and write. S is uint8_t, or
// uint16_t with samples of up to max. Colours are in the order blue, green, red.
#pragma once
#include <cstdint>
#include <span>

constexpr int kRowPad = 128;

template <class S>
struct RowOps {
  // Limits raw samples to max and sends them through the tables for even and odd columns. With null tables the samples
  // stay as they are.
  void (*load)(const S* in, S* out, int width, const S* even, const S* odd, int max);
  // Makes the two missing colours of every pixel. own is the colour of the row's pixels that aren't green, and green
  // the parity of the green columns. The outermost pixels come out wrong.
  void (*bilinear)(const S* up, const S* mid, const S* down, int width, int green, S* own, S* greens, S* opposite);
  // Applies a matrix. Its factors are in 1/16384, with rows for the resulting red, green and blue, and columns for the
  // same colours before.
  void (*matrix)(S* b, S* g, S* r, int width, const int32_t* matrix, int max);
  void (*table)(S* row, int width, const S* table);
  // Sends samples through the table, or shifts them to the right if the table is null.
  void (*to_bytes)(const S* row, int width, const uint8_t* table, int shift, uint8_t* out);
  void (*luma)(const S* b, const S* g, const S* r, int width, S* out);
  void (*grey)(const S* b, const S* g, const S* r, int width, S* out);  // makes the luma; grey pixels stay as they are
  // dx and dy lead from the middle of the frame to the first pixel, in full pixels; each pixel stands for `step` full
  // pixels.
  void (*vignet)(S* b, S* g, S* r, int width, int dx, int dy, int step, const double* gains, int max);
  void (*reverse)(const S* row, int width, S* out);
  void (*pack3)(const S* b, const S* g, const S* r, int width, S* out);
  void (*pack4)(const S* b, const S* g, const S* r, int width, S* out);  // leaves the fourth element alone
};

// The rows for demosaicing by a variable number of gradients. The lanes T can hold the sum of eight samples: int16_t up
// to 12 bits, else int32_t.
template <class T>
struct VngRow {
  T* samples;
  T *own, *opposite;  // the row's own colour beside green, and the third colour
  // What the rows above and below need for the colour that their own pixels lack: straight is for pixels in the same
  // column, diagonal for those in the next columns.
  T *straight, *diagonal;
  // Differences along these directions; the row below holds the other directions.
  T *north, *side, *northeast, *northwest;
};
template <class S, class T>
struct VngOps {
  // raw has two rows above, one above, the row itself and the one below.
  void (*prepare)(const S* const raw[4], int width, int green, const VngRow<T>& out);
  // raw has the rows from two above to two below; rows has the one above, the row itself and the one below.
  void (*finish)(const S* const raw[5], const VngRow<T> rows[3], int width, int green, int max, S* own, S* greens,
                 S* opposite);
};

// A group of rows that are refined together, in one plane for each colour. Where rows lie outside the frame, others
// take their place.
template <class S>
struct RefineGroup {
  S* const* planes;  // point at the first samples of blue, green and red
  size_t pitch;
  int width, height, first, rows, max;
  S* row(int color, int number) const {
    const int y = first + number;
    return planes[color] + pitch * static_cast<size_t>(y < height ? y : height - 1);
  }
};
constexpr int kRefineStateBytes = 64 * 32;
template <class S>
struct RefineOps {
  int lanes;  // number of rows of a group, and of steps of a call
  // Refines the next pixels of every row; row k is 2 * k pixels behind the first. state must be zeros before the first
  // call.
  void (*refine)(const RefineGroup<S>&, int call, void* state);
};

template <class S>
struct MethodOps {
  VngOps<S, int16_t> vng;
  VngOps<S, int32_t> deep_vng;
  // Patterned pixel grouping makes first the greens of a row, from two rows above to two below. Then, with the greens
  // of the rows around it, it makes the two other colours.
  void (*ppg_greens)(const S* const raw[5], int width, int green, int max, S* out);
  void (*ppg)(const S* const raw[5], const S* const greens[3], int width, int green, int max, S* own, S* opposite);
  // Adaptive homogeneity-directed demosaicing uses these loops; ahd.inl tells the steps.
  void (*ahd_greens)(const S* const raw[5], int width, int green, int max, S* h, S* v);
  void (*ahd_colors)(const S* const raw[3], const S* const greens[3], int width, int green, int max, S* own,
                     S* opposite);
  void (*ahd_ycc)(const S* b, const S* g, const S* r, int width, int max, S* y, S* u, S* v);
  void (*ahd_even)(const S* const h[3][3], const S* const v[3][3], int width, uint8_t* even_h, uint8_t* even_v);
  void (*ahd_choose)(const uint8_t* const even_h[3], const uint8_t* const even_v[3], const S* const h[3],
                     const S* const v[3], int width, S* const out[3]);
  RefineOps<S> refine, deep_refine;  // for samples of up to 12 bits, and of more
};

struct RowSet {
  const char* name;
  RowOps<uint8_t> bytes;
  RowOps<uint16_t> words;
  MethodOps<uint8_t> byte_methods;
  MethodOps<uint16_t> word_methods;
  template <class S>
  const RowOps<S>& of() const {
    if constexpr (sizeof(S) == 1) {
      return bytes;
    } else {
      return words;
    }
  }
  template <class S>
  const MethodOps<S>& methods() const {
    if constexpr (sizeof(S) == 1) {
      return byte_methods;
    } else {
      return word_methods;
    }
  }
};

std::span<const RowSet* const> row_sets();  // returns the sets that this processor can run, the best one last
const RowSet& row_set();                    // returns the set that is in use
void use_row_set(const RowSet&);            // chooses another set, for tests and benchmarks
