// A session is one open source. It keeps the source's state, and passes the frames on to the window, to recordings and
// to live stacking.
#pragma once
#include <atomic>
#include <deque>
#include <string>
#include <type_traits>

#include "dovrin/frame.h"
#include "dovrin/overlay.h"
#include "dovrin/picture.h"
#include "dovrin/recorder.h"
#include "dovrin/source.h"
#include "platform/mutex.h"

namespace dovrin {

const DovrinSetup& setup();
// Returns the settings key that marker_init got. Returns nothing before marker_init and after marker_fini.
std::optional<platform::SettingsKey> profile();
// Loads the camera libraries, and returns false if one can't be loaded. An empty name keeps the present library.
bool load_libraries(const std::string& zentrix_name, const std::string& quorlan_name);

class Session : public Sink {
 public:
  Session(DovrinHandle handle, platform::WindowId window, DovrinDeviceInfo info);
  ~Session() override;
  bool open();

  // ---- These functions are for the main thread
  HRESULT start(const DovrinStartFlags& flags);
  void set_state(DovrinState state);
  void seek(int64_t position);
  DovrinState state() const { return state_; }
  bool set_size(uint32_t size, bool still);
  void reset();
  void notify(int event);
  void put_trigger(TriggerMode mode);
  bool snap();
  bool put_still(const DibView& picture);
  FramePtr current(bool still);         // returns the current frame or the last still, or null if there is none
  void take_announced(FramePtr frame);  // makes the frame the current one; null stands for the newest frame
  void put_magnification(double pixels_per_metre) { magnification_ = pixels_per_metre; }
  void put_scale(double pixels_per_metre) override { scale_ = pixels_per_metre; }
  double calibration(const DovrinFacts&) const;  // returns the number of the picture's pixels per metre of the object
  DovrinShow put_hook(DovrinHook hook);
  enum Use { kRecording, kBroadcast };
  std::shared_ptr<Recorder> recorder(Use) const;  // returns the last recorder, or null if there was none
  bool records(Use) const;
  bool record(const QString& path, uint32_t seconds, uint32_t frames, QString& error, const std::string& observer = {});
  bool broadcast(const QString& url, QString& error);
  void stop_recorder(Use);
  void overlay_changed();  // call this after each change of `overlay`
  bool capture_dark(int frames);
  double rate() const;  // returns frames per second, or 0 if that is unknown
  uint32_t frames() const { return count_; }

  // ---- The functions of Sink, which the source calls
  FramePtr take_free(size_t pixels, size_t raw) override;
  // Triggered frames always have their raw samples, so that the user can later choose to save them raw. A new exposure
  // for that could take hours.
  bool wants_raw() const override { return keep_raw || trigger_; }
  void deliver(FramePtr frame, const DibView& deep) override;
  void still_failed() override;
  void event(int code, intptr_t value) override;
  void size_changed() override;
  void ended(DovrinState state) override;

  const DovrinHandle handle;
  const platform::WindowId window;
  const DovrinDeviceInfo info;
  std::unique_ptr<Source> source;
  std::atomic<bool> keep_raw = false;
  Overlay overlay;  // only the main thread uses it
  Picture picture;

 private:
  void post(uint32_t number, uintptr_t w = 0, intptr_t l = 0) const { platform::post_message(window, number, w, l); }
  std::optional<platform::SettingsKey> kept_look() const;
  void restore_look();
  void restore_settings();
  void keep_look();
  void reopen(int64_t position, DovrinState state);
  void announce(FramePtr frame);
  // Returns a copy of `overlay`, or null if captures have none.
  std::shared_ptr<const Overlay> captured_overlay() const;
  RecordPlan plan(RecordPlan::Kind kind, const QString& target);
  bool start_recorder(Use, RecordPlan plan, QString& error);

  // Data that one run of live stacking shares with the function that shows its stacks. When the run ends, `picture`
  // becomes null.
  struct Stacked {
    explicit Stacked(Picture* shown) : picture(shown) {}
    platform::Mutex lock;
    Picture* picture GUARDED_BY(lock) = nullptr;
    DovrinFacts facts GUARDED_BY(lock);   // the facts of the last frame
    bool shows GUARDED_BY(lock) = false;  // whether a first stack has come, so that live frames are no longer shown
  };

  const std::shared_ptr<FramePool> pool_;
  std::atomic<DovrinState> state_ = kStateStopped;
  std::atomic<bool> trigger_ = false;  // true in the trigger modes, and false in video mode
  std::atomic<uint32_t> count_ = 0;
  // In pixels per metre: the magnification that the user has chosen, and the scale that is noted in a video file.
  std::atomic<double> magnification_ = 0, scale_ = 0;
  bool started_ = false;
  uint64_t paused_since_ = 0;  // time in ms when the pause began; only the main thread uses it

  platform::Mutex hook_lock_;  // held while the hook runs
  DovrinHook hook_ GUARDED_BY(hook_lock_);
  std::shared_ptr<Stacked> stacked_ GUARDED_BY(hook_lock_);

  mutable platform::Mutex lock_;
  std::shared_ptr<Recorder> recorders_[2] GUARDED_BY(lock_);  // the last recorder for each Use
  FramePtr newest_ GUARDED_BY(lock_), current_ GUARDED_BY(lock_), still_ GUARDED_BY(lock_);
  bool announced_ GUARDED_BY(lock_) = false;  // whether a message for the newest frame is on its way
  bool still_wanted_ GUARDED_BY(lock_) = false;
  int frames_since_snap_ GUARDED_BY(lock_) = 0;
  std::deque<uint64_t> times_ GUARDED_BY(lock_);  // the times in ms when the last frames came
};

Session* session(DovrinHandle);  // returns null if the handle has no session, or if its source was stopped

// Returns f(session) for the handle's session. If there is no such session, returns `otherwise` or an empty value.
template <class F, class... Otherwise>
auto on(DovrinHandle handle, F f, Otherwise... otherwise) {
  using Result = std::invoke_result_t<F, Session&>;
  Session* const s = session(handle);
  return s ? f(*s) : Result(otherwise...);
}

}  // namespace dovrin
