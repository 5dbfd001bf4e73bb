// The loops over one row of samples, once for each instruction set. All sets give the same results to the last bit.
//
// Rows lie in blocks with kRowPad samples to spare on both sides, which a loop may read and write. S: uint8_t, or
// uint16_t with samples of up to max. Colours are blue, green, red.
#pragma once
#include <cstdint>
#include <span>

constexpr int kRowPad = 64;

template <class S>
struct RowOps {
  // Limits raw samples to max and sends them through the tables for even and odd columns; null: as they are.
  void (*load)(const S* in, S* out, int width, const S* even, const S* odd, int max);
  // The two missing colours of every pixel. own: colour of the row's pixels that aren't green; green: parity of the
  // green columns. The outermost pixels come out wrong.
  void (*bilinear)(const S* up, const S* mid, const S* down, int width, int green, S* own, S* greens, S* opposite);
  // One of nine factors in 1/16384 for each input (columns red, green, blue) and output (rows).
  void (*matrix)(S* b, S* g, S* r, int width, const int32_t* matrix, int max);
  void (*table)(S* row, int width, const S* table);
  void (*to_bytes)(const S* row, int width, const uint8_t* table, uint8_t* out);
  void (*luma)(const S* b, const S* g, const S* r, int width, S* out);
  void (*grey)(const S* b, const S* g, const S* r, int width, S* out);  // the luma; grey pixels as they are
  // dx, dy: from the middle of the frame to the first pixel, in full pixels; each pixel stands for step of them.
  void (*vignet)(S* b, S* g, S* r, int width, int dx, int dy, int step, const double* gains, int max);
  void (*reverse)(const S* row, int width, S* out);
  void (*pack3)(const S* b, const S* g, const S* r, int width, S* out);
  void (*pack4)(const S* b, const S* g, const S* r, int width, S* out);  // leaves the fourth element alone
};

struct RowSet {
  const char* name;
  RowOps<uint8_t> bytes;
  RowOps<uint16_t> words;
  template <class S>
  const RowOps<S>& of() const {
    if constexpr (sizeof(S) == 1) {
      return bytes;
    } else {
      return words;
    }
  }
};

std::span<const RowSet* const> row_sets();  // those that this processor can run, best last
const RowSet& row_set();                    // the one in use
void use_row_set(const RowSet&);            // for tests and benchmarks
