// Cameras of Quorlan. What they are told takes effect a moment later, and comes back as an event.
#include <algorithm>

#include "app/capture/live_host.h"
#include "app/capture/panel/camera_port.h"

namespace panel {
namespace {

struct Para {
  P prop;
  int id;
};
constexpr Para kParas[] = {
    {P::AutoExpo, QUORLAN_PARA_AEXPO},
    {P::ExpoTarget, QUORLAN_PARA_AEXPOTARGET},
    {P::ExpoTime, QUORLAN_PARA_EXPOTIME},
    {P::Gain, QUORLAN_PARA_AGAIN},
    {P::Hue, QUORLAN_PARA_HUE},
    {P::Saturation, QUORLAN_PARA_SATURATION},
    {P::Brightness, QUORLAN_PARA_BRIGHTNESS},
    {P::Contrast, QUORLAN_PARA_CONTRAST},
    {P::Gamma, QUORLAN_PARA_GAMMA},
};

class NetworkPort : public CameraPort {
 public:
  explicit NetworkPort(const CameraContext& context) : stream_(context.camera.quorlan), camera_(context.network) {}

  Info info(P p) override {
    const int id = id_of(p);
    if (!present(id)) return unusable(p);
    const QuorlanParaRange& range = camera_.para[id];
    Info info{true, {range.min, range.min}, {range.max, range.max}, {range.def, range.def}};
    // Without the switch between automatic and manual exposure both can only be watched.
    if (p == P::ExpoTime || p == P::Gain) info.usable = present(QUORLAN_PARA_AEXPO);
    if (p == P::ExpoTarget) {
      info.min = {16};
      info.max = {220};
    }
    return info;
  }

  bool read(P p, V& v) override {
    const int id = id_of(p);
    int value = 0;
    if (!present(id) || failed(quorlan().Quorlan_get_Para(stream_, id, &value))) return false;
    if (p == P::AutoExpo) value = value != 0;
    v = {value, value};
    return true;
  }

  void write(P p, V& v, int, bool) override {
    const int id = id_of(p);
    if (!present(id)) return;
    quorlan().Quorlan_put_Para(stream_, id, static_cast<int>(v[0]));
    v[1] = v[0];
  }

  void event(int id, int) override {
    const auto* const para = std::ranges::find(kParas, id, &Para::id);
    if (para != std::end(kParas)) changed(para->prop);
  }

 private:
  static int id_of(P p) {
    const auto* const para = std::ranges::find(kParas, p, &Para::prop);
    return para == std::end(kParas) ? 0 : para->id;
  }
  static Info unusable(P p) {
    Info info = tone_info(p);
    info.usable = false;
    return info;
  }
  // Ranges come from the network: one that makes no sense counts as a parameter that the camera hasn't got.
  bool present(int id) const {
    const QuorlanParaRange& range = camera_.para[id];
    return id != 0 && range.absent == 0 && range.min <= range.max && (id != QUORLAN_PARA_EXPOTIME || range.max > 0);
  }

  const HQuorlan stream_;
  const QuorlanInst camera_;
};

}  // namespace

std::unique_ptr<CameraPort> make_network_port(const CameraContext& context) {
  return std::make_unique<NetworkPort>(context);
}

}  // namespace panel
