// Quorlan: network cameras, video streams and local video files. The whole boundary of the library.
//
// Callbacks run on the library's own threads. Image, parameter and event callbacks never run after Quorlan_Stop has
// returned; a capture callback can still come after Quorlan_Close. Never call Quorlan_Stop, Quorlan_Close or
// Quorlan_Fini from a callback: the thread would wait for itself. Texts are UTF-16 and end with a zero.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/message.h"
#include "platform/types.h"

// One open stream, from Quorlan_Open to Quorlan_Close. The interface behind it stands in iquorlan.h.
class IQuorlanImpl;
using HQuorlan = IQuorlanImpl*;

// Events of the pull modes: second argument of the event callback, w of the window message.
constexpr uint32_t QUORLAN_EVENT_PARA = 1;   // a camera parameter changed; parameter or l: its id
constexpr uint32_t QUORLAN_EVENT_IMAGE = 2;  // an image waits for Quorlan_PullImage

// 1 to 22 are the camera's own and travel over its control channel; the rest are settings of an open stream.
enum QuorlanPara : int32_t {
  QUORLAN_PARA_EXPOTIME = 1,  // microseconds
  QUORLAN_PARA_AGAIN = 2,
  QUORLAN_PARA_AEXPOTARGET = 3,
  QUORLAN_PARA_TEMP = 4,  // white balance: colour temperature and tint
  QUORLAN_PARA_TINT = 5,
  QUORLAN_PARA_CONTRAST = 6,
  QUORLAN_PARA_HUE = 7,
  QUORLAN_PARA_SATURATION = 8,
  QUORLAN_PARA_BRIGHTNESS = 9,
  QUORLAN_PARA_GAMMA = 10,
  QUORLAN_PARA_AEXPO = 11,    // automatic exposure
  QUORLAN_PARA_AWB = 12,      // automatic white balance
  QUORLAN_PARA_BINSKIP = 13,  // 0 binning, 1 skipping
  QUORLAN_PARA_HZ = 14,       // light source: 1 AC 50 Hz, 0 AC 60 Hz, 2 DC
  QUORLAN_PARA_BPS = 15,      // video bit rate
  QUORLAN_PARA_LOWLIGHT = 17,
  QUORLAN_PARA_SHARPNESS = 18,
  QUORLAN_PARA_WBGAIN_R = 19,  // 19 to 21 only with QUORLAN_FLAG_WBGAIN
  QUORLAN_PARA_WBGAIN_G = 20,
  QUORLAN_PARA_WBGAIN_B = 21,
  QUORLAN_PARA_DENOISE = 22,
  QUORLAN_PARA_CHROME = 128,  // grey output
  QUORLAN_PARA_VFLIP = 129,
  QUORLAN_PARA_HFLIP = 130,
  QUORLAN_PARA_NEGATIVE = 131,
  QUORLAN_PARA_RECONNECT = 224,  // how long a lost stream is tried again, ms
};
constexpr int QUORLAN_PARA_LAST = 22;  // of the camera's own

// Bits of QuorlanInst::flags. Others are carried as the camera sends them.
constexpr uint32_t QUORLAN_FLAG_STILL = 0x08;      // takes still images (Quorlan_Capture)
constexpr uint32_t QUORLAN_FLAG_CHECK = 0x10;      // white balance by a switch
constexpr uint32_t QUORLAN_FLAG_UVC = 0x20;        // controls like those of a USB video camera
constexpr uint32_t QUORLAN_FLAG_WBGAIN = 0x40;     // white balance by gains
constexpr uint32_t QUORLAN_FLAG_MULTICAST = 0x80;  // its video is sent by multicast

// States of a listed camera.
enum QuorlanState : int32_t { QUORLAN_INITING = 0, QUORLAN_READY = 1, QUORLAN_UNREACHABLE = 2 };

struct QuorlanParaRange {
  int32_t absent;  // 0: the camera has this parameter
  int32_t min, max, def;
};

