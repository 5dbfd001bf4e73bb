// Renders raw frames into pictures. Most frames take one pass over bands of rows: a row goes from raw samples to its
// place in the picture while it is in the processor's cache. Only AHD, a caller's own demosaicing, the dark field,
// other output sizes and quarter turns need passes over the whole frame.
#pragma once
#include <memory>
#include <span>

#include "camlib/isp/isp.h"

struct IspState;

// Describes a raw frame, and the picture to make of it.
struct IspFrame {
  int width = 0, height = 0;            // size of the raw frame
  int out_width = 0, out_height = 0;    // size of the picture, before it is turned
  int full_width = 0, full_height = 0;  // size of the full frame; vignetting is measured from its middle
  int binning = 1, phase = 0;
  int added = 1;  // number of samples that were added up for each sample of the frame
  IspMethod method = IspMethod::Bilinear;
  PictureRect region{};  // in pixels of the raw frame; an empty region stands for all of it
  bool still = false;
  bool deep = false;  // whether the picture is made as IspFormat::Rgb48
};

class IspRenderer {
 public:
  virtual ~IspRenderer() = default;
  // Renders a frame. Calls must not overlap. Returns false if the picture isn't complete.
  virtual bool render(const IspRaw&, std::span<uint8_t> picture, const IspFrame&) = 0;
};
// Returns a renderer for the pipeline's samples, which are bytes or have 16 bits.
std::unique_ptr<IspRenderer> make_renderer(IspPipeline&);
