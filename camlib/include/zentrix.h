// Zentrix: USB cameras. The whole boundary of the library.
//
// Order of calls: Zentrix_Enum -> Zentrix_Open -> settings -> one of the starts -> images, settings, stills ->
// Zentrix_Stop (and start again) -> Zentrix_Close. Any thread may call, and texts are UTF-16 with a zero at the end.
//
// Callbacks run on the library's own threads: images, stills and events on the camera's delivery thread; a changed
// exposure and I/O errors on its grab thread, or on the thread that made the change. Zentrix_Stop, Zentrix_Close and
// every change that restarts the stream wait for those threads, so a callback must copy and post, and never wait for
// the thread that calls the library. What starts, stops or restarts a stream answers RPC_E_WRONG_THREAD inside a
// callback; Zentrix_Close does nothing there.
//
// Results: S_OK; S_FALSE (the value held already); E_INVALIDARG (out of range, or no camera given); E_POINTER (no place
// for the result); E_NOTIMPL (this model can't); E_UNEXPECTED (wrong state: not started, started, not connected);
// E_FAIL (the device or memory failed).
#pragma once
#include <cstddef>
#include <cstdint>

#include "camera/dark_field.h"
#include "camera/geometry.h"
#include "camera/parameter_group.h"
#include "platform/message.h"
#include "platform/types.h"

constexpr HRESULT RPC_E_WRONG_THREAD = static_cast<HRESULT>(0x8001010Eu);

// What a model can do: ZentrixModel::flags.
enum ZentrixFlag : uint32_t {
  ZENTRIX_FLAG_MAINS = 0x1,        // takes the flicker of the mains into account
  ZENTRIX_FLAG_PROGRESSIVE = 0x2,  // a CCD read line by line
  ZENTRIX_FLAG_FIELDS = 0x4,       // a CCD read in fields
  ZENTRIX_FLAG_ROI = 0x8,          // the camera itself reads only the region of interest
  ZENTRIX_FLAG_MONO = 0x10,
  ZENTRIX_FLAG_BINSKIP = 0x20,  // smaller sizes by binning or by skipping
  ZENTRIX_FLAG_USB3 = 0x40,
  ZENTRIX_FLAG_TEC = 0x80,  // thermo-electric cooler
  ZENTRIX_FLAG_USB3_OVER_USB2 = 0x100,
  ZENTRIX_FLAG_ST4 = 0x200,  // guide port
  ZENTRIX_FLAG_GETTEMPERATURE = 0x400,
  ZENTRIX_FLAG_PUTTEMPERATURE = 0x800,
  ZENTRIX_FLAG_BITDEPTH10 = 0x1000,  // raw depths above 8 bits
  ZENTRIX_FLAG_BITDEPTH12 = 0x2000,
  ZENTRIX_FLAG_BITDEPTH14 = 0x4000,
  ZENTRIX_FLAG_BITDEPTH16 = 0x8000,
  ZENTRIX_FLAG_HIGHDEPTH = 0xF000,  // any of the four
  ZENTRIX_FLAG_FAN = 0x10000,
  ZENTRIX_FLAG_TEC_ONOFF = 0x20000,
  ZENTRIX_FLAG_ISP = 0x40000,  // white balance, colour and tone inside the camera
  ZENTRIX_FLAG_TRIGGER_SOFTWARE = 0x80000,
  ZENTRIX_FLAG_TRIGGER_EXTERNAL = 0x100000,
  ZENTRIX_FLAG_TRIGGER = 0x180000,         // either of the two
  ZENTRIX_FLAG_TRIGGER_SINGLE = 0x200000,  // one frame for each trigger call
  ZENTRIX_FLAG_BLACKLEVEL = 0x400000,
  ZENTRIX_FLAG_NO_LOAD_WATCHER = 0x1000000,
  ZENTRIX_FLAG_CONVERSION_GAIN = 0x4000000,
};

struct ZentrixResolution {
  uint32_t width, height;
};
struct ZentrixModel {
  const char16_t* name;
  uint32_t flags;                    // ZENTRIX_FLAG_...
  uint32_t max_speed;                // 0: no speed levels
  uint32_t preview;                  // number of live sizes
  uint32_t still;                    // number of still sizes; 0: stills have the live size
  ZentrixResolution resolution[16];  // largest first; live size n and still size n are both entry n
};
static_assert(sizeof(ZentrixModel) == 152);

constexpr uint32_t ZENTRIX_MAX_CAMERAS = 16;
struct ZentrixInstance {
  char16_t name[64];  // to show: the model, with " #2" and so on when there are several of it
  char16_t id[64];    // what Zentrix_Open takes
  const ZentrixModel* model;
};

// Second word of an event callback, w of an event's window message.
enum ZentrixEvent : uint32_t {
  ZENTRIX_EVENT_EXPOSURE = 1,    // exposure time or gain changed
  ZENTRIX_EVENT_TEMPTINT = 2,    // one-push white balance is done (temperature and tint)
  ZENTRIX_EVENT_CHROME = 3,      // colour or grey output changed
  ZENTRIX_EVENT_IMAGE = 4,       // pull it with Zentrix_PullImage
  ZENTRIX_EVENT_STILLIMAGE = 5,  // pull it with Zentrix_PullStillImage
  ZENTRIX_EVENT_WBGAIN = 6,      // one-push white balance is done (gains)
  ZENTRIX_EVENT_BLACK = 8,       // one-push black balance is done
  // The stream has ended; call Zentrix_Stop.
  ZENTRIX_EVENT_ERROR = 0x80,
  ZENTRIX_EVENT_DISCONNECTED = 0x81,
  ZENTRIX_EVENT_NOFRAMETIMEOUT = 0x82,
};