// One camera. All zero: none.
struct QuorlanInst {
  char16_t serial[64];  // opens it; begins with "qz"
  char16_t text1[64], text2[64], text3[64];
  int32_t state;              // QuorlanState when the record was made
  uint32_t flags;             // QUORLAN_FLAG_...
  QuorlanParaRange para[32];  // by parameter id
};
static_assert(sizeof(QuorlanInst) == 1032 && offsetof(QuorlanInst, state) == 512 && offsetof(QuorlanInst, para) == 520);

struct QuorlanNetwork {
  int32_t dhcp;                                 // 1: the camera takes its address by DHCP
  char16_t address[64], mask[64], gateway[64];  // dotted
};
static_assert(sizeof(QuorlanNetwork) == 388 && offsetof(QuorlanNetwork, gateway) == 260);

// The list of cameras changed.
using QUORLAN_DEVICE_LIST_CALLBACK = void (*)(void* ctx);
// A frame: 24 bits, rows bottom-up (top-down with vertical flip) and padded to 4 bytes, valid during the call only.
// Both null: the stream has ended or failed.
using QUORLAN_IMAGE_CALLBACK = void (*)(const void* data, const BitmapInfoHeader* header, void* ctx);
using QUORLAN_PARA_CALLBACK = void (*)(int id, int value, void* ctx);
using QUORLAN_EVENT_CALLBACK = void (*)(uint32_t event, uint32_t parameter, void* ctx);
// Once for each accepted Quorlan_Capture. result is the camera's, 0 = fine; -1: no answer. The header's biCompression
// is 0 for plain pixels or "JPEG"; data and header are null without an image and valid during the call only.
using QUORLAN_CAPTURE_CALLBACK = void (*)(int result, const void* data, size_t length, const BitmapInfoHeader* header,
                                          void* ctx);

