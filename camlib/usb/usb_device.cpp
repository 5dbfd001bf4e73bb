#include "camlib/usb/usb_device.h"

#include <cstdio>

#include "platform/text.h"

std::u16string usb_id(uint16_t vendor, uint16_t product, std::string_view place) {
  char start[32];
  snprintf(start, sizeof start, "\\\\?\\usb#vid_%04x&pid_%04x#", vendor, product);
  return platform::to_utf16(std::string(start) + std::string(place));
}

std::optional<UsbIdentity> parse_usb_id(std::u16string_view id) {
  const std::string text = platform::to_utf8(id);
  unsigned vendor = 0, product = 0;
  if (sscanf(text.c_str(), "\\\\?\\usb#vid_%4x&pid_%4x", &vendor, &product) != 2 &&
      sscanf(text.c_str(), "\\\\?\\USB#VID_%4x&PID_%4x", &vendor, &product) != 2)
    return {};
  return UsbIdentity{static_cast<uint16_t>(vendor), static_cast<uint16_t>(product)};
}
