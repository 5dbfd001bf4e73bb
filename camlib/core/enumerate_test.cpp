#include <gmock/gmock.h>

#include <optional>

#include "camlib/core/testing_core.h"
#include "camlib/usb/protocol.h"
#include "camlib/usb/usb_device.h"

namespace {

using std::u16string;

TEST(Enumerate, CamerasOfOneModelAreNumbered) {
  sim_remove_all();
  EXPECT_EQ(Zentrix_Enum(nullptr), 0u);
  EXPECT_EQ(Zentrix_Open(nullptr), nullptr);
  EXPECT_EQ(Zentrix_Open(u"$"), nullptr);
  sim_plug(u"Usb2CmosF3M1");
  sim_plug(u"Usb3SonyCmos2M3Alt");
  sim_plug(u"Usb2CmosF3M1");
  ZentrixInstance list[ZENTRIX_MAX_CAMERAS];
  ASSERT_EQ(Zentrix_Enum(list), 3u);
  EXPECT_EQ(list[0].name, u16string(u"Usb2CmosF3M1 #1"));
  EXPECT_EQ(list[1].name, u16string(u"Usb3SonyCmos2M3Alt"));
  EXPECT_EQ(list[2].name, u16string(u"Usb2CmosF3M1 #2"));
  EXPECT_EQ(list[2].model->name, u16string(u"Usb2CmosF3M1"));

  for (int i = 0; i < 20; i++) sim_plug(u"Usb2CmosF3M1");
  EXPECT_EQ(Zentrix_Enum(list), ZENTRIX_MAX_CAMERAS);
  EXPECT_EQ(Zentrix_OpenByIndex(ZENTRIX_MAX_CAMERAS), nullptr);
  sim_remove_all();
}

TEST(Enumerate, WhatOpens) {
  const u16string id = sim_plug(u"Usb2CmosF3M1")->id();
  const struct {
    std::optional<u16string> id;
    bool opens, kept, temp_tint;
  } cases[] = {
      {std::nullopt, true, false, true},
      {u"$", true, true, false},
      {u"!", true, true, true},
      {u"@", true, false, false},
      {id, true, false, true},
      {u"$" + id, true, true, false},
      {usb_id(kCameraVendorId, 0xA310, "not there yet"), true, false, true},
      {u"", false},
      {usb_id(kCameraVendorId, 0x0001, "1"), false},
      {usb_id(0x1234, 0xA310, "1"), false},
      {u"Usb2CmosF3M1", false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << &c - cases);
    const HZentrix camera = Zentrix_Open(c.id ? c.id->c_str() : nullptr);
    ASSERT_EQ(camera != nullptr, c.opens);
    if (!camera) continue;
    int32_t gains[3];
    EXPECT_EQ(Zentrix_get_WhiteBalanceGain(camera, gains), c.temp_tint ? E_NOTIMPL : S_OK);
    EXPECT_EQ(Zentrix_put_eSize(camera, 2), S_OK);
    Zentrix_Close(camera);
    const HZentrix again = Zentrix_Open(u"!");
    uint32_t index = 0;
    EXPECT_EQ(Zentrix_get_eSize(again, &index), S_OK);
    EXPECT_EQ(index, c.kept ? 2u : 1u);
    EXPECT_EQ(Zentrix_put_eSize(again, 1), S_OK);
    Zentrix_Close(again);
  }
  sim_remove_all();
}

// ---- All exported functions, without a camera and with senseless arguments

template <class... A>
void without_camera(const char* name, HRESULT (*function)(HZentrix, A...)) {
  const HRESULT expected = std::string_view(name) == "Zentrix_StartOclWithSharedTexture" ? E_NOTIMPL : E_INVALIDARG;
  EXPECT_EQ(function(nullptr, A{}...), expected) << name;
}
void without_camera(const char*, void (*close)(HZentrix)) {
  close(nullptr);
}
template <class R, class... A>
void without_camera(const char*, R (*)(A...)) {}  // does nothing, since functions of other types need no camera

TEST(Exports, RefuseToWorkWithoutACamera) {
#define CALL(result, name, arguments) without_camera(#name, name);
  ZENTRIX_FUNCTIONS(CALL)
#undef CALL
}

template <class T>
T argument(HZentrix camera, int number) {
  if constexpr (std::is_same_v<T, HZentrix>)
    return camera;
  else if constexpr (std::is_integral_v<T>)
    return static_cast<T>(number);
  else
    return nullptr;
}
template <class R, class... A>
void with_nonsense(R (*function)(A...), [[maybe_unused]] HZentrix camera, [[maybe_unused]] int number) {
  function(argument<A>(camera, number)...);
}

TEST(Exports, SurviveNullPointersAndExtremeNumbers) {
  for (const int number : {0, -1, 64, INT32_MIN, INT32_MAX}) {
    for (const bool streaming : {false, true}) {
      OpenCameraForTest c(u"Usb3CooledCcd1M43");
      // Left out are functions that close the camera, open another one or change something for the whole process.
#define CALL(result, name, arguments)                                                              \
  if (streaming) c.pull_mode();                                                                    \
  if (!testing::Value(#name, testing::ContainsRegex("Close|Open|InitOcl|Dbgview|Connect|_Start"))) \
    with_nonsense(name, c.camera, number);
      ZENTRIX_FUNCTIONS(CALL)
#undef CALL
    }
  }
}

TEST(Interfaces, BelongToOneCamera) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  for (const Guid& id : {kIidZentrixStillImage, kIidZentrixSerialNumber, kIidZentrixInternal, kIidZentrixProcessFlag,
                         kIidZentrixPgt, kIidZentrixInternalInternal, kIidZentrixVersion, kIidZentrixST4, kIidDfc}) {
    IUnknown* face = face_of<IUnknown>(c.camera, id);
    ASSERT_TRUE(face);
    EXPECT_EQ(face->Release(), 2u);
    EXPECT_EQ(face_of<IZentrix>(reinterpret_cast<HZentrix>(face), kIidUnknown), c.camera);
  }
  void* out = &c;
  EXPECT_EQ(c.camera->QueryInterface(Guid{1, 2, 3, {}}, &out), E_NOINTERFACE);
  EXPECT_EQ(out, nullptr);
  EXPECT_EQ(c.camera->QueryInterface(kIidZentrix, nullptr), E_POINTER);
}

}  // namespace
