// Functions that work on one row of samples. There is one set of them for each instruction set; all sets give the same
// results to the last bit.
//
// On either side of a row lie kRowPad more samples, which a function may read and write. S is uint8_t, or uint16_t with
// samples of up to max. Colours are in the order blue, green, red.
#pragma once
#include <cstdint>
#include <span>

constexpr int kRowPad = 128;

template <class S>
struct RowOps {
  // Limits raw samples to max, and then looks them up in the tables for even and odd columns. A null table changes
  // nothing.
  void (*load)(const S* in, S* out, int width, const S* even, const S* odd, int max);
  // Makes the two missing colours of every pixel. greens gets the green samples, own those of the row's other colour,
  // and opposite those of the third colour. green is the parity of the green columns. The first and the last pixel of
  // the row come out wrong.
  void (*bilinear)(const S* up, const S* mid, const S* down, int width, int green, S* own, S* greens, S* opposite);
  // Applies a colour matrix, with factors in units of 1/16384. Its rows give the new red, green and blue, and its
  // columns are the factors for the old red, green and blue.
  void (*matrix)(S* b, S* g, S* r, int width, const int32_t* matrix, int max);
  void (*table)(S* row, int width, const S* table);
  // Turns samples into bytes: through the table or, if it is null, by a shift to the right.
  void (*to_bytes)(const S* row, int width, const uint8_t* table, int shift, uint8_t* out);
  void (*luma)(const S* b, const S* g, const S* r, int width, S* out);
  // Does the same as luma, but a pixel of equal colours keeps its value.
  void (*grey)(const S* b, const S* g, const S* r, int width, S* out);
  // Changes the brightness of each pixel by the entry of gains for its distance from the middle of the frame. dx and dy
  // tell how far the row's first pixel is from the middle, in unbinned pixels. step is the width of a pixel in unbinned
  // pixels.
  void (*vignet)(S* b, S* g, S* r, int width, int dx, int dy, int step, const double* gains, int max);
  void (*reverse)(const S* row, int width, S* out);
  void (*pack3)(const S* b, const S* g, const S* r, int width, S* out);
  // Writes pixels of four elements, and leaves the fourth element of each as it is.
  void (*pack4)(const S* b, const S* g, const S* r, int width, S* out);
};

// What demosaicing by a variable number of gradients keeps for each row. T can hold the sum of eight samples: it is
// int16_t for samples of up to 12 bits, else int32_t.
template <class T>
struct VngRow {
  T* samples;
  T *own, *opposite;  // for each pixel: the row's colour that isn't green, and the colour that the row lacks
  // The colour value that each pixel of this row gives to its neighbours in the rows above and below. A red or blue
  // neighbour gets a green value. A green neighbour gets a value of the other colour in the neighbour's row, red or
  // blue. `straight` has the values for neighbours in the same column, and `diagonal` those for neighbours in the
  // columns beside it.
  T *straight, *diagonal;
  // Gradients towards the north, northeast and northwest. Those towards the south are found in the row below, as its
  // gradients towards the north. Each gradient towards the east or west is the sum of two values of side.
  T *north, *side, *northeast, *northwest;
};
template <class S, class T>
struct VngOps {
  // Prepares one row, and writes the result to `out`. raw has four rows, from two above this row to one below it.
  void (*prepare)(const S* const raw[4], int width, int green, const VngRow<T>& out);
  // Makes the colours of one row. raw has five rows, from two above this row to two below it. rows has what prepare
  // made of three rows, from one above to one below.
  void (*finish)(const S* const raw[5], const VngRow<T> rows[3], int width, int green, int max, S* own, S* greens,
                 S* opposite);
};

// A group of rows that are refined together. Each colour has a plane of its own. Beyond the end of the frame, its last
// row is used again.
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
  int lanes;  // number of rows in a group, and of pixels that a call refines in each row
  // Refines the next pixels of every row; row k is 2 * k pixels behind the first. state must be zeros before the first
  // call.
  void (*refine)(const RefineGroup<S>&, int call, void* state);
};

template <class S>
struct MethodOps {
  VngOps<S, int16_t> vng;
  VngOps<S, int32_t> deep_vng;
  // Patterned pixel grouping first makes the greens of a row, from this raw row and two on either side of it. Then it
  // makes the two other colours, with the greens of the row and of its neighbours.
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
  RefineOps<S> refine, deep_refine;  // refine is for samples of up to 12 bits, deep_refine for deeper ones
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
