// The back end of the library with simulated cameras.
#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <utility>

#include "camlib/core/model.h"
#include "camlib/sim/sim_boards.h"
#include "platform/text.h"

#define F(family) std::span<const SimModel> family##_boards();
SIM_FAMILIES
#undef F
#define F(family) family##_boards(),

namespace {

// One opened camera. Several may be open at once: the guide port beside the stream.
class SimDevice final : public UsbDevice {
 public:
  SimDevice(std::shared_ptr<SimCamera> camera, bool stream) : camera_(std::move(camera)), stream_(stream) {}
  ~SimDevice() override {
    if (stream_) camera_->abort();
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
    out[0] = 18, out[1] = 1, out[12] = 2;  // release 2: no extra byte behind the frames of some models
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
  // natural: keeps its rate and has a few defective pixels.
  std::shared_ptr<SimCamera> plug(std::u16string_view name, bool natural) {
    const auto rows = model_table();
    const auto row = std::ranges::find_if(rows, [&](const ModelTableEntry& r) { return name == r.model.name; });
    if (row == rows.end()) return nullptr;
    for (const std::span<const SimModel> family : {SIM_FAMILIES}) {
      const auto model = std::ranges::find(family, std::u16string_view(row->info->name), &SimModel::name);
      if (model == family.end()) continue;
      std::lock_guard guard(lock_);
      started_ = true;
      auto camera = std::make_shared<SimCamera>(row->product[0], "sim" + std::to_string(++last_port_), model->make(),
                                                natural ? row->info->size[row->info->first_index].fps : 0);
      if (natural) camera->set_defects({row->info->rows, {{200, 100}, {201, 300}, {333, 222}, {500, 77}}});
      return cameras_.emplace_back(std::move(camera));
    }
    return nullptr;
  }
  void remove_all() {
    std::lock_guard guard(lock_);
    started_ = true;
    cameras_.clear();
  }

  std::vector<UsbEntry> list() override {
    plug_named();
    std::lock_guard guard(lock_);
    std::vector<UsbEntry> all;
    for (const auto& c : cameras_)
      if (c->is_plugged()) all.push_back({c->id(), kCameraVendorId, c->product()});
    return all;
  }
  std::unique_ptr<UsbDevice> open(std::u16string_view id, bool stream, UsbError* error) override {
    plug_named();
    std::lock_guard guard(lock_);
    for (const auto& c : cameras_)
      if (c->id() == id && c->is_plugged()) return std::make_unique<SimDevice>(c, stream);
    *error = kUsbGone;
    return nullptr;
  }

 private:
  // Those that the environment names, at the first look.
  void plug_named() {
    {
      std::lock_guard guard(lock_);
      if (std::exchange(started_, true)) return;
    }
    const char* names = getenv("ZENTRIX_SIM");
    const char* fast = getenv("ZENTRIX_SIM_FAST");
    std::string_view left = names ? names : "Usb2CmosF3M1,Usb3SonyCmos2M3Alt";
    while (!left.empty()) {
      const size_t comma = std::min(left.find(','), left.size());
      const std::string_view name = platform::trim(left.substr(0, comma));
      left.remove_prefix(std::min(comma + 1, left.size()));
      plug(platform::to_utf16(name), !fast || *fast == '0');
    }
  }

  std::mutex lock_;
  bool started_ = false;
  int last_port_ = 0;
  std::vector<std::shared_ptr<SimCamera>> cameras_;
};

SimPorts& ports() {
  static SimPorts all;
  return all;
}

}  // namespace

UsbBackend& usb_backend() {
  return ports();
}
std::shared_ptr<SimCamera> sim_plug(std::u16string_view name) {
  return ports().plug(name, false);
}
void sim_remove_all() {
  ports().remove_all();
}
