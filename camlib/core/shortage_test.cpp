// Tests that the library reports a lack of memory, file descriptors or room on the disk, and that the caller's process
// goes on.
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <new>

#include "camlib/core/testing_core.h"

namespace {

// Number of blocks that operator new may return, on all threads together, before it fails.
std::atomic<int64_t> g_blocks_left{INT64_MAX};

void* take_block(size_t bytes) {
  return g_blocks_left-- > 0 ? malloc(std::max<size_t>(bytes, 1)) : nullptr;
}

}  // namespace

[[gnu::noinline]] void* operator new(size_t bytes) {
  void* const block = take_block(bytes);
  return block ? block : throw std::bad_alloc();
}
void* operator new(size_t bytes, const std::nothrow_t&) noexcept {
  return take_block(bytes);
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
  free(block);
}
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept {
  free(block);
}

namespace {

TEST(Shortage, OfMemoryAtAnyMoment) {
  const std::u16string id = u"$" + sim_plug(u"Usb2CmosE1M2")->id();
  platform::Event told(false);
  const auto on_event = [](uint32_t event, void* ctx) {
    if (event == ZENTRIX_EVENT_IMAGE || event >= ZENTRIX_EVENT_ERROR) static_cast<platform::Event*>(ctx)->set();
  };
  // Opens a camera, streams and closes it, while `operator new` gives out only this number of blocks. Returns whether
  // they were enough.
  const auto session = [&](int64_t blocks) {
    told.reset();
    g_blocks_left = blocks;
    const HZentrix camera = Zentrix_Open(id.c_str());
    const bool silent = Zentrix_StartPullModeWithCallback(camera, on_event, &told) == S_OK && !told.wait(60000);
    Zentrix_put_Option(camera, ZENTRIX_OPTION_BINNING, 2);
    Zentrix_Close(camera);
    const bool enough = g_blocks_left.exchange(INT64_MAX) >= 0;
    EXPECT_FALSE(silent) << "neither an image nor an error, with " << blocks;
    return enough;
  };
  ASSERT_TRUE(session(INT64_MAX));
  for (int64_t blocks = 0; !session(blocks); blocks += 3) {
  }
  sim_remove_all();
}

TEST(Shortage, OfFileDescriptors) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the checks for undefined behaviour need descriptors themselves";
#endif
  OpenCameraForTest c(u"Usb2CmosF3M1");
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit none{0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  const HZentrix second = Zentrix_Open(nullptr);
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_EQ(second, nullptr);
}

// Parameter groups are stored while no file may grow, as if the disk were full. Each call must report the failure, and
// the groups must stay as they were. The limit holds for the whole process, so the test runs in a process of its own,
// with a settings file of its own.
TEST(Shortage, OfRoomForParameterGroups) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto fills_the_disk = [] {
    std::string folder = std::filesystem::temp_directory_path() / "groupsXXXXXX";
    setenv("PLATFORM_SETTINGS", (mkdtemp(folder.data()) + std::string("/settings.db")).c_str(), 1);
    OpenCameraForTest c(u"Usb2CmosF3M1", u"$");
    auto* const groups = face_of<IZentrixPgt>(c.camera, kIidZentrixPgt);
    bool sound = groups->AddRecord(u"kept") == 0;
    signal(SIGXFSZ, SIG_IGN);
    const rlimit none{0, 0};
    setrlimit(RLIMIT_FSIZE, &none);
    Zentrix_put_Hue(c.camera, 33);
    sound &= groups->AddRecord(u"lost") == kPgtGeneric && groups->OverwriteRecord(0) == kPgtGeneric &&
             groups->ReplaceAll(nullptr, 0) == kPgtGeneric && groups->get_Count() == 1;
    int hue = 0;
    Zentrix_put_eSize(c.camera, 0);
    Zentrix_get_Hue(c.camera, &hue);
    std::filesystem::remove_all(folder);
    _exit(!sound ? 1 : hue != 33 ? 2 : 0);
  };
  EXPECT_EXIT(fills_the_disk(), testing::ExitedWithCode(0), "");
}

}  // namespace