// Codes of Zentrix_put_Option and Zentrix_get_Option. "restarts": a running stream stops and starts again around it.
enum ZentrixOption : uint32_t {
  ZENTRIX_OPTION_NOFRAME_TIMEOUT = 1,  // 1: a camera that sends nothing ends the stream
  ZENTRIX_OPTION_THREAD_PRIORITY = 2,  // 0 normal, 1 (at first), 2
  ZENTRIX_OPTION_PROCESSMODE = 3,      // 0 everything, 1 white balance alone
  ZENTRIX_OPTION_RAW = 4,              // 1: images are the sensor's samples; before the start
  ZENTRIX_OPTION_HISTOGRAM = 5,        // 0: GetHistogram gives one, 1: one for every frame
  ZENTRIX_OPTION_BITDEPTH = 6,         // 0: 8 bits, 1: the sensor's depth; restarts
  ZENTRIX_OPTION_FAN = 7,              // 0: stands still; highest: Zentrix_get_FanMaxSpeed
  ZENTRIX_OPTION_TEC = 8,              // cooler 0 or 1
  ZENTRIX_OPTION_LINEAR = 9,           // the table of Zentrix_put_Linear 0 or 1
  ZENTRIX_OPTION_CURVE = 10,           // the table of Zentrix_put_Curve 0 or 1
  ZENTRIX_OPTION_TRIGGER = 11,         // 0 video, 1 by Zentrix_Trigger, 2 by the trigger input; restarts
  ZENTRIX_OPTION_RGB = 12,             // ZentrixFormat; before the start
  ZENTRIX_OPTION_COLORMATRIX = 13,     // the matrix of Zentrix_put_ColorMatrix 0 or 1
  ZENTRIX_OPTION_WBGAIN = 14,          // the gains of Zentrix_put_InitWBGain 0 or 1
  ZENTRIX_OPTION_TECTARGET = 15,       // tenths of a degree Celsius, -300..300
  ZENTRIX_OPTION_AGAIN = 16,           // 1: automatic exposure may change the gain
  ZENTRIX_OPTION_FRAMERATE = 17,       // at most so many frames per second, 0..63; 0: no limit
  ZENTRIX_OPTION_DEMOSAIC = 18,        // 0 bilinear, 1 VNG, 2 PPG, 3 AHD, for live picture and stills
  ZENTRIX_OPTION_DEMOSAIC_VIDEO = 19,
  ZENTRIX_OPTION_DEMOSAIC_STILL = 20,
  ZENTRIX_OPTION_BLACKLEVEL = 21,              // in steps of the images as they come
  ZENTRIX_OPTION_MULTITHREAD = 22,             // before the start
  ZENTRIX_OPTION_BINNING = 23,                 // 1; 2..4 sum, 0x82..0x84 average of so many pixels each way; restarts
  ZENTRIX_OPTION_ROTATE = 24,                  // 0, 90, 180, 270; a quarter turn restarts
  ZENTRIX_OPTION_CG = 25,                      // conversion gain 0 high, 1 low
  ZENTRIX_OPTION_BLACKLEVEL_RAW = 0x80000015,  // in steps of the sensor's depth
};

// Images: rows bottom-up, padded to 4 bytes; blue, green, red. Raw images: see ZENTRIX_OPTION_RAW; rows without
// padding.
enum ZentrixFormat : uint32_t {
  ZENTRIX_RGB24 = 0,
  ZENTRIX_RGB48 = 1,  // 16 bits for each colour, at the sensor's depth
  ZENTRIX_RGB32 = 2,
  ZENTRIX_GREY8 = 3,
  ZENTRIX_GREY16 = 4,  // at the sensor's depth
};

// Callbacks. Pointers in them are valid during the call only.
using ZENTRIX_CALLBACK = void (*)(void* ctx);
using ZENTRIX_EVENT_CALLBACK = void (*)(uint32_t event, void* ctx);
// All null: the stream has ended after an error.
using ZENTRIX_DATA_CALLBACK = void (*)(const void* image, const BitmapInfoHeader* header, int still, void* ctx);
// The same with more: raw and user are what the buffer callback gave; high_depth: raw has 16-bit samples. raw is null
// at sizes that have no sample for each pixel of the picture.
using ZENTRIX_FRAME_CALLBACK = void (*)(const void* image, const BitmapInfoHeader* header, int still, const void* raw,
                                        void* user, int high_depth, uint32_t fourcc, void* ctx);
// Before each frame: where it is to be written. image: room for the largest picture in the chosen format, either way
// round, or for the raw frame with ZENTRIX_OPTION_RAW; null drops the frame. raw: room for the raw frame, or null. user
// goes on to the frame callback.
using ZENTRIX_BUFFER_CALLBACK = void (*)(int still, void** image, void** raw, void** user, void* ctx);
// The raw frame before anything is done to it. region: null for the whole frame.
using ZENTRIX_RAW_CALLBACK = void (*)(const void* raw, const PictureRect* region, int high_depth, void* ctx);
using ZENTRIX_TEMPTINT_CALLBACK = void (*)(int temperature, int tint, void* ctx);
using ZENTRIX_WBGAIN_CALLBACK = void (*)(const int32_t gain[3], void* ctx);   // red, green, blue
using ZENTRIX_BLACK_CALLBACK = void (*)(const uint16_t level[3], void* ctx);  // red, green, blue
// 256 bins each, which add up to 1.
using ZENTRIX_HISTOGRAM_CALLBACK = void (*)(const float* grey, const float* red, const float* green, const float* blue,
                                            void* ctx);
// How often each of the 2 ^ depth values occurs: in red, green and blue, one after the other, or in grey alone. flags:
// depth in bits 0 to 4, 0x8000 grey.
using ZENTRIX_RAW_HISTOGRAM_CALLBACK = void (*)(const uint32_t* counts, uint32_t flags, void* ctx);
// In place of the library's own demosaicing: raw to blue, green, red; samples of 16 bits when depth is above 8.
using ZENTRIX_DEMOSAIC_CALLBACK = void (*)(uint32_t fourcc, int width, int height, const void* raw, void* image,
                                           uint8_t depth, void* ctx);
using ZENTRIX_ERROR_CALLBACK = void (*)(void* ctx, int code);  // on the grab thread

// An image that changes hands without a copy. From TakeImage to ReturnImage or FreeImage it is the caller's.
struct ImageRecord {
  void* buffer;  // null: there was none
  int32_t width, height;
  uint8_t high_depth;  // raw images: 16-bit samples
  uint32_t capacity;   // bytes; the library's
};
static_assert(sizeof(ImageRecord) == 24);

struct ZentrixSharedTexture {
  void *device, *texture;
};

// How a stream delivers: data or frame callback (push), event callback or window message (pull).
struct ZentrixStart {
  ZENTRIX_DATA_CALLBACK data = nullptr;
  ZENTRIX_FRAME_CALLBACK frame = nullptr;    // when there is no data callback
  ZENTRIX_BUFFER_CALLBACK buffer = nullptr;  // optional
  void* ctx = nullptr;                       // of these three
  ZENTRIX_EVENT_CALLBACK event = nullptr;
  void* event_ctx = nullptr;
  platform::WindowId window = 0;  // gets message with w = event, when there is no event callback
  uint32_t message = 0;
  const ZentrixSharedTexture* texture = nullptr;
  bool paused = false;
};

namespace platform {
class Event;
}

