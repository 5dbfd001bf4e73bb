// Simulated video devices: one of each family in device_items.h, and others that belong to no family. Every control
// except the mains frequency has an effect on the picture. Automatic modes change the values of their controls.
#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "camera/sim/video_camera.h"
#include "dovrin/device_items.h"
#include "dovrin/video_device.h"
#include "platform/clock.h"
#include "platform/mutex.h"

namespace dovrin {
namespace {

// Time from frame to frame in microseconds, and the longest exposure time while kControlLowLight is on.
constexpr double kFrameTime = 33000, kLowLightTime = 250000;

struct Control {
  DeviceControl id;
  DeviceControls::Range range;
};
constexpr uint32_t kBoth = kControlAuto | kControlManual;
constexpr Control kControls[] = {
    {kControlBrightness, {-64, 64, 1, 0, kControlManual}},
    {kControlContrast, {0, 100, 1, 50, kControlManual}},
    {kControlHue, {-180, 180, 1, 0, kControlManual}},
    {kControlSaturation, {0, 128, 1, 64, kControlManual}},
    {kControlSharpness, {0, 7, 1, 3, kControlManual}},
    {kControlGamma, {50, 300, 1, 100, kControlManual}},
    {kControlWhiteBalance, {2800, 6500, 10, 4600, kBoth}},
    {kControlBacklight, {0, 2, 1, 0, kControlManual}},
    {kControlGain, {0, 100, 1, 0, kControlManual}},
    {kControlMains, {0, 2, 1, 1, kControlManual}},
    {kControlExposure, {-13, 0, 1, -6, kBoth}},
    {kControlLowLight, {0, 1, 1, 0, kControlManual}},
};

// A simulated video device that has all controls in kControls except those in `absent`. FbsDevice and NxpDevice change
// some of these controls, and add controls of their own.
class SimulatedDevice : public VideoDevice {
 public:
  explicit SimulatedDevice(std::initializer_list<DeviceControl> absent, bool stills = false) : stills_(stills) {
    for (const auto& [id, range] : kControls) {
      controls_[id] = {range, {range.def, range.caps & kControlAuto ? kControlAuto : kControlManual}};
    }
    for (const DeviceControl id : absent) controls_.erase(id);
  }

  std::vector<DovrinCapability> sizes(bool still) override {
    if (!still) return {{640, 480}, {320, 240}};
    if (stills_) return {{1280, 960}, {640, 480}};
    return {};
  }
  int begin(int width, int height) override {
    picture_ = {width, height, false};
    return 0;
  }
  void end() override {}

  Next next(platform::Event& stop, VideoPicture& picture) override {
    for (;;) {  // waits in short steps, since the user may shorten a long exposure while it runs
      const double left = frame_time() / 1000 - static_cast<double>(platform::tick_ms() - last_frame_);
      if (left <= 0) break;
      if (stop.wait(std::clamp(std::lround(left), 1L, 50L))) return kNothing;
    }
    last_frame_ = platform::tick_ms();
    const platform::Lock guard(lock_);
    shown_ = std::exchange(snap_, false) ? still_ : picture_;
    shown_.exposure = std::chrono::microseconds(std::lround(controls().exposure_us));
    picture = shown_;
    return kFrame;
  }

  bool convert(uint8_t* rows) override {
    platform::Lock guard(lock_);
    const sim::Controls controls = this->controls();
    guard.unlock();
    const auto stride = static_cast<ptrdiff_t>(dib_stride(shown_.width, 24));
    const sim::Advice advice =
        camera_.take(controls, shown_.width, shown_.height, rows + stride * (shown_.height - 1), -stride);
    guard.lock();
    follow(advice, controls.gain);
    return true;
  }

  bool still_size(int width, int height) override {
    const platform::Lock guard(lock_);
    still_ = {width, height, true};
    return true;
  }
  bool snap() override {
    const platform::Lock guard(lock_);
    return stills_ && !std::exchange(snap_, true);
  }

