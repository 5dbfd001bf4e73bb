// A simulated camera and its helper, for tests of the code between the USB requests and the camera object.
#pragma once
#include <memory>
#include <string_view>

#include "camlib/helper/pl_helper.h"
#include "camlib/helper/settings_names.h"
#include "camlib/models/model_table.h"
#include "camlib/sim/sim_camera.h"
#include "platform/text.h"

struct TestCamera {
  explicit TestCamera(std::u16string_view name, bool kept = false, bool temp_tint = true, uint8_t id = 0)
      : sim(sim_plug(name, id)) {
    reopen(name, kept, temp_tint);
  }
  ~TestCamera() {
    helper.reset();
    sim_remove_all();
  }
  void reopen(std::u16string_view name, bool kept, bool temp_tint = true) {
    helper.reset();
    for (const ModelTableEntry& row : model_table())
      if (name == row.model.name)
        helper = row.create({.id = sim->id(),
                             .key = kept ? std::string(kSettingsRoot) + "/" + platform::to_utf8(name) : "",
                             .temp_tint = temp_tint,
                             .model = &row.model});
    slot.capacity = helper->info().max_frame;
    slot.buffer = platform::big_block(slot.capacity);
  }
  bool start(uint32_t index) {
    if (!helper->Open() || !helper->StartSensor(index)) return false;
    helper->StartPipeline();
    return helper->usb().WriteControl(3);
  }
  int grab() {  // a frame may be dropped, so this tries again, but not for ever
    int result = kGrabNone;
    for (int tries = 0; tries < 20 && result == kGrabNone; tries++) result = helper->GrabOne(slot, stop);
    return result;
  }

  std::shared_ptr<SimCamera> sim;
  std::unique_ptr<PLHlperBase> helper;
  CameraBuffer slot;
  platform::Event stop{true};
};
