// The stream of an open camera: two threads, and the images between them and the caller.
//
// The grab thread fills raw frames (grab_thread.cpp); the delivery thread turns them into pictures and hands them over
// (delivery.cpp, render.cpp, still.cpp), or keeps them until they are pulled (pull.cpp). Callers come on any thread.
// Locks. life_ is held by whatever starts, stops or restarts the stream, and so waits for both threads. lock_ guards
// all that the threads share, is held for moments only, and no callback runs under it; changed_ tells of every change.
// A caller inside a callback gets RPC_E_WRONG_THREAD from all that takes life_, or it would wait for itself.
#pragma once
#include <array>
#include <atomic>
#include <deque>
#include <functional>
#include <optional>
#include <thread>
#include <vector>

#include "camlib/core/callbacks.h"
#include "camlib/core/frame_rate.h"
#include "camlib/core/load_watcher.h"
#include "camlib/core/pull.h"
#include "camlib/helper/camera_buffer.h"
#include "camlib/helper/pl_helper.h"
#include "platform/event.h"
#include "platform/mutex.h"

// Settings that a stream reads anew for each frame. Any thread may change them, but raw and binning only in a function
// that while_stopped or restart calls.
struct StreamSettings {
  std::atomic<bool> raw{false};      // images are the sensor's samples
  std::atomic<uint8_t> binning{1};   // as ZENTRIX_OPTION_BINNING
  std::atomic<bool> newest{false};   // older images don't count
  std::atomic<bool> timeout{false};  // a camera that sends nothing ends the stream
  std::atomic<int> priority{1};      // of both threads, as ZENTRIX_OPTION_THREAD_PRIORITY
};

class CameraStream {
 public:
  CameraStream(PLHlperBase& helper, CameraCallbacks& callbacks);
  ~CameraStream();  // stops

  StreamSettings settings;
  CFrameRate frame_rate;

  // ---- Life
  HRESULT start(const ZentrixStart&);
  HRESULT stop();
  bool started() const { return started_; }
  bool frames_come() const;  // started, and not ended by an error
  // Changes of what the threads work with. These take life_ and call change under it; what change relies on it must
  // check itself.
  // For what a stream keeps from its start to its end: E_UNEXPECTED while there is one.
  HRESULT while_stopped(const std::function<void()>& change);
  // For what neither thread may see half done: a running stream stops and starts again around it.
  enum class Restart { Threads, NewRegion, Camera };
  HRESULT restart(const std::function<HRESULT()>& change, Restart how = Restart::Threads);
  // For the region of a camera that changes it while it streams. Images of the former one come no more.
  HRESULT change_region(const std::function<HRESULT()>& change);
  HRESULT put_texture(const ZentrixSharedTexture*);
  ZentrixGrabError error_kind() const;
  void recovered();  // from kGrabRecoverable

  // ---- Images. still: those of snap, in a queue of their own.
  HRESULT pause(bool on);
  HRESULT trigger(uint16_t count);
  HRESULT flush();              // drops the live images that wait
  HRESULT snap(uint32_t size);  // a still, on the same way as the live images
  HRESULT snap(uint32_t size, std::span<uint8_t> image, platform::Event* abort);  // one that the caller waits for
  HRESULT wait(std::span<uint8_t> image, platform::Event* abort);
  HRESULT pull(bool still, void* buffer, int bits, int pitch, int* width, int* height);
  HRESULT take(bool still, ImageRecord* image);
  HRESULT end_taken(ImageRecord* image, bool reuse);
  HRESULT frame_info(ZentrixFrameInfo* info) const;  // of the image that this thread got last
  HRESULT want_deep();  // from a buffer callback: its image shall have 48 bits. S_FALSE: it can't
  bool run_ocl();

  int added_samples() const;                  // CameraBuffer::added
  void reset_dark_field();                    // after a change of size, region or binning
  uint32_t raw_fourcc(uint32_t index) const;  // of a whole frame

 private:
  enum class Run { Stopped, Running, HoldWanted, Held };  // held: while a still is taken

  // ---- Life of the stream
  HRESULT begin(const ZentrixStart&) REQUIRES(life_);
  void end() REQUIRES(life_);
  // camera: that too, else only the threads. keep_region: it has just been set.
  HRESULT run(bool camera, bool keep_region) REQUIRES(life_);
  void stop_threads() REQUIRES(life_);
  HRESULT check_texture(const ZentrixSharedTexture*) const;
  void fail();  // it ends with its event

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
  void drop_filled(size_t keep) REQUIRES(lock_);
  void give_back(CameraBuffer& slot) REQUIRES(lock_);

