// Tests changes of the region of interest while other things happen: the size changes, images wait, or a frame is on
// its way.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "camlib/core/testing_core.h"
#include "platform/clock.h"

namespace {

// One thread sets regions for the largest size, while another one starts the stream at smaller sizes, too. No picture
// may become larger than its block; the address sanitizer would report it.
TEST(ChangedRegion, OfTheLargeSizeNeverReachesAStreamOfASmallOne) {
  // A camera opened with "@" restarts for a new region, one with "$" changes it while it streams.
  for (const char16_t* prefix : {u"@", u"$"}) {
    OpenCameraForTest c(u"Usb2CmosF3M1", prefix);
    std::atomic<bool> over{false};
    std::thread other([&] {
      for (int edge = 0; !over; edge = (edge + 2) % 64) {
        Zentrix_put_Roi(c.camera, edge, edge, 2048 - 2 * edge, 1536 - 2 * edge);
        platform::pause_ms(1);
      }
    });
    for (uint32_t start = 0; start < 40; start++) {
      const auto take = [](const void* image, const BitmapInfoHeader*, int, void*) {
        EXPECT_TRUE(image) << "the stream has ended";
      };
      EXPECT_EQ(Zentrix_put_eSize(c.camera, start % 3), S_OK);
      EXPECT_EQ(Zentrix_StartPushMode(c.camera, take, nullptr), S_OK);
      platform::pause_ms(20);  // gives some frames time to come
      EXPECT_EQ(Zentrix_Stop(c.camera), S_OK);
    }
    over = true;
    other.join();
  }
}

// The region changes while images wait. Callers choose the size of their buffer by the region, so each image after the
// change must have the size of the new region.
TEST(ChangedRegion, IsThatOfEveryImageFromThenOn) {
  OpenCameraForTest c(u"Usb2CmosF3M1", u"$");
  ASSERT_EQ(c.pull_mode(), S_OK);
  for (const int side : {64, 128, 32}) {
    ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE, 3)) << "as many as can wait";
    ASSERT_EQ(Zentrix_put_Roi(c.camera, 0, 0, side, side), S_OK);
    for (int i = 0; i < 5; i++) {
      int width = 0, height = 0;
      ASSERT_FALSE(c.pull(24, &width, &height).empty());
      EXPECT_EQ(std::pair(width, height), std::pair(side, side)) << i;
    }
    Zentrix_Flush(c.camera);
  }
}

// The region changes between the arrival of a frame and its delivery. Each buffer that the library has asked for must
// come back in a frame callback, or the program would lose it.
TEST(ChangedRegion, UnderAFrameAsksForNoBufferInVain) {
  OpenCameraForTest c(u"Usb2CmosF3M1", u"$");
  struct Seen {
    HZentrix camera;
    std::vector<uint8_t> image = std::vector<uint8_t>(2048 * 1536 * 3);
    std::atomic<int> raw{0}, asked{0}, came{0};
  } seen{c.camera};
  c.camera->put_RawCallback(
      [](const void*, const PictureRect*, int, void* ctx) {
        auto* s = static_cast<Seen*>(ctx);
        const int n = ++s->raw;
        const HRESULT changed = n % 2 ? Zentrix_put_Roi(s->camera, 0, 0, 64 + n % 100 * 2, 64) : S_OK;
        EXPECT_EQ(changed, S_OK);
      },
      &seen);
  ASSERT_EQ(c.camera->Start({.frame = [](const void*, const BitmapInfoHeader*, int, const void*, void*, int, uint32_t,
                                         void* ctx) { static_cast<Seen*>(ctx)->came++; },
                             .buffer =
                                 [](int, void** image, void**, void**, void* ctx) {
                                   auto* s = static_cast<Seen*>(ctx);
                                   *image = s->image.data();
                                   s->asked++;
                                 },
                             .ctx = &seen}),
            S_OK);
  for (int i = 0; i < 6000 && seen.came < 5; i++) platform::pause_ms(10);
  EXPECT_EQ(Zentrix_Stop(c.camera), S_OK);
  EXPECT_GE(seen.came, 5);
  EXPECT_EQ(seen.asked, seen.came);
}

}  // namespace
