// A fake camera that takes the place of Zentrix, for tests and benchmarks of the code that uses cameras. A thread sends
// its frames. Settings that restart a real camera's stream end that thread and start a new one.
//
//   FakeCamera camera({.interval_ms = 50});  // sends a frame every 50 ms
//   dovrin_install(FakeCamera::api());       // from now on dovrin finds the FakeCamera that was made last
//
// A live frame shows a pattern. At x and y, counted from the top left, a pixel's blue value is x, its green value is y,
// and its red value is the frame's number, each modulo 256. The raw sample there is x + y.
#pragma once
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <map>
#include <thread>
#include <utility>
#include <vector>

#include "dovrin/dovrin.h"
#include "platform/memory.h"
#include "platform/mutex.h"

struct FakeCameraOptions {
  std::vector<std::pair<int, int>> sizes = {{64, 48}, {32, 24}};  // sizes of live pictures
  std::vector<std::pair<int, int>> stills = {};                   // if empty, stills have the live size
  int interval_ms = 0;                                            // if 0, frames come only from send()
  uint32_t flags = 0;                                             // flags of the camera's model
};

class FakeCamera : public IZentrix,
                   public IZentrixStillImage,
                   public IZentrixInternal,
                   public IZentrixInternalInternal {
 public:
  explicit FakeCamera(FakeCameraOptions options = {}) : options_(std::move(options)) {
    newest() = this;
    model_.flags = options_.flags;
    model_.preview = static_cast<uint32_t>(options_.sizes.size());
    model_.still = static_cast<uint32_t>(options_.stills.size());
  }
  ~FakeCamera() { end(); }
  FakeCamera(const FakeCamera&) = delete;
  FakeCamera& operator=(const FakeCamera&) = delete;

  static ZentrixApi api() {
    ZentrixApi api;
    api.Zentrix_Enum = [](ZentrixInstance* list) {
      list[0] = {u"Fake camera", u"fake", &newest()->model_};
      return 1u;
    };
    api.Zentrix_Open = [](const char16_t* id) -> HZentrix {
      newest()->opened_as = id;
      return newest()->refuse_open ? nullptr : newest();
    };
    api.Zentrix_Close = [](HZentrix camera) { static_cast<FakeCamera*>(camera)->Close(); };
    api.Zentrix_put_Option = [](HZentrix c, uint32_t option, int value) { return c->put_Option(option, value); };
    api.Zentrix_get_Option = [](HZentrix c, uint32_t option, int* value) { return c->get_Option(option, value); };
    api.Zentrix_Trigger = [](HZentrix c, uint16_t count) { return c->Trigger(count); };
    api.Zentrix_put_Negative = [](HZentrix c, int on) { return c->put_Negative(on); };
    api.Zentrix_get_Negative = [](HZentrix c, int* on) { return c->get_Negative(on); };
    api.Zentrix_get_ExpoTime = [](HZentrix c, uint32_t* us) { return c->get_ExpoTime(us); };
    api.Zentrix_calc_ClarityFactor = [](const void* image, int, int, int) -> double {
      return *static_cast<const uint8_t*>(image);
    };
    return api;
  }

  // ---- Functions that tests call
  void send(int frames = 1) {  // returns when the frames are delivered; needs a running stream and interval_ms 0
    platform::Lock lock(lock_);
    wanted_ += frames;
    changed_.notify_all();
    while (wanted_ != 0 && running_) changed_.wait(lock);
  }
  void lose(uint32_t event = ZENTRIX_EVENT_DISCONNECTED) {  // as if somebody had pulled the cable out
    platform::Lock lock(lock_);
    lost_ = event;
    changed_.notify_all();
    while (lost_ != 0 && running_) changed_.wait(lock);
  }
  std::u16string opened_as;
  std::atomic<bool> refuse_open = false, refuse_start = false, lose_stills = false;
  std::atomic<int> starts = 0, closed = 0;

  // ---- IZentrix
  HRESULT QueryInterface(const Guid& iid, void** out) override {
    *out = nullptr;
    if (iid == kIidZentrix) *out = static_cast<IZentrix*>(this);
    if (iid == kIidZentrixStillImage && !options_.stills.empty()) *out = static_cast<IZentrixStillImage*>(this);
    if (iid == kIidZentrixInternal) *out = static_cast<IZentrixInternal*>(this);
    if (iid == kIidZentrixInternalInternal) *out = static_cast<IZentrixInternalInternal*>(this);
    return *out ? S_OK : E_NOINTERFACE;
  }
  uint32_t AddRef() override { return 2; }
  uint32_t Release() override { return 2; }

  HRESULT Start(const ZentrixStart& how) override {
    if (refuse_start) return E_FAIL;
    how_ = how;
    ++starts;
    begin();
    return S_OK;
  }
  HRESULT Stop() override {
    end();
    how_ = {};
    Fan = 0;  // real cameras also switch their fan off when they stop
    TEC = 0;
    return S_OK;
  }
  void Close() override {
    Stop();
    ++closed;
  }
  HRESULT Pause(int pause) override {
    paused_ = pause != 0;
    return S_OK;
  }
  HRESULT Snap(uint32_t) override {
    const platform::Lock guard(lock_);
    ++snaps_;
    changed_.notify_all();
    return S_OK;
  }
  HRESULT Trigger(uint16_t count) override {
    const platform::Lock guard(lock_);
    wanted_ = count;
    changed_.notify_all();
    return S_OK;
  }
  HRESULT put_Option(uint32_t option, int value) override {
    const bool restarts = running_ && (option == ZENTRIX_OPTION_BINNING || option == ZENTRIX_OPTION_ROTATE ||
                                       option == ZENTRIX_OPTION_TRIGGER || option == ZENTRIX_OPTION_BITDEPTH);
    if (restarts) end();
    {
      const platform::Lock guard(lock_);
      options_set_[option] = value;
    }
    if (restarts) begin();
    return S_OK;
  }
  HRESULT get_Option(uint32_t option, int* value) override {
    const platform::Lock guard(lock_);
    const auto set = options_set_.find(option);
    *value = set == options_set_.end() ? 0 : set->second;
    return S_OK;
  }
  HRESULT put_eSize(uint32_t index) override {
    if (running_) return E_UNEXPECTED;
    if (index >= options_.sizes.size()) return E_INVALIDARG;
    size_ = index;
    return S_OK;
  }
  HRESULT get_eSize(uint32_t* index) override {
    *index = size_;
    return S_OK;
  }
  HRESULT get_Size(int* width, int* height) override { return get_Resolution(size_, width, height); }
  HRESULT get_ResolutionNumber() override { return static_cast<HRESULT>(options_.sizes.size()); }
  HRESULT get_Resolution(uint32_t index, int* width, int* height) override {
    return give(options_.sizes, index, width, height);
  }
  HRESULT get_ResolutionRatio(uint32_t index, int* numerator, int* denominator) override {
    if (index >= options_.sizes.size()) return E_INVALIDARG;
    *numerator = options_.sizes[0].first;
    *denominator = options_.sizes[index].first;
    return S_OK;
  }
  HRESULT get_MonoMode() override { return options_.flags & ZENTRIX_FLAG_MONO ? S_OK : S_FALSE; }
  HRESULT get_MaxBitDepth() override { return 12; }
  HRESULT get_RawFormat(uint32_t* fourcc, uint32_t* bits) override {
    *fourcc = kFourcc;
    *bits = 12;
    return S_OK;
  }
  HRESULT put_ExpoCallback(ZENTRIX_CALLBACK callback, void* ctx) override {
    exposure_ = {callback, ctx};
    return S_OK;
  }
  HRESULT put_ExpoTime(uint32_t microseconds) override {
    ExpoTime = microseconds;
    if (exposure_.first) exposure_.first(exposure_.second);
    return S_OK;
  }
  HRESULT get_ExpoTime(uint32_t* microseconds) override {
    *microseconds = ExpoTime;
    return S_OK;
  }
  std::atomic<uint32_t> ExpoTime{10000};

  // ---- IZentrixStillImage
  HRESULT put_StillSize(int, int) override { return E_NOTIMPL; }
  HRESULT get_StillSize(int* width, int* height) override { return give(options_.stills, still_, width, height); }
  HRESULT put_StillIndex(uint32_t index) override {
    if (index >= options_.stills.size()) return E_INVALIDARG;
    still_ = index;
    return S_OK;
  }
  HRESULT get_StillIndex(uint32_t* index) override {
    *index = still_;
    return S_OK;
  }
  HRESULT get_StillResolutionNumber() override { return static_cast<HRESULT>(options_.stills.size()); }
  HRESULT get_StillResolution(uint32_t index, int* width, int* height) override {
    return give(options_.stills, index, width, height);
  }

  // ---- IZentrixInternal
  HRESULT get_GrabErrorKind() override { return ZENTRIX_GRAB_OK; }
  HRESULT put_ModeExpoTime(int, uint32_t) override { return E_NOTIMPL; }
  HRESULT get_ModeExpoTime(int, uint32_t*) override { return E_NOTIMPL; }
  HRESULT WantDeep() override { return S_FALSE; }
  // All sizes show the same scene. Pixels of the largest size are 2 micrometers wide.
  HRESULT get_FrameInfo(ZentrixFrameInfo* info) override {
    int binning = 0;
    if (!frame_is_still_) get_Option(ZENTRIX_OPTION_BINNING, &binning);
    const int n = options_.sizes[0].first * std::max(1, binning & 15), d = frame_width_;
    const float pixel = 2.0f * static_cast<float>(n) / static_cast<float>(d);
    *info = {ExpoTime, ExpoTime, ExpoAGain, Temperature, n % d ? 0 : n / d, pixel, pixel, n, d, 1, 1};
    return S_OK;
  }

  // ---- IZentrixInternalInternal
  HRESULT put_ErrorCallback(ZENTRIX_ERROR_CALLBACK, void*) override { return S_OK; }
  HRESULT EnableNotify(int) override { return S_OK; }
  HRESULT DisableNotify(int) override { return S_OK; }
  HRESULT Recover(int) override { return S_OK; }
  HRESULT get_Model(const ZentrixModel** model) override {
    *model = &model_;
    return S_OK;
  }

  // ---- Settings that don't change the pictures. They only keep their values, which tests may read and write.
#define FAKE_KEPT(type, name, first)         \
  std::atomic<type> name{first};             \
  HRESULT put_##name(type value) override {  \
    name = value;                            \
    return S_OK;                             \
  }                                          \
  HRESULT get_##name(type* value) override { \
    *value = name;                           \
    return S_OK;                             \
  }
  FAKE_KEPT(int, AutoExpoEnable, 1)
  FAKE_KEPT(uint16_t, AutoExpoTarget, 120)
  FAKE_KEPT(int, AuxRectShow, 0)
  FAKE_KEPT(int, VignetEnable, 0)
  FAKE_KEPT(double, VignetAmount, 0)
  FAKE_KEPT(double, VignetMidPoint, 0)
  FAKE_KEPT(int, Hue, 0)
  FAKE_KEPT(int, Saturation, 128)
  FAKE_KEPT(int, Brightness, 0)
  FAKE_KEPT(uint16_t, ExpoAGain, 100)
  FAKE_KEPT(int, Contrast, 0)
  FAKE_KEPT(int, Gamma, 100)
  FAKE_KEPT(int, Chrome, 0)
  FAKE_KEPT(int, VFlip, 0)
  FAKE_KEPT(int, HFlip, 0)
  FAKE_KEPT(uint16_t, Speed, 0)
  FAKE_KEPT(int, HZ, 2)
  FAKE_KEPT(int, Mode, 0)
  FAKE_KEPT(int, VignetAmountInt, 0)
  FAKE_KEPT(int, VignetMidPointInt, 0)
  FAKE_KEPT(int, BitDepth, 0)
  FAKE_KEPT(int16_t, Temperature, 215)
  FAKE_KEPT(uint16_t, Fan, 0)
  FAKE_KEPT(int, TEC, 0)
  FAKE_KEPT(int, TECTarget, 0)
  FAKE_KEPT(int, RealTime, 0)
  FAKE_KEPT(int, ProcessMode, 0)
  FAKE_KEPT(int, Negative, 0)