// Every function of the library, once: F(result, name, arguments). HRESULT unless said otherwise; a null stream gives
// E_INVALIDARG, a null place for a result E_POINTER.
#define QUORLAN_FUNCTIONS(F)                                                                                          \
  /* Before the first Init. Bits of value count where mask has them: 0 RTSP over TCP, 1 network, 2 own RTSP stack. */ \
  F(void, Quorlan_PriFlag, (uint32_t value, uint32_t mask))                                                           \
  /* Counted: the first Init starts the library, the last Fini stops it. The callback may be null. */                 \
  F(void, Quorlan_Init, (QUORLAN_DEVICE_LIST_CALLBACK changed, void* ctx))                                            \
  F(void, Quorlan_Fini, ())                                                                                           \
  /* Media messages in the log: 0 none, 1 errors and warnings, 2 all. */                                              \
  F(HRESULT, Quorlan_put_Dbgview, (int level))                                                                        \
  F(HRESULT, Quorlan_get_Dbgview, (int* level))                                                                       \
  /* Cameras. Room for 32 records; returns their number. Unlisted serial numbers give E_INVALIDARG or a zero record.  \
   */                                                                                                                 \
  F(uint32_t, Quorlan_Enum, (QuorlanInst * list))                                                                     \
  F(QuorlanInst, Quorlan_get_Inst_BySn, (const char16_t* serial))                                                     \
  F(HRESULT, Quorlan_get_Network, (const char16_t* serial, QuorlanNetwork* network))                                  \
  F(HRESULT, Quorlan_put_Network, (const char16_t* serial, QuorlanNetwork network))                                   \
  F(HRESULT, Quorlan_put_Para_BySn, (const char16_t* serial, int id, int value))                                      \
  F(HRESULT, Quorlan_get_Para_BySn, (const char16_t* serial, int id, int* value))                                     \
  /* A serial number, a URL, a path ("*" in front: as fast as it decodes), or null for the first camera. */           \
  F(HQuorlan, Quorlan_Open, (const char16_t* id))                                                                     \
  F(HQuorlan, Quorlan_Open_ByIndex, (uint32_t index))                                                                 \
  F(QuorlanInst, Quorlan_get_Inst, (HQuorlan stream))                                                                 \
  F(HRESULT, Quorlan_Stop, (HQuorlan stream)) /* S_FALSE: was stopped; it can't be started again */                   \
  F(void, Quorlan_Close, (HQuorlan stream))                                                                           \
  /* One start for each stream. */                                                                                    \
  F(HRESULT, Quorlan_StartPushMode,                                                                                   \
    (HQuorlan stream, QUORLAN_IMAGE_CALLBACK image, QUORLAN_PARA_CALLBACK para, void* ctx))                           \
  F(HRESULT, Quorlan_StartPullModeWithWndMsg, (HQuorlan stream, platform::WindowId window, uint32_t message))         \
  F(HRESULT, Quorlan_StartPullModeWithCallback, (HQuorlan stream, QUORLAN_EVENT_CALLBACK event, void* ctx))           \
  F(HRESULT, Quorlan_PullImage, (HQuorlan stream, void* buffer, int bits, int* width, int* height))                   \
  /* Settings of the stream and parameters of its camera, by id. */                                                   \
  F(HRESULT, Quorlan_put_Para, (HQuorlan stream, int id, int value))                                                  \
  F(HRESULT, Quorlan_get_Para, (HQuorlan stream, int id, int* value))                                                 \
  F(HRESULT, Quorlan_put_Chrome, (HQuorlan stream, int on))                                                           \
  F(HRESULT, Quorlan_get_Chrome, (HQuorlan stream, int* on))                                                          \
  F(HRESULT, Quorlan_put_VFlip, (HQuorlan stream, int on))                                                            \
  F(HRESULT, Quorlan_get_VFlip, (HQuorlan stream, int* on))                                                           \
  F(HRESULT, Quorlan_put_HFlip, (HQuorlan stream, int on))                                                            \
  F(HRESULT, Quorlan_get_HFlip, (HQuorlan stream, int* on))                                                           \
  F(HRESULT, Quorlan_put_Negative, (HQuorlan stream, int on))                                                         \
  F(HRESULT, Quorlan_get_Negative, (HQuorlan stream, int* on))                                                        \
  /* Playback of files, in milliseconds; a seek to 0 does nothing. */                                                 \
  F(HRESULT, Quorlan_Pause, (HQuorlan stream, int pause))                                                             \
  F(HRESULT, Quorlan_Seek, (HQuorlan stream, int position))                                                           \
  F(HRESULT, Quorlan_get_Pos, (HQuorlan stream, int* position))                                                       \
  F(HRESULT, Quorlan_get_Duration, (HQuorlan stream, int* duration))                                                  \
  F(HRESULT, Quorlan_get_Size, (HQuorlan stream, int* width, int* height))                                            \
  /* Returns how many still resolutions there are, and the first one. */                                              \
  F(int, Quorlan_get_CapSize, (HQuorlan stream, int* width, int* height))                                             \
  F(HRESULT, Quorlan_get_FourCC, (HQuorlan stream, int* fourcc))                                                      \
  F(HRESULT, Quorlan_Record, (HQuorlan stream, const char16_t* path)) /* null or empty: stop */                       \
  F(HRESULT, Quorlan_Capture, (HQuorlan stream, QUORLAN_CAPTURE_CALLBACK done, void* ctx))

#define QUORLAN_EXPORT(result, name, arguments) extern "C" __attribute__((visibility("default"))) result name arguments;
QUORLAN_FUNCTIONS(QUORLAN_EXPORT)
#undef QUORLAN_EXPORT

// The same as pointers, for callers that load the library by name: QUORLAN_FUNCTIONS gives the names to bind.
struct QuorlanApi {
#define QUORLAN_MEMBER(result, name, arguments) result(*name) arguments = nullptr;
  QUORLAN_FUNCTIONS(QUORLAN_MEMBER)
#undef QUORLAN_MEMBER
};
static_assert(sizeof(QuorlanApi) == 39 * sizeof(void*));
