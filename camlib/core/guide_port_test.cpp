#include <gmock/gmock.h>

#include "camlib/core/hid_calls.h"
#include "camlib/core/testing_core.h"

namespace {

using testing::ElementsAre;

TEST(GuidePort, NothingIsConnectedWhereNothingHasOne) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  EXPECT_EQ(Zentrix_ST4PlusGuide(c.camera, 0, 100), E_NOTIMPL);
  EXPECT_EQ(DllST4PlusGuide(0, 100), 0);
  EXPECT_EQ(DllST4Connect(1), 0);
  EXPECT_EQ(DllST4PlusGuide(0, 100), 0);
  EXPECT_EQ(DllST4PlusGuideState(), 0);
  EXPECT_EQ(DllST4Connect(0), 1);
}

TEST(GuidePort, TheAdapterSpeaksInReports) {
  static int open, works;
  static std::vector<uint8_t> sent;
  hid_calls = {
      .open =
          [](uint16_t vendor, uint16_t product, const wchar_t*) {
            return vendor == 0x10C4 && product == 0x82CD ? reinterpret_cast<hid_device*>(&++open) : nullptr;
          },
      .close = [](hid_device*) { open--; },
      .write =
          [](hid_device*, const uint8_t* data, size_t size) {
            sent.assign(data, data + size);
            return works ? static_cast<int>(size) : -1;
          },
      .get_input_report =
          [](hid_device*, uint8_t* data, size_t size) {
            data[1] = data[0] == 5 && size == 2 && sent[1] != 0x86;
            return works ? 2 : -1;
          },
  };
  sim_remove_all();
  works = true;
  EXPECT_EQ(DllST4Connect(1) + DllST4Connect(1), 2);
  EXPECT_EQ(open, 1);
  EXPECT_EQ(DllST4PlusGuide(2, 1000), 1);
  EXPECT_THAT(sent, ElementsAre(3, 0x84, 0xE8, 0x03));
  EXPECT_EQ(DllST4PlusGuideState(), 1);
  EXPECT_EQ(DllST4PlusGuide(4, 70000), 1);
  EXPECT_THAT(sent, ElementsAre(3, 0x86, 0xFF, 0xFF));
  EXPECT_EQ(DllST4PlusGuideState(), 0);
  works = false;
  EXPECT_EQ(DllST4PlusGuide(0, 100), 0);
  EXPECT_EQ(DllST4PlusGuideState(), 0);
  EXPECT_EQ(DllST4Connect(0), 1);
  EXPECT_EQ(open, 0);
  hid_calls = {};
}

TEST(GuidePort, GuidesBesideTheStreamOfItsCamera) {
  OpenCameraForTest c(u"Usb2CmosE1M2");
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_EQ(DllST4Connect(1), 1);
  c.sim->take_trace();
  EXPECT_EQ(DllST4PlusGuide(2, 60000), S_OK);
  EXPECT_EQ(DllST4PlusGuideState(), 1);
  EXPECT_EQ(Zentrix_ST4PlusGuideState(c.camera), S_OK);
  EXPECT_EQ(DllST4PlusGuide(5, 100), E_FAIL);
  EXPECT_EQ(Zentrix_ST4PlusGuide(c.camera, 5, 100), E_INVALIDARG);
  EXPECT_EQ(Zentrix_ST4PlusGuide(c.camera, 4, 0), S_OK);
  EXPECT_EQ(DllST4PlusGuideState(), 0);
  EXPECT_EQ(Zentrix_ST4PlusGuide(c.camera, 0, 1000), S_OK);
  std::vector<SimRequest> pulses;
  for (const SimRequest& r : c.sim->take_trace())
    if (r.request >= kRequestGuidePulse && r.request < kRequestGamma) pulses.push_back(r);
  EXPECT_THAT(pulses,
              ElementsAre(SimRequest{0x84, 2000, 0, 0}, SimRequest{0x86, 0, 0, 0}, SimRequest{0x82, 33, 10, 0}));
  EXPECT_EQ(DllST4Connect(0), 1);
  int width = 0, height = 0;
  for (int i = 0; i < 5; i++) EXPECT_FALSE(c.pull(24, &width, &height).empty()) << "it still streams";
}

}  // namespace