#undef FAKE_KEPT

  // ---- Functions that the fake camera lacks. A test that needs one overrides it.
#define FAKE_NONE(name, ...)           \
  HRESULT name(__VA_ARGS__) override { \
    return E_NOTIMPL;                  \
  }
  FAKE_NONE(put_Size, int, int)
  FAKE_NONE(LevelRangeAuto)
  FAKE_NONE(GetHistogram, ZENTRIX_HISTOGRAM_CALLBACK, void*)
  FAKE_NONE(GetHistogramEx, ZENTRIX_HISTOGRAM_CALLBACK, void*, int)
  FAKE_NONE(GetMaxFrameRate)
  FAKE_NONE(GetMaxFrameRateAt, uint32_t)
  FAKE_NONE(AwbInit, ZENTRIX_WBGAIN_CALLBACK, void*)
  FAKE_NONE(put_AuxRect, const PictureRect*)
  FAKE_NONE(get_AuxRect, PictureRect*)
  FAKE_NONE(put_WhiteBalanceGain, const int32_t*)
  FAKE_NONE(get_WhiteBalanceGain, int32_t*)
  FAKE_NONE(put_LevelRange, const uint16_t*, const uint16_t*)
  FAKE_NONE(get_LevelRange, uint16_t*, uint16_t*)
  FAKE_NONE(get_MaxSpeed)
  FAKE_NONE(put_ChromeCallback, ZENTRIX_CALLBACK, void*)
  FAKE_NONE(get_ExpTimeRange, uint32_t*, uint32_t*, uint32_t*)
  FAKE_NONE(get_ExpoAGainRange, uint16_t*, uint16_t*, uint16_t*)
  FAKE_NONE(put_TempTint, int, int)
  FAKE_NONE(get_TempTint, int*, int*)
  FAKE_NONE(put_TempTintInit, ZENTRIX_TEMPTINT_CALLBACK, void*)
  FAKE_NONE(put_AWBAuxRect, const PictureRect*)
  FAKE_NONE(get_AWBAuxRect, PictureRect*)
  FAKE_NONE(put_AEAuxRect, const PictureRect*)
  FAKE_NONE(get_AEAuxRect, PictureRect*)
  FAKE_NONE(put_MaxAutoExpoTimeAGain, uint32_t, uint16_t)
  FAKE_NONE(get_EffectiveExpoTime, uint32_t*)
  FAKE_NONE(put_Roi, int, int, int, int)
  FAKE_NONE(get_Roi, int*, int*, int*, int*)
  FAKE_NONE(get_Field)
  FAKE_NONE(get_PixelSize, uint32_t, float*, float*)
  FAKE_NONE(get_FanMaxSpeed)
  FAKE_NONE(get_FrameRate, uint32_t*, uint32_t*, uint32_t*)
  FAKE_NONE(put_Linear, const uint8_t*, const uint16_t*)
  FAKE_NONE(put_Curve, const uint8_t*, const uint16_t*)
  FAKE_NONE(put_ColorMatrix, const double*)
  FAKE_NONE(put_InitWBGain, const uint16_t*)
  FAKE_NONE(put_BlackBalance, const uint16_t*)
  FAKE_NONE(get_BlackBalance, uint16_t*)
  FAKE_NONE(AbbOnePush, ZENTRIX_BLACK_CALLBACK, void*)
  FAKE_NONE(put_ABBAuxRect, const PictureRect*)
  FAKE_NONE(get_ABBAuxRect, PictureRect*)
  FAKE_NONE(Flush)
  FAKE_NONE(PullImageWithRowPitch, void*, int, int, int*, int*)
  FAKE_NONE(PullStillImageWithRowPitch, void*, int, int, int*, int*)
  FAKE_NONE(WaitImage, void*, size_t, platform::Event*)
  FAKE_NONE(SnapSync, void*, size_t, platform::Event*)
  FAKE_NONE(TakeImage, ImageRecord*)
  FAKE_NONE(TakeStillImage, ImageRecord*)
  FAKE_NONE(ReturnImage, ImageRecord*)
  FAKE_NONE(FreeImage, ImageRecord*)
  FAKE_NONE(put_RoiMode, int, int, int)
  FAKE_NONE(get_RoiMode, int*, int*, int*)
  FAKE_NONE(put_LEDState, uint16_t, uint16_t, uint16_t)
  FAKE_NONE(read_EEPROM, uint32_t, uint8_t*, uint32_t)
  FAKE_NONE(write_EEPROM, uint32_t, const uint8_t*, uint32_t)
  FAKE_NONE(read_UART, uint8_t*, uint32_t)
  FAKE_NONE(write_UART, const uint8_t*, uint32_t)
  FAKE_NONE(GetDefaultColorMatrix, double*)
  FAKE_NONE(GetDefaultWBGain, uint16_t*)
  FAKE_NONE(put_RawCallback, ZENTRIX_RAW_CALLBACK, void*)
  FAKE_NONE(put_HistogramCallback, ZENTRIX_RAW_HISTOGRAM_CALLBACK, void*)
  FAKE_NONE(put_Demosaic, ZENTRIX_DEMOSAIC_CALLBACK, void*)
  FAKE_NONE(ST4PlusGuide, uint32_t, uint32_t)
  FAKE_NONE(ST4PlusGuideState)
  FAKE_NONE(put_FrameRateLimitOff, int)
  FAKE_NONE(put_SharedTexture, const ZentrixSharedTexture*)
