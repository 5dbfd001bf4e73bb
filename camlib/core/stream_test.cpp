#include <gmock/gmock.h>

#include <atomic>
#include <random>
#include <thread>

#include "camlib/core/base_impl.h"
#include "camlib/core/testing_core.h"
#include "platform/clock.h"

namespace {

constexpr uint32_t kChosen = 0xFFFFFFFF;

CEzusb& transport(OpenCameraForTest& c) {
  return static_cast<BaseImpl*>(c.camera)->helper().usb();
}

// ---- Delivery

struct Pushed {
  std::mutex lock;
  std::condition_variable changed;
  std::vector<uint8_t> image, raw;
  BitmapInfoHeader header;
  uint32_t fourcc = 0;
  int frames = 0, stills = 0, ended = 0;
  bool supplies = false;

  static void on_frame(const void* image, const BitmapInfoHeader* header, int still, const void* raw, void* user,
                       int high_depth, uint32_t fourcc, void* ctx) {
    auto* self = static_cast<Pushed*>(ctx);
    std::lock_guard guard(self->lock);
    if (image) {
      self->header = *header;
      self->fourcc = fourcc;
      (still ? self->stills : self->frames)++;
      EXPECT_EQ(high_depth, 0);
      EXPECT_EQ(image == self->image.data(), self->supplies);
      EXPECT_EQ(raw == self->raw.data(), self->supplies);
      EXPECT_EQ(user == self, self->supplies);
    } else {
      self->ended++;
    }
    self->changed.notify_all();
  }
  static void on_buffer(int, void** image, void** raw, void** user, void* ctx) {
    auto* self = static_cast<Pushed*>(ctx);
    *image = self->image.data();
    *raw = self->raw.data();
    *user = self;
  }
  bool wait(int Pushed::*what, int count) {
    std::unique_lock guard(lock);
    return changed.wait_for(guard, std::chrono::seconds(60), [&] { return this->*what >= count; });
  }
};

TEST(PushMode, WritesWhereTheCallerSaysAndTellsOfTheEnd) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  for (const bool supplies : {false, true}) {
    Pushed p;
    p.supplies = supplies;
    p.image.resize(2048 * 1536 * 3);
    p.raw.resize(2048 * 1536);
    c.sim->plug();
    ASSERT_EQ(c.camera->Start({.frame = Pushed::on_frame, .buffer = supplies ? Pushed::on_buffer : nullptr, .ctx = &p}),
              S_OK);
    EXPECT_EQ(c.camera->Start({.frame = Pushed::on_frame}), E_UNEXPECTED);
    ASSERT_TRUE(p.wait(&Pushed::frames, 5));
    ASSERT_EQ(Zentrix_Snap(c.camera, 0), S_OK);
    ASSERT_TRUE(p.wait(&Pushed::stills, 1));
    c.sim->unplug();
    ASSERT_TRUE(p.wait(&Pushed::ended, 1));
    ASSERT_EQ(Zentrix_Stop(c.camera), S_OK);
    EXPECT_EQ(p.header.biBitCount, 24);
    EXPECT_EQ(p.header.biSizeImage, static_cast<uint32_t>(p.header.biWidth * p.header.biHeight * 3));
    EXPECT_EQ(p.fourcc, make_fourcc('G', 'B', 'R', 'G'));
  }
}

// At its second size this camera makes 640 x 480 pixels from 2048 x 240 samples. There the frame callback must get no
// samples, since programs expect one for each pixel.
TEST(PushMode, SamplesComeOnlyWhereEachPixelHasOne) {
  OpenCameraForTest c(u"Usb2FpgaCcdA3M1");
  struct Seen {
    std::vector<uint8_t> image = std::vector<uint8_t>(2048 * 1536 * 3), raw = std::vector<uint8_t>(2048 * 1536);
    platform::Event frame{true};
    bool samples = false;
  };
  for (const uint32_t index : {0u, 1u}) {
    Seen seen;
    ASSERT_GE(Zentrix_put_eSize(c.camera, index), 0);
    ASSERT_EQ(c.camera->Start(
                  {.frame =
                       [](const void*, const BitmapInfoHeader*, int, const void* raw, void*, int, uint32_t, void* ctx) {
                         static_cast<Seen*>(ctx)->samples = raw != nullptr;
                         static_cast<Seen*>(ctx)->frame.set();
                       },
                   .buffer =
                       [](int, void** image, void** raw, void**, void* ctx) {
                         *image = static_cast<Seen*>(ctx)->image.data();
                         *raw = static_cast<Seen*>(ctx)->raw.data();
                       },
                   .ctx = &seen}),
              S_OK);
    ASSERT_TRUE(seen.frame.wait(60000));
    Zentrix_Stop(c.camera);
    EXPECT_EQ(seen.samples, index == 0);
  }
}

