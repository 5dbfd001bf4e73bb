// Tests the back end for real cameras. This file defines the functions of libusb itself, and passes their calls on to a
// simulated camera.
#include <gmock/gmock.h>
#include <libusb.h>

#include "camlib/sim/sim_boards.h"
#include "camlib/usb/ezusb.h"

std::span<const SimModel> usb2cmos_boards();

namespace {

struct Wire {  // The simulated camera behind the functions of libusb below, and how the back end has used them.
  SimCamera camera{0xA310, "1-2.4", usb2cmos_boards()[0].make(), 0};
  int opened = 0, claimed = 0, open_result = 0, transfers = 0;
  std::mutex lock;
  std::vector<std::pair<libusb_transfer*, std::unique_ptr<platform::Event>>> flying;
  platform::Event wake{false};
};
Wire* wire;
libusb_device* const kDevice = reinterpret_cast<libusb_device*>(1);
libusb_device_handle* const kHandle = reinterpret_cast<libusb_device_handle*>(2);

int code_of(UsbError e) {
  return e == kUsbOk ? LIBUSB_SUCCESS : e == kUsbGone ? LIBUSB_ERROR_NO_DEVICE : LIBUSB_ERROR_IO;
}

}  // namespace

extern "C" {
int libusb_init(libusb_context** context) {
  return *context = reinterpret_cast<libusb_context*>(3), 0;
}
ssize_t libusb_get_device_list(libusb_context*, libusb_device*** list) {
  *list = new libusb_device* [2] { kDevice, nullptr };
  return 1;
}
void libusb_free_device_list(libusb_device** list, int) {
  delete[] list;
}
int libusb_get_device_descriptor(libusb_device*, libusb_device_descriptor* d) {
  *d = {};
  d->idVendor = kCameraVendorId;
  d->idProduct = wire->camera.product();
  return 0;
}
uint8_t libusb_get_bus_number(libusb_device*) {
  return 1;
}
int libusb_get_port_numbers(libusb_device*, uint8_t* ports, int) {
  return ports[0] = 2, ports[1] = 4, 2;
}
int libusb_open(libusb_device*, libusb_device_handle** handle) {
  *handle = kHandle;
  wire->opened += wire->open_result == 0;
  return wire->open_result;
}
void libusb_close(libusb_device_handle*) {
  wire->opened--;
}
int libusb_set_auto_detach_kernel_driver(libusb_device_handle*, int) {
  return 0;
}
int libusb_claim_interface(libusb_device_handle*, int) {
  return wire->claimed++ ? LIBUSB_ERROR_BUSY : 0;
}
int libusb_release_interface(libusb_device_handle*, int) {
  return wire->claimed = 0;
}
int libusb_control_transfer(libusb_device_handle*, uint8_t type, uint8_t request, uint16_t value, uint16_t index,
                            unsigned char* data, uint16_t length, unsigned) {
  if (type == LIBUSB_ENDPOINT_IN && request == LIBUSB_REQUEST_GET_DESCRIPTOR)
    return data[12] = 0x34, data[13] = 0x12, 18;
  uint32_t done = 0;
  const int result = code_of(wire->camera.control(
      {(type & LIBUSB_ENDPOINT_IN) != 0, static_cast<UsbRequest::Type>(type >> 5 & 3), 0, request, value, index},
      {data, length}, &done));
  return result ? result : static_cast<int>(done);
}
libusb_transfer* libusb_alloc_transfer(int) {
  auto* t = new libusb_transfer{};
  // This field isn't needed otherwise, so it holds the number of the transfer's slot in the simulated camera.
  t->num_iso_packets = wire->transfers++ % 4;
  return t;
}
void libusb_free_transfer(libusb_transfer* t) {
  delete t;
}
int libusb_submit_transfer(libusb_transfer* t) {
  std::lock_guard guard(wire->lock);
  auto ready = std::make_unique<platform::Event>(true);
  const int result =
      code_of(wire->camera.submit(t->num_iso_packets, {t->buffer, static_cast<size_t>(t->length)}, *ready));
  if (result) return result;
  wire->flying.emplace_back(t, std::move(ready));
  wire->wake.set();
  return 0;
}
int libusb_cancel_transfer(libusb_transfer*) {
  return wire->camera.abort(), 0;
}
int libusb_clear_halt(libusb_device_handle*, unsigned char) {
  return 0;
}
int libusb_reset_device(libusb_device_handle*) {
  return wire->camera.reset_port(), 0;
}
void libusb_interrupt_event_handler(libusb_context*) {
  wire->wake.set();
}
int libusb_handle_events_completed(libusb_context*, int*) {
  wire->wake.wait(10);
  for (;;) {
    libusb_transfer* t = nullptr;
    {
      std::lock_guard guard(wire->lock);
      if (wire->flying.empty() || !wire->flying[0].second->wait(0)) return 0;
      t = wire->flying[0].first;
      uint32_t bytes = 0;
      const UsbError e = wire->camera.result(t->num_iso_packets, &bytes);
      t->actual_length = static_cast<int>(bytes);
      t->status = e == kUsbOk        ? LIBUSB_TRANSFER_COMPLETED
                  : e == kUsbAborted ? LIBUSB_TRANSFER_CANCELLED
                  : e == kUsbGone    ? LIBUSB_TRANSFER_NO_DEVICE
                                     : LIBUSB_TRANSFER_ERROR;
      wire->flying.erase(wire->flying.begin());
    }
    t->callback(t);
  }
}
const char* libusb_error_name(int) {
  return "";
}
}

