// The table of camera models, and how a camera is made from one of its rows.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "camlib/include/zentrix.h"
#include "camlib/models/member_info.h"
#include "camlib/usb/usb_device.h"

class PLHlperBase;

// How a camera is opened: by Zentrix_Open, for the row's create.
struct CameraOpen {
  std::u16string id;      // of the device, without the prefix character
  std::string key;        // where its settings are kept: kSettingsRoot, "/" and the model's name; empty: nowhere
  bool temp_tint = true;  // white balance by temperature and tint, else by gains
  const ZentrixModel* model = nullptr;  // of the row
};

struct ModelTableEntry {
  std::array<uint16_t, 2> product;  // ids; 0: none
  const MemberInfo* info;
  ZentrixModel model;
  // Transport, helper and sensor program in one object (PLHlperBase, and its usb()), without touching the device. It
  // throws std::bad_alloc only.
  std::unique_ptr<PLHlperBase> (*create)(const CameraOpen&);
};

// Made at the first call, unchanged ever after: pointers into it stay good. The order is that of the families, with the
// row for USB2 right behind that for USB3.
std::span<const ModelTableEntry> model_table();
const ModelTableEntry* find_model(const UsbEntry& device);  // null: not one of ours