TEST(PullMode, PausesFlushesAndKeepsOnlyTheNewest) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  ASSERT_EQ(c.camera->Start({.event = OpenCameraForTest::on_event, .event_ctx = &c, .paused = true}), S_OK);
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(c.count(ZENTRIX_EVENT_IMAGE), 0);
  ASSERT_EQ(Zentrix_Snap(c.camera, 2), S_OK) << "a still of another size doesn't mind";
  EXPECT_TRUE(c.wait(ZENTRIX_EVENT_STILLIMAGE));
  ASSERT_EQ(Zentrix_Pause(c.camera, 0), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE, 3)) << "all there are";
  EXPECT_EQ(Zentrix_Pause(c.camera, 1), S_OK);
  ASSERT_EQ(Zentrix_Snap(c.camera, 2), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_STILLIMAGE)) << "behind the frame that was being delivered";
  int width = 0, height = 0;
  std::vector<uint8_t> image(1024 * 768 * 3);
  Zentrix_put_RealTime(c.camera, 1);
  EXPECT_EQ(Zentrix_PullImage(c.camera, image.data(), 24, &width, &height), S_OK);
  EXPECT_EQ(Zentrix_PullImage(c.camera, image.data(), 24, &width, &height), E_FAIL) << "older ones are gone";
  Zentrix_Pause(c.camera, 0);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE, 5)) << "also while nobody pulls";
  EXPECT_EQ(Zentrix_PullStillImage(c.camera, image.data(), 23, &width, &height), E_INVALIDARG);
  EXPECT_EQ(Zentrix_PullStillImageWithRowPitch(c.camera, image.data(), 24, 100, &width, &height), E_OUTOFMEMORY);
  EXPECT_EQ(Zentrix_PullStillImage(c.camera, image.data(), 24, &width, &height), S_OK) << "a refusal loses nothing";
  EXPECT_EQ(width, 680);
}

TEST(PullMode, MeasuresWhileImagesWait) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  const HZentrix h = c.camera;
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE, 3)) << "all there are";
  platform::Event done(false);
  const auto told = [&](HRESULT asked) { return asked == S_OK && done.wait(60000); };
  const auto set = [](auto, void* event) { static_cast<platform::Event*>(event)->set(); };
  EXPECT_TRUE(told(Zentrix_AwbInit(h, set, &done)));
  EXPECT_TRUE(told(Zentrix_AbbOnePush(h, set, &done)));
  EXPECT_TRUE(told(Zentrix_GetHistogram(
      h, [](auto, auto, auto, auto, void* event) { static_cast<platform::Event*>(event)->set(); }, &done)));
  auto* dark = face_of<IDfc>(h, kIidDfc);
  dark->Capture(2, nullptr, nullptr);
  for (int i = 0; i < 600 && !dark->HasImage(); i++) std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_TRUE(dark->HasImage());
  EXPECT_EQ(c.count(ZENTRIX_EVENT_IMAGE), 3);
}

TEST(PullMode, PostsItsEventsToAWindow) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  platform::Event wake(false);
  const platform::WindowId window = platform::add_window([&] { wake.set(); });
  EXPECT_EQ(Zentrix_StartPullModeWithWndMsg(c.camera, window, 0), E_INVALIDARG);
  ASSERT_EQ(Zentrix_StartPullModeWithWndMsg(c.camera, window, 4711), S_OK);
  platform::Message m;
  do {
    while (!platform::next_message(window, m)) ASSERT_TRUE(wake.wait(60000));
    EXPECT_EQ(m.number, 4711u);
  } while (m.w != ZENTRIX_EVENT_IMAGE);
  int width = 0, height = 0;
  EXPECT_EQ(Zentrix_PullImage(c.camera, nullptr, 24, &width, &height), S_OK);
  EXPECT_EQ(width, 1024);
  Zentrix_Stop(c.camera);
  platform::remove_window(window);
}