namespace {

TEST(LibusbBackend, FramesThroughTheWholeTransport) {
  Wire w;
  wire = &w;
  const std::vector<UsbEntry> list = usb_backend().list();
  ASSERT_EQ(list.size(), 1u);
  EXPECT_EQ(list[0].id, u"\\\\?\\usb#vid_f3a7&pid_a310#1-2.4");
  EXPECT_EQ(parse_usb_id(list[0].id)->product, 0xA310);

  constexpr uint32_t kBytes = 1024 * 768, kPacket = 131072;
  std::vector<uint8_t> frame(kBytes);
  const auto grab = [&](CEzusb& usb, int64_t ms) {
    return usb.Grab({.frame = frame, .packet = kPacket, .bytes = kBytes, .timeout_ms = ms});
  };
  for (int round = 0; round < 3; round++) {
    CEzusbCmos usb(kPacket, 2, nullptr, list[0].id);
    ASSERT_TRUE(usb.Open(true));
    EXPECT_EQ(usb.GetRevision(), 0x1234);
    UsbError error = kUsbOk;
    EXPECT_FALSE(usb_backend().open(list[0].id, true, &error)) << "one may stream";
    EXPECT_TRUE(usb_backend().open(list[0].id, false, &error)) << "and another guide";
    for (const auto& [reg, value] : {std::pair{13, 0}, {3, 1535}, {4, 2047}, {34, 0x11}, {9, 2000}, {43, 271}})
      usb.bFX2WriteSensor(static_cast<uint16_t>(reg), static_cast<uint16_t>(value));
    usb.WriteControl(3);
    for (int i = 0; i < 5; i++) ASSERT_EQ(grab(usb, 5000), kGrabFrame);
    EXPECT_EQ(frame, w.camera.picture(w.camera.frames_sent()));
    w.camera.silence(true);
    EXPECT_EQ(grab(usb, 50), kGrabNone);
    w.camera.silence(false);
    if (round == 1) {
      w.camera.unplug();
      EXPECT_EQ(grab(usb, 5000), kGrabGone);
      w.camera.plug();
    }
  }
  EXPECT_EQ(w.opened, 0);
  UsbError error = kUsbOk;
  w.open_result = LIBUSB_ERROR_ACCESS;
  EXPECT_FALSE(usb_backend().open(list[0].id, true, &error));
  EXPECT_EQ(error, kUsbAccess);
  EXPECT_FALSE(usb_backend().open(u"elsewhere", true, &error));
  EXPECT_EQ(error, kUsbGone);
}

}  // namespace
