#include "app/capture/panel/port_video.h"

#include <algorithm>

namespace panel {
namespace {

constexpr uint32_t kBoth = kControlAuto | kControlManual;

struct Control {
  P prop;
  DeviceControl id;
  uint32_t needs = 0, refuses = 0;  // capabilities that the device's control must have, and those that it must not have
};
constexpr Control kControls[] = {
    {P::AutoExpo, kControlExposure, kBoth},
    {P::ExpoTime, kControlExposure, kBoth},
    {P::Gain, kControlGain},
    {P::LowLight, kControlLowLight},
    {P::Hue, kControlHue, kControlManual, kControlAuto},
    {P::Saturation, kControlSaturation, kControlManual, kControlAuto},
    {P::Brightness, kControlBrightness, kControlManual, kControlAuto},
    {P::Contrast, kControlContrast, kControlManual, kControlAuto},
    {P::Gamma, kControlGamma, kControlManual, kControlAuto},
    {P::Sharpness, kControlSharpness, kControlManual, kControlAuto},
    {P::Mains, kControlMains},
    {P::WbAuto, kControlWhiteBalance, kBoth},
    {P::WbTempTint, kControlWhiteBalance, kControlManual},
};
const Control* control_of(P p) {
  const auto* const found = std::ranges::find(kControls, p, &Control::prop);
  return found == std::end(kControls) ? nullptr : found;
}

// Returns whether the property switches a control between manual and automatic. Such a property isn't a control of the
// device, but a flag of the control that it switches.
bool is_automatic_switch(P p) {
  return p == P::AutoExpo || p == P::WbAuto;
}

constexpr Mains kMainsOfDevice[] = {kDirectCurrent, k50Hz, k60Hz};

int flip_bit(P p) {
  return p == P::FlipH ? 1 : 2;
}

}  // namespace

bool VideoPort::can_be_automatic(DeviceControl id) const {
  const auto range = controls_.range(id);
  return range && range->caps & kControlAuto;
}

Sizes VideoPort::sizes() {
  Sizes all = CameraPort::sizes();
  all.stills_in_video = false;
  return all;
}
void VideoPort::choose_size(int index, bool still) {
  const Sizes all = sizes();
  const auto [width, height] = (still ? all.still : all.live).at(static_cast<size_t>(index));
  live_host().set_resolution(static_cast<uint32_t>(height) << 16 | static_cast<uint32_t>(width), still);
}

Info VideoPort::info(P p) {
  if (p == P::FlipH || p == P::FlipV || p == P::Colours || p == P::Negative || p == P::SourceDialogs) return kSwitch;
  const Control* const control = control_of(p);
  Info info = built_in_info(p);
  if (p == P::ExpoTime) info.scale = Scale::Log2;
  if (!control) return info;
  const auto range = controls_.range(control->id);
  if (!range) return info;
  info.usable = (range->caps & control->needs) == control->needs && !(range->caps & control->refuses);
  if (p == P::Mains) return info;
  if (is_automatic_switch(p)) return {info.usable, {0}, {1}, {info.usable}};
  info.min[0] = range->min;
  info.max[0] = range->max;
  if (p != P::WbTempTint || (range->def >= range->min && range->def <= range->max)) info.def[0] = range->def;
  return info;
}

bool VideoPort::read(P p, V& v) {
  if (const Control* const control = control_of(p)) {
    const auto now = controls_.get(control->id);
    if (!now) return false;
    v = {now->value};
    if (is_automatic_switch(p)) v = {(now->flags & kControlAuto) != 0};
    if (p == P::Mains) v = {now->value >= 0 && now->value < 3 ? kMainsOfDevice[now->value] : kMainsUnknown};
  } else if (p == P::FlipH || p == P::FlipV) {
    v = {(dovrin_get_flip(handle_) & flip_bit(p)) != 0};
  } else if (p == P::Colours) {
    v = {dovrin_get_chrome(handle_) ? kGrey : kColour};
  } else if (p == P::Negative) {
    v = {dovrin_get_negative(handle_)};
  } else {
    return false;
  }
  return true;
}

void VideoPort::write(P p, V& v, int, bool) {
  int value = static_cast<int>(v[0]);
  if (p == P::FlipH || p == P::FlipV) {
    dovrin_put_flip(handle_, value ? flip_bit(p) : 0, flip_bit(p));
    return live_host().flipped();
  }
  if (p == P::Colours) return dovrin_put_chrome(handle_, value == kGrey);
  if (p == P::Negative) return dovrin_put_negative(handle_, value != 0);
  const Control* const control = control_of(p);
  if (!control) return;
  if (is_automatic_switch(p)) {  // set() also needs a value, so the control gets its default
    const P valued = p == P::AutoExpo ? P::ExpoTime : P::WbTempTint;
    controls_.set(control->id, static_cast<int>(VideoPort::info(valued).def[0]), value ? kControlAuto : kControlManual);
    return changed(valued);
  }
  if (p == P::Mains) value = static_cast<int>(std::ranges::find(kMainsOfDevice, value) - kMainsOfDevice);
  controls_.set(control->id, value, kControlManual);
}

// Sets the property to its default, and returns the default. A reset of the colour temperature also makes white balance
// automatic if the device can do that. A reset of the exposure time also makes exposure manual.
V VideoPort::reset(P p) {
  const V v = CameraPort::reset(p);
  if (p == P::WbTempTint && can_be_automatic(kControlWhiteBalance))
    controls_.set(kControlWhiteBalance, static_cast<int>(v[0]), kControlAuto);
  if (p == P::ExpoTime) changed(P::AutoExpo);
  return v;
}

void VideoPort::poll() {
  for (const P p : {P::AutoExpo, P::ExpoTime, P::LowLight, P::WbAuto, P::WbTempTint}) changed(p);
}

std::unique_ptr<CameraPort> make_video_port(const CameraContext& context) {
  return std::make_unique<VideoPort>(context);
}

}  // namespace panel