  struct RawFrame {  // cut to the region and reduced
    std::span<uint8_t> samples;
    std::span<const uint8_t> sums;  // what the camera sent behind them
    int width = 0, height = 0;      // 0: unusable
    int binning = 1, added = 1;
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
  bool is_present(const RawRect& region) const { return region == helper_.usb().requested_roi(); }
  bool render(const RawFrame&, std::span<uint8_t> picture, bool deep = false) const;
  // False: the frame gave no image.
  bool deliver(CameraBuffer& slot, bool still);
  bool upload(const RawFrame&);
  bool push(const RawFrame&, bool still);
  bool queue(const RawFrame&, CameraBuffer& slot, bool still);
  bool no_picture();  // ends the stream; false
  void hand_over(const CameraImage&, uint32_t fourcc, const Pushed&, bool still) const;
  // A picture's size and format, still without memory: for so many pixels, for a frame, for a whole frame at a size.
  const ResolutionEntry& size() const { return helper_.info().size[helper_.ResolutionIndex()]; }
  CameraImage shape(Point32 size, Point32 sent, bool high_depth) const;
  CameraImage shape(const RawFrame&) const;
  CameraImage shape(uint32_t index) const;
  size_t largest_picture(IspFormat) const;  // bytes

  // ---- Stills
  void deliver_still(uint32_t index);
  // A GrabResult; kGrabFrame: it is held, or runs as wanted.
  int hold_grabbing(platform::Lock<std::mutex>&, platform::Event* abort) REQUIRES(lock_);
  int await(Run wanted, platform::Lock<std::mutex>&, platform::Event* abort) REQUIRES(lock_);
  void resume_grabbing(int result) REQUIRES(lock_);
  bool would_wait_for_itself() const;
  int capture_still(const StillRequest&);  // GrabResult

  // ---- Exposure, gain and scale of an image
  Taken taken(const Exposed&, uint32_t index, int binning);
  int16_t recent_temperature();
  void tell(const Taken&) const;  // frame_info on this thread

  // ---- Images that wait for the caller
  void recycle(CameraImage picture);
  void drop_old_pictures() REQUIRES(lock_);

  PLHlperBase& helper_;
  CameraCallbacks& callbacks_;
  static inline std::atomic<uint64_t> streams_{0};
  const uint64_t number_ = ++streams_;    // the next stream may lie in this one's place
  std::atomic<uint64_t> measured_ms_{0};  // when the temperature was; 0: never
  std::atomic<int16_t> temperature_{INT16_MIN};

  platform::Mutex life_;
  std::atomic<bool> started_{false};
  bool pushes_ = false;  // images go to callbacks, not to the queues. Stays while the threads run.
  std::thread grab_ GUARDED_BY(life_), delivery_ GUARDED_BY(life_);
  std::optional<LoadWatcher> load_watcher_ GUARDED_BY(life_);

  mutable platform::Mutex lock_;
  platform::Condition changed_;
  Run run_ GUARDED_BY(lock_) = Run::Stopped;
  bool paused_ GUARDED_BY(lock_) = false;
  std::array<int, 3> dark_taken_as_ GUARDED_BY(lock_){0, 0, 1};  // the dark field: the region's corner, binning
  int triggers_ GUARDED_BY(lock_) = 0;                           // frames still to be let through
  int grab_result_ GUARDED_BY(lock_) = 0;                        // negative: the grab thread has ended with it
  ZentrixGrabError error_kind_ GUARDED_BY(lock_) = ZENTRIX_GRAB_OK;
  uint64_t none_since_ GUARDED_BY(lock_) = 0;  // when frames began to fail; 0: they come
  bool grabbing_ GUARDED_BY(lock_) = false, recovered_ GUARDED_BY(lock_) = false;
  uint32_t grabs_ GUARDED_BY(lock_) = 0;  // that have ended
  int guests_ GUARDED_BY(lock_) = 0;      // callers that use slots or the sensor: stop waits for them
  platform::Event* guest_abort_ GUARDED_BY(lock_) = nullptr;
  std::vector<CameraBuffer*> free_ GUARDED_BY(lock_), filled_ GUARDED_BY(lock_);  // oldest first
  std::deque<uint32_t> snaps_ GUARDED_BY(lock_);  // sizes of the stills that are asked for
  // Buffers of live pictures are used again; each still has its own.
  std::vector<CameraImage> free_pictures_ GUARDED_BY(lock_), ready_ GUARDED_BY(lock_), stills_ GUARDED_BY(lock_);
  std::vector<void*> lent_ GUARDED_BY(lock_);  // blocks of live pictures that take gave away
  size_t pull_bytes_ GUARDED_BY(lock_) = 0;    // of a live picture's block; 0: no stream that is pulled from

  platform::Event stop_{true}, arrived_{false};  // ends a grab; tells wait
  std::array<CameraBuffer, 3> slots_;            // each belongs to whoever has taken it from free_ or filled_
  // The delivery thread's own:
  CameraImage pushed_;                       // or one that is only measured
  bool may_be_deep_ = false, deep_ = false;  // 48 bits for the image of the present buffer callback
};