#undef FAKE_NONE
  bool get_OclActive() override {
    return false;
  }
  bool RunOclFrame() override {
    return false;
  }

 private:
  static constexpr uint32_t kFourcc = make_fourcc('R', 'G', 'G', 'B');
  static FakeCamera*& newest() {
    static FakeCamera* camera = nullptr;
    return camera;
  }
  static HRESULT give(const std::vector<std::pair<int, int>>& sizes, uint32_t index, int* width, int* height) {
    if (index >= sizes.size()) return E_INVALIDARG;
    *width = sizes[index].first;
    *height = sizes[index].second;
    return S_OK;
  }

  void begin() {
    running_ = true;
    thread_ = std::thread([this] { run(); });
  }
  void end() {
    {
      const platform::Lock guard(lock_);
      running_ = false;
      snaps_ = wanted_ = 0;
      changed_.notify_all();
    }
    if (thread_.joinable()) thread_.join();
  }

  void run() {
    const auto interval = std::chrono::milliseconds(options_.interval_ms);
    auto next = std::chrono::steady_clock::now() + interval;
    platform::Lock lock(lock_);
    while (running_) {
      const bool asked = lost_ || snaps_ > 0 || wanted_ > 0;
      const bool due = interval.count() && !asked && std::chrono::steady_clock::now() >= next;
      if (running_ && !asked && !due) {
        interval.count() ? void(changed_.wait_until(lock, next)) : changed_.wait(lock);
        continue;
      }
      if (!running_) break;
      if (lost_) {
        const uint32_t event = lost_;
        lock.unlock();
        if (how_.frame) how_.frame(nullptr, nullptr, 0, nullptr, nullptr, 0, 0, how_.ctx);
        if (how_.event) how_.event(event, how_.event_ctx);
        lock.lock();
        lost_ = 0;
        running_ = false;
        changed_.notify_all();
        break;
      }
      const bool still = snaps_ > 0;
      if (still) --snaps_;
      lock.unlock();
      if (due) next += interval;
      if (!paused_ && !(still && lose_stills)) frame(still);
      lock.lock();
      if (!still && !due && wanted_ > 0) --wanted_;
      changed_.notify_all();
    }
    changed_.notify_all();
  }

  void frame(bool still) {
    const auto [width, height] = still && !options_.stills.empty() ? options_.stills[still_] : options_.sizes[size_];
    frame_width_ = width;
    frame_is_still_ = still;
    void *image = nullptr, *raw = nullptr, *user = nullptr;
    if (how_.buffer) how_.buffer(still, &image, &raw, &user, how_.ctx);
    ++number_;
    if (!image || !how_.frame) return;
    const size_t stride = dib_stride(width, 24), bytes = stride * static_cast<size_t>(height);
    // The pattern is made only once for each size, so that a large frame costs no more than a copy.
    if (made_for_ != std::pair(width, height)) {
      made_for_ = {width, height};
      pattern_ = platform::big_block(bytes);
      for (int y = 0; y < height; ++y) {
        uint8_t* row = pattern_.get() + stride * static_cast<size_t>(height - 1 - y);
        for (int x = 0; x < width; ++x, row += 3) {
          row[0] = static_cast<uint8_t>(x);
          row[1] = static_cast<uint8_t>(y);
          row[2] = 0;
        }
      }
    }
    memcpy(image, pattern_.get(), bytes);
    auto* const top = static_cast<uint8_t*>(image) + stride * static_cast<size_t>(height - 1);
    // Number of rows that show the frame's number: in large frames only the top row, to save time.
    const int numbered = bytes < 1 << 20 ? height : 1;
    for (int y = 0; y < numbered; ++y)
      for (int x = 0; x < width; ++x)
        (top - stride * static_cast<size_t>(y))[3 * x + 2] = static_cast<uint8_t>(number_);
    int deep = 0;
    get_Option(ZENTRIX_OPTION_BITDEPTH, &deep);
    if (raw)
      for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
          static_cast<uint8_t*>(raw)[(y * width + x) * (deep ? 2 : 1)] = static_cast<uint8_t>(x + (height - 1 - y));
    BitmapInfoHeader header;
    header.biWidth = width;
    header.biHeight = height;
    header.biBitCount = 24;
    header.biSizeImage = static_cast<uint32_t>(bytes);
    how_.frame(image, &header, still, raw, user, deep, kFourcc, how_.ctx);
  }

  const FakeCameraOptions options_;
  ZentrixModel model_{u"Fake", 0, 0, 0, 0, {}};
  ZentrixStart how_;
  std::pair<ZENTRIX_CALLBACK, void*> exposure_{};
  std::atomic<uint32_t> size_ = 0, still_ = 0;
  std::atomic<bool> running_ = false, paused_ = false;
  std::thread thread_;
  platform::BigBlock pattern_;
  std::pair<int, int> made_for_;
  uint32_t number_ = 0;
  int frame_width_ = 1;  // width of the frame that is being delivered
  bool frame_is_still_ = false;

  platform::Mutex lock_;
  platform::Condition changed_;
  std::map<uint32_t, int> options_set_ GUARDED_BY(lock_);
  int wanted_ GUARDED_BY(lock_) = 0, snaps_ GUARDED_BY(lock_) = 0;
  uint32_t lost_ GUARDED_BY(lock_) = 0;
};