TEST(WaitMode, TheCallerRendersOnItsOwnThread) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  std::vector<uint8_t> image(1024 * 768 * 3);
  EXPECT_EQ(c.camera->WaitImage(image.data(), image.size(), nullptr), S_FALSE);
  ASSERT_EQ(c.camera->Start({}), S_OK);
  EXPECT_EQ(c.camera->WaitImage(image.data(), image.size() - 1, nullptr), E_FAIL);
  HRESULT result = S_FALSE;
  for (int tries = 0; tries < 1000 && result == S_FALSE; tries++)
    result = c.camera->WaitImage(image.data(), image.size(), nullptr);
  EXPECT_EQ(result, S_OK);
  c.sim->silence(true);
  while (c.camera->WaitImage(image.data(), image.size(), nullptr) != S_FALSE) {
  }
  std::thread stopper([&] { Zentrix_Stop(c.camera); });
  while (c.camera->WaitImage(image.data(), image.size(), nullptr) != S_FALSE) {
  }
  stopper.join();
}

// ---- Stills

TEST(Still, AtAnotherSizeThenTheLivePictureGoesOn) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  ASSERT_EQ(Zentrix_Snap(c.camera, 0), E_UNEXPECTED);
  ASSERT_EQ(c.pull_mode(), S_OK);
  EXPECT_EQ(Zentrix_Snap(c.camera, 3), E_INVALIDARG);
  auto* stills = face_of<IZentrixStillImage>(c.camera, kIidZentrixStillImage);
  EXPECT_EQ(stills->put_StillSize(0, 510), S_OK);
  std::vector<uint8_t> image(2048 * 1536 * 3);
  for (const auto& [index, width] : {std::pair{0u, 2048}, {kChosen, 680}, {1u, 1024}}) {
    ASSERT_EQ(Zentrix_Snap(c.camera, index), S_OK);
    ASSERT_TRUE(c.wait(ZENTRIX_EVENT_STILLIMAGE));
    int w = 0, h = 0;
    ASSERT_EQ(Zentrix_PullStillImage(c.camera, image.data(), 24, &w, &h), S_OK);
    EXPECT_EQ(w, width);
    c.pull(24, &w, &h);
    EXPECT_EQ(w, 1024);
  }
}

TEST(Still, IsNotSubjectToTheFrameRateLimit) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_FRAMERATE, 1), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
  const uint64_t start = platform::tick_ms();
  for (int i = 0; i < 5; i++) {  // nobody pulls the live images, so they occupy all buffers; stills need none of these
    ASSERT_EQ(Zentrix_Snap(c.camera, 1), S_OK);
    ASSERT_TRUE(c.wait(ZENTRIX_EVENT_STILLIMAGE));
  }
  EXPECT_LT(c.count(ZENTRIX_EVENT_IMAGE), 3 + static_cast<int>(platform::tick_ms() - start) / 1000);
}

TEST(Still, ThatFailsEndsTheStreamWithItsEvent) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
  // No live frame is read in the pause, so it is the still that meets the errors.
  ASSERT_EQ(Zentrix_Pause(c.camera, 1), S_OK);
  c.sim->fail_reads(1000);
  ASSERT_EQ(Zentrix_Snap(c.camera, 0), S_OK);
  EXPECT_TRUE(c.wait(ZENTRIX_EVENT_ERROR));
  EXPECT_EQ(Zentrix_Snap(c.camera, 0), E_FAIL);
  EXPECT_EQ(Zentrix_Stop(c.camera), S_OK);
  c.sim->fail_reads(0);
  ASSERT_EQ(c.pull_mode(), S_OK);
  EXPECT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
}

TEST(SnapSync, GivesAStillAndEndsWithTheStream) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  std::vector<uint8_t> image(2048 * 1536 * 3);
  EXPECT_EQ(c.camera->SnapSync(image.data(), image.size(), nullptr), E_FAIL);
  ASSERT_EQ(c.pull_mode(), S_OK);
  EXPECT_EQ(c.camera->SnapSync(image.data(), image.size() - 1, nullptr), E_FAIL);
  EXPECT_EQ(c.camera->SnapSync(image.data(), image.size(), nullptr), S_OK);
  EXPECT_NE(image.back() + image[image.size() / 2], 0);
  platform::Event abort(true, true);
  EXPECT_EQ(c.camera->SnapSync(image.data(), image.size(), &abort), S_FALSE);
  c.sim->silence(true);
  EXPECT_EQ(c.camera->SnapSync(image.data(), image.size(), &abort), S_FALSE) << "while the present frame lasts";
  c.sim->silence(false);
  abort.reset();
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE)) << "it goes on";

  std::atomic<bool> taking{false};
  std::thread snapper([&] {
    taking = true;
    while (c.camera->SnapSync(image.data(), image.size(), &abort) == S_OK) {
    }
  });
  while (!taking) std::this_thread::yield();
  c.sim->silence(true);
  EXPECT_EQ(Zentrix_Stop(c.camera), S_OK);
  snapper.join();
}