// An open camera. The flat functions below call it, and it may be called directly: the order of its functions is part
// of the boundary. Functions that are named in ZENTRIX_FUNCTIONS are explained there. put_Linear and put_Curve keep the
// caller's pointers.
struct IZentrix : IUnknown {
  virtual HRESULT put_Size(int width, int height) = 0;  // 3
  virtual HRESULT get_Size(int* width, int* height) = 0;
  virtual HRESULT put_eSize(uint32_t index) = 0;
  virtual HRESULT get_eSize(uint32_t* index) = 0;
  virtual HRESULT LevelRangeAuto() = 0;
  virtual HRESULT GetHistogram(ZENTRIX_HISTOGRAM_CALLBACK callback, void* ctx) = 0;
  virtual HRESULT put_ExpoCallback(ZENTRIX_CALLBACK callback, void* ctx) = 0;
  virtual HRESULT get_AutoExpoEnable(int* on) = 0;  // 10
  virtual HRESULT put_AutoExpoEnable(int on) = 0;
  virtual HRESULT get_AutoExpoTarget(uint16_t* target) = 0;
  virtual HRESULT put_AutoExpoTarget(uint16_t target) = 0;
  virtual HRESULT AwbInit(ZENTRIX_WBGAIN_CALLBACK callback, void* ctx) = 0;
  virtual HRESULT put_AuxRect(const PictureRect* rect) = 0;  // all three measuring rectangles
  virtual HRESULT get_AuxRect(PictureRect* rect) = 0;        // that of the white balance
  virtual HRESULT put_AuxRectShow(int show) = 0;             // marks that of the exposure in the live picture
  virtual HRESULT get_AuxRectShow(int* show) = 0;
  virtual HRESULT put_VignetEnable(int on) = 0;
  virtual HRESULT get_VignetEnable(int* on) = 0;  // 20
  virtual HRESULT put_VignetAmount(double amount) = 0;
  virtual HRESULT get_VignetAmount(double* amount) = 0;
  virtual HRESULT put_VignetMidPoint(double mid_point) = 0;
  virtual HRESULT get_VignetMidPoint(double* mid_point) = 0;
  virtual HRESULT put_WhiteBalanceGain(const int32_t gain[3]) = 0;
  virtual HRESULT get_WhiteBalanceGain(int32_t gain[3]) = 0;
  virtual HRESULT put_Hue(int hue) = 0;
  virtual HRESULT get_Hue(int* hue) = 0;
  virtual HRESULT put_Saturation(int saturation) = 0;
  virtual HRESULT get_Saturation(int* saturation) = 0;  // 30
  virtual HRESULT put_Brightness(int brightness) = 0;
  virtual HRESULT get_Brightness(int* brightness) = 0;
  virtual HRESULT get_ExpoTime(uint32_t* microseconds) = 0;
  virtual HRESULT put_ExpoTime(uint32_t microseconds) = 0;
  virtual HRESULT get_ExpoAGain(uint16_t* percent) = 0;
  virtual HRESULT put_ExpoAGain(uint16_t percent) = 0;
  virtual HRESULT put_LevelRange(const uint16_t low[4], const uint16_t high[4]) = 0;
  virtual HRESULT get_LevelRange(uint16_t low[4], uint16_t high[4]) = 0;
  virtual HRESULT get_Contrast(int* contrast) = 0;
  virtual HRESULT put_Contrast(int contrast) = 0;  // 40
  virtual HRESULT get_Gamma(int* gamma) = 0;
  virtual HRESULT put_Gamma(int gamma) = 0;
  virtual HRESULT get_Chrome(int* grey) = 0;
  virtual HRESULT put_Chrome(int grey) = 0;
  virtual HRESULT get_VFlip(int* on) = 0;
  virtual HRESULT put_VFlip(int on) = 0;
  virtual HRESULT get_HFlip(int* on) = 0;
  virtual HRESULT put_HFlip(int on) = 0;
  virtual HRESULT put_Speed(uint16_t level) = 0;
  virtual HRESULT get_Speed(uint16_t* level) = 0;  // 50
  virtual HRESULT get_MaxSpeed() = 0;
  virtual HRESULT put_HZ(int mains) = 0;
  virtual HRESULT get_HZ(int* mains) = 0;
  virtual HRESULT put_Mode(int skip) = 0;
  virtual HRESULT get_Mode(int* skip) = 0;
  virtual HRESULT put_ChromeCallback(ZENTRIX_CALLBACK callback, void* ctx) = 0;
  virtual HRESULT get_ExpTimeRange(uint32_t* min, uint32_t* max, uint32_t* def) = 0;
  virtual HRESULT get_ExpoAGainRange(uint16_t* min, uint16_t* max, uint16_t* def) = 0;
  virtual HRESULT get_ResolutionNumber() = 0;
  virtual HRESULT get_Resolution(uint32_t index, int* width, int* height) = 0;  // 60
  virtual HRESULT put_TempTint(int temperature, int tint) = 0;
  virtual HRESULT get_TempTint(int* temperature, int* tint) = 0;
  virtual HRESULT put_VignetAmountInt(int amount) = 0;
  virtual HRESULT get_VignetAmountInt(int* amount) = 0;
  virtual HRESULT put_VignetMidPointInt(int mid_point) = 0;
  virtual HRESULT get_VignetMidPointInt(int* mid_point) = 0;
  virtual HRESULT put_TempTintInit(ZENTRIX_TEMPTINT_CALLBACK callback, void* ctx) = 0;
  virtual HRESULT put_AWBAuxRect(const PictureRect* rect) = 0;
  virtual HRESULT get_AWBAuxRect(PictureRect* rect) = 0;
  virtual HRESULT put_AEAuxRect(const PictureRect* rect) = 0;  // 70
  virtual HRESULT get_AEAuxRect(PictureRect* rect) = 0;
  virtual HRESULT get_MonoMode() = 0;
  virtual HRESULT put_MaxAutoExpoTimeAGain(uint32_t microseconds, uint16_t percent) = 0;
  virtual HRESULT get_EffectiveExpoTime(uint32_t* microseconds) = 0;  // as sent: in whole periods of the mains
  virtual HRESULT get_MaxBitDepth() = 0;
  virtual HRESULT get_BitDepth(int* high) = 0;
  virtual HRESULT put_BitDepth(int high) = 0;
  virtual HRESULT get_Temperature(int16_t* tenths) = 0;
  virtual HRESULT put_Temperature(int16_t tenths) = 0;
  virtual HRESULT put_Roi(int x, int y, int width, int height) = 0;  // 80
  virtual HRESULT get_Roi(int* x, int* y, int* width, int* height) = 0;
  virtual HRESULT get_Fan(uint16_t* speed) = 0;
  virtual HRESULT put_Fan(uint16_t speed) = 0;
  virtual HRESULT get_TEC(int* on) = 0;
  virtual HRESULT put_TEC(int on) = 0;
  virtual HRESULT get_ResolutionRatio(uint32_t index, int* numerator, int* denominator) = 0;
  virtual HRESULT get_TECTarget(int* tenths) = 0;
  virtual HRESULT put_TECTarget(int tenths) = 0;  // out of -300..300: ignored
  virtual HRESULT get_Field() = 0;
  virtual HRESULT get_PixelSize(uint32_t index, float* x, float* y) = 0;  // 90
  virtual HRESULT get_FanMaxSpeed() = 0;
  virtual HRESULT get_FrameRate(uint32_t* frames, uint32_t* milliseconds, uint32_t* total) = 0;
  virtual HRESULT put_Option(uint32_t option, int value) = 0;
  virtual HRESULT get_Option(uint32_t option, int* value) = 0;
  virtual HRESULT put_Linear(const uint8_t* table8, const uint16_t* table16) = 0;
  virtual HRESULT put_Curve(const uint8_t* table8, const uint16_t* table16) = 0;
  virtual HRESULT put_ColorMatrix(const double matrix[9]) = 0;
  virtual HRESULT put_InitWBGain(const uint16_t gain[3]) = 0;
  virtual HRESULT put_BlackBalance(const uint16_t level[3]) = 0;
  virtual HRESULT get_BlackBalance(uint16_t level[3]) = 0;  // 100
  virtual HRESULT AbbOnePush(ZENTRIX_BLACK_CALLBACK callback, void* ctx) = 0;
  virtual HRESULT put_ABBAuxRect(const PictureRect* rect) = 0;
  virtual HRESULT get_ABBAuxRect(PictureRect* rect) = 0;
  virtual HRESULT Start(const ZentrixStart& how) = 0;
  virtual HRESULT Stop() = 0;
  virtual void Close() = 0;  // stops and ends the camera
  virtual HRESULT Snap(uint32_t index) = 0;
  virtual HRESULT Trigger(uint16_t count) = 0;
  virtual HRESULT Pause(int pause) = 0;
  virtual HRESULT Flush() = 0;  // 110
  virtual HRESULT PullImageWithRowPitch(void* buffer, int bits, int pitch, int* width, int* height) = 0;
  virtual HRESULT PullStillImageWithRowPitch(void* buffer, int bits, int pitch, int* width, int* height) = 0;
  // The next frame, rendered on this thread into buffer. S_FALSE: the stream was stopped or abort set; try again.
  virtual HRESULT WaitImage(void* buffer, size_t size, platform::Event* abort) = 0;
  // A still, taken and rendered on this thread. E_FAIL: size is too small, or the stream has failed. S_FALSE: abort was
  // set, by the caller or by Zentrix_Stop.
  virtual HRESULT SnapSync(void* buffer, size_t size, platform::Event* abort) = 0;
  virtual HRESULT TakeImage(ImageRecord* image) = 0;
  virtual HRESULT TakeStillImage(ImageRecord* image) = 0;
  virtual HRESULT ReturnImage(ImageRecord* image) = 0;  // of TakeImage: its buffer is used again
  virtual HRESULT FreeImage(ImageRecord* image) = 0;    // any; after Zentrix_Stop too
  virtual HRESULT put_RealTime(int on) = 0;
  virtual HRESULT get_RealTime(int* on) = 0;  // 120
  virtual HRESULT put_ProcessMode(int mode) = 0;
  virtual HRESULT get_ProcessMode(int* mode) = 0;
  virtual HRESULT put_RoiMode(int on, int x, int y) = 0;
  virtual HRESULT get_RoiMode(int* on, int* x, int* y) = 0;
  virtual HRESULT put_Negative(int on) = 0;
  virtual HRESULT get_Negative(int* on) = 0;
  virtual HRESULT put_LEDState(uint16_t led, uint16_t state, uint16_t period) = 0;
  virtual HRESULT read_EEPROM(uint32_t address, uint8_t* buffer, uint32_t length) = 0;
  virtual HRESULT write_EEPROM(uint32_t address, const uint8_t* buffer, uint32_t length) = 0;
  virtual HRESULT read_UART(uint8_t* buffer, uint32_t length) = 0;  // 130
  virtual HRESULT write_UART(const uint8_t* buffer, uint32_t length) = 0;
  virtual HRESULT get_RawFormat(uint32_t* fourcc, uint32_t* bits) = 0;
  virtual HRESULT GetDefaultColorMatrix(double matrix[9]) = 0;  // zeros: monochrome
  virtual HRESULT GetDefaultWBGain(uint16_t gain[3]) = 0;
  virtual HRESULT put_RawCallback(ZENTRIX_RAW_CALLBACK callback, void* ctx) = 0;
  virtual HRESULT put_HistogramCallback(ZENTRIX_RAW_HISTOGRAM_CALLBACK callback, void* ctx) = 0;  // for every frame
  virtual HRESULT put_Demosaic(ZENTRIX_DEMOSAIC_CALLBACK callback, void* ctx) = 0;
  virtual HRESULT ST4PlusGuide(uint32_t direction, uint32_t milliseconds) = 0;
  virtual HRESULT ST4PlusGuideState() = 0;             // 1 while a pulse runs, else 0
  virtual HRESULT put_FrameRateLimitOff(int off) = 0;  // 140
  virtual bool get_OclActive() = 0;
  virtual HRESULT put_SharedTexture(const ZentrixSharedTexture* texture) = 0;
  virtual bool RunOclFrame() = 0;

