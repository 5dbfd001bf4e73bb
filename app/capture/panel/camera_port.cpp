#include "app/capture/panel/camera_port.h"

#include "app/capture/live_host.h"

namespace panel {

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

std::unique_ptr<CameraPort> make_port(const CameraContext& context) {
  if (context.camera.zentrix) return make_native_port(context);
  if (context.camera.quorlan && context.kind == kSourceNetwork) return make_network_port(context);
  if (!context.camera.controls) return nullptr;
  if (context.feature == kFamilyFbs) return make_fbs_port(context);
  return context.feature == kFamilyNxp ? make_nxp_port(context) : make_video_port(context);
}

}  // namespace panel