TEST(SnapSync, ShowsTheWholePictureRightAfterARegionIsGone) {
  // A camera that is opened with "$" changes its region without a restart of the stream.
  OpenCameraForTest c(u"Usb2CmosF3M1", u"$");
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_EQ(Zentrix_put_Roi(c.camera, 0, 0, 64, 64), S_OK);
  int width = 0, height = 0;
  while (width != 64) ASSERT_FALSE(c.pull(24, &width, &height).empty());
  ASSERT_EQ(face_of<IZentrixStillImage>(c.camera, kIidZentrixStillImage)->put_StillIndex(1), S_OK);
  std::vector<uint8_t> image(1024 * 768 * 3);
  EXPECT_EQ(c.camera->SnapSync(image.data(), image.size(), nullptr), S_OK);
  for (int i = 0; i < 4; i++) {  // the first image may have been taken before the still, so several must come
    ASSERT_EQ(Zentrix_Flush(c.camera), S_OK);
    ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE)) << "the live picture goes on with its region";
  }

  ASSERT_EQ(Zentrix_Pause(c.camera, 1), S_OK);  // the paused sensor keeps its old region, but a still must work
  ASSERT_EQ(Zentrix_put_Roi(c.camera, 0, 0, 0, 0), S_OK);
  EXPECT_EQ(c.camera->SnapSync(image.data(), image.size(), nullptr), S_OK);
}

// ---- When things go wrong

TEST(Disconnected, NothingWaitsForEverAndTheCameraComesBack) {
  // Because of the prefix "$", put_Roi changes the region without restarting the stream. So it must succeed even while
  // the camera is unplugged.
  OpenCameraForTest c(u"Usb2CmosF3M1Rev2", u"$");
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_TRIGGER, 1), S_OK);
  c.sim->unplug();
  EXPECT_TRUE(c.wait(ZENTRIX_EVENT_DISCONNECTED));
  EXPECT_EQ(face_of<IZentrixInternal>(c.camera, kIidZentrixInternal)->get_GrabErrorKind(), 3);
  std::vector<uint8_t> image(2048 * 1536 * 3);
  EXPECT_EQ(c.camera->SnapSync(image.data(), image.size(), nullptr), E_FAIL);
  EXPECT_EQ(Zentrix_put_Roi(c.camera, 0, 0, 64, 64), S_OK);
  EXPECT_EQ(Zentrix_Stop(c.camera), S_OK);
  EXPECT_EQ(c.pull_mode(), E_FAIL);
  c.sim->plug();
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_TRIGGER, 0), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  int width = 0, height = 0;
  c.pull(24, &width, &height);
  EXPECT_EQ(std::pair(width, height), std::pair(64, 64));
}

TEST(Recovery, TheStreamWaitsForIt) {
  OpenCameraForTest c(u"Usb3CmosB8M5");
  auto* internal = face_of<IZentrixInternalInternal>(c.camera, kIidZentrixInternalInternal);
  platform::Event failed(false);
  EXPECT_EQ(internal->EnableNotify(-3), E_INVALIDARG);
  ASSERT_EQ(internal->EnableNotify(kGrabRecoverable), S_OK);
  ASSERT_EQ(internal->put_ErrorCallback([](void* ctx, int) { static_cast<platform::Event*>(ctx)->set(); }, &failed),
            S_OK);
  Zentrix_put_eSize(c.camera, 2);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
  c.sim->fail_reads(1000);
  int width = 0, height = 0;
  while (!failed.wait(10)) c.pull(24, &width, &height);
  // An application may need some time before it calls Recover.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  c.sim->fail_reads(0);
  ASSERT_EQ(internal->Recover(kGrabRecoverable), S_OK);
  for (int i = 0; i < 8; i++) ASSERT_FALSE(c.pull(24, &width, &height).empty());
  EXPECT_EQ(c.count(ZENTRIX_EVENT_ERROR), 0);

  c.sim->fail_reads(1000);
  EXPECT_TRUE(c.wait(ZENTRIX_EVENT_ERROR)) << "another one so soon is the end";
}

