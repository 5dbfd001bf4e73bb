// The back end for simulated cameras. The library zentrix_sim contains it in place of the one for real cameras.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "camlib/models/model_table.h"
#include "camlib/sim/sim_boards.h"
#include "platform/mutex.h"
#include "platform/text.h"

#define F(family) std::span<const SimModel> family##_boards();
SIM_FAMILIES
#undef F
#define F(family) family##_boards(),

namespace {

// Returns the cameras that are plugged in if ZENTRIX_SIM isn't set: a plain one, one with deep samples, a cooled one
// with triggers, monochrome versions of the deep and the cooled one, one that can bin and skip, and one with a guide
// port. Programs open the first camera. For the slide, this is the one with deep samples, whose tone curve shows a
// slide's bright background as nearly white.
std::string usual_cameras() {
  const bool slide = sim::Setting::of_environment().subject == sim::Subject::Slide;
  return std::string(slide ? "Usb3SonyCmos2M3Alt,Usb2CmosF3M1" : "Usb2CmosF3M1,Usb3SonyCmos2M3Alt") +
         ",Usb3CooledCcd1M43,Usb3SonyCmos2M3Mono,Usb3CooledCcd1M43Mono,Usb2CmosA5M0,Usb2CmosE1M2";
}

// An opened camera. A camera may be opened several times at once: for its stream, and for its guide port.
class SimDevice final : public UsbDevice {
 public:
  SimDevice(std::shared_ptr<SimCamera> camera, bool stream) : camera_(std::move(camera)), stream_(stream) {}
  ~SimDevice() override {
    if (stream_) camera_->release();
  }
  UsbError control(const UsbRequest& r, std::span<uint8_t> data, uint32_t* done) override {
    return camera_->control(r, data, done);
  }
  UsbError submit_read(int slot, uint8_t, std::span<uint8_t> buffer, platform::Event& ready) override {
    return camera_->submit(slot, buffer, ready);
  }
  UsbError read_result(int slot, uint32_t* bytes) override { return camera_->result(slot, bytes); }
  void abort(uint8_t) override { camera_->abort(); }
  void reset(uint8_t) override {}
  void reset_port() override { camera_->reset_port(); }
  bool descriptor(std::span<uint8_t, 18> out) override {
    std::ranges::fill(out, uint8_t{0});
    out[0] = 18, out[1] = 1, out[12] = static_cast<uint8_t>(camera_->revision());
    return camera_->is_plugged();
  }
  void pause(uint32_t milliseconds) override { camera_->pause(milliseconds); }
  uint64_t now_ms() override { return camera_->now_ms(); }

 private:
  const std::shared_ptr<SimCamera> camera_;
  const bool stream_;
};

class SimPorts final : public UsbBackend {
 public:
  // Plugs in a camera. If natural is true, the sensor has a dark signal and a few defective pixels, and the scene is as
  // bright as this camera model is made for.
  std::shared_ptr<SimCamera> plug(std::u16string_view name, bool natural, bool keeps_time, uint8_t id = 0) {
    const auto rows = model_table();
    const auto row = std::ranges::find_if(rows, [&](const ModelTableEntry& r) { return name == r.model.name; });
    if (row == rows.end()) return nullptr;
    for (const std::span<const SimModel> family : {SIM_FAMILIES}) {
      const auto model = std::ranges::find(family, std::u16string_view(row->info->name), &SimModel::name);
      if (model == family.end()) continue;
      platform::Lock guard(lock_);
      auto camera = std::make_shared<SimCamera>(row->product[id], "sim" + std::to_string(++last_port_), model->make(),
                                                keeps_time);
      camera->set_variant(id);
      if (natural) {
        camera->set_defects({row->info->rows, {{200, 100}, {201, 300}, {333, 222}, {500, 77}}});
        camera->set_dark_signal(true);
        camera->set_light(row->info->wb, row->info->exposure.standard);
      }
      names_.emplace_back(name);
      return cameras_.emplace_back(std::move(camera));
    }
    return nullptr;
  }
  void by_hand() {  // after this call, the environment variable ZENTRIX_SIM no longer plugs cameras in or out
    platform::Lock guard(lock_);
    by_hand_ = true;
  }
  void remove_all() {
    platform::Lock guard(lock_);
    cameras_.clear();
    names_.clear();
  }

  bool has_bus() const override { return false; }
  std::vector<UsbEntry> list() override {
    follow_environment();
    platform::Lock guard(lock_);
    std::vector<UsbEntry> all;
    for (const auto& c : cameras_)
      if (c->is_plugged()) all.push_back({c->id(), kCameraVendorId, c->product()});
    return all;
  }
  std::unique_ptr<UsbDevice> open(std::u16string_view id, bool stream, UsbError* error) override {
    follow_environment();
    platform::Lock guard(lock_);
    const auto c = std::ranges::find_if(cameras_, [&](const auto& c) { return c->id() == id && c->is_plugged(); });
    if (c != cameras_.end() && (!stream || (*c)->claim())) return std::make_unique<SimDevice>(*c, stream);
    *error = c == cameras_.end() ? kUsbGone : kUsbFailed;
    return nullptr;
  }

 private:
  void follow_environment() {
    plug_named();
    platform::Lock guard(lock_);
    if (by_hand_) return;
    const sim::Setting setting = sim::Setting::of_environment();
    for (const auto& camera : cameras_) camera->set_scene(setting);
  }
  // Plugs in the cameras that ZENTRIX_SIM names, and unplugs the others. A program may change this variable while it
  // runs.
  void plug_named() {
    const char* names = getenv("ZENTRIX_SIM");
    const char* fast = getenv("ZENTRIX_SIM_FAST");
    const std::string all = names ? names : usual_cameras();
    std::vector<std::u16string> wanted;
    {
      platform::Lock guard(lock_);
      if (by_hand_ || all == present_) return;
      present_ = all;
      for (std::string_view left = all; !left.empty();) {
        const size_t comma = std::min(left.find(','), left.size());
        wanted.push_back(platform::to_utf16(platform::trim(left.substr(0, comma))));
        left.remove_prefix(std::min(comma + 1, left.size()));
      }
      for (size_t i = 0; i < cameras_.size(); i++) {
        const auto same = std::ranges::find(wanted, names_[i]);
        same == wanted.end() ? cameras_[i]->unplug() : cameras_[i]->plug();
        if (same != wanted.end()) wanted.erase(same);
      }
    }
    for (const std::u16string& name : wanted) plug(name, true, !fast || *fast == '0');
  }

  platform::Mutex lock_;
  bool by_hand_ GUARDED_BY(lock_) = false;
  std::string present_ GUARDED_BY(lock_) = "-";
  int last_port_ GUARDED_BY(lock_) = 0;
  std::vector<std::shared_ptr<SimCamera>> cameras_ GUARDED_BY(lock_);
  std::vector<std::u16string> names_ GUARDED_BY(lock_);  // names of the models that are plugged in
};

SimPorts& ports() {
  static SimPorts all;
  return all;
}

}  // namespace

UsbBackend& usb_backend() {
  return ports();
}
std::shared_ptr<SimCamera> sim_plug(std::u16string_view name, uint8_t id) {
  ports().by_hand();
  return ports().plug(name, false, false, id);
}
void sim_remove_all() {
  ports().by_hand();
  ports().remove_all();
}