 protected:
  ~IZentrix() = default;
};

// More of the same camera, through QueryInterface.
struct IZentrixStillImage : IUnknown {
  virtual HRESULT put_StillSize(int width, int height) = 0;
  virtual HRESULT get_StillSize(int* width, int* height) = 0;
  virtual HRESULT put_StillIndex(uint32_t index) = 0;
  virtual HRESULT get_StillIndex(uint32_t* index) = 0;
  virtual HRESULT get_StillResolutionNumber() = 0;
  virtual HRESULT get_StillResolution(uint32_t index, int* width, int* height) = 0;

 protected:
  ~IZentrixStillImage() = default;
};
struct IZentrixSerialNumber : IUnknown {
  virtual HRESULT get_SerialNumber(char serial[32]) = 0;
  virtual HRESULT get_ModelName(char name[64]) = 0;

 protected:
  ~IZentrixSerialNumber() = default;
};
struct IZentrixInternal : IUnknown {
  virtual HRESULT get_GrabErrorKind() = 0;  // 0 none, 1 no frame came, 2 transfer failed, 3 disconnected
  virtual HRESULT GetMaxFrameRate() = 0;    // nominal, at the chosen size
  virtual HRESULT GetMaxFrameRateAt(uint32_t index) = 0;
  virtual HRESULT GetHistogramEx(ZENTRIX_HISTOGRAM_CALLBACK callback, void* ctx, int mode) = 0;  // 0 none, 1 one, 3 all
  // The exposure that is kept for trigger mode (1) and for video (0).
  virtual HRESULT put_ModeExpoTime(int trigger, uint32_t microseconds) = 0;
  virtual HRESULT get_ModeExpoTime(int trigger, uint32_t* microseconds) = 0;