TEST(NoFrames, EndTheStreamOnlyWhereThatIsAskedFor) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_NOFRAME_TIMEOUT, 1), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
  c.sim->cut_packet(1 << 30);
  while (!c.sim->frames_sent()) std::this_thread::yield();
  // The time limit is measured with the simulated camera's clock, which sim->pause puts forward.
  for (int i = 0; i < 600 && !c.count(ZENTRIX_EVENT_NOFRAMETIMEOUT); i++) {
    c.sim->pause(11000);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  EXPECT_EQ(c.count(ZENTRIX_EVENT_NOFRAMETIMEOUT), 1);
  EXPECT_EQ(face_of<IZentrixInternal>(c.camera, kIidZentrixInternal)->get_GrabErrorKind(), 1);
}

TEST(Callbacks, MayNotRestartTheStreamTheyRunIn) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  std::atomic<int> images{0}, exposures{0};
  c.hook = [&](uint32_t event) {
    if (event != ZENTRIX_EVENT_IMAGE && event != ZENTRIX_EVENT_EXPOSURE) return;
    (event == ZENTRIX_EVENT_IMAGE ? images : exposures)++;
    EXPECT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BINNING, 2), RPC_E_WRONG_THREAD);
    EXPECT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_ROTATE, 90), RPC_E_WRONG_THREAD);
    EXPECT_EQ(Zentrix_put_Roi(c.camera, 0, 0, 64, 64), RPC_E_WRONG_THREAD);
    EXPECT_EQ(Zentrix_Stop(c.camera), RPC_E_WRONG_THREAD);
  };
  ASSERT_EQ(c.pull_mode(), S_OK);
  Zentrix_put_AutoExpoEnable(c.camera, 1);
  // This time is much too short, so automatic exposure changes it, on the grab thread.
  Zentrix_put_ExpoTime(c.camera, 300);
  exposures = 0;
  int width, height;
  for (int i = 0; i < 100 && !(exposures && images > 3); i++) c.pull(24, &width, &height);
  EXPECT_GT(exposures, 0);
  EXPECT_EQ(width, 1024);
}

TEST(Busy, WhoeverComesSecondIsRefusedAndDisturbsNobody) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  ASSERT_EQ(c.pull_mode(), S_OK);
  const HZentrix second = Zentrix_Open(c.sim->id().c_str());
  EXPECT_EQ(Zentrix_StartPullModeWithCallback(second, nullptr, nullptr), E_FAIL);
  char version[16];
  EXPECT_EQ(Zentrix_get_FwVersion(second, version), E_UNEXPECTED);
  Zentrix_Close(second);
  for (int i = 0; i < 5; i++) {
    int width = 0, height = 0;
    EXPECT_FALSE(c.pull(24, &width, &height).empty());
  }
}

// ---- Trigger

TEST(Trigger, LetsFramesThroughOneByOne) {
  {  // this camera has a trigger of its own
    OpenCameraForTest c(u"Usb2CmosF3M1Rev2", u"$");
    ASSERT_EQ(c.pull_mode(), S_OK);
    ASSERT_EQ(Zentrix_Trigger(c.camera, 1), E_UNEXPECTED);
    ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_TRIGGER, 1), S_OK);
    EXPECT_EQ(Zentrix_Snap(c.camera, kChosen), E_UNEXPECTED);
    EXPECT_EQ(Zentrix_Trigger(c.camera, 2), E_INVALIDARG);
    const int before = c.count(ZENTRIX_EVENT_IMAGE);
    // The grab thread waits for a trigger without a time limit, and yet the new region must reach the camera.
    ASSERT_EQ(Zentrix_put_Roi(c.camera, 0, 0, 128, 64), S_OK);
    ASSERT_EQ(Zentrix_Flush(c.camera), S_OK);
    int width = 0, height = 0;
    // A trigger may be lost if the grab thread doesn't wait for it yet, so several are sent.
    for (int i = 0; i < 60 && c.count(ZENTRIX_EVENT_IMAGE) == before; i++) {
      ASSERT_EQ(Zentrix_Trigger(c.camera, 1), S_OK);
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    c.pull(24, &width, &height);
    EXPECT_EQ(std::pair(width, height), std::pair(128, 64));
    Zentrix_put_Option(c.camera, ZENTRIX_OPTION_TRIGGER, 0);
  }
  // This camera has no trigger, so the library lets only the frames through that were asked for.
  OpenCameraForTest c(u"Usb2CmosF3M1");
  EXPECT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_TRIGGER, 1), E_NOTIMPL);
  transport(c).put_trigger_mode(ZENTRIX_TRIGGER_SOFTWARE);
  Zentrix_put_Option(c.camera, ZENTRIX_OPTION_FRAMERATE, 1);  // this limits video, but not triggered frames
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_EQ(Zentrix_Trigger(c.camera, 3), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE, 3));
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(c.count(ZENTRIX_EVENT_IMAGE), 3);
  Zentrix_Flush(c.camera);
  ASSERT_EQ(Zentrix_Trigger(c.camera, 0xFFFF), S_OK);
  EXPECT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE, 3));
}

