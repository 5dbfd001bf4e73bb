// Renders frames: one pass over bands of rows, in which a row goes from raw samples to its place in the picture while
// it is in the processor's cache. Only quarter turns, dark field, other output sizes and a caller's own demosaicing
// need passes over the whole frame.
#pragma once
#include <memory>
#include <span>

#include "camlib/isp/isp.h"

struct IspState;

// The geometry of one frame.
struct IspFrame {
  int width = 0, height = 0;            // of the raw frame
  int out_width = 0, out_height = 0;    // of the picture, before it is turned
  int full_width = 0, full_height = 0;  // what vignetting counts from
  int binning = 1, phase = 0;
  int added = 1;  // samples whose sum each one is
  IspMethod method = IspMethod::Bilinear;
  PictureRect region{};  // in pixels of the raw frame; empty: all of it
  bool still = false;
  bool deep = false;  // the picture has IspFormat::Rgb48
};

class IspRenderer {
 public:
  virtual ~IspRenderer() = default;
  // One frame at a time. False: nothing written.
  virtual bool render(const IspRaw&, std::span<uint8_t> picture, const IspFrame&) = 0;
};
std::unique_ptr<IspRenderer> make_renderer(IspPipeline&);  // of bytes or 16-bit samples, as the pipeline is
