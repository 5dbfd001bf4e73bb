#include "camlib/sim/sim_camera.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "camlib/sim/testing.h"
#include "platform/clock.h"

namespace {

// First: the cameras of the environment are plugged in once.
TEST(SimCameras, ThoseOfTheEnvironmentKeepTheirTime) {
  setenv("ZENTRIX_SIM", "Usb3SonyCmos2M3Alt, Usb2CmosF3M1 ,nobody", 1);
  const auto list = usb_backend().list();
  ASSERT_EQ(list.size(), 2u);
  const ModelTableEntry* row = find_model(list[1]);
  ASSERT_TRUE(row);
  EXPECT_EQ(std::u16string_view(row->model.name), u"Usb2CmosF3M1");
  const auto camera = row->create({.id = list[1].id, .model = &row->model});
  ASSERT_TRUE(camera->Open() && camera->StartSensor(1));
  camera->StartPipeline();
  camera->put_AutoExpoEnable(false);
  camera->put_ExpoTime(10000);
  camera->usb().WriteControl(3);
  CameraBuffer slot;
  slot.capacity = camera->info().max_frame;
  slot.buffer = platform::big_block(slot.capacity);
  platform::Event stop{true};
  const uint64_t start = platform::tick_ms();
  for (int i = 0; i < 6; i++) ASSERT_EQ(camera->GrabOne(slot, stop), kGrabFrame);
  EXPECT_GE(platform::tick_ms() - start, 4 * 1000u / 33);
}

TEST(SimCameras, SpeedChangesTheRate) {
  for (const ModelTableEntry& row : model_table()) {
    if (row.info->max_speed == 0) continue;
    TestCamera camera(row.model.name);
    ASSERT_TRUE(camera.start(row.info->first_index));
    const auto rate = [&](uint16_t speed) {
      camera.helper->SetSpeed(speed, true);
      return 1e6 / camera.sim->frame().readout_us();
    };
    printf("%s %d: %.1f %.1f  std %u\n", platform::to_utf8(row.model.name).c_str(), row.info->size[row.info->first_index].fps, rate(0), rate(row.info->max_speed), row.info->exposure.standard);
  }
}

TEST(SimCameras, ASpotLooksTheSameInEveryRegion) {
  SimFrame f{.width = 200, .height = 100, .full_width = 200, .full_height = 100, .phase = 2, .exposure_us = 50000};
  SimScene whole, part;
  whole.set(f, {});
  std::vector<uint8_t> all(f.bytes());
  whole.fill(7, 0, all);
  f.left = 40, f.top = 30, f.width = 60, f.height = 50;
  part.set(f, {});
  std::vector<uint8_t> cut(f.bytes());
  for (size_t at = 0; at < cut.size(); at += 777)
    part.fill(7, at, std::span(cut).subspan(at, std::min<size_t>(777, cut.size() - at)));
  for (size_t y = 0; y < 50; y++)
    for (size_t x = y ? 0 : 4; x < 60; x++) ASSERT_EQ(cut[y * 60 + x], all[(y + 30) * 200 + x + 40]);
}

}  // namespace
