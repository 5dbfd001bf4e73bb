#include "app/capture/panel/camera_port.h"

#include <algorithm>

namespace panel {
namespace {

int place_of(QSize size, const std::vector<DovrinCapability>& all) {
  const auto found = std::ranges::find(all, DovrinCapability{size.width(), size.height()});
  return found == all.end() ? -1 : static_cast<int>(found - all.begin());
}

}  // namespace

Info built_in_info(P p) {
  switch (p) {
    case P::ExpoTarget:
      return {false, {16}, {220}, {120}};
    case P::Hue:
      return {false, {-180}, {180}, {0}};
    case P::Saturation:
      return {false, {0}, {255}, {128}};
    case P::Brightness:
      return {false, {-64}, {64}, {0}};
    case P::Contrast:
      return {false, {-100}, {100}, {0}};
    case P::Gamma:
      return {false, {20}, {180}, {100}};
    case P::WbTempTint:
      return {false, {2000, 200}, {15000, 2500}, {6503, 1000}};
    case P::WbGains:
      return {false, {-127, -127, -127}, {127, 127, 127}, {}};
    case P::Mains:
      return {.def = {kMainsUnknown}};
    default:
      return {};
  }
}

Sizes CameraPort::sizes() {
  Sizes all{.live = dovrin_get_capability(handle_), .still = dovrin_get_stillimage_capability(handle_)};
  const QSize live = dovrin_video_size(handle_), still = dovrin_stillimage_size(handle_);
  all.own_stills = !all.still.empty();
  all.needs_still = !still.isEmpty() && still != live;
  if (!all.own_stills) all.still = all.live;
  all.live_index = place_of(live, all.live);
  all.still_index = place_of(all.own_stills ? still : live, all.still);
  return all;
}
Info CameraPort::info(P p) {
  return built_in_info(p);
}
V CameraPort::reset(P p) {
  V v = info(p).def;
  write(p, v, kAllParts, false);
  return v;
}

std::unique_ptr<CameraPort> make_port(const CameraContext& context) {
  if (context.camera.zentrix) return make_native_port(context);
  if (context.camera.quorlan && context.kind == kSourceNetwork) return make_network_port(context);
  if (!context.camera.controls) return context.handle ? std::make_unique<CameraPort>(context.handle) : nullptr;
  if (context.feature == kFamilyFbs) return make_fbs_port(context);
  return context.feature == kFamilyNxp ? make_nxp_port(context) : make_video_port(context);
}

}  // namespace panel