 protected:
  ~IZentrixInternal() = default;
};
struct IZentrixProcessFlag : IUnknown {
  virtual HRESULT put_ProcessFlag(uint8_t stages) = 0;  // IspProcessFlag
  virtual HRESULT get_ProcessFlag() = 0;

 protected:
  ~IZentrixProcessFlag() = default;
};
// Named groups of settings, kept for each model.
struct IZentrixPgt : IUnknown {
  virtual HRESULT get_Count() = 0;
  virtual HRESULT get_ProductName(char16_t name[32]) = 0;
  virtual HRESULT get_Record(uint32_t index, PgtRecord* record) = 0;  // all zero: no such record
  virtual HRESULT AddRecord(const char16_t* name) = 0;                // PgtError: kPgtGeneric, kPgtNoName, kPgtSameName
  virtual HRESULT ApplyRecord(uint32_t index) = 0;
  virtual HRESULT OverwriteRecord(uint32_t index) = 0;  // kPgtGeneric
  virtual HRESULT ReplaceAll(const PgtRecord* records, uint32_t count) = 0;

 protected:
  ~IZentrixPgt() = default;
};
struct IZentrixInternalInternal : IUnknown {
  virtual HRESULT put_ErrorCallback(ZENTRIX_ERROR_CALLBACK callback, void* ctx) = 0;
  // code -4, an I/O error: the error callback hears of it, and the stream waits a few seconds for Recover, which any
  // thread may call.
  virtual HRESULT EnableNotify(int code) = 0;
  virtual HRESULT DisableNotify(int code) = 0;
  virtual HRESULT Recover(int code) = 0;
  virtual HRESULT get_Model(const ZentrixModel** model) = 0;

 protected:
  ~IZentrixInternalInternal() = default;
};
struct IZentrixVersion : IUnknown {
  virtual HRESULT get_FwVersion(char version[16]) = 0;
  virtual HRESULT get_HwVersion(char version[16]) = 0;
  virtual HRESULT get_ProductionDate(char date[10]) = 0;
  virtual HRESULT get_FpgaVersion(char version[16]) = 0;
  virtual HRESULT get_Revision(uint16_t* revision) = 0;

 protected:
  ~IZentrixVersion() = default;
};
struct IZentrixST4 : IUnknown {
  virtual HRESULT ST4PlusGuide(uint32_t direction, uint32_t milliseconds) = 0;
  virtual HRESULT ST4PlusGuideState() = 0;  // S_OK while a pulse runs, else S_FALSE

 protected:
  ~IZentrixST4() = default;
};

constexpr Guid kIidZentrix{0x66B8EAB5, 0xB594, 0x4141, {0x95, 0xFC, 0x69, 0x1A, 0x81, 0xB4, 0x45, 0xF6}};
constexpr Guid kIidZentrixStillImage{0xE978EEA0, 0xA0FF, 0x465F, {0xAB, 0x35, 0x65, 0x90, 0x7B, 0x8C, 0x62, 0xAC}};
constexpr Guid kIidZentrixSerialNumber{0xE12D4B13, 0x333F, 0x4EAE, {0xBC, 0x89, 0x04, 0x46, 0xD1, 0xFC, 0x63, 0x4D}};
constexpr Guid kIidZentrixInternal{0xF58A8E13, 0x175A, 0x40DB, {0xA2, 0xB2, 0x41, 0xCA, 0x34, 0x07, 0xCB, 0x96}};
constexpr Guid kIidZentrixProcessFlag{0x2F2322C1, 0xC92E, 0x4F50, {0xB6, 0x27, 0x40, 0x41, 0x2E, 0x45, 0xCB, 0xFE}};
constexpr Guid kIidZentrixPgt{0x6462E923, 0x5FB3, 0x449B, {0xBA, 0x1B, 0x48, 0xA7, 0x9F, 0xB8, 0x0A, 0x8A}};
constexpr Guid kIidZentrixInternalInternal{
    0x05B1FC36, 0xD1AB, 0x4624, {0x9F, 0xEE, 0xD3, 0x6A, 0x47, 0x25, 0x4F, 0xF1}};
constexpr Guid kIidZentrixVersion{0xFC69B0C7, 0x6140, 0x4FE7, {0xB3, 0x85, 0x47, 0x3E, 0x5E, 0xA8, 0x78, 0x87}};
constexpr Guid kIidZentrixST4{0x29867037, 0x78A9, 0x432F, {0xBF, 0x33, 0xA3, 0xCF, 0xE0, 0xD6, 0xC9, 0xB3}};
// and kIidDfc: the camera's dark-field correction

using HZentrix = IZentrix*;

