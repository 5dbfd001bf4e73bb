// The back end for real cameras, on libusb. The system needs a udev rule that lets the user open the cameras.
#include <libusb.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <thread>

#include "camlib/log/debug_log.h"
#include "camlib/log/guarded.h"
#include "camlib/usb/usb_device.h"
#include "platform/clock.h"
#include "platform/mutex.h"

namespace {

constexpr unsigned kControlMs = 5000;

UsbError error_of(int code) {
  switch (code) {
    case LIBUSB_SUCCESS:
      return kUsbOk;
    case LIBUSB_ERROR_ACCESS:
      return kUsbAccess;
    case LIBUSB_ERROR_NO_MEM:
      return kUsbNoMemory;
    case LIBUSB_ERROR_NO_DEVICE:
    case LIBUSB_ERROR_NOT_FOUND:
      return kUsbGone;
    default:
      return kUsbFailed;
  }
}

// Runs a thread that reports completed reads, for as long as any device is open.
class Events {
 public:
  explicit Events(libusb_context* context) : context_(context) {}
  void add() {
    platform::Lock guard(lock_);
    if (users_ == 0) {
      ending_ = false;
      thread_ = std::thread([this] {
        while (!ending_) libusb_handle_events_completed(context_, nullptr);
      });
    }
    users_++;  // counted only now, so that users_ stays right if std::thread has thrown
  }
  void remove() {
    platform::Lock guard(lock_);
    if (--users_ > 0) return;
    ending_ = true;
    libusb_interrupt_event_handler(context_);
    thread_.join();
  }

 private:
  libusb_context* const context_;
  platform::Mutex lock_;
  int users_ GUARDED_BY(lock_) = 0;
  std::atomic<bool> ending_{false};
  std::thread thread_ GUARDED_BY(lock_);
};

class LibusbDevice final : public UsbDevice {
 public:
  LibusbDevice(libusb_device_handle* handle, Events& events, bool stream)
      : handle_(handle), events_(events), stream_(stream) {
    events_.add();
  }
  ~LibusbDevice() override {
    abort(0);
    {
      platform::Lock lock(lock_);
      while (std::ranges::any_of(reads_, &Read::flying)) landed_.wait(lock);
    }
    for (Read& r : reads_) libusb_free_transfer(r.transfer);
    if (stream_) libusb_release_interface(handle_, 0);
    libusb_close(handle_);
    events_.remove();
  }

  UsbError control(const UsbRequest& r, std::span<uint8_t> data, uint32_t* done) override {
    const auto type =
        static_cast<uint8_t>((r.in ? LIBUSB_ENDPOINT_IN : LIBUSB_ENDPOINT_OUT) | r.type << 5 | (r.recipient & 0x1F));
    const int n = libusb_control_transfer(handle_, type, r.request, r.value, r.index, data.data(),
                                          static_cast<uint16_t>(data.size()), kControlMs);
    *done = n > 0 ? static_cast<uint32_t>(n) : 0;
    return n < 0 ? error_of(n) : kUsbOk;
  }

  UsbError submit_read(int slot, uint8_t endpoint, std::span<uint8_t> buffer, platform::Event& ready) override {
    platform::Lock guard(lock_);
    Read& r = reads_[static_cast<size_t>(slot)];
    if (!r.transfer && !(r.transfer = libusb_alloc_transfer(0))) return kUsbFailed;
    r.device = this;
    r.ready = &ready;
    libusb_fill_bulk_transfer(r.transfer, handle_, endpoint, buffer.data(), static_cast<int>(buffer.size()), finished,
                              &r, 0);
    const int code = libusb_submit_transfer(r.transfer);
    r.flying = code == LIBUSB_SUCCESS;
    return error_of(code);
  }
  UsbError read_result(int slot, uint32_t* bytes) override {
    platform::Lock guard(lock_);
    const Read& r = reads_[static_cast<size_t>(slot)];
    *bytes = r.bytes;
    return r.result;
  }
  void abort(uint8_t) override {
    platform::Lock guard(lock_);
    for (Read& r : reads_)
      if (r.flying) libusb_cancel_transfer(r.transfer);
  }
  void reset(uint8_t endpoint) override { libusb_clear_halt(handle_, endpoint); }
  void reset_port() override { libusb_reset_device(handle_); }

