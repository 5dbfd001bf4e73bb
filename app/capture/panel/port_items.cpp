// The ports through which the camera pane sets video devices of the families fbs and nxp. These devices keep settings
// of their own in numbered items.
#include <algorithm>

#include "app/capture/panel/port_video.h"
#include "dovrin/device_items.h"

namespace panel {
namespace {

// The base class of FbsPort and NxpPort. When an automatic mode of these devices changes a value, nothing reports it,
// so the values are polled.
class ItemPort : public VideoPort {
 public:
  using VideoPort::VideoPort;

  void poll() override {
    if (value_of(P::AutoExpo)) {
      changed(P::ExpoTime);
      changed(P::Gain);
    }
    // In the mode kWbInRect the device measures white only once, within the few frames after the mode was set. So its
    // result is read only a few times.
    const int64_t mode = value_of(P::WbAuto);
    if (mode == kWbManual || (mode == kWbInRect && frames_ > 4 && polls_ > 3)) return;
    if (mode == kWbInRect) polls_ = std::min(polls_ + 1, 4);
    changed(P::WbGains);
  }
  void frame_arrived() override { frames_ = std::min(frames_ + 1, 5); }

 protected:
  int64_t value_of(P p) {
    V v = info(p).def;
    read(p, v);
    return v[0];
  }
  // Must be called after each write. When an automatic mode is switched, this function reports the values that the mode
  // controls, since poll() no longer reports them once the mode is off.
  void wrote(P p) {
    if (p == P::FlipH || p == P::FlipV) live_host().flipped();
    if (p == P::WbAuto || p == P::WbOnePush) {
      frames_ = polls_ = 0;
      changed(P::WbGains);
    } else if (p == P::AutoExpo) {
      changed(P::ExpoTime);
      changed(P::Gain);
    }
  }

 private:
  // `frames_` counts the frames since white balance was last switched or measured, up to 5. `polls_` counts how often
  // poll() has read the result of a measurement, up to 4.
  int frames_ = 0, polls_ = 0;
};

// ---- Family fbs: the device keeps each setting in a numbered item, whose range is fixed

struct FbsItem {
  P prop;
  int number, min, max, def;
  size_t part = 0;
};
constexpr FbsItem kFbsItems[] = {
    {P::Colours, fbs::kColourMode, kColour, kNegativeColours, kColour},
    {P::FlipH, fbs::kFlipH, 0, 1, 0},
    {P::FlipV, fbs::kFlipV, 0, 1, 0},
    {P::Mains, fbs::kMains, 0, 2, kDirectCurrent},
    {P::AutoExpo, fbs::kAutoExposure, 0, 1, 0},
    {P::WbAuto, fbs::kBalance, kWbManual, kWbInRect, kWbAutomatic},
    {P::WbOnePush, fbs::kBalance, 0, 0, 0},
    {P::ExpoTime, fbs::kTime, 1, 999, 16},
    {P::Gain, fbs::kGain, 0, 63, 0},
    {P::Sharpness, fbs::kSharpness, 0, 7, 3},
    {P::Saturation, fbs::kSaturation, 0, 15, 8},
    {P::Contrast, fbs::kContrast, 0, 15, 8},
    {P::ExpoTarget, fbs::kTarget, 0, 19, 9},
    {P::WbGains, fbs::kRed, 0, 63, 18},
    {P::WbGains, fbs::kBlue, 0, 63, 20, 2},
    {P::Gamma, fbs::kGamma, 0, 63, 32},
    {P::Denoise, fbs::kDenoise, 0, 15, 5},
};

// Converts a value of the enum Mains to the number that these devices use, or back. The numbers of 50 Hz and 60 Hz are
// swapped in the devices, so both conversions are the same.
int fbs_mains(int64_t mains) {
  return mains == 0 ? 1 : mains == 1 ? 0 : kDirectCurrent;
}

class FbsPort final : public ItemPort {
 public:
  using ItemPort::ItemPort;

  Info info(P p) override {
    Info info;
    for (const FbsItem& item : kFbsItems) {
      if (item.prop != p) continue;
      info.usable = true;
      info.min[item.part] = item.min;
      info.max[item.part] = item.max;
      info.def[item.part] = item.def;
    }
    return info;
  }