  std::optional<Range> range(DeviceControl id) override {
    const auto found = controls_.find(id);
    return found == controls_.end() ? std::nullopt : std::optional(found->second.range);
  }
  std::optional<Value> get(DeviceControl id) override {
    const platform::Lock guard(lock_);
    const auto found = controls_.find(id);
    return found == controls_.end() ? std::nullopt : std::optional(found->second.now);
  }
  bool set(DeviceControl id, int32_t value, uint32_t flags) override {
    const auto known = range(id);
    if (!known || !(known->caps & flags)) return false;
    const platform::Lock guard(lock_);
    controls_.at(id).now = {std::clamp(value, known->min, known->max), flags};
    return true;
  }

 protected:
  virtual sim::Controls controls() const REQUIRES(lock_) {
    return {.exposure_us = automatic(kControlExposure) ? exposure_us_ : std::exp2(value(kControlExposure)) * 1e6,
            .gain = 1 + value(kControlGain) / kGainSteps,
            .target = 1 + 0.08 * (value(kControlLowLight) + value(kControlBacklight)),
            .balance = automatic(kControlWhiteBalance) ? balance_ : sim::gains_of(value(kControlWhiteBalance)),
            .brightness = value(kControlBrightness) / 255.0,
            .hue = static_cast<double>(value(kControlHue)),
            .contrast = 0.25 + 0.75 * value(kControlContrast) / 50,
            .saturation = value(kControlSaturation) / 64.0,
            .gamma = value(kControlGamma) / 100.0,
            .sharpness = value(kControlSharpness) / 7.0};
  }
  // Sets the controls that are in automatic mode to what `advice` says. The advice comes from the last picture, which
  // was taken with this gain.
  virtual void follow(const sim::Advice& advice, double /*gain*/) REQUIRES(lock_) {
    if (automatic(kControlExposure)) {
      exposure_us_ = std::clamp(advice.exposure_us, 100.0, value(kControlLowLight) ? kLowLightTime : kFrameTime);
      choose(kControlExposure, std::log2(exposure_us_ / 1e6));
    }
    balance_ = advice.balance;
    if (automatic(kControlWhiteBalance)) choose(kControlWhiteBalance, std::round(sim::kelvin_of(balance_) / 10) * 10);
  }

  int value(DeviceControl id) const { return controls_.contains(id) ? controls_.at(id).now.value : 0; }
  bool automatic(DeviceControl id) const {
    return !controls_.contains(id) || controls_.at(id).now.flags & kControlAuto;
  }
  void choose(DeviceControl id, double value) {
    if (const auto found = controls_.find(id); found != controls_.end()) {
      auto& [range, now] = found->second;
      now.value = std::clamp(static_cast<int>(std::lround(value)), range.min, range.max);
    }
  }

  static constexpr double kGainSteps = 20;  // number of steps that increase the gain's factor by 1
  struct State {
    Range range;
    Value now;
  };
  mutable platform::Mutex lock_;
  std::map<DeviceControl, State> controls_;  // `now` is guarded by the lock, and nothing else in the map ever changes
  // The exposure time that the automatic mode has chosen. It is more precise than the control's value.
  double exposure_us_ GUARDED_BY(lock_) = 8000;
  sim::Gains balance_ GUARDED_BY(lock_);

 private:
  double frame_time() {
    const platform::Lock guard(lock_);
    return std::max(kFrameTime, controls().exposure_us);
  }

  const bool stills_;
  VideoPicture picture_, still_{1280, 960, true};
  bool snap_ = false;

