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
  std::array<uint16_t, 2> product;  // ids; 0: none
  const MemberInfo* info;
  ZentrixModel model;
  // Transport, helper and sensor program in one object (PLHlperBase, and its usb()), without touching the device. It
  // throws when memory or file descriptors have run out.
  std::unique_ptr<PLHlperBase> (*create)(const CameraOpen&);
};

// Made at the first call, unchanged ever after: pointers into it stay good. The order is that of the families, with the
// row for USB2 right behind that for USB3.
std::span<const ModelTableEntry> model_table();
const ModelTableEntry* find_model(const UsbEntry& device);  // null: not one of ours