  bool read(P p, V& v) override {
    bool known = false;
    for (const FbsItem& item : kFbsItems) {
      int value = 0;
      if (item.prop != p || failed(dovrin_get_fbs(handle_, item.number, value))) continue;
      v[item.part] = p == P::Mains ? fbs_mains(value) : value;
      known = true;
    }
    return known;
  }

  void write(P p, V& v, int part, bool) override {
    for (const FbsItem& item : kFbsItems) {
      if (item.prop != p || (part != kAllParts && static_cast<size_t>(part) != item.part)) continue;
      const int value = static_cast<int>(v[item.part]);
      dovrin_put_fbs(handle_, item.number, p == P::Mains ? fbs_mains(value) : p == P::WbOnePush ? kWbInRect : value);
    }
    wrote(p);
  }
};

// ---- Family nxp: video devices with the standard controls and with numbered items; an item may replace a control

struct NxpItem {
  P prop;
  int number;
  // Whether the user sets the item with a slider. The device is then also told whether the user still holds the slider.
  bool slider = false;
};
constexpr NxpItem kNxpItems[] = {
    {P::FlipH, nxp::kFlipH},           {P::FlipV, nxp::kFlipV},         {P::ExpoTarget, nxp::kTarget, true},
    {P::Denoise, nxp::kDenoise, true}, {P::WbGains, nxp::kGains, true}, {P::WbAuto, nxp::kBalance},
    {P::WbOnePush, nxp::kBalance},     {P::ExpoTime, nxp::kTime, true},
};
const NxpItem* nxp_item(P p) {
  const auto* const found = std::ranges::find(kNxpItems, p, &NxpItem::prop);
  return found == std::end(kNxpItems) ? nullptr : found;
}

// Converts the value of an item to the values of its property. The red and the blue gain are two bytes of one item.
V from_nxp(P p, int value) {
  return p == P::WbGains ? V{value & 0xFF, 0, value >> 8 & 0xFF} : V{value};
}
int to_nxp(P p, const V& v) {
  return static_cast<int>(p == P::WbGains ? v[2] << 8 | v[0] : p == P::WbOnePush ? int64_t{kWbInRect} : v[0]);
}

class NxpPort final : public ItemPort {
 public:
  using ItemPort::ItemPort;

  Info info(P p) override {
    if (p == P::Hue || p == P::Brightness || p == P::SourceDialogs) return built_in_info(p);
    if (p == P::AutoExpo) return kSwitch;
    const NxpItem* const item = nxp_item(p);
    if (!item) return VideoPort::info(p);
    if (!item->slider) return {.usable = true, .def = {p == P::WbAuto ? kWbAutomatic : 0}};
    int min = 0, max = 0, def = 0;
    const bool known = succeeded(dovrin_range_nxp(handle_, item->number, min, max, def));
    return {known, from_nxp(p, min), from_nxp(p, max), from_nxp(p, def),
            p == P::ExpoTime ? Scale::CubicMilliseconds : Scale::Linear};
  }

  bool read(P p, V& v) override {
    if (p == P::Hue || p == P::Brightness) return false;
    const NxpItem* const item = nxp_item(p);
    if (!item) return VideoPort::read(p, v);
    int value = 0;
    if (failed(dovrin_get_nxp(handle_, item->number, value))) return false;
    v = from_nxp(p, value);
    return true;
  }

  void write(P p, V& v, int part, bool held) override {
    if (const NxpItem* const item = nxp_item(p)) {
      dovrin_put_nxp(handle_, held ? item->number | kItemDragging : item->number, to_nxp(p, v));
    } else if (p == P::AutoExpo) {
      controls_.set(kControlExposure, 0, v[0] ? kControlAuto : kControlManual);
    } else {
      VideoPort::write(p, v, part, held);
    }
    wrote(p);
  }
  V reset(P p) override {
    const V v = ItemPort::reset(p);
    if (p == P::Gain && value_of(P::AutoExpo) && can_be_automatic(kControlGain))
      controls_.set(kControlGain, static_cast<int>(v[0]), kControlAuto);
    return v;
  }

  void released(P p, const V& v) override {
    if (const NxpItem* const item = nxp_item(p)) dovrin_put_nxp(handle_, item->number, to_nxp(p, v));
  }
};

}  // namespace

std::unique_ptr<CameraPort> make_fbs_port(const CameraContext& context) {
  return std::make_unique<FbsPort>(context);
}
std::unique_ptr<CameraPort> make_nxp_port(const CameraContext& context) {
  return std::make_unique<NxpPort>(context);
}

}  // namespace panel
