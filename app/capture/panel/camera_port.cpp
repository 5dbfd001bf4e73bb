#include "app/capture/panel/camera_port.h"

#include "app/capture/live_host.h"

namespace panel {

Info tone_info(P p) {
  switch (p) {
    case P::Hue:
      return {true, {-180}, {180}, {0}};
    case P::Saturation:
      return {true, {0}, {255}, {128}};
    case P::Brightness:
      return {true, {-64}, {64}, {0}};
    case P::Contrast:
      return {true, {-100}, {100}, {0}};
    case P::Gamma:
      return {true, {20}, {180}, {100}};
    default:
      return {};
  }
}

std::unique_ptr<CameraPort> make_port(const CameraContext& context) {
  if (context.camera.zentrix) return make_native_port(context);
  if (context.camera.quorlan) return make_network_port(context);
  return nullptr;
}

}  // namespace panel