  bool descriptor(std::span<uint8_t, 18> out) override {
    return libusb_get_descriptor(handle_, LIBUSB_DT_DEVICE, 0, out.data(), static_cast<int>(out.size())) ==
           static_cast<int>(out.size());
  }
  void pause(uint32_t milliseconds) override { platform::pause_ms(milliseconds); }
  uint64_t now_ms() override { return platform::tick_ms(); }

 private:
  struct Read {
    libusb_transfer* transfer = nullptr;
    LibusbDevice* device = nullptr;
    platform::Event* ready = nullptr;
    bool flying = false;
    UsbError result = kUsbOk;
    uint32_t bytes = 0;
  };
  static void LIBUSB_CALL finished(libusb_transfer* t) {
    Read& r = *static_cast<Read*>(t->user_data);
    LibusbDevice& device = *r.device;
    platform::Lock guard(device.lock_);
    r.result = t->status == LIBUSB_TRANSFER_COMPLETED   ? kUsbOk
               : t->status == LIBUSB_TRANSFER_CANCELLED ? kUsbAborted
               : t->status == LIBUSB_TRANSFER_NO_DEVICE ? kUsbGone
                                                        : kUsbFailed;
    r.bytes = static_cast<uint32_t>(t->actual_length);
    r.flying = false;
    r.ready->set();
    device.landed_.notify_all();
  }

  libusb_device_handle* const handle_;
  Events& events_;
  const bool stream_;
  platform::Mutex lock_;
  platform::Condition landed_;
  std::array<Read, 4> reads_ GUARDED_BY(lock_);
};

class LibusbBackend final : public UsbBackend {
 public:
  bool has_bus() const override { return true; }
  std::vector<UsbEntry> list() override {
    std::vector<UsbEntry> all;
    for_each([&](libusb_device*, const UsbEntry& entry) {
      all.push_back(entry);
      return false;
    });
    return all;
  }

  std::unique_ptr<UsbDevice> open(std::u16string_view id, bool stream, UsbError* error) override {
    std::unique_ptr<UsbDevice> opened;
    *error = kUsbGone;
    for_each([&](libusb_device* device, const UsbEntry& entry) {
      if (entry.id != id) return false;
      libusb_device_handle* handle = nullptr;
      *error = error_of(libusb_open(device, &handle));
      if (*error) return true;
      if (stream) {
        libusb_set_auto_detach_kernel_driver(handle, 1);
        *error = error_of(libusb_claim_interface(handle, 0));
      }
      if (!*error && !guarded([&] { opened = std::make_unique<LibusbDevice>(handle, events_, stream); }))
        *error = kUsbFailed;
      if (*error) libusb_close(handle);
      return true;
    });
    return opened;
  }

 private:
  static libusb_context* start() {
    libusb_context* context = nullptr;
    if (const int code = libusb_init(&context)) debug_log(1, "libusb: %s", libusb_error_name(code));
    return context;
  }
  // Calls f for each USB device, until f returns true.
  template <class F>
  void for_each(F f) {
    if (!context_) return;
    libusb_device** devices = nullptr;
    const ssize_t n = libusb_get_device_list(context_, &devices);
    for (ssize_t i = 0; i < n; i++) {
      libusb_device_descriptor d;
      if (libusb_get_device_descriptor(devices[i], &d) != LIBUSB_SUCCESS) continue;
      std::string place = std::to_string(libusb_get_bus_number(devices[i]));
      uint8_t ports[7];
      const int depth = libusb_get_port_numbers(devices[i], ports, sizeof ports);
      for (int p = 0; p < depth; p++) place += (p ? "." : "-") + std::to_string(ports[p]);
      if (f(devices[i], {usb_id(d.idVendor, d.idProduct, place), d.idVendor, d.idProduct})) break;
    }
    if (n >= 0) libusb_free_device_list(devices, 1);
  }

  libusb_context* const context_ = start();  // null if libusb couldn't start
  Events events_{context_};
};

}  // namespace

UsbBackend& usb_backend() {
  // This object is never destroyed, since cameras may outlive static objects.
  static LibusbBackend* const backend = new LibusbBackend;
  return *backend;
}