// Every function of the library, once: F(result, name, arguments).
#define ZENTRIX_FUNCTIONS(F)                                                                                           \
  F(const char16_t*, Zentrix_Version, ())                                                                              \
  /* Room for ZENTRIX_MAX_CAMERAS records, or null; returns how many cameras there are, at most so many. */            \
  F(uint32_t, Zentrix_Enum, (ZentrixInstance * list))                                                                  \
  /* An id of the list, or null for the first camera; null when there is none. In front of the id, or alone for the    \
     first camera: "$" keeps the settings for the next time, white balance by gains; "!" keeps them, white balance by  \
     temperature and tint; "@" keeps nothing, gains; without: keeps nothing, temperature and tint. */                  \
  F(HZentrix, Zentrix_Open, (const char16_t* id))                                                                      \
  F(HZentrix, Zentrix_OpenByIndex, (uint32_t index))                                                                   \
  F(void, Zentrix_Close, (HZentrix camera))                                                                            \
  /* Lines in the log: 0 none, 1 errors, 2 steps too. */                                                               \
  F(HRESULT, Zentrix_put_Dbgview, (int level))                                                                         \
  F(HRESULT, Zentrix_get_Dbgview, (int* level))                                                                        \
                                                                                                                       \
  /* Start and Stop. StartPushMode and Start are the same. */                                                          \
  F(HRESULT, Zentrix_StartPushMode, (HZentrix camera, ZENTRIX_DATA_CALLBACK data, void* ctx))                          \
  F(HRESULT, Zentrix_Start, (HZentrix camera, ZENTRIX_DATA_CALLBACK data, void* ctx))                                  \
  F(HRESULT, Zentrix_StartPullModeWithCallback, (HZentrix camera, ZENTRIX_EVENT_CALLBACK event, void* ctx))            \
  F(HRESULT, Zentrix_StartPullModeWithWndMsg, (HZentrix camera, platform::WindowId window, uint32_t message))          \
  F(HRESULT, Zentrix_StartOclWithSharedTexture,                                                                        \
    (HZentrix camera, const ZentrixSharedTexture* texture, ZENTRIX_EVENT_CALLBACK event, void* ctx))                   \
  F(HRESULT, Zentrix_InitOcl, ())                                                                                      \
  F(HRESULT, Zentrix_Stop, (HZentrix camera))                                                                          \
  F(HRESULT, Zentrix_Pause, (HZentrix camera, int pause))                                                              \
  F(HRESULT, Zentrix_Flush, (HZentrix camera))                /* drops the images that wait; stills stay */            \
  F(HRESULT, Zentrix_put_RealTime, (HZentrix camera, int on)) /* 1: only the newest frame counts */                    \
  F(HRESULT, Zentrix_get_RealTime, (HZentrix camera, int* on))                                                         \
                                                                                                                       \
  /* Images of the pull modes. No buffer: the size alone, and the image stays. bits: 8, 16, 24, 32, 48, as the chosen  \
     format allows; pitch: bytes from row to row, 0: packed to 4 bytes. E_FAIL: none waits; E_OUTOFMEMORY: pitch too   \
     small. */                                                                                                         \
  F(HRESULT, Zentrix_PullImage, (HZentrix camera, void* buffer, int bits, int* width, int* height))                    \
  F(HRESULT, Zentrix_PullImageWithRowPitch,                                                                            \
    (HZentrix camera, void* buffer, int bits, int pitch, int* width, int* height))                                     \
  F(HRESULT, Zentrix_PullStillImage, (HZentrix camera, void* buffer, int bits, int* width, int* height))               \
  F(HRESULT, Zentrix_PullStillImageWithRowPitch,                                                                       \
    (HZentrix camera, void* buffer, int bits, int pitch, int* width, int* height))                                     \
  /* A still: index of a still size, 0xFFFFFFFF for the chosen one. Frames by software trigger: 0 cancels, 0xFFFF      \
     goes on until cancelled. */                                                                                       \
  F(HRESULT, Zentrix_Snap, (HZentrix camera, uint32_t index))                                                          \
  F(HRESULT, Zentrix_Trigger, (HZentrix camera, uint16_t count))                                                       \
                                                                                                                       \
  /* Sizes; to be chosen before the start. Region: even numbers, at least 16 x 16; all 0: the whole picture; y counts  \
     from the top. */                                                                                                  \
  F(HRESULT, Zentrix_put_Size, (HZentrix camera, int width, int height))                                               \
  F(HRESULT, Zentrix_get_Size, (HZentrix camera, int* width, int* height))                                             \
  F(HRESULT, Zentrix_put_eSize, (HZentrix camera, uint32_t index))                                                     \
  F(HRESULT, Zentrix_get_eSize, (HZentrix camera, uint32_t * index))                                                   \
  F(HRESULT, Zentrix_get_ResolutionNumber, (HZentrix camera))                                                          \
  F(HRESULT, Zentrix_get_Resolution, (HZentrix camera, uint32_t index, int* width, int* height))                       \
  F(HRESULT, Zentrix_get_ResolutionRatio, (HZentrix camera, uint32_t index, int* numerator, int* denominator))         \
  F(HRESULT, Zentrix_get_StillResolutionNumber, (HZentrix camera))                                                     \
  F(HRESULT, Zentrix_get_StillResolution, (HZentrix camera, uint32_t index, int* width, int* height))                  \
  F(HRESULT, Zentrix_get_PixelSize, (HZentrix camera, uint32_t index, float* x, float* y)) /* micrometres */           \
  F(HRESULT, Zentrix_get_Field, (HZentrix camera))                                         /* fields of a frame */     \
  F(HRESULT, Zentrix_put_Roi, (HZentrix camera, int x, int y, int width, int height))                                  \
  F(HRESULT, Zentrix_get_Roi, (HZentrix camera, int* x, int* y, int* width, int* height))                              \
  F(HRESULT, Zentrix_put_RoiMode, (HZentrix camera, int on, int x, int y)) /* a fixed crop that one model has */       \
  F(HRESULT, Zentrix_get_RoiMode, (HZentrix camera, int* on, int* x, int* y))                                          \
                                                                                                                       \
  /* Exposure: microseconds; gain: percent; target: 16..220. Limits of automatic exposure: 0 leaves one as it is. */   \
  F(HRESULT, Zentrix_get_AutoExpoEnable, (HZentrix camera, int* on))                                                   \
  F(HRESULT, Zentrix_put_AutoExpoEnable, (HZentrix camera, int on))                                                    \
  F(HRESULT, Zentrix_get_AutoExpoTarget, (HZentrix camera, uint16_t * target))                                         \
  F(HRESULT, Zentrix_put_AutoExpoTarget, (HZentrix camera, uint16_t target))                                           \
  F(HRESULT, Zentrix_put_MaxAutoExpoTimeAGain, (HZentrix camera, uint32_t microseconds, uint16_t percent))             \
  F(HRESULT, Zentrix_get_ExpoTime, (HZentrix camera, uint32_t * microseconds))                                         \
  F(HRESULT, Zentrix_put_ExpoTime, (HZentrix camera, uint32_t microseconds))                                           \
  F(HRESULT, Zentrix_get_ExpTimeRange, (HZentrix camera, uint32_t * min, uint32_t * max, uint32_t * def))              \
  F(HRESULT, Zentrix_get_ExpoAGain, (HZentrix camera, uint16_t * percent))                                             \
  F(HRESULT, Zentrix_put_ExpoAGain, (HZentrix camera, uint16_t percent))                                               \
  F(HRESULT, Zentrix_get_ExpoAGainRange, (HZentrix camera, uint16_t * min, uint16_t * max, uint16_t * def))            \
  F(HRESULT, Zentrix_put_ExpoCallback, (HZentrix camera, ZENTRIX_CALLBACK callback, void* ctx))                        \
                                                                                                                       \
  /* Colour and tone: hue -180..180, saturation 0..255, brightness -64..64, contrast -100..100, gamma 20..180, levels  \
     0..255 of blue, green, red and grey. Vignetting: amount in steps, mid point 0..100. */                            \
  F(HRESULT, Zentrix_put_Hue, (HZentrix camera, int hue))                                                              \
  F(HRESULT, Zentrix_get_Hue, (HZentrix camera, int* hue))                                                             \
  F(HRESULT, Zentrix_put_Saturation, (HZentrix camera, int saturation))                                                \
  F(HRESULT, Zentrix_get_Saturation, (HZentrix camera, int* saturation))                                               \
  F(HRESULT, Zentrix_put_Brightness, (HZentrix camera, int brightness))                                                \
  F(HRESULT, Zentrix_get_Brightness, (HZentrix camera, int* brightness))                                               \
  F(HRESULT, Zentrix_get_Contrast, (HZentrix camera, int* contrast))                                                   \
  F(HRESULT, Zentrix_put_Contrast, (HZentrix camera, int contrast))                                                    \
  F(HRESULT, Zentrix_get_Gamma, (HZentrix camera, int* gamma))                                                         \
  F(HRESULT, Zentrix_put_Gamma, (HZentrix camera, int gamma))                                                          \
  F(HRESULT, Zentrix_get_Chrome, (HZentrix camera, int* grey)) /* 1: grey output */                                    \
  F(HRESULT, Zentrix_put_Chrome, (HZentrix camera, int grey))                                                          \
  F(HRESULT, Zentrix_put_ChromeCallback, (HZentrix camera, ZENTRIX_CALLBACK callback, void* ctx))                      \
  F(HRESULT, Zentrix_put_Negative, (HZentrix camera, int on))                                                          \
  F(HRESULT, Zentrix_get_Negative, (HZentrix camera, int* on))                                                         \
  F(HRESULT, Zentrix_put_LevelRange, (HZentrix camera, const uint16_t low[4], const uint16_t high[4]))                 \
  F(HRESULT, Zentrix_get_LevelRange, (HZentrix camera, uint16_t low[4], uint16_t high[4]))                             \
  F(HRESULT, Zentrix_LevelRangeAuto, (HZentrix camera))                                                                \
  F(HRESULT, Zentrix_GetHistogram, (HZentrix camera, ZENTRIX_HISTOGRAM_CALLBACK callback, void* ctx))                  \
  F(HRESULT, Zentrix_put_VignetEnable, (HZentrix camera, int on))                                                      \
  F(HRESULT, Zentrix_get_VignetEnable, (HZentrix camera, int* on))                                                     \
  F(HRESULT, Zentrix_put_VignetAmountInt, (HZentrix camera, int amount))                                               \
  F(HRESULT, Zentrix_get_VignetAmountInt, (HZentrix camera, int* amount))                                              \
  F(HRESULT, Zentrix_put_VignetMidPointInt, (HZentrix camera, int mid_point))                                          \
  F(HRESULT, Zentrix_get_VignetMidPointInt, (HZentrix camera, int* mid_point))                                         \
  /* Tables of 256 bytes and of 2 ^ depth words, either may be null. They are read for every frame: keep them until    \
     the camera is closed or others are given. */                                                                      \
  F(HRESULT, Zentrix_put_Linear, (HZentrix camera, const uint8_t* table8, const uint16_t* table16))                    \
  F(HRESULT, Zentrix_put_Curve, (HZentrix camera, const uint8_t* table8, const uint16_t* table16))                     \
  F(HRESULT, Zentrix_put_ColorMatrix, (HZentrix camera, const double matrix[9]))                                       \
  F(HRESULT, Zentrix_put_Demosaic, (HZentrix camera, ZENTRIX_DEMOSAIC_CALLBACK callback, void* ctx))                   \
                                                                                                                       \
  /* White balance by temperature (2000..15000) and tint (200..2500), or by gains (-127..127), as the camera was       \
     opened; E_NOTIMPL for the other. One-push: the callback comes once. TempTintInit and AwbOnePush are the same. */  \
  F(HRESULT, Zentrix_put_TempTint, (HZentrix camera, int temperature, int tint))                                       \
  F(HRESULT, Zentrix_get_TempTint, (HZentrix camera, int* temperature, int* tint))                                     \
  F(HRESULT, Zentrix_put_TempTintInit, (HZentrix camera, ZENTRIX_TEMPTINT_CALLBACK callback, void* ctx))               \
  F(HRESULT, Zentrix_AwbOnePush, (HZentrix camera, ZENTRIX_TEMPTINT_CALLBACK callback, void* ctx))                     \
  F(HRESULT, Zentrix_AwbInit, (HZentrix camera, ZENTRIX_WBGAIN_CALLBACK callback, void* ctx))                          \
  F(HRESULT, Zentrix_put_WhiteBalanceGain, (HZentrix camera, const int32_t gain[3]))                                   \
  F(HRESULT, Zentrix_get_WhiteBalanceGain, (HZentrix camera, int32_t gain[3]))                                         \
  F(HRESULT, Zentrix_put_InitWBGain, (HZentrix camera, const uint16_t gain[3])) /* 256 = unity */                      \
  F(HRESULT, Zentrix_AbbOnePush, (HZentrix camera, ZENTRIX_BLACK_CALLBACK callback, void* ctx))                        \
  F(HRESULT, Zentrix_put_BlackBalance, (HZentrix camera, const uint16_t level[3]))                                     \
  F(HRESULT, Zentrix_get_BlackBalance, (HZentrix camera, uint16_t level[3]))                                           \
  /* Measuring rectangles, in the full picture of the chosen size. */                                                  \
  F(HRESULT, Zentrix_put_AWBAuxRect, (HZentrix camera, const PictureRect* rect))                                       \
  F(HRESULT, Zentrix_get_AWBAuxRect, (HZentrix camera, PictureRect * rect))                                            \
  F(HRESULT, Zentrix_put_AEAuxRect, (HZentrix camera, const PictureRect* rect))                                        \
  F(HRESULT, Zentrix_get_AEAuxRect, (HZentrix camera, PictureRect * rect))                                             \
  F(HRESULT, Zentrix_put_ABBAuxRect, (HZentrix camera, const PictureRect* rect))                                       \
  F(HRESULT, Zentrix_get_ABBAuxRect, (HZentrix camera, PictureRect * rect))                                            \
                                                                                                                       \
  /* Mode: 0 bin, 1 skip. Speed: 0 (slow) to get_MaxSpeed. HZ: 0 60 Hz, 1 50 Hz, 2 direct current. Temperatures:       \
     tenths of a degree Celsius. */                                                                                    \
  F(HRESULT, Zentrix_put_VFlip, (HZentrix camera, int on))                                                             \
  F(HRESULT, Zentrix_get_VFlip, (HZentrix camera, int* on))                                                            \
  F(HRESULT, Zentrix_put_HFlip, (HZentrix camera, int on))                                                             \
  F(HRESULT, Zentrix_get_HFlip, (HZentrix camera, int* on))                                                            \
  F(HRESULT, Zentrix_put_Mode, (HZentrix camera, int skip))                                                            \
  F(HRESULT, Zentrix_get_Mode, (HZentrix camera, int* skip))                                                           \
  F(HRESULT, Zentrix_put_Speed, (HZentrix camera, uint16_t level))                                                     \
  F(HRESULT, Zentrix_get_Speed, (HZentrix camera, uint16_t * level))                                                   \
  F(HRESULT, Zentrix_get_MaxSpeed, (HZentrix camera))                                                                  \
  F(HRESULT, Zentrix_put_HZ, (HZentrix camera, int mains))                                                             \
  F(HRESULT, Zentrix_get_HZ, (HZentrix camera, int* mains))                                                            \
  F(HRESULT, Zentrix_get_Temperature, (HZentrix camera, int16_t * tenths))                                             \
  F(HRESULT, Zentrix_put_Temperature, (HZentrix camera, int16_t tenths))                                               \
  F(HRESULT, Zentrix_get_FanMaxSpeed, (HZentrix camera))                                                               \
                                                                                                                       \
  /* What it is. MonoMode: S_OK monochrome, S_FALSE colour. FrameRate: frames in so many milliseconds, and all. */     \
  F(HRESULT, Zentrix_get_MonoMode, (HZentrix camera))                                                                  \
  F(HRESULT, Zentrix_get_MaxBitDepth, (HZentrix camera))                                                               \
  F(HRESULT, Zentrix_get_RawFormat, (HZentrix camera, uint32_t * fourcc, uint32_t * bits))                             \
  F(HRESULT, Zentrix_get_SerialNumber, (HZentrix camera, char serial[32]))                                             \
  F(HRESULT, Zentrix_get_FwVersion, (HZentrix camera, char version[16]))                                               \
  F(HRESULT, Zentrix_get_HwVersion, (HZentrix camera, char version[16]))                                               \
  F(HRESULT, Zentrix_get_FpgaVersion, (HZentrix camera, char version[16]))                                             \
  F(HRESULT, Zentrix_get_ProductionDate, (HZentrix camera, char date[10])) /* "20171109" */                            \
  F(HRESULT, Zentrix_get_Revision, (HZentrix camera, uint16_t * revision))                                             \
  F(HRESULT, Zentrix_get_FrameRate, (HZentrix camera, uint32_t * frames, uint32_t * milliseconds, uint32_t * total))   \
                                                                                                                       \
  /* Memory and serial port: the number of bytes, or an error. LED: state 1 on, 2 blinks with a period of at least     \
     500 ms. */                                                                                                        \
  F(HRESULT, Zentrix_put_LEDState, (HZentrix camera, uint16_t led, uint16_t state, uint16_t period))                   \
  F(HRESULT, Zentrix_read_EEPROM, (HZentrix camera, uint32_t address, uint8_t * buffer, uint32_t length))              \
  F(HRESULT, Zentrix_write_EEPROM, (HZentrix camera, uint32_t address, const uint8_t* buffer, uint32_t length))        \
  F(HRESULT, Zentrix_read_UART, (HZentrix camera, uint8_t * buffer, uint32_t length))                                  \
  F(HRESULT, Zentrix_write_UART, (HZentrix camera, const uint8_t* buffer, uint32_t length))                            \
  /* Guide port: directions 0 to 3 for so many milliseconds, 4 stops. State: S_OK while a pulse runs, else S_FALSE. */ \
  F(HRESULT, Zentrix_ST4PlusGuide, (HZentrix camera, uint32_t direction, uint32_t milliseconds))                       \
  F(HRESULT, Zentrix_ST4PlusGuideState, (HZentrix camera))                                                             \
                                                                                                                       \
  F(HRESULT, Zentrix_put_Option, (HZentrix camera, uint32_t option, int value))                                        \
  F(HRESULT, Zentrix_get_Option, (HZentrix camera, uint32_t option, int* value))                                       \
  F(HRESULT, Zentrix_put_ProcessMode, (HZentrix camera, int mode))                                                     \
  F(HRESULT, Zentrix_get_ProcessMode, (HZentrix camera, int* mode))                                                    \
                                                                                                                       \
  /* Without a camera. A raw frame ("RGGB", "GRBG", "GBRG", "BGGR", "YYYY", "YUY2", "YUYV") to 24 bits; samples of 16  \
     bits when depth is above 8. How sharp a picture is. */                                                            \
  F(void, Zentrix_deBayer, (uint32_t fourcc, int width, int height, const void* raw, void* image, uint8_t depth))      \
  F(double, Zentrix_calc_ClarityFactor, (const void* image, int bits, int width, int height))                          \
                                                                                                                       \
  /* A guide port for one guiding thread, without opening a camera: that of the first camera that has one, else the    \
     USB guide adapter. Connect: 1 connects, 0 disconnects; answers 0 when there is none. Guide: with a camera S_OK or \
     E_FAIL, with the adapter 1 when sent, 0 without a connection. State: 1 while a pulse runs, else 0. */             \
  F(int, DllST4Connect, (int connect))                                                                                 \
  F(int, DllST4PlusGuide, (uint32_t direction, uint32_t milliseconds))                                                 \
  F(int, DllST4PlusGuideState, ())

#define ZENTRIX_EXPORT(result, name, arguments) extern "C" __attribute__((visibility("default"))) result name arguments;
ZENTRIX_FUNCTIONS(ZENTRIX_EXPORT)
#undef ZENTRIX_EXPORT

// The same as pointers, for callers that load the library by name: ZENTRIX_FUNCTIONS gives the names to bind.
struct ZentrixApi {
#define ZENTRIX_MEMBER(result, name, arguments) result(*name) arguments = nullptr;
  ZENTRIX_FUNCTIONS(ZENTRIX_MEMBER)
#undef ZENTRIX_MEMBER
};
static_assert(sizeof(ZentrixApi) == 137 * sizeof(void*));
