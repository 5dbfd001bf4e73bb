// Renders video frames and stills as the callers of isp.h ask for them, and finds the part of the raw frame from which
// a part of the picture is made.
#include <algorithm>

#include "camlib/isp/context.h"
#include "camlib/isp/orient.h"
#include "camlib/isp/renderer.h"
#include "camlib/log/guarded.h"

namespace {

// Renders a frame with the pipeline's threads. Other callers wait until the frame is done.
bool render(IspPipeline& p, const IspRaw& raw, std::span<uint8_t> picture, const IspFrame& f) {
  const size_t samples = static_cast<size_t>(f.width) * static_cast<size_t>(f.height);
  if (f.width <= 0 || f.height <= 0 || f.out_width <= 0 || f.out_height <= 0) return false;
  // Demosaicing needs at least 4 x 4 samples.
  if (p.params.color && std::min(f.width, f.height) < 4) return false;
  if (raw.samples.size() < samples * (p.params.wide ? 2 : 1)) return false;
  platform::Lock guard(p.render_lock);
  IspRenderer& renderer = *p.renderer;
  bool done = false;
  guarded([&, &workers = *p.workers] {
    workers.run([&] {
      const IspRendering rendering(p);
      done = renderer.render(raw, picture, f);
    });
  });
  return done;
}

}  // namespace

bool isp_process_frame(IspPipeline* p, const IspRaw& raw, std::span<uint8_t> picture, const PictureRect* region,
                       int binning, int added, bool deep) {
  if (!p) return false;
  const IspParams& q = p->params;
  const IspState s = p->snapshot();
  IspFrame f{q.raw_width, q.raw_height, q.width, q.height, q.raw_width, q.raw_height, std::max(binning, 1), s.phase};
  f.added = added;
  f.deep = deep;
  f.method = s.methods[0];
  if (region) {
    if (region->empty()) return false;
    const RawRect rows = isp_samples_of(p, *region);
    f.region = to_picture(rows, q.raw_height);
    f.width = rows.width();
    f.height = rows.height();
    f.out_width = region->width();
    f.out_height = region->height();
    f.phase = bayer_phase_for_offset(f.phase, rows.left, rows.top);
  }
  if (binning > 1) {
    for (int* size : {&f.width, &f.height, &f.out_width, &f.out_height}) *size = *size / binning & ~1;
  }
  return render(*p, raw, picture, f);
}

bool isp_measures(IspPipeline* p) {
  if (!p) return false;
  const IspState s = p->snapshot();
  return s.measure_white || s.measure_black || s.counts_frame() || s.raw_histogram || p->dark_field.captures();
}

RawRect isp_samples_of(const IspPipeline* p, const PictureRect& region) {
  if (!p) return {};
  const IspParams& q = p->params;
  return resampled_from(to_raw(region, q.height), q.raw_width, q.raw_height, q.width, q.height);
}

bool isp_renders_here(const IspPipeline* p) {
  return p && p->rendering == std::this_thread::get_id();
}

bool isp_process_still(IspPipeline* p, const IspRaw& raw, std::span<uint8_t> picture, const IspStill& still) {
  if (!p) return false;
  const IspState s = p->snapshot();
  IspFrame f{still.raw_width, still.raw_height, still.width, still.height,
             still.raw_width, still.raw_height, 1,           still.phase & 3};
  f.method = s.methods[1];
  f.still = true;
  return render(*p, raw, picture, f);
}
