// The table of camera models, and how a camera is made from one of its rows.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "camlib/helper/pl_helper.h"
#include "camlib/include/izentrix.h"
#include "camlib/usb/usb_device.h"

struct ModelTableEntry {
  std::array<uint16_t, 2> product;  // USB product ids; 0 fills an unused place
  const MemberInfo* info;
  ZentrixModel model;
  // Makes an object of the model's class, which is helper and transport in one, without touching the device. Throws
  // when memory or file descriptors have run out.
  std::unique_ptr<PLHlperBase> (*create)(const CameraOpen&);
};

// Returns the table. It is made at the first call and never changes, so pointers into it stay good. The rows of a
// family stand together, and a camera's row for USB2 comes right behind its row for USB3.
std::span<const ModelTableEntry> model_table();
const ModelTableEntry* find_model(const UsbEntry& device);  // returns null if the device is none of our cameras
