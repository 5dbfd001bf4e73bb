// The camera object: what Zentrix_Open gives. It stands between its caller and the helper (PLHlperBase), which is the
// whole camera below it: here are the stream with its two threads, stills, the queues of images, and the checks of what
// callers ask for.
//
// Threads. The grab thread fills raw frames (grab_thread.cpp); the delivery thread turns them into pictures and hands
// them over (delivery.cpp, render.cpp, still.cpp). Callers come on any thread.
// Locks. life_ is held by whatever starts, stops or restarts the stream, and so waits for both threads. lock_ guards
// all that the threads share, is held for moments only, and no callback runs under it; changed_ tells of every change.
// A caller inside a callback gets RPC_E_WRONG_THREAD from all that takes life_, or it would wait for itself.
#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "camlib/core/frame_rate.h"
#include "camlib/core/load_watcher.h"
#include "camlib/core/pull.h"
#include "camlib/helper/camera_buffer.h"
#include "camlib/helper/pl_helper.h"
#include "camlib/include/izentrix.h"
#include "platform/event.h"

template <class F>
struct Callback {
  F call = nullptr;
  void* ctx = nullptr;
  explicit operator bool() const { return call != nullptr; }
};

class BaseImpl final : public IZentrix,
                       public IZentrixStillImage,
                       public IZentrixSerialNumber,
                       public IZentrixInternal,
                       public IZentrixProcessFlag,
                       public IZentrixPgt,
                       public IZentrixInternalInternal,
                       public IZentrixVersion,
                       public DfcInterface,
                       private ZentrixImplCallback {
 public:
  explicit BaseImpl(std::unique_ptr<PLHlperBase> helper);
  PLHlperBase& helper() { return *helper_; }

  HRESULT QueryInterface(const Guid& iid, void** out) override;
  uint32_t AddRef() override { return 2; }  // not counted
  uint32_t Release() override { return 2; }

  // ---- IZentrix
  HRESULT put_Size(int width, int height) override;
  HRESULT get_Size(int* width, int* height) override;
  HRESULT put_eSize(uint32_t index) override;
  HRESULT get_eSize(uint32_t* index) override;
  HRESULT LevelRangeAuto() override;
  HRESULT GetHistogram(ZENTRIX_HISTOGRAM_CALLBACK callback, void* ctx) override;
  HRESULT put_ExpoCallback(ZENTRIX_CALLBACK callback, void* ctx) override;
  HRESULT get_AutoExpoEnable(int* on) override;
  HRESULT put_AutoExpoEnable(int on) override;
  HRESULT get_AutoExpoTarget(uint16_t* target) override;
  HRESULT put_AutoExpoTarget(uint16_t target) override;
  HRESULT AwbInit(ZENTRIX_WBGAIN_CALLBACK callback, void* ctx) override;
  HRESULT put_AuxRect(const PictureRect* rect) override;
  HRESULT get_AuxRect(PictureRect* rect) override;
  HRESULT put_AuxRectShow(int show) override;
  HRESULT get_AuxRectShow(int* show) override;
  HRESULT put_VignetEnable(int on) override;
  HRESULT get_VignetEnable(int* on) override;
  HRESULT put_VignetAmount(double amount) override;
  HRESULT get_VignetAmount(double* amount) override;
  HRESULT put_VignetMidPoint(double mid_point) override;
  HRESULT get_VignetMidPoint(double* mid_point) override;
  HRESULT put_WhiteBalanceGain(const int32_t gain[3]) override;
  HRESULT get_WhiteBalanceGain(int32_t gain[3]) override;
  HRESULT put_Hue(int hue) override;
  HRESULT get_Hue(int* hue) override;
  HRESULT put_Saturation(int saturation) override;
  HRESULT get_Saturation(int* saturation) override;
  HRESULT put_Brightness(int brightness) override;
  HRESULT get_Brightness(int* brightness) override;
  HRESULT get_ExpoTime(uint32_t* microseconds) override;
  HRESULT put_ExpoTime(uint32_t microseconds) override;
  HRESULT get_ExpoAGain(uint16_t* percent) override;
  HRESULT put_ExpoAGain(uint16_t percent) override;
  HRESULT put_LevelRange(const uint16_t low[4], const uint16_t high[4]) override;
  HRESULT get_LevelRange(uint16_t low[4], uint16_t high[4]) override;
  HRESULT get_Contrast(int* contrast) override;
  HRESULT put_Contrast(int contrast) override;
  HRESULT get_Gamma(int* gamma) override;
  HRESULT put_Gamma(int gamma) override;
  HRESULT get_Chrome(int* grey) override;
  HRESULT put_Chrome(int grey) override;
  HRESULT get_VFlip(int* on) override;
  HRESULT put_VFlip(int on) override;
  HRESULT get_HFlip(int* on) override;
  HRESULT put_HFlip(int on) override;
  HRESULT put_Speed(uint16_t level) override;
  HRESULT get_Speed(uint16_t* level) override;
  HRESULT get_MaxSpeed() override;
  HRESULT put_HZ(int mains) override;
  HRESULT get_HZ(int* mains) override;
  HRESULT put_Mode(int skip) override;
  HRESULT get_Mode(int* skip) override;
  HRESULT put_ChromeCallback(ZENTRIX_CALLBACK callback, void* ctx) override;
  HRESULT get_ExpTimeRange(uint32_t* min, uint32_t* max, uint32_t* def) override;
  HRESULT get_ExpoAGainRange(uint16_t* min, uint16_t* max, uint16_t* def) override;
  HRESULT get_ResolutionNumber() override;
  HRESULT get_Resolution(uint32_t index, int* width, int* height) override;
  HRESULT put_TempTint(int temperature, int tint) override;
  HRESULT get_TempTint(int* temperature, int* tint) override;
  HRESULT put_VignetAmountInt(int amount) override;
  HRESULT get_VignetAmountInt(int* amount) override;
  HRESULT put_VignetMidPointInt(int mid_point) override;
  HRESULT get_VignetMidPointInt(int* mid_point) override;
  HRESULT put_TempTintInit(ZENTRIX_TEMPTINT_CALLBACK callback, void* ctx) override;
  HRESULT put_AWBAuxRect(const PictureRect* rect) override;
  HRESULT get_AWBAuxRect(PictureRect* rect) override;
  HRESULT put_AEAuxRect(const PictureRect* rect) override;
  HRESULT get_AEAuxRect(PictureRect* rect) override;
  HRESULT get_MonoMode() override;
  HRESULT put_MaxAutoExpoTimeAGain(uint32_t microseconds, uint16_t percent) override;
  HRESULT get_EffectiveExpoTime(uint32_t* microseconds) override;
  HRESULT get_MaxBitDepth() override;
  HRESULT get_BitDepth(int* high) override;
  HRESULT put_BitDepth(int high) override;
  HRESULT get_Temperature(int16_t* tenths) override;
  HRESULT put_Temperature(int16_t tenths) override;
  HRESULT put_Roi(int x, int y, int width, int height) override;
  HRESULT get_Roi(int* x, int* y, int* width, int* height) override;
  HRESULT get_Fan(uint16_t* speed) override;
  HRESULT put_Fan(uint16_t speed) override;
  HRESULT get_TEC(int* on) override;
  HRESULT put_TEC(int on) override;
  HRESULT get_ResolutionRatio(uint32_t index, int* numerator, int* denominator) override;
  HRESULT get_TECTarget(int* tenths) override;
  HRESULT put_TECTarget(int tenths) override;
  HRESULT get_Field() override;
  HRESULT get_PixelSize(uint32_t index, float* x, float* y) override;
  HRESULT get_FanMaxSpeed() override;
  HRESULT get_FrameRate(uint32_t* frames, uint32_t* milliseconds, uint32_t* total) override;
  HRESULT put_Option(uint32_t option, int value) override;
  HRESULT get_Option(uint32_t option, int* value) override;
  HRESULT put_Linear(const uint8_t* table8, const uint16_t* table16) override;
  HRESULT put_Curve(const uint8_t* table8, const uint16_t* table16) override;
  HRESULT put_ColorMatrix(const double matrix[9]) override;
  HRESULT put_InitWBGain(const uint16_t gain[3]) override;
  HRESULT put_BlackBalance(const uint16_t level[3]) override;
  HRESULT get_BlackBalance(uint16_t level[3]) override;
  HRESULT AbbOnePush(ZENTRIX_BLACK_CALLBACK callback, void* ctx) override;
  HRESULT put_ABBAuxRect(const PictureRect* rect) override;
  HRESULT get_ABBAuxRect(PictureRect* rect) override;
  HRESULT Start(const ZentrixStart& how) override;
  HRESULT Stop() override;
  void Close() override;
  HRESULT Snap(uint32_t index) override;
  HRESULT Trigger(uint16_t count) override;
  HRESULT Pause(int pause) override;
  HRESULT Flush() override;
  HRESULT PullImageWithRowPitch(void* buffer, int bits, int pitch, int* width, int* height) override;
  HRESULT PullStillImageWithRowPitch(void* buffer, int bits, int pitch, int* width, int* height) override;
  HRESULT WaitImage(void* buffer, size_t size, platform::Event* abort) override;
  HRESULT SnapSync(void* buffer, size_t size, platform::Event* abort) override;
  HRESULT TakeImage(ImageRecord* image) override;
  HRESULT TakeStillImage(ImageRecord* image) override;
  HRESULT ReturnImage(ImageRecord* image) override;
  HRESULT FreeImage(ImageRecord* image) override;
  HRESULT put_RealTime(int on) override;
  HRESULT get_RealTime(int* on) override;
  HRESULT put_ProcessMode(int mode) override;
  HRESULT get_ProcessMode(int* mode) override;
  HRESULT put_RoiMode(int on, int x, int y) override;
  HRESULT get_RoiMode(int* on, int* x, int* y) override;
  HRESULT put_Negative(int on) override;
  HRESULT get_Negative(int* on) override;
  HRESULT put_LEDState(uint16_t led, uint16_t state, uint16_t period) override;
  HRESULT read_EEPROM(uint32_t address, uint8_t* buffer, uint32_t length) override;
  HRESULT write_EEPROM(uint32_t address, const uint8_t* buffer, uint32_t length) override;
  HRESULT read_UART(uint8_t* buffer, uint32_t length) override;
  HRESULT write_UART(const uint8_t* buffer, uint32_t length) override;
  HRESULT get_RawFormat(uint32_t* fourcc, uint32_t* bits) override;
  HRESULT GetDefaultColorMatrix(double matrix[9]) override;
  HRESULT GetDefaultWBGain(uint16_t gain[3]) override;
  HRESULT put_RawCallback(ZENTRIX_RAW_CALLBACK callback, void* ctx) override;
  HRESULT put_HistogramCallback(ZENTRIX_RAW_HISTOGRAM_CALLBACK callback, void* ctx) override;
  HRESULT put_Demosaic(ZENTRIX_DEMOSAIC_CALLBACK callback, void* ctx) override;
  HRESULT ST4PlusGuide(uint32_t direction, uint32_t milliseconds) override;
  HRESULT ST4PlusGuideState() override;
  HRESULT put_FrameRateLimitOff(int off) override;
  bool get_OclActive() override;
  HRESULT put_SharedTexture(const ZentrixSharedTexture* texture) override;
  bool RunOclFrame() override;
  // ---- IZentrixStillImage
  HRESULT put_StillSize(int width, int height) override;
  HRESULT get_StillSize(int* width, int* height) override;
  HRESULT put_StillIndex(uint32_t index) override;
  HRESULT get_StillIndex(uint32_t* index) override;
  HRESULT get_StillResolutionNumber() override;
  HRESULT get_StillResolution(uint32_t index, int* width, int* height) override;
  // ---- IZentrixSerialNumber
  HRESULT get_SerialNumber(char serial[32]) override;
  HRESULT get_ModelName(char name[64]) override;
  // ---- IZentrixInternal
  HRESULT get_GrabErrorKind() override;
  HRESULT GetMaxFrameRate() override;
  HRESULT GetMaxFrameRateAt(uint32_t index) override;
  HRESULT GetHistogramEx(ZENTRIX_HISTOGRAM_CALLBACK callback, void* ctx, int mode) override;
  HRESULT put_ModeExpoTime(int trigger, uint32_t microseconds) override;
  HRESULT get_ModeExpoTime(int trigger, uint32_t* microseconds) override;
  HRESULT get_SampleGain(double gain[3]) override;
  HRESULT get_FrameInfo(ZentrixFrameInfo* info) override;
  // ---- IZentrixProcessFlag
  HRESULT put_ProcessFlag(uint8_t stages) override;
  HRESULT get_ProcessFlag() override;
  // ---- IZentrixPgt
  HRESULT get_Count() override;
  HRESULT get_ProductName(char16_t name[32]) override;
  HRESULT get_Record(uint32_t index, PgtRecord* record) override;
  HRESULT AddRecord(const char16_t* name) override;
  HRESULT ApplyRecord(uint32_t index) override;
  HRESULT OverwriteRecord(uint32_t index) override;
  HRESULT ReplaceAll(const PgtRecord* records, uint32_t count) override;
  // ---- IZentrixInternalInternal
  HRESULT put_ErrorCallback(ZENTRIX_ERROR_CALLBACK callback, void* ctx) override;
  HRESULT EnableNotify(int code) override;
  HRESULT DisableNotify(int code) override;
  HRESULT Recover(int code) override;
  HRESULT get_Model(const ZentrixModel** model) override;
  // ---- IZentrixVersion
  HRESULT get_FwVersion(char version[16]) override;
  HRESULT get_HwVersion(char version[16]) override;
  HRESULT get_ProductionDate(char date[10]) override;
  HRESULT get_FpgaVersion(char version[16]) override;
  HRESULT get_Revision(uint16_t* revision) override;

 private:
  // IZentrixST4 has functions of the same names as IZentrix, without checks.
  struct GuidePort final : IZentrixST4 {
    explicit GuidePort(BaseImpl& camera) : camera(camera) {}
    HRESULT QueryInterface(const Guid& iid, void** out) override { return camera.QueryInterface(iid, out); }
    uint32_t AddRef() override { return 2; }
    uint32_t Release() override { return 2; }
    HRESULT ST4PlusGuide(uint32_t direction, uint32_t milliseconds) override {
      return camera.helper_->usb().ST4Pulse(direction, milliseconds);
    }
    HRESULT ST4PlusGuideState() override { return camera.helper_->usb().ST4State() ? S_OK : S_FALSE; }
    BaseImpl& camera;
  };

  ~BaseImpl();

  // ---- Callbacks
  // While one lives, its thread is inside a callback of this camera, or is one of its threads. They nest: a callback of
  // one camera may call another.
  class Inside {
   public:
    explicit Inside(const BaseImpl& camera, bool grabs = false);
    ~Inside();
    Inside(const Inside&) = delete;
    Inside& operator=(const Inside&) = delete;

   private:
    friend class BaseImpl;
    const BaseImpl& camera_;
    const bool grabs_;
    const Inside* const outer_;
  };
  bool in_callback() const;
  bool on_grab_thread() const;

  template <class F>
  HRESULT put(Callback<F>& place, F call, void* ctx) {
    std::lock_guard guard(callback_lock_);
    place = {call, ctx};
    return S_OK;
  }
  template <class F>
  Callback<F> get(const Callback<F>& place) const {
    std::lock_guard guard(callback_lock_);
    return place;
  }
  template <class F, class... A>
  void call(const Callback<F>& place, A... arguments) const {
    if (const Callback<F> c = get(place)) {
      const Inside inside(*this);
      c.call(arguments..., c.ctx);
    }
  }
  template <class F>
  Callback<F> take_once(Callback<F>& place) {  // of a one-push measurement
    std::lock_guard guard(callback_lock_);
    return std::exchange(place, {});
  }
  void raise(uint32_t event) const;  // ZentrixEvent, to the callback or the window

  void OnExposure() override;
  void OnTempTint(int temperature, int tint) override;
  void OnWhiteBalanceGain(const std::array<int32_t, 3>& gains) override;
  void OnChrome();
  void OnBlackBalance(const std::array<uint16_t, 3>& levels) override;
  void OnHistogram(const std::array<std::array<float, 256>, 4>& bins) override;
  void OnRawHistogram(const uint32_t* counts, unsigned depth) override;
  std::shared_ptr<IDfcBaseImpl> dark_field() override;

  // ---- Life of the stream
  HRESULT OpenCamera(bool open, bool keep_roi);
  HRESULT begin_stream(const ZentrixStart&);
  HRESULT check_texture(const ZentrixSharedTexture*) const;
  void StopThreads();
  void stop();
  // Who may change what. Both take life_ and call change under it; what change relies on it must check itself.
  // For what a stream keeps from its start to its end: E_UNEXPECTED while there is one.
  HRESULT while_stopped(const std::function<void()>& change);
  // For what neither thread may see half done: a running stream stops and starts again around it.
  enum class Restart { Threads, NewRegion, Camera };
  HRESULT restart(const std::function<HRESULT()>& change, Restart how = Restart::Threads);
  void fail_stream();  // it ends with its event
  void reset_dark_field();

  // ---- The grab thread
  static constexpr int kNoFrames = -5;  // beside GrabResult
  void grab_thread();
  void grab_frames();
  void follow_priority(int& present) const;
  bool triggers_here() const;
  CameraBuffer* next_slot();  // null: the end
  void finish_grab(CameraBuffer& slot, int result);
  void await_recovery();
  void interrupt_grab();

  // ---- The delivery thread
  void delivery_thread();
  void deliver_frames();  // until the stream is stopped or has failed
  void drop_filled(size_t but);
  void give_back(CameraBuffer& slot);

  struct RawFrame {  // cut to the region and reduced
    std::span<uint8_t> samples;
    std::span<const uint8_t> sums;  // what the camera sent behind them
    int width = 0, height = 0;      // 0: unusable
    int binning = 1;
    bool high_depth = false;
    RawRect wanted;                     // as in CameraBuffer
    std::optional<PictureRect> region;  // of the picture
    PictureRect cut;                    // the same part, in pixels of the raw frame
    uint32_t fourcc = 0;
    Taken taken{};
  };
  struct Pushed {  // what a buffer callback gives
    void *image = nullptr, *raw = nullptr, *user = nullptr;
  };
  RawFrame prepare(CameraBuffer& slot, bool reduce = true);
  // Frames with another region than the present one go to nobody.
  bool is_present(const RawRect& region) const { return region == helper_->usb().requested_roi(); }
  bool render(const RawFrame&, std::span<uint8_t> picture) const;
  // False: nothing came of the frame.
  bool deliver(CameraBuffer& slot, bool still);
  bool upload(const RawFrame&);
  bool push(const RawFrame&, bool still);
  bool queue(const RawFrame&, CameraBuffer& slot, bool still);
  bool no_picture();  // ends the stream; false
  void hand_over(const Picture&, uint32_t fourcc, const Pushed&, bool still) const;
  // A picture as it will be, without its block: of these pixels, of a frame, of a whole frame at a size.
  Picture shape(int width, int height, bool high_depth) const;
  Picture shape(const RawFrame&) const;
  Picture shape(uint32_t index) const;
  size_t largest_picture() const;             // bytes
  uint32_t raw_fourcc(uint32_t index) const;  // of a whole frame

  // ---- Stills
  uint32_t still_size() const;
  void deliver_still(uint32_t index);
  int hold_grabbing(std::unique_lock<std::mutex>& lock, platform::Event* abort);  // kGrabFrame: it is held
  void resume_grabbing(int result);
  bool would_wait_for_itself() const;
  int capture_still(const StillRequest&);  // GrabResult

  // ---- How an image was taken
  Taken taken(const Exposed&, uint32_t index, int binning);
  int16_t recent_temperature();
  void tell(const Taken&) const;  // get_FrameInfo on this thread
  void forget_taken() const;

  // ---- Images that wait for the caller
  HRESULT pull(std::vector<Picture>& queue, void* buffer, int bits, int pitch, int* width, int* height);
  HRESULT take(std::vector<Picture>& queue, ImageRecord* image);
  void end_taken(ImageRecord* image, bool reuse);
  void recycle(Picture picture);
  void drop_old_pictures();

  // ---- Properties
  const ResolutionEntry& size() const { return helper_->info().size[preview_]; }
  int added_samples() const;                                   // CameraBuffer::added
  int find_size(int width, int height, uint32_t count) const;  // -1: none
  // At the present size; all 0: the whole picture. Nothing: there is no such region.
  std::optional<RawRect> region(int x, int y, int width, int height) const;
  HRESULT put_trigger_mode(int value);
  HRESULT put_rotation(int angle);
  HRESULT put_demosaic(uint32_t option, int value);
  HRESULT get_demosaic(uint32_t option, int* method) const;
  int hidden_bits() const;
  HRESULT transfer(const UsbRequest& request, std::span<uint8_t> data);
  HRESULT transfer_eeprom(uint8_t request, uint32_t address, uint8_t* buffer, uint32_t length);
  HRESULT transfer_uart(uint8_t request, uint8_t* buffer, uint32_t length);
  HRESULT get_rect(IspArea area, PictureRect* rect) const;
  HRESULT put_hsb(int IspSettings::*what, int value, int low, int high);
  HRESULT get_hsb(int IspSettings::*what, int* value) const;
  HRESULT put_mirror(IspMirror bit, bool on);
  HRESULT read_version(uint8_t request, char version[16]);
  template <class T, class F>
  HRESULT read(T* out, F value, HRESULT without = E_UNEXPECTED) const {  // from the pipeline's settings
    if (!out) return E_POINTER;
    const std::shared_ptr<IspPipeline> p = helper_->pipeline();
    *out = static_cast<T>(value(isp_settings(p.get())));
    return p ? S_OK : without;
  }

  const std::unique_ptr<PLHlperBase> helper_;
  GuidePort guide_port_{*this};

  mutable std::mutex callback_lock_;  // over what follows
  Callback<ZENTRIX_DATA_CALLBACK> data_;
  Callback<ZENTRIX_FRAME_CALLBACK> frame_;
  Callback<ZENTRIX_BUFFER_CALLBACK> buffer_;
  Callback<ZENTRIX_EVENT_CALLBACK> event_;
  platform::WindowId window_ = 0;
  uint32_t message_ = 0;
  Callback<ZENTRIX_CALLBACK> exposure_, chrome_;
  Callback<ZENTRIX_TEMPTINT_CALLBACK> temp_tint_;
  Callback<ZENTRIX_WBGAIN_CALLBACK> wb_gain_;
  Callback<ZENTRIX_BLACK_CALLBACK> black_;
  Callback<ZENTRIX_HISTOGRAM_CALLBACK> histogram_;
  Callback<ZENTRIX_RAW_HISTOGRAM_CALLBACK> raw_histogram_;
  Callback<ZENTRIX_RAW_CALLBACK> raw_frame_;
  Callback<ZENTRIX_ERROR_CALLBACK> error_;

  std::atomic<uint32_t> preview_, still_{0};  // sizes
  std::atomic<bool> raw_{false}, every_histogram_{false}, real_time_{false}, no_frame_timeout_{false};
  std::atomic<uint8_t> binning_{1};  // as option 23
  std::atomic<int> priority_{1};
  CFrameRate frame_rate_;
  std::atomic<uint64_t> measured_ms_{0};  // 0: never
  std::atomic<int16_t> temperature_{INT16_MIN};

  std::mutex life_;
  std::atomic<bool> started_{false};
  bool pushes_ = false;  // the stream's images go to callbacks, not to the queues
  std::thread grab_, delivery_;
  std::optional<LoadWatcher> load_watcher_;

  mutable std::mutex lock_;  // over what follows, up to the delivery thread's own
  std::condition_variable changed_;
  enum class Run { Stopped, Running, HoldWanted, Held } run_ = Run::Stopped;  // held: a still is taken
  bool paused_ = false;
  int triggers_ = 0;     // frames still to be let through
  int grab_result_ = 0;  // negative: the grab thread has ended with it
  ZentrixGrabError error_kind_ = ZENTRIX_GRAB_OK;
  uint64_t none_since_ = 0;  // when frames began to fail; 0: they come
  bool grabbing_ = false, recovered_ = false;
  uint32_t grabs_ = 0;  // that have ended
  int guests_ = 0;      // callers that use slots or sensor; the stream doesn't end under them
  platform::Event* guest_abort_ = nullptr;
  std::array<CameraBuffer, 3> slots_;
  std::vector<CameraBuffer*> free_, filled_;  // oldest first
  std::deque<uint32_t> snaps_;                // sizes of the stills that are asked for
  // Live pictures go round: free, at work, ready, with the caller, free. Stills have a block each.
  std::vector<Picture> free_pictures_, ready_, stills_;
  std::vector<void*> taken_;                     // blocks of live pictures that TakeImage gave away
  size_t pull_bytes_ = 0;                        // of a live picture's block; 0: no stream that is pulled from
  platform::Event stop_{true}, arrived_{false};  // ends a grab; tells WaitImage

  Picture pushed_;  // the delivery thread's own
};
