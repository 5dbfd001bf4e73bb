// Steers a telescope's mount through a guide port, for programs that open no camera. The port belongs to a camera, or
// to a USB adapter that takes HID reports.
#include <algorithm>
#include <memory>
#include <new>

#include "camlib/core/hid_calls.h"
#include "camlib/log/guarded.h"
#include "camlib/models/model_table.h"
#include "camlib/usb/ezusb.h"
#include "platform/mutex.h"

namespace {

constexpr uint16_t kAdapterVendor = 0x10C4, kAdapterProduct = 0x82CD;
constexpr uint8_t kPulseReport = 3, kStateReport = 5;

struct HidClose {
  void operator()(hid_device* d) const { hid_calls.close(d); }
};

// The only connection of the process to a guide port: to that of a camera, or to the adapter.
struct GuidePort {
  platform::Mutex lock;
  std::unique_ptr<CEzusb> camera GUARDED_BY(lock);
  std::unique_ptr<hid_device, HidClose> adapter GUARDED_BY(lock);

  bool connect() REQUIRES(lock) {
    if (camera || adapter) return true;
    for (const UsbEntry& device : usb_backend().list()) {
      const ModelTableEntry* row = find_model(device);
      if (!row || !(row->model.flags & ZENTRIX_FLAG_ST4)) continue;
      auto tried = std::make_unique<CEzusb>(0, 0, nullptr, device.id);
      if (!tried->OpenHandle()) continue;
      camera = std::move(tried);
      return true;
    }
    adapter.reset(hid_calls.open(kAdapterVendor, kAdapterProduct, nullptr));
    return adapter != nullptr;
  }
};

GuidePort& port() {
  alignas(GuidePort) static char room[sizeof(GuidePort)];
  // This object is never destroyed, since open devices may outlive static objects.
  static GuidePort* const one = new (room) GuidePort;
  return *one;
}

}  // namespace

int DllST4Connect(int connect) {
  GuidePort& p = port();
  platform::Lock guard(p.lock);
  if (connect) return guarded(false, [&]() REQUIRES(p.lock) { return p.connect(); });
  // Without ReleaseHandle, the destructor of CEzusb would stop a stream that somebody else has started on this camera.
  if (p.camera) p.camera->ReleaseHandle();
  p.camera.reset();
  p.adapter.reset();
  return 1;
}

int DllST4PlusGuide(uint32_t direction, uint32_t milliseconds) {
  GuidePort& p = port();
  platform::Lock guard(p.lock);
  if (p.camera) return guarded(E_FAIL, [&]() REQUIRES(p.lock) { return p.camera->ST4Pulse(direction, milliseconds); });
  if (!p.adapter || direction > 4) return 0;
  const uint32_t ms = std::min(milliseconds, 0xFFFFu);
  const uint8_t report[] = {kPulseReport, static_cast<uint8_t>(kRequestGuidePulse + direction),
                            static_cast<uint8_t>(ms), static_cast<uint8_t>(ms >> 8)};
  return hid_calls.write(p.adapter.get(), report, sizeof report) == sizeof report;
}

int DllST4PlusGuideState() {
  GuidePort& p = port();
  platform::Lock guard(p.lock);
  if (p.camera) return guarded(false, [&]() REQUIRES(p.lock) { return p.camera->ST4State(); });
  uint8_t report[2] = {kStateReport, 0};
  return p.adapter && hid_calls.get_input_report(p.adapter.get(), report, sizeof report) > 0 && report[1] != 0;
}