// ---- Everything at once

// One thread starts and restarts the stream, while another one changes settings and pulls images. Under the thread
// sanitizer this tests all locks.
TEST(Stream, FiftyStartsWhileSettingsChange) {
  const std::u16string models[] = {u"Usb2CmosF3M1", u"Usb3SonyCmos2M3Alt", u"Usb2CmosF3M1Rev2"};
  for (size_t which = 0; which < 3; which++) {
    OpenCameraForTest c(models[which], which == 1 ? u"$" : u"@");
    const HZentrix h = c.camera;
    const std::function<void(int)> settings[] = {
        [&](int v) { Zentrix_put_ExpoTime(h, static_cast<uint32_t>(300 + v * 100)); },
        [&](int v) { Zentrix_put_ExpoAGain(h, static_cast<uint16_t>(100 + v)); },
        [&](int v) { Zentrix_put_AutoExpoEnable(h, v & 1); },
        [&](int v) { Zentrix_put_Speed(h, static_cast<uint16_t>(v % 6)); },
        [&](int v) { Zentrix_put_Hue(h, v), Zentrix_put_HFlip(h, v & 1), Zentrix_put_Negative(h, v & 2); },
        [&](int) {
          Zentrix_GetHistogram(
              h, [](auto, auto, auto, auto, void*) {}, nullptr);
        },
        [&](int) {
          Zentrix_AwbInit(
              h, [](const int32_t*, void*) {}, nullptr);
        },
        [&](int v) { Zentrix_Snap(h, static_cast<uint32_t>(v % 3)); },
        [&](int v) { Zentrix_put_Option(h, ZENTRIX_OPTION_DEMOSAIC, v % 3); },
        [&](int) { face_of<IDfc>(h, kIidDfc)->Capture(2, nullptr, nullptr); },
        [&](int) { Zentrix_Flush(h); },
        [&](int v) { Zentrix_put_RealTime(h, v & 1); },
        [&](int) {
          std::vector<uint8_t> image(2048 * 1536 * 6);
          int width, height;
          Zentrix_PullImage(h, image.data(), 24, &width, &height);
          Zentrix_PullStillImage(h, image.data(), 24, &width, &height);
        },
    };
    const std::function<void(int)> restarts[] = {
        [&](int v) { Zentrix_put_Option(h, ZENTRIX_OPTION_BINNING, v % 2 ? 1 : 0x82); },
        [&](int v) { Zentrix_put_Option(h, ZENTRIX_OPTION_ROTATE, v % 4 * 90); },
        [&](int v) { Zentrix_put_Option(h, ZENTRIX_OPTION_BITDEPTH, v & 1); },
        [&](int v) { Zentrix_put_Roi(h, v % 100 & ~1, 40, v % 2 ? 200 : 128, 128); },
        [&](int) { Zentrix_put_Roi(h, 0, 0, 0, 0); },
    };
    std::atomic<bool> over{false};
    std::thread other([&] {
      std::mt19937 random(7);
      for (; !over; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
        settings[random() % std::size(settings)](static_cast<int>(random() % 200));
    });
    std::mt19937 random(static_cast<unsigned>(which));
    for (int start = 0; start < 17; start++) {
      Zentrix_put_eSize(h, static_cast<uint32_t>(random() % 3));
      ASSERT_EQ(c.pull_mode(), S_OK);
      for (int i = 0; i < 3; i++) restarts[random() % std::size(restarts)](static_cast<int>(random() % 200));
      int width = 0, height = 0;
      EXPECT_FALSE(c.pull(24, &width, &height).empty());
      ASSERT_EQ(Zentrix_Stop(h), S_OK);
    }
    over = true;
    other.join();
    EXPECT_EQ(c.count(ZENTRIX_EVENT_ERROR) + c.count(ZENTRIX_EVENT_DISCONNECTED), 0);
  }
}

}  // namespace
