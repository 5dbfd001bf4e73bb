// Cameras of Zentrix.
#include <algorithm>

#include "app/capture/live_host.h"
#include "app/capture/panel/camera_port.h"

namespace panel {
namespace {

struct Tone {
  P prop;
  HRESULT (IZentrix::*get)(int*);
  HRESULT (IZentrix::*put)(int);
  bool colour;  // a monochrome camera hasn't got it
};
constexpr Tone kTones[] = {
    {P::Hue, &IZentrix::get_Hue, &IZentrix::put_Hue, true},
    {P::Saturation, &IZentrix::get_Saturation, &IZentrix::put_Saturation, true},
    {P::Brightness, &IZentrix::get_Brightness, &IZentrix::put_Brightness, true},
    {P::Contrast, &IZentrix::get_Contrast, &IZentrix::put_Contrast, false},
    {P::Gamma, &IZentrix::get_Gamma, &IZentrix::put_Gamma, false},
};
const Tone* tone_of(P p) {
  const auto* const found = std::ranges::find(kTones, p, &Tone::prop);
  return found == std::end(kTones) ? nullptr : found;
}

class NativePort : public CameraPort {
 public:
  explicit NativePort(const CameraContext& context) : camera_(context.camera.zentrix), colour_(context.colour) {}

  Info info(P p) override {
    if (const Tone* const tone = tone_of(p)) {
      Info info = tone_info(p);
      info.usable = colour_ || !tone->colour;
      return info;
    }
    switch (p) {
      case P::AutoExpo:
        return {true, {0}, {1}, {1}};
      case P::ExpoTarget:
        return {true, {16}, {220}, {120}};
      case P::ExpoTime: {
        uint32_t min = 0, max = 0, def = 0;
        const bool known = succeeded(camera_->get_ExpTimeRange(&min, &max, &def));
        return {known, {min, min}, {max, max}, {def, def}};
      }
      case P::Gain: {
        uint16_t min = 0, max = 0, def = 0;
        const bool known = succeeded(camera_->get_ExpoAGainRange(&min, &max, &def));
        return {known, {min}, {max}, {def}};
      }
      case P::WbTempTint:
        return {colour_, {2000, 200}, {15000, 2500}, {6503, 1000}};
      case P::WbGains:
        return {colour_, {-127, -127, -127}, {127, 127, 127}, {}};
      case P::WbOnePush:
        return {.usable = colour_};
      case P::Roi:
        return {.usable = g_live_geometry.roi_supported};
      case P::Binning: {
        V now;
        return {read(P::Binning, now), {1, 0}, {4, 1}, {1, 0}};
      }
      default:
        return {};
    }
  }

  bool read(P p, V& v) override {
    if (const Tone* const tone = tone_of(p)) return get(tone->get, v[0]);
    switch (p) {
      case P::AutoExpo:
        if (!get(&IZentrix::get_AutoExpoEnable, v[0])) return false;
        v[0] = v[0] != 0;
        return true;
      case P::ExpoTarget:
        return get(&IZentrix::get_AutoExpoTarget, v[0]);
      case P::ExpoTime: {
        uint32_t time = 0;
        if (failed(camera_->get_ExpoTime(&time))) return false;
        v = {time, exposes(time)};
        return true;
      }
      case P::Gain:
        return get(&IZentrix::get_ExpoAGain, v[0]);
      case P::WbTempTint: {
        int temperature = 0, tint = 0;
        if (failed(camera_->get_TempTint(&temperature, &tint))) return false;
        v = {temperature, tint};
        return true;
      }
      case P::WbGains: {
        int32_t gain[3] = {};
        if (failed(camera_->get_WhiteBalanceGain(gain))) return false;
        std::copy_n(gain, 3, v.begin());
        return true;
      }
      case P::Binning: {
        int value = 1;
        if (failed(camera_->get_Option(ZENTRIX_OPTION_BINNING, &value))) return false;
        if ((value & 15) > 1) average_ = (value & kAverage) != 0;
        v = {std::max(1, value & 15), average_};
        return true;
      }
      default:
        return false;
    }
  }

  void write(P p, V& v, int, bool) override {
    const int value = static_cast<int>(v[0]);
    if (const Tone* const tone = tone_of(p)) {
      (camera_->*tone->put)(value);
      return;
    }
    switch (p) {
      case P::AutoExpo:
        camera_->put_AutoExpoEnable(value);
        break;
      case P::ExpoTarget:
        camera_->put_AutoExpoTarget(static_cast<uint16_t>(value));
        break;
      case P::ExpoTime:
        camera_->put_ExpoTime(static_cast<uint32_t>(v[0]));
        v[1] = exposes(v[0]);
        break;
      case P::Gain:
        camera_->put_ExpoAGain(static_cast<uint16_t>(value));
        break;
      case P::WbTempTint:
        camera_->put_TempTint(value, static_cast<int>(v[1]));
        break;
      case P::WbGains: {
        const int32_t gain[3] = {value, static_cast<int32_t>(v[1]), static_cast<int32_t>(v[2])};
        camera_->put_WhiteBalanceGain(gain);
        break;
      }
      case P::WbOnePush:  // an event tells when it is done
        if (camera_->put_TempTintInit(nullptr, nullptr) == E_NOTIMPL) camera_->AwbInit(nullptr, nullptr);
        break;
      case P::Roi:
        return live_host().ApplyRoi(value != 0);
      case P::Binning:
        average_ = v[1] != 0;
        live_host().SetBinning(value > 1 && average_ ? value | kAverage : value);
        read(p, v);
        break;
      default:
        break;
    }
  }

  void event(int id, int) override {
    switch (id) {
      case ZENTRIX_EVENT_EXPOSURE:
        changed(P::ExpoTime);
        return changed(P::Gain);
      case ZENTRIX_EVENT_TEMPTINT:
        return changed(P::WbTempTint);
      case ZENTRIX_EVENT_WBGAIN:
        return changed(P::WbGains);
      default:
        return;
    }
  }

 private:
  static constexpr int kAverage = 0x80;  // of the binning option

  template <class T>
  bool get(HRESULT (IZentrix::*call)(T*), int64_t& to) {
    T value{};
    if (failed((camera_->*call)(&value))) return false;
    to = value;
    return true;
  }

  // The time that the camera makes of the one that was set. The window counts long ones down.
  int64_t exposes(int64_t set) {
    uint32_t time = 0;
    if (failed(camera_->get_EffectiveExpoTime(&time)) || time == 0) return set;
    if (time != told_) live_host().exposure_changed(told_ = time);
    return time;
  }

  const HZentrix camera_;
  const bool colour_;
  uint32_t told_ = 0;
  bool average_ = false;  // the camera forgets it at factor 1, the user doesn't
};

}  // namespace

std::unique_ptr<CameraPort> make_native_port(const CameraContext& context) {
  return std::make_unique<NativePort>(context);
}

}  // namespace panel
