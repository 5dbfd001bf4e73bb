#include "camlib/core/camera_stream.h"

#include <gtest/gtest.h>

#include "camlib/sim/testing_boards.h"
#include "platform/clock.h"

namespace {

TEST(CameraStream, StandsStillWhileItIsChangedAndShowsNothingOlder) {
  TestCamera camera(u"Usb2CmosF3M1");
  CameraCallbacks callbacks;
  CameraStream stream(*camera.helper, callbacks);
  platform::Event image(false);
  const auto on_event = [](uint32_t, void* ctx) { static_cast<platform::Event*>(ctx)->set(); };
  ASSERT_EQ(stream.start({.event = on_event, .event_ctx = &image}), S_OK);
  for (const uint8_t binning : {2, 4, 1}) {
    stream.flush();  // the queue is emptied, since no more events come while it is full
    ASSERT_TRUE(image.wait(60000));
    const auto change = [&] {
      const uint32_t frames = camera.sim->frames_sent();
      platform::pause_ms(20);
      EXPECT_EQ(camera.sim->frames_sent(), frames);
      stream.settings.binning = binning;
      return S_FALSE;
    };
    EXPECT_EQ(stream.restart(change), S_FALSE) << "what the change has answered";
    int width = 0;
    while (stream.pull(false, nullptr, 24, 0, &width, nullptr) != S_OK) ASSERT_TRUE(image.wait(60000));
    EXPECT_EQ(width, 1024 / binning);
  }
  EXPECT_EQ(stream.stop(), S_OK);
  EXPECT_EQ(stream.pull(false, nullptr, 24, 0, nullptr, nullptr), E_FAIL);
}

}  // namespace
