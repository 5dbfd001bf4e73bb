// Creates and destroys pipelines, and passes settings and the dark field on from an old pipeline to a new one.
#include "camlib/isp/context.h"

#include <algorithm>
#include <utility>

#include "camlib/isp/ocl_state.h"
#include "camlib/isp/renderer.h"
#include "camlib/log/guarded.h"

namespace {

struct Nobody : IspClient {
} nobody;

IspParams checked(IspParams p) {
  if (p.raw_width <= 0) p.raw_width = p.width;
  if (p.raw_height <= 0) p.raw_height = p.height;
  p.raw_depth = std::clamp<uint8_t>(p.raw_depth, 8, 16);
  p.settings = nullptr;  // the caller may free its settings once the pipeline has been created
  return p;
}

}  // namespace

IspPipeline::IspPipeline(const IspParams& p, IspClient* listener)
    : params(checked(p)),
      client(listener ? *listener : nobody),
      depth(p.wide ? params.raw_depth : 8),
      max((1 << depth) - 1),
      workers(std::make_unique<platform::Workers>(1)),
      renderer(make_renderer(*this)),
      dark_field(p.width, p.height, p.color ? 2 : 1) {
  IspSettings& s = state.settings;
  s.gain = params.gain.standard;
  s.exposure_time = params.exposure.standard;
  state.ae.time_min = params.exposure.minimum;
  state.ae.time_max = params.exposure.maximum;
  state.ae.gain_min = params.gain.minimum;
  state.ae.gain_max = params.gain.maximum;
  if (p.settings) {
    take_group(params, state, *p.settings);
    return;
  }
  if ((params.high_depth_allowed || params.wide) && params.high_depth_default && params.usb3)
    s.options |= kIspHighDepth;
  isp_load_settings(*this);
  if (!params.color) s.monochrome = 1;
  apply_settings(params, state, false);
}

IspPipeline::~IspPipeline() = default;

IspPipelinePtr isp_create(const IspParams& params, IspClient* client) {
  if (params.width <= 0 || params.height <= 0) return {};
  try {
    return IspPipelinePtr(new IspPipeline(params, client));
  } catch (const std::bad_alloc&) {
    return {};
  }
}

void IspDestroy::operator()(IspPipeline* p) const {
  guarded([&] { isp_save_settings(p); });
  delete p;
}

void isp_use_threads(IspPipeline* p, int threads) {
  platform::Lock guard(p->render_lock);
  p->workers = std::make_unique<platform::Workers>(threads);
}

int isp_start_workers(IspPipeline* p) {
  if (!p || !p->params.color || p->params.camera_color || !p->params.workers_allowed) return 0;
  const int processors = platform::processor_count(), helpers = processors < 4 ? 0 : processors < 8 ? 1 : 3;
  if (helpers == 0) return 0;
  isp_use_threads(p, helpers + 1);
  change(p, [](IspState& s) { s.settings.process_flags |= kIspWorkers; });
  return helpers;
}

bool isp_wide(const IspPipeline* p) {
  return p && p->params.wide;
}

IspKept isp_keep(IspPipeline* p) {
  if (!p) return {};
  const IspState s = p->snapshot();
  IspKept kept{.black = s.black,
               .level_low = s.settings.level_low,
               .level_high = s.settings.level_high,
               .methods = s.methods,
               .process_flags = s.settings.process_flags,
               .vignetting = s.settings.vignetting,
               .vignetting_amount = s.settings.vignetting_amount,
               .vignetting_mid_point = s.settings.vignetting_mid_point,
               .ae_rect_shown = s.ae_rect_shown,
               .width = p->params.width,
               .height = p->params.height,
               .dark_field = p->dark_field.is_enabled()};
  kept.dark_image = p->dark_field.take(&kept.dark_width, &kept.dark_height);
  return kept;
}

void isp_restore(IspPipeline* p, IspKept kept) {
  if (!p) return;
  change(p, [&](IspState& s) {
    s.black = kept.black;
    set_levels(s.settings, kept.level_low, kept.level_high);
    s.methods = kept.methods;
    s.settings.process_flags = kept.process_flags & ~kIspWorkers;  // the new pipeline has no workers yet
    s.settings.vignetting = kept.vignetting;
    s.settings.vignetting_amount = kept.vignetting_amount;
    s.settings.vignetting_mid_point = kept.vignetting_mid_point;
    s.ae_rect_shown = kept.ae_rect_shown;
  });
  if (kept.width != p->params.width || kept.height != p->params.height) return;
  p->dark_field.put(std::move(kept.dark_image), kept.dark_width, kept.dark_height);
  p->dark_field.enable(kept.dark_field);
}

IDfcBaseImpl* isp_dark_field(IspPipeline* p) {
  return p ? &p->dark_field : nullptr;
}
