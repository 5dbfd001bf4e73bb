// Renders frames: one pass over bands of rows, in which a row goes from raw samples to its place in the picture while
// it is in the processor's cache. Only quarter turns, dark field, other output sizes and a caller's own demosaicing
// need passes over the whole frame.
#pragma once
#include <memory>
#include <span>

#include "camlib/isp/isp.h"

struct IspState;

// Where a frame and its picture lie.
struct IspFrame {
  int width = 0, height = 0;            // size of the raw frame
  int out_width = 0, out_height = 0;    // size of the picture, before it is turned
  int full_width = 0, full_height = 0;  // size of the full frame, from whose middle vignetting is counted
  int binning = 1, phase = 0;
  int added = 1;  // number of samples that were added up for each sample of the frame
  IspMethod method = IspMethod::Bilinear;
  PictureRect region{};  // in pixels of the raw frame; an empty region stands for all of it
  bool still = false;
  bool deep = false;  // makes the picture IspFormat::Rgb48
};

class IspRenderer {
 public:
  virtual ~IspRenderer() = default;
  // Renders one frame at a time. Returns false if nothing was written.
  virtual bool render(const IspRaw&, std::span<uint8_t> picture, const IspFrame&) = 0;
};
// Returns a renderer of bytes or 16-bit samples, as the pipeline needs it.
std::unique_ptr<IspRenderer> make_renderer(IspPipeline&);