  // Only the stream's thread uses these members.
  sim::VideoCamera camera_{sim::Setting::of_environment()};
  VideoPicture shown_;
  uint64_t last_frame_ = 0;
};

// The base class of the simulated devices from the families fbs and nxp, which keep settings in numbered items.
class ItemDevice : public SimulatedDevice {
 public:
  std::optional<Item> item(ItemFamily family, int number) override {
    const platform::Lock guard(lock_);
    return family == family_ && items_.contains(number) ? std::optional(items_.at(number)) : std::nullopt;
  }
  void put_item(int number, int value) override {
    const platform::Lock guard(lock_);
    items_.at(number).value = value;
    if (number == balance_item_) measures_once_ = true;
  }

 protected:
  enum Balance { kManual, kGlobal, kInRectangle };
  ItemDevice(ItemFamily family, int balance_item, std::initializer_list<DeviceControl> absent,
             std::map<int, Item> items)
      : SimulatedDevice(absent), family_(family), balance_item_(balance_item), items_(std::move(items)) {}

  int at(int number) const { return items_.at(number).value; }
  double against_default(int number) const { return static_cast<double>(at(number)) / items_.at(number).def; }
  void choose_item(int number, double value) {
    Item& item = items_.at(number);
    item.value = std::clamp(static_cast<int>(std::lround(value)), item.min, item.max);
  }
  // Sets the exposure time that gives the advised light, but no more than the time of a frame. Returns how many steps
  // of gain make up for the light that is missing then.
  double expose(const sim::Advice& advice, double gain, int time_item) REQUIRES(lock_) {
    const double light = advice.exposure_us * gain;
    exposure_us_ = std::clamp(light, 1000.0, kFrameTime);
    choose_item(time_item, exposure_us_ / 1000);
    return (light / exposure_us_ - 1) * kGainSteps;
  }
  // Returns whether to measure white in this frame. kGlobal does so in every frame, kInRectangle only once for each
  // request.
  bool takes_balance() {
    return std::exchange(measures_once_, false) ? at(balance_item_) != kManual : at(balance_item_) == kGlobal;
  }

  static constexpr int kUnityRed = 18, kUnityBlue = 20, kMostGain = 63;

 private:
  const ItemFamily family_;
  const int balance_item_;
  std::map<int, Item> items_;
  bool measures_once_ = false;
};

class FbsDevice : public ItemDevice {
  using enum fbs::Item;

 public:
  FbsDevice()
      : ItemDevice(kFbs, kBalance,
                   {kControlContrast, kControlSaturation, kControlSharpness, kControlGamma, kControlWhiteBalance,
                    kControlBacklight, kControlGain, kControlMains, kControlExposure, kControlLowLight},
                   {{kColourMode, {0, 2, 0}},
                    {kFlipH, {0, 1, 0}},
                    {kFlipV, {0, 1, 0}},
                    {kMains, {0, 2, 0}},
                    {kAutoExposure, {0, 1, 1}},
                    {kBalance, {0, 2, kGlobal}},
                    {kTime, {1, 999, 16}},
                    {kGain, {0, 63, 0}},
                    {kSharpness, {0, 7, 3}},
                    {kSaturation, {0, 15, 8}},
                    {kContrast, {0, 15, 8}},
                    {kTarget, {0, 19, 9}},
                    {kRed, {0, kMostGain, kUnityRed}},
                    {kBlue, {0, kMostGain, kUnityBlue}},
                    {kGamma, {0, 63, 32}},
                    {kDenoise, {0, 15, 5}},
                    {kLeft, {0, 1280, 0}},
                    {kRight, {0, 1280, 160}},
                    {kTop, {0, 960, 0}},
                    {kBottom, {0, 960, 120}}}) {}

 private:
  sim::Controls controls() const override REQUIRES(lock_) {
    sim::Controls c = SimulatedDevice::controls();
    if (!at(kAutoExposure)) c.exposure_us = at(kTime) * 1000.0;
    c.gain = 1 + at(kGain) / kGainSteps;
    c.target = 0.4 + 0.6 * against_default(kTarget);
    c.balance = {against_default(kRed), against_default(kBlue)};
    if (at(kBalance) == kInRectangle) c.area = {at(kLeft), at(kTop), at(kRight), at(kBottom)};
    c.contrast = 0.25 + 0.75 * against_default(kContrast);
    c.saturation = at(kColourMode) == 1 ? 0 : against_default(kSaturation);
    c.gamma = 0.3 + 0.7 * against_default(kGamma);
    c.sharpness = at(kSharpness) / 7.0;
    c.denoise = at(kDenoise) / 15.0;
    c.negative = at(kColourMode) == 2;
    c.flip_h = at(kFlipH);
    c.flip_v = at(kFlipV);
    return c;
  }
  void follow(const sim::Advice& advice, double gain) override REQUIRES(lock_) {
    if (at(kAutoExposure)) choose_item(kGain, expose(advice, gain, kTime));
    if (!takes_balance()) return;
    choose_item(kRed, advice.balance.red * kUnityRed);
    choose_item(kBlue, advice.balance.blue * kUnityBlue);
  }
};

class NxpDevice : public ItemDevice {
  using enum nxp::Item;

 public:
  NxpDevice()
      : ItemDevice(kNxp, kBalance, {kControlWhiteBalance, kControlBacklight, kControlLowLight},
                   {{kFlipH, {0, 1, 0}},
                    {kFlipV, {0, 1, 0}},
                    {kTarget, {16, 235, 120}},
                    {kDenoise, {0, 15, 5}},
                    {kLeft, {0, 1280, 0}},
                    {kWidth, {48, 1280, 160}},
                    {kTop, {0, 960, 0}},
                    {kHeight, {32, 960, 120}},
                    {kGains, {0, kMostGain << 8 | kMostGain, kUnityBlue << 8 | kUnityRed}},
                    {kBalance, {0, 2, kGlobal}},
                    {kTime, {1, 2000, 33}}}) {
    controls_.at(kControlGain).range.caps = kBoth;
  }

 private:
  sim::Controls controls() const override REQUIRES(lock_) {
    sim::Controls c = SimulatedDevice::controls();
    if (!automatic(kControlExposure)) c.exposure_us = at(kTime) * 1000.0;
    c.target = against_default(kTarget);
    c.balance = {(at(kGains) & 255) / double{kUnityRed}, (at(kGains) >> 8) / double{kUnityBlue}};
    if (at(kBalance) == kInRectangle) c.area = {at(kLeft), at(kTop), at(kLeft) + at(kWidth), at(kTop) + at(kHeight)};
    c.denoise = at(kDenoise) / 15.0;
    c.flip_h = at(kFlipH);
    c.flip_v = at(kFlipV);
    return c;
  }
  void follow(const sim::Advice& advice, double gain) override REQUIRES(lock_) {
    if (automatic(kControlExposure)) choose(kControlGain, expose(advice, gain, kTime));
    const auto byte = [](double value) { return std::min(static_cast<int>(std::lround(value)), kMostGain); };
    if (takes_balance()) {
      choose_item(kGains, byte(advice.balance.blue * kUnityBlue) << 8 | byte(advice.balance.red * kUnityRed));
    }
  }
};

}  // namespace

std::shared_ptr<VideoDevice> open_simulated(Simulated kind) {
  using Absent = std::initializer_list<DeviceControl>;
  const auto make = [&]() -> std::shared_ptr<VideoDevice> {
    switch (kind) {
      case Simulated::Fbs:
        return std::make_shared<FbsDevice>();
      case Simulated::Nxp:
        return std::make_shared<NxpDevice>();
      case Simulated::WithoutBalance:
        return std::make_shared<SimulatedDevice>(Absent{kControlWhiteBalance});
      default:
        return std::make_shared<SimulatedDevice>(Absent{}, kind == Simulated::WithStills);
    }
  };
  static std::map<Simulated, std::shared_ptr<VideoDevice>> devices;
  std::shared_ptr<VideoDevice>& device = devices[kind];
  if (!device) device = make();
  return device;
}

}  // namespace dovrin
